#include "base/progress.h"

#include <cmath>
#include <exception>
#include <utility>

namespace kvn {
namespace {

ProgressSink progress_sink;
thread_local ProgressScope* outermost = nullptr;

template <class... Args>
void Tell(void (*function)(Args...), std::type_identity_t<Args>... args) {
  if (function) function(args...);
}

}  // namespace

void SetProgressSink(const ProgressSink& sink) { progress_sink = sink; }

bool IsBreakRequested() { return progress_sink.break_flag && *progress_sink.break_flag != 0; }

ProgressScope::ProgressScope(const char* title, int32_t size)
    : parent_(outermost),
      parent_units_(parent_ ? std::exchange(parent_->offered_, 0) : 0),
      base_(parent_ ? parent_->base_ + parent_->total_ : 0),
      step_(!parent_   ? 1
            : size > 0 ? parent_units_ * parent_->step_ / size
                       : 0),
      size_(size),
      unreported_(base_) {
  if (parent_) return;
  outermost = this;
  Tell(progress_sink.start, 0);
  Tell(progress_sink.title, title);
  Tell(progress_sink.size, size);
}

ProgressScope::ProgressScope(ProgressScope& parent, int32_t parent_units, int32_t size)
    : parent_(&parent),
      parent_units_(parent_units),
      base_(parent.base_ + parent.total_),
      step_(size > 0 ? parent_units * parent.step_ / size : 0),
      unreported_(base_) {}

ProgressScope::~ProgressScope() {
  if (parent_) {
    parent_->Step(parent_units_);
  } else {
    if (total_ < size_ && !std::uncaught_exceptions() && !IsBreakRequested()) Tell(progress_sink.position, size_);
    ReturnTo(nullptr);
  }
}

ProgressScope* ProgressScope::Outermost() { return outermost; }

void ProgressScope::ReturnTo(ProgressScope* scope) {
  if (std::exchange(outermost, scope) && !scope) Tell(progress_sink.end);
}

bool ProgressScope::Step(int32_t units) {
  total_ += units * step_;
  unreported_ += units * step_;
  return Advance();
}

bool ProgressScope::SetPosition(int32_t position) {
  total_ = unreported_ = position * step_;
  return Advance();
}

void ProgressScope::Offer(int32_t units) { Step(std::exchange(offered_, units)); }

// The host hears of whole units only, however fine the steps are.
bool ProgressScope::Advance() {
  if (step_ > 0 && unreported_ >= 1) {
    unreported_ -= std::floor(unreported_);
    Tell(progress_sink.position, static_cast<int32_t>(std::floor(base_ + total_)));
  }
  return IsBreakRequested();
}

}  // namespace kvn

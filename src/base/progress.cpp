#include "base/progress.h"

#include <cmath>

namespace kvn {
namespace {

ProgressSink progress_sink;

template <class... Args>
void Tell(void (*function)(Args...), std::type_identity_t<Args>... args) {
  if (function) function(args...);
}

}  // namespace

void SetProgressSink(const ProgressSink& sink) { progress_sink = sink; }

bool IsBreakRequested() { return progress_sink.break_flag && *progress_sink.break_flag != 0; }

ProgressScope::ProgressScope(const char* title, int32_t size) {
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
  if (parent_) parent_->Step(parent_units_);
  else Tell(progress_sink.end);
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

// The host hears of whole units only, however fine the steps are.
bool ProgressScope::Advance() {
  if (unreported_ > 1) {
    unreported_ -= std::floor(unreported_);
    Tell(progress_sink.position, static_cast<int32_t>(std::floor(base_ + total_)));
  }
  return IsBreakRequested();
}

}  // namespace kvn

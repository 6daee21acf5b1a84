// Progress of long operations: one range for the host, shared out among the phases of the work.
//
//   ProgressScope progress("KVNSewBrep", 100);
//   {
//     ProgressScope phase(progress, 30, faces.size());  // covers 30 of the 100
//     for (...) if (phase.Step()) return Cancelled;
//   }
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace kvn {

// Where progress goes. Positions are absolute; a nonzero break flag asks the work to stop.
struct ProgressSink {
  void (*start)(int32_t units) = nullptr;
  void (*size)(int32_t units) = nullptr;
  void (*position)(int32_t position) = nullptr;
  void (*end)() = nullptr;
  void (*title)(const char* title) = nullptr;
  volatile int32_t* break_flag = nullptr;
};
void SetProgressSink(const ProgressSink& sink);

bool IsBreakRequested();

// Thrown where something is missing because the host wants the work to stop: nothing made without it would be whole.
struct Interrupted {};

class ProgressScope {
 public:
  // Inside of another range it covers what that one offers, so that the host hears of one range only. Work that comes
  // to its end fills the range, whatever it had counted.
  ProgressScope(const char* title, int32_t size);
  // Covers some units of its parent, whatever its own size; its end takes the parent there.
  ProgressScope(ProgressScope& parent, int32_t parent_units, int32_t size);
  ~ProgressScope();
  ProgressScope(const ProgressScope&) = delete;
  ProgressScope& operator=(const ProgressScope&) = delete;

  // Both return whether the host wants the work to stop.
  bool Step(int32_t units = 1);
  bool SetPosition(int32_t position);
  // The units that the next range with a title covers: work that is part of something bigger doesn't know of it. What
  // nobody took of the last offer counts as done.
  void Offer(int32_t units);

  // After a crash, whose ranges nobody ends: tells the host the end of those that were begun since then.
  static ProgressScope* Outermost();
  static void ReturnTo(ProgressScope* outermost);

 private:
  bool Advance();

  ProgressScope* const parent_ = nullptr;
  const int32_t parent_units_ = 0;
  const double base_ = 0;  // where this scope's range begins, in units of the host
  const double step_ = 1;  // units of the host for one of this scope
  const int32_t size_ = 0;
  int32_t offered_ = 0;
  double total_ = 0;
  double unreported_ = 0;
};

}  // namespace kvn

// One serialised call at a time.
#pragma once

#include <atomic>
#include <mutex>
#include <thread>

namespace kvn {

// The thread that is inside a call passes through when it waits: a host callback may look names up.
class InterfaceLock {
 public:
  enum Busy { GiveUp, Wait };

  explicit InterfaceLock(Busy busy) {
    if (owner_.load(std::memory_order_relaxed) == std::this_thread::get_id()) {
      entered_ = busy == Wait;
      return;
    }
    if (busy == Wait) {
      mutex_.lock();
    } else if (!mutex_.try_lock()) {
      entered_ = false;
      return;
    }
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    release_ = true;
  }
  ~InterfaceLock() {
    if (!release_) return;
    owner_.store({}, std::memory_order_relaxed);
    mutex_.unlock();
  }
  InterfaceLock(const InterfaceLock&) = delete;
  InterfaceLock& operator=(const InterfaceLock&) = delete;

  explicit operator bool() const { return entered_; }

 private:
  static inline std::mutex mutex_;
  static inline std::atomic<std::thread::id> owner_;
  bool entered_ = true, release_ = false;
};

}  // namespace kvn

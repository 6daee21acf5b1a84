// What is still in use of the tables that all models share. Objects name their entries by index, and hosts copy indexes
// from one object to the next, so nobody can count the uses of an entry. Instead, objects that may know the same entries
// are a family: what one of them asked for is used until the last of them is gone.
//
// A load makes a family. What else a call makes belongs to the family of the objects that the host gave to the call; where
// these are of two families, the two unite.
#pragma once

#include <mutex>
#include <unordered_set>

#include "kernel/object/heap.h"

namespace kvn::kernel::heap {

using Family = uint32_t;
constexpr Family kProcess = 0;  // whose objects live as long as the process

// A call of a host, with all calls within it. What is made outside of calls belongs to the process.
class Call {
 public:
  Call() : own_(current.is_running ? nullptr : &current) {
    if (own_) *own_ = {true, false, kProcess, kProcess, own_->number + 1};
  }
  ~Call() {
    if (!own_) return;
    own_->is_running = false;
    if (own_->is_member) End();
  }
  Call(const Call&) = delete;

  // It works on an object of this family, which the host gave to it.
  static void Meet(Family family) {
    if (family == current.family || family == current.last_met || family == kProcess) return;
    if (current.family == kProcess && current.is_running) current.family = family;
    else MeetAnother(family);
  }

  static uint64_t Number() { return current.number; }  // another one for each call of the thread

 private:
  struct Current {
    bool is_running, is_member;
    Family family, last_met;
    uint64_t number;
  };
  // In the header, since each function of the interface comes by.
  static inline constinit thread_local Current current{};
  static void MeetAnother(Family family);
  static void End();
  friend Family FamilyOfCall();

  Current* const own_;  // null within another call
};

struct Member {
  Object* object = nullptr;
  Family family = kProcess;
};
Member FindMember(Handle handle);  // as Find

// The family of the call uses this from now on. False outside of calls.
bool Use(uint64_t thing);
std::unordered_set<uint64_t> UsedThings();
bool HasFamilies();

// Takes an object out of its family, since a table of the process holds it.
void GiveToProcess(const Object* object);

// --- for the heap

inline constinit std::mutex mutex;
// Under the mutex, for each new object and each one that is gone.
Family Join();
void Leave(Family family);
// Null for what isn't on the heap.
Family* FamilyOf(const Object* object);

}  // namespace kvn::kernel::heap

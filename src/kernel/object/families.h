// Objects that may know the same looks: a load makes a family, whatever a call makes of an object joins that object's,
// and calls that bring two families together unite them. The tables of looks keep what a family uses until its last
// object is gone.
#pragma once

#include <vector>

#include "kernel/object/heap.h"

namespace kvn::kernel::heap {

using Family = uint32_t;
constexpr Family kProcess = 0;  // whose objects live as long as the process

// A call of a host, with all calls within it. What is made outside of calls belongs to the process.
class Call {
 public:
  Call();
  ~Call();
  Call(const Call&) = delete;

 private:
  Family family_ = kProcess, last_met_ = kProcess;
  bool holds_family_ = false;
  friend struct Families;
};

// As Find, for a handle that the host gave to the call.
Object* FindForCall(Handle handle);

// The family of what the call makes, for someone who will hear of its end.
Family FamilyOfCall();

// Takes an object out of its family, since a table of the process holds it.
void GiveToProcess(const Object* object);

// Families without any object left, of those that FamilyOfCall named, in the order in which they ended. Told once.
struct Ended {
  Family family;
  Family heir;  // the one that it united with, or kProcess for none
};
std::vector<Ended> TakeEndedFamilies();

}  // namespace kvn::kernel::heap

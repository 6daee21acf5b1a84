// The heap of every object that a host can hold a handle to.
//
// A handle is the object's address with the slot's generation in its upper bits: a null, foreign or stale handle finds
// nothing, also when the slot is in use again. Looking one up takes no lock and no search.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kvn::kernel {

class Object;

using Handle = uint64_t;

namespace heap {

void* Allocate(size_t bytes);  // throws std::bad_alloc
void Release(void* object);

// Deletes an object that nobody holds any more, and all that it alone holds. A long chain of objects doesn't cost a deep
// stack.
void Delete(Object* object);

Handle HandleOf(const Object* object);  // 0 for null
Object* Find(Handle handle);            // null unless the handle names a live object

size_t LiveCount();
// Deletes what no container holds: what hosts made or loaded and never deleted.
void DeleteFreeStanding();

}  // namespace heap
}  // namespace kvn::kernel

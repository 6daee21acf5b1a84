// Handles of the host and objects of the kernel: they turn into each other here and nowhere deeper.
#pragma once

#include <kvnlibs/base.h>

#include "kernel/object/families.h"
#include "kernel/object/object.h"

namespace kvn {

inline KVNEntityHandle HandleOf(const kernel::Object* object) {
  return reinterpret_cast<KVNEntityHandle>(kernel::heap::HandleOf(object));
}
template <class T>
KVNEntityHandle HandleOf(const kernel::Ref<T>& object) {
  return HandleOf(object.get());
}
template <class T>
KVNEntityHandle HandleOf(const kernel::Owned<T>& object) {
  return HandleOf(object.get());
}
template <class T>
KVNEntityHandle HandleOf(const kernel::Weak<T>& object) {
  return HandleOf(object.get());
}

// Null for a null, foreign or stale handle, and for an object of another kind.
template <class T = kernel::Object>
T* Find(KVNEntityHandle handle) {
  const auto [object, family] = kernel::heap::FindMember(reinterpret_cast<kernel::Handle>(handle));
  kernel::heap::Call::Meet(family);
  return kernel::As<T>(object);
}

}  // namespace kvn

// What a host holds of an engine. No model ever contains it, so it has no kind of its own among the entities.
#pragma once

#include <mutex>

#include "kernel/object/families.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class EngineObject : public Object {
 public:
  Kind kind() const override { return Kind::Object; }
  virtual int32_t public_type() const { return 0; }  // entity type code of the interface, 0 for none
};

// The one engine of its kind, until the library is terminated. All threads have the same.
template <class T>
T& OnlyOne() {
  static std::mutex mutex;
  static Weak<T> one;
  const std::lock_guard lock(mutex);
  if (!one.get()) {
    one = Make<T>().Release();
    heap::GiveToProcess(one.get());
  }
  return *one.get();
}

}  // namespace kvn::kernel

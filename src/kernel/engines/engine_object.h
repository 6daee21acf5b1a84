// What a host holds of an engine. No model ever contains it, so it has no kind of its own among the entities.
#pragma once

#include "kernel/object/object.h"

namespace kvn::kernel {

class EngineObject : public Object {
 public:
  Kind kind() const override { return Kind::Object; }
  virtual int32_t public_type() const { return 0; }  // entity type code of the interface, 0 for none
};

}  // namespace kvn::kernel

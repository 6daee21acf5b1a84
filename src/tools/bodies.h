// Bodies that a host hands to the tools, with their places.
#pragma once

#include "frame/convert.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/model/items.h"

namespace kvn {

inline kernel::Matrix4x4 MatrixFromHost(const double* numbers) {
  kernel::Matrix4x4 matrix;
  if (numbers) std::copy_n(numbers, 16, matrix.m.begin());
  return matrix;
}

// B-rep and poly B-rep models only.
inline kernel::RepresentationItem& NeedBody(KVNEntityHandle handle,
                                            KVNResultCode when_other = KVN_INVALID_ENTITY_TYPE) {
  auto& item = Need<kernel::RepresentationItem>(handle, KVN_INVALID_ENTITY_NULL, when_other);
  Require(kernel::Is<kernel::BrepModel>(&item) || kernel::Is<kernel::PolyBrepModel>(&item), when_other);
  return item;
}

template <class T>
T& NeedEngine(KVNEntityHandle handle) {
  Require(handle, KVN_INVALID_ENTITY_NULL);
  T* const engine = dynamic_cast<T*>(Find<kernel::Object>(handle));
  Require(engine, KVN_INVALID_ENTITY_TYPE);
  return *engine;
}

}  // namespace kvn

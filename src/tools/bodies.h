// Bodies that a host hands to the tools, with their places.
#pragma once

#include "frame/convert.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/model/items.h"
#include "kernel/model/parsed_data.h"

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

// An item or model with a body that nobody made geometry of can't be worked on.
template <class T>
void RefuseParsedData(const T& entity) {
  Require(!kernel::IsOnlyParsedData(entity), KVN_INCOMPATIBLE_FUNCTION_WITH_KEEP_PARSED_ENTITY_MODE);
}
inline void RefuseParsedData(std::span<const KVNEntityHandle> items) {
  for (KVNEntityHandle handle : items)
    if (const auto* const item = Find<kernel::RepresentationItem>(handle)) RefuseParsedData(*item);
}

// The host hears of a break by its own code.
template <class Work>
auto Breakable(Work&& work) {
  try {
    return work();
  } catch (const Interrupted&) {
    throw Refused{KVN_BREAK};
  }
}

template <class T>
T& NeedEngine(KVNEntityHandle handle) {
  Require(handle, KVN_INVALID_ENTITY_NULL);
  T* const engine = dynamic_cast<T*>(Find<kernel::Object>(handle));
  Require(engine, KVN_INVALID_ENTITY_TYPE);
  return *engine;
}

}  // namespace kvn

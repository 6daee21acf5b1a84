// Values, texts and arrays on their way between kernel objects and interface structures.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include <kvnlibs/shared.h>

#include "base/text.h"
#include "frame/entry.h"
#include "kernel/geometry/vector.h"

namespace kvn {

// --- values; the structures come out whole, sizes included

inline KVNVector3dData ToHost(kernel::Vec3 v) { return {sizeof(KVNVector3dData), v.x, v.y, v.z}; }
inline KVNVector2dData ToHost(kernel::Vec2 v) { return {sizeof(KVNVector2dData), v.x, v.y}; }
inline KVNIntervalData ToHost(kernel::Interval i) { return {sizeof(KVNIntervalData), i.min, i.max}; }
inline KVNDomainData ToHost(const kernel::Domain& d) {
  return {sizeof(KVNDomainData), ToHost(kernel::Vec2{d.u.min, d.v.min}), ToHost(kernel::Vec2{d.u.max, d.v.max})};
}
inline KVNBoundingBoxData ToHost(const kernel::Box& b) {
  return {sizeof(KVNBoundingBoxData), ToHost(b.min), ToHost(b.max)};
}

inline kernel::Vec3 FromHost(const KVNVector3dData& v) { return {v.m_dX, v.m_dY, v.m_dZ}; }
inline kernel::Vec2 FromHost(const KVNVector2dData& v) { return {v.m_dX, v.m_dY}; }
inline kernel::Interval FromHost(const KVNIntervalData& i) { return {i.m_dMin, i.m_dMax}; }
inline kernel::Domain FromHost(const KVNDomainData& d) {
  return {{d.m_sMin.m_dX, d.m_sMax.m_dX}, {d.m_sMin.m_dY, d.m_sMax.m_dY}};
}
inline kernel::Box FromHost(const KVNBoundingBoxData& b) { return {FromHost(b.m_sMin), FromHost(b.m_sMax)}; }

KVNMiscCartesianTransformationData ToHost(const kernel::Frame& frame);  // with its behaviour bits
// A structure without origin, axes and behaviour stands for the identity. Axes that aren't orthogonal and of unit
// length are refused.
kernel::Frame FromHost(const KVNMiscCartesianTransformationData& data);
// The same for transformations that stand on their own, where the mirror bit decides whether they mirror.
kernel::Frame TransformationFromHost(const KVNMiscCartesianTransformationData& data);

// --- memory for the host; each throws std::bad_alloc when there is none

template <class T>
T* AllocateArray(size_t count) {
  if (count == 0) return nullptr;
  auto* array = static_cast<T*>(AllocateZeroed(count * sizeof(T)));
  if (!array) throw std::bad_alloc();
  return array;
}

inline char* CopyText(std::string_view text) {
  char* copy = AllocateArray<char>(text.size() + 1);
  std::memcpy(copy, text.data(), text.size());
  return copy;
}
// Null for an empty text.
inline char* CopyNonEmptyText(std::string_view text) { return text.empty() ? nullptr : CopyText(text); }

// Copies a range into a new array of the structure and sets its count. The element of the host is made by convert.
template <class Range, class T, class Count, class Convert>
void CopyArray(const Range& range, T*& array, Count& count, Convert&& convert) {
  array = AllocateArray<T>(std::size(range));
  count = static_cast<Count>(std::size(range));  // first, so that a failure on the way releases all
  std::transform(std::begin(range), std::end(range), array, convert);
}
// Plain values; nothing can fail on the way, so that the compiler may copy many at once.
template <class Range, class T, class Count>
void CopyArray(const Range& range, T*& array, Count& count) {
  array = AllocateArray<T>(std::size(range));
  std::transform(std::begin(range), std::end(range), array, [](auto element) { return static_cast<T>(element); });
  count = static_cast<Count>(std::size(range));
}
template <class Range, class Count>
void CopyHandles(const Range& range, KVNEntityHandle*& array, Count& count) {
  CopyArray(range, array, count, [](const auto& object) { return HandleOf(object); });
}
template <class Range, class Count>
void CopyTexts(const Range& range, char**& array, Count& count) {
  CopyArray(range, array, count, [](const auto& text) { return CopyText(text); });
}

// --- texts from the host: null is empty, and bytes that aren't UTF-8 become it

inline std::string TextFromHost(const char* text) { return text ? ToUtf8(text) : std::string(); }

// The same for an array of structures, each filled by fill(element, structure).
template <class Range, class T, class Count, class Fill>
void FillArray(const Range& range, T*& array, Count& count, Fill&& fill) {
  array = AllocateArray<T>(std::size(range));
  count = static_cast<Count>(std::size(range));  // first, so that a failure on the way releases all
  for (T* structure = array; const auto& element : range) {
    if constexpr (requires { structure->m_usDataSize; }) SetSizes(*structure);
    fill(element, *structure++);
  }
}

// The same for an array of pointers, each to a structure that is a block of its own.
template <class Range, class T, class Count, class Fill>
void FillBlocks(const Range& range, T**& array, Count& count, Fill&& fill) {
  array = AllocateArray<T*>(std::size(range));
  count = static_cast<Count>(std::size(range));
  for (T** place = array; const auto& element : range) fill(element, *(*place++ = AllocateArray<T>(1)));
}

// A structure that goes to the host as a whole, or is released with all that it owns.
struct ReleaseBlock {
  template <class D>
  void operator()(D* data) const {
    if (data) Release(*data);
    FreeAllocated(data);
  }
};
template <class D>
using Block = std::unique_ptr<D, ReleaseBlock>;

// --- arrays from the host

// A count without an array is refused.
template <class T, class Count>
std::span<const T> ArrayOf(const T* array, Count count, KVNResultCode otherwise = KVN_INVALID_DATA) {
  Require(array || count == 0, otherwise);
  return {array, static_cast<size_t>(count)};
}

// The objects behind an array of handles, all checked before any is used. Plain pointers: see object.h.
template <class T, class Count>
std::vector<T*> ObjectsOf(const KVNEntityHandle* array, Count count, KVNResultCode when_null = KVN_INVALID_ENTITY_NULL,
                          KVNResultCode when_other = KVN_INVALID_ENTITY_TYPE) {
  std::vector<T*> objects;
  objects.reserve(count);
  for (KVNEntityHandle handle : ArrayOf(array, count)) objects.push_back(&Need<T>(handle, when_null, when_other));
  return objects;
}

// The same, leaving null handles out.
template <class T, class Count>
std::vector<T*> PresentObjectsOf(const KVNEntityHandle* array, Count count) {
  std::vector<T*> objects;
  for (KVNEntityHandle handle : ArrayOf(array, count))
    if (handle) objects.push_back(&Need<T>(handle));
  return objects;
}

// References for a container that takes the objects, once nothing can be refused any more.
template <class T>
std::vector<kernel::Ref<T>> RefsTo(const std::vector<T*>& objects) {
  return {objects.begin(), objects.end()};
}

}  // namespace kvn

// Interface data structures, described once.
//
// Which structures a structure embeds, the build reads in the headers; which memory it owns, one line says. Checking
// and restoring the size members and releasing what a Get allocated follow from that:
//
//   template <> inline constexpr std::tuple kAllocated<KVNTopoFaceData>{&KVNTopoFaceData::m_ppLoops};
//
// An array whose elements own memory too (texts, structures, pointers to structures) is named with its count, which
// several arrays may share:
//
//   template <> inline constexpr std::tuple kAllocated<KVNAttributeData>{
//       &KVNAttributeData::m_pcTitle, Elements{&KVNAttributeData::m_uiSize, &KVNAttributeData::m_asAttributes}};
//
// For plain records one table of fields drives Get and Create: see fields.h.
#pragma once

#include <kvnlibs/kvnlibs.h>

#include <cstdint>
#include <cstring>
#include <tuple>
#include <type_traits>
#include <utility>

#include "frame/callbacks.h"

namespace kvn {

// Every interface file reads the list of all embedded structures: this costs the compiler far less than a tuple each.
template <auto... member>
struct Members {
  template <class Use>
  static auto Apply(Use&& use) {
    return use(member...);
  }
};

template <class D>
inline constexpr Members<> kEmbedded{};
template <class D>
inline constexpr bool kHoldsPointers = false;
#include "embedded_structures.inc"
template <class D>
inline constexpr std::tuple<> kAllocated{};

// The embedded structures whose sizes count: all, but where hosts were never asked to set them.
template <class D>
inline constexpr auto kChecked = kEmbedded<D>;
#include "frame/unchecked_sizes.inc"

template <class D>
bool SizesMatch(const D& data) {
  return data.m_usDataSize == sizeof(D) &&
         kChecked<D>.Apply([&](auto... member) { return (SizesMatch(data.*member) && ...); });
}

template <class D>
void SetSizes(D& data) {
  data.m_usDataSize = sizeof(D);
  kEmbedded<D>.Apply([&](auto... member) { (SetSizes(data.*member), ...); });
}

template <class D>
void Reset(D& data) {
  std::memset(&data, 0, sizeof data);
  SetSizes(data);
}

// A structure ready to be handed to a Get function.
template <class D>
D Prepared() {
  D data;
  Reset(data);
  return data;
}

template <class D>
void Release(D& data);

template <class D, class Count, class T>
struct Elements {
  Count D::*count;
  T* D::*array;
};
template <class D, class Count, class T>
Elements(Count D::*, T* D::*) -> Elements<D, Count, T>;

namespace detail {

template <class D, class T>
void ReleaseMember(D& data, T* D::*member) {
  FreeAllocated(const_cast<std::remove_const_t<T>*>(std::exchange(data.*member, nullptr)));
}

template <class D, class Count, class T>
void ReleaseMember(D& data, Elements<D, Count, T> elements) {
  T* const array = std::exchange(data.*elements.array, nullptr);
  for (Count i = 0; array && i < data.*elements.count; ++i) {
    if constexpr (std::is_class_v<std::remove_pointer_t<T>> && std::is_pointer_v<T>)
      if (array[i]) Release(*array[i]);
    if constexpr (std::is_pointer_v<T>) FreeAllocated(array[i]);
    else Release(array[i]);
  }
  FreeAllocated(array);
}

}  // namespace detail

// Frees what a Get allocated; a second call finds nothing left.
template <class D>
void Release(D& data) {
  static_assert(!kHoldsPointers<D> || !std::is_same_v<decltype(kAllocated<D>), const std::tuple<>>,
                "kAllocated must be visible here, else nothing would be freed");
  std::apply([&](auto... member) { (detail::ReleaseMember(data, member), ...); }, kAllocated<D>);
  kEmbedded<D>.Apply([&](auto... member) { (Release(data.*member), ...); });
}

}  // namespace kvn

// One table for a record whose members are copied between structure and kernel object; it drives Get and Create.
//
//   constexpr Record kLight{Value{&KVNLightData::m_dIntensity, &Light::intensity},
//                           Geometry{&KVNLightData::m_sLocation, &Light::location}};
//
//   template <> inline constexpr std::tuple kAllocated<KVNLightData> = kLight.Allocated();  // where it allocates any
//
//   KVNResultCode KVNLightGet(KVNEntityHandle light, KVNLightData* data) { return Get<Light>(light, data, kLight); }
//   KVNResultCode KVNLightCreate(const KVNLightData* data, KVNEntityHandle* light) {
//     return Create(data, light, kLight.Builds<Light>());
//   }
#pragma once

#include <array>
#include <string>
#include <tuple>

#include "frame/convert.h"

namespace kvn {

// A field copies out in Get. In Create all fields Check first and Put afterwards, when nothing can be refused any more.
// Fields that allocate memory for the host name these members.
struct Unchecked {
  template <class D>
  void Check(const D&) const {}
};

namespace detail {

template <class Field>
constexpr auto AllocatedBy(const Field& field) {
  if constexpr (requires { field.Allocated(); }) return field.Allocated();
  else return std::tuple{};
}

}  // namespace detail

template <class D, class K, class A, class B>
struct Value : Unchecked {
  constexpr Value(A D::*data, B K::*kernel) : data(data), kernel(kernel) {}
  A D::*data;
  B K::*kernel;
  void Get(const K& k, D& d) const { d.*data = static_cast<A>(k.*kernel); }
  void Put(const D& d, K& k) const { k.*kernel = static_cast<B>(d.*data); }
};

// A flag that only the value 1 raises; for a Value any value but 0 does.
template <class D, class K>
struct ExactFlag : Unchecked {
  constexpr ExactFlag(uint8_t D::*data, bool K::*kernel) : data(data), kernel(kernel) {}
  uint8_t D::*data;
  bool K::*kernel;
  void Get(const K& k, D& d) const { d.*data = k.*kernel; }
  void Put(const D& d, K& k) const { k.*kernel = d.*data == 1; }
};

// An empty text reaches the host as null.
template <class D, class K>
struct Text : Unchecked {
  constexpr Text(char* D::*data, std::string K::*kernel) : data(data), kernel(kernel) {}
  char* D::*data;
  std::string K::*kernel;
  constexpr auto Allocated() const { return std::tuple{data}; }
  void Get(const K& k, D& d) const { d.*data = CopyNonEmptyText(k.*kernel); }
  void Put(const D& d, K& k) const { k.*kernel = TextFromHost(d.*data); }
};

// Vectors, intervals, domains, boxes: whatever ToHost and FromHost know.
template <class D, class K, class A, class B>
struct Geometry : Unchecked {
  constexpr Geometry(A D::*data, B K::*kernel) : data(data), kernel(kernel) {}
  A D::*data;
  B K::*kernel;
  void Get(const K& k, D& d) const { d.*data = ToHost(k.*kernel); }
  void Put(const D& d, K& k) const { k.*kernel = FromHost(d.*data); }
};

// Members that a structure numbers and the kernel keeps as one array: codes, values, texts or vectors.
//
//   Numbered{&Balloon::texts, &KVNMarkupBalloonData::m_pcText1, &KVNMarkupBalloonData::m_pcText2}
template <class D, class K, class A, class B, size_t N>
struct Numbered : Unchecked {
  template <class... Members>
  constexpr Numbered(std::array<B, N> K::*kernel, A D::*first, Members... others)
      : kernel(kernel), members{first, others...} {
    static_assert(1 + sizeof...(others) == N);
  }
  std::array<B, N> K::*kernel;
  std::array<A D::*, N> members;
  constexpr auto Allocated() const {
    if constexpr (std::is_pointer_v<A>) return members;
    else return std::tuple{};
  }
  void Get(const K& k, D& d) const {
    for (size_t i = 0; i < N; ++i) {
      const B& value = (k.*kernel)[i];
      if constexpr (std::is_same_v<B, std::string>) d.*members[i] = CopyNonEmptyText(value);
      else if constexpr (requires { ToHost(value); }) d.*members[i] = ToHost(value);
      else d.*members[i] = static_cast<A>(value);
    }
  }
  void Put(const D& d, K& k) const {
    for (size_t i = 0; i < N; ++i) {
      B& value = (k.*kernel)[i];
      if constexpr (std::is_same_v<B, std::string>) value = TextFromHost(d.*members[i]);
      else if constexpr (requires { FromHost(d.*members[i]); }) value = FromHost(d.*members[i]);
      else value = static_cast<B>(d.*members[i]);
    }
  }
};
template <class D, class K, class A, class B, size_t N, class... Members>
Numbered(std::array<B, N> K::*, A D::*, Members...) -> Numbered<D, K, A, B, N>;

// An array of plain values.
template <class D, class K, class Count, class A, class B>
struct Values {
  constexpr Values(Count D::*count, A* D::*array, std::vector<B> K::*kernel)
      : count(count), array(array), kernel(kernel) {}
  Count D::*count;
  A* D::*array;
  std::vector<B> K::*kernel;
  constexpr auto Allocated() const { return std::tuple{array}; }
  void Get(const K& k, D& d) const { CopyArray(k.*kernel, d.*array, d.*count); }
  void Check(const D& d) const { ArrayOf(d.*array, d.*count); }
  void Put(const D& d, K& k) const { (k.*kernel).assign(d.*array, d.*array + d.*count); }
};

// An array of structures that ToHost and FromHost know.
template <class D, class K, class Count, class A, class B>
struct Geometries {
  constexpr Geometries(Count D::*count, A* D::*array, std::vector<B> K::*kernel)
      : count(count), array(array), kernel(kernel) {}
  Count D::*count;
  A* D::*array;
  std::vector<B> K::*kernel;
  constexpr auto Allocated() const { return std::tuple{array}; }
  void Get(const K& k, D& d) const {
    CopyArray(k.*kernel, d.*array, d.*count, [](const B& value) { return ToHost(value); });
  }
  void Check(const D& d) const { ArrayOf(d.*array, d.*count); }
  void Put(const D& d, K& k) const {
    for (const A& value : ArrayOf(d.*array, d.*count)) (k.*kernel).push_back(FromHost(value));
  }
};

template <class D, class K, class Count>
struct Texts {
  constexpr Texts(Count D::*count, char** D::*array, std::vector<std::string> K::*kernel)
      : count(count), array(array), kernel(kernel) {}
  Count D::*count;
  char** D::*array;
  std::vector<std::string> K::*kernel;
  constexpr auto Allocated() const { return std::tuple{Elements{count, array}}; }
  void Get(const K& k, D& d) const { CopyTexts(k.*kernel, d.*array, d.*count); }
  void Check(const D& d) const { ArrayOf(d.*array, d.*count); }
  void Put(const D& d, K& k) const {
    for (const char* text : ArrayOf(d.*array, d.*count)) (k.*kernel).push_back(TextFromHost(text));
  }
};

// One object, or null. Holder is Ref, Owned or Weak.
template <class D, class K, class T, template <class> class Holder>
struct Link {
  constexpr Link(KVNEntityHandle D::*data, Holder<T> K::*kernel) : data(data), kernel(kernel) {}
  KVNEntityHandle D::*data;
  Holder<T> K::*kernel;
  void Get(const K& k, D& d) const { d.*data = HandleOf(k.*kernel); }
  void Check(const D& d) const { NeedOrNull<T>(d.*data); }
  void Put(const D& d, K& k) const {
    T* const object = Find<T>(d.*data);
    if constexpr (requires { (k.*kernel).Reset(object); }) (k.*kernel).Reset(object);
    else k.*kernel = object;
  }
  void GiveBack(K& k) const {
    if constexpr (requires { (k.*kernel).Release(); }) (k.*kernel).Release();
  }
};

template <class D, class K, class Count, class T>
struct Links {
  constexpr Links(Count D::*count, KVNEntityHandle* D::*array, std::vector<kernel::Ref<T>> K::*kernel)
      : count(count), array(array), kernel(kernel) {}
  Count D::*count;
  KVNEntityHandle* D::*array;
  std::vector<kernel::Ref<T>> K::*kernel;
  constexpr auto Allocated() const { return std::tuple{array}; }
  void Get(const K& k, D& d) const { CopyHandles(k.*kernel, d.*array, d.*count); }
  void Check(const D& d) const { ObjectsOf<T>(d.*array, d.*count); }
  // Replaces the list. An entity in both lists survives.
  void Put(const D& d, K& k) const {
    const auto old = std::exchange(k.*kernel, {});
    for (KVNEntityHandle handle : ArrayOf(d.*array, d.*count)) (k.*kernel).emplace_back(&Need<T>(handle));
  }
  void GiveBack(K& k) const {
    for (auto& object : k.*kernel) object.Release();
  }
};

// A field that hosts read, but don't set.
template <class Field>
struct GetOnly : Unchecked {
  constexpr GetOnly(Field field) : field(field) {}
  Field field;
  constexpr auto Allocated() const { return detail::AllocatedBy(field); }
  template <class K, class D>
  void Get(const K& k, D& d) const {
    field.Get(k, d);
  }
  template <class D, class K>
  void Put(const D&, K&) const {}
};

// A field that only hosts written for a newer version of the interface than this know.
template <class Field>
struct Since {
  constexpr Since(int32_t version, Field field) : version(version), field(field) {}
  int32_t version;
  Field field;
  constexpr auto Allocated() const { return detail::AllocatedBy(field); }
  bool Applies() const { return GetCallerInterfaceVersion() > version; }
  template <class K, class D>
  void Get(const K& k, D& d) const {
    if (Applies()) field.Get(k, d);
  }
  template <class D>
  void Check(const D& d) const {
    if (Applies()) field.Check(d);
  }
  template <class D, class K>
  void Put(const D& d, K& k) const {
    if (Applies()) field.Put(d, k);
  }
};

template <class... Fields>
class Record {
 public:
  constexpr Record(Fields... fields) : fields_(fields...) {}

  constexpr auto Allocated() const {
    return std::apply([](const auto&... field) { return std::tuple_cat(detail::AllocatedBy(field)...); }, fields_);
  }

  template <class K, class D>
  void operator()(const K& kernel, D& data) const {
    std::apply([&](const auto&... field) { (field.Get(kernel, data), ...); }, fields_);
  }
  template <class D>
  void Check(const D& data) const {
    std::apply([&](const auto&... field) { (field.Check(data), ...); }, fields_);
  }
  // One field after the other: of a structure that wasn't checked, the fields before a wrong one are taken.
  template <class D, class K>
  void PutEach(const D& data, K& kernel) const {
    std::apply([&](const auto&... field) { (field.Put(data, kernel), ...); }, fields_);
  }
  template <class D, class K>
  void Put(const D& data, K& kernel) const {
    Check(data);
    PutEach(data, kernel);
  }
  // For records that can still be refused when they are put together: complete throws then, and the free-standing
  // objects that the record had taken stay alive for the host.
  template <class D, class K, class Complete>
  void Put(const D& data, K& kernel, Complete&& complete) const {
    Put(data, kernel);
    try {
      complete();
    } catch (...) {
      std::apply([&](const auto&... field) { (GiveBack(field, kernel), ...); }, fields_);
      throw;
    }
  }
  template <class K>
  auto Builds() const {
    return [this](const auto& data) {
      auto object = kernel::Make<K>();
      this->Put(data, *object);
      return object;
    };
  }

 private:
  template <class Field, class K>
  static void GiveBack(const Field& field, K& kernel) {
    if constexpr (requires { field.GiveBack(kernel); }) field.GiveBack(kernel);
  }

  std::tuple<Fields...> fields_;
};

}  // namespace kvn

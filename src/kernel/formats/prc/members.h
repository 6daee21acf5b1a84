// Plain members of any type, one after the other, as user data has them.
//
// A structure or class is described once, for both directions, beside the code that needs it:
//
//   template <class M> void MembersOf(M& members, DimensionExtremity& e) { members(e.flag, e.values); }
#pragma once

#include <map>
#include <optional>
#include <variant>

#include "kernel/formats/prc/entities.h"

namespace kvn::kernel::prc {

template <class S>
class Members {
 public:
  explicit Members(S& s) : s(s) {}

  template <class... Ts>
  void operator()(Ts&... members) {
    (Put(members), ...);
  }

  S& s;

 private:
  void Put(bool& v) { s.Bit(v); }
  void Put(uint8_t& v) { s.Byte(v); }
  void Put(uint16_t& v) { s.Uint(v); }
  void Put(uint32_t& v) { s.Uint(v); }
  void Put(int32_t& v) { s.Int(v); }
  void Put(double& v) { s.Double(v); }
  void Put(std::string& v) { s.Text(v); }
  void Put(Vec2& v) { s.Vector2(v); }
  void Put(Vec3& v) { s.Vector(v); }
  void Put(Frame& v) { Placed(s, v); }
  template <class T, size_t N>
  void Put(std::array<T, N>& v) {
    for (T& value : v) Put(value);
  }
  template <class T>
  void Put(std::optional<T>& v) {
    s.Optional(v, [&](T& value) { Put(value); });
  }
  template <class T>
  void Put(std::vector<T>& v) {
    s.List(v, 1, [&](T& value) { Put(value); });
  }
  template <class K, class T>
  void Put(std::map<K, T>& v) {
    size_t count = s.Count(v.size(), 2);
    if constexpr (S::kReads) {
      for (; count > 0; --count) {
        K key{};
        Put(key);
        Put(v[key]);
      }
    } else {
      for (auto& [key, value] : v) {
        K copy = key;
        Put(copy), Put(value);
      }
    }
  }
  template <class T>
  void Put(T& v) {
    if constexpr (std::is_enum_v<T>) {
      uint32_t code = static_cast<uint32_t>(v);
      Put(code);
      v = static_cast<T>(code);
    } else {
      MembersOf(*this, v);
    }
  }
};

}  // namespace kvn::kernel::prc

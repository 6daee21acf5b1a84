// What is left of the bytes of a file, read value by value.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <string_view>
#include <vector>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel {

// How many there are of something, as a file says: no more than there is room for.
inline size_t CheckedCount(double count, size_t most) {
  const size_t whole = count >= 0 && count <= static_cast<double>(most) ? static_cast<size_t>(count) : 0;
  if (static_cast<double>(whole) != count) throw Unreadable{"a list ends too early"};
  return whole;
}

// Throws Unreadable where they end too early.
class Bytes {
 public:
  explicit Bytes(std::string_view rest, bool has_high_byte_first = false)
      : rest_(rest), has_high_byte_first_(has_high_byte_first) {}

  size_t left() const { return rest_.size(); }
  std::string_view rest() const { return rest_; }
  std::string_view Take(size_t size) {
    if (size > rest_.size()) throw Unreadable{"it ends too early"};
    const std::string_view taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }
  void Pass(size_t size) { Take(size); }

  template <class T>
  T Get() {
    std::array<char, sizeof(T)> bytes;
    std::memcpy(bytes.data(), Take(sizeof(T)).data(), sizeof(T));
    if (has_high_byte_first_) std::ranges::reverse(bytes);
    return std::bit_cast<T>(bytes);
  }
  // How many there are of something that takes so many bytes at least.
  size_t Count(size_t size_of_each) { return CheckedCount(Get<uint32_t>(), rest_.size() / size_of_each); }
  template <class T>
  std::vector<T> List(size_t count) {
    std::vector<T> values(CheckedCount(static_cast<double>(count), rest_.size() / sizeof(T)));
    for (T& value : values) value = Get<T>();
    return values;
  }
  template <class T>
  std::vector<T> List() {
    return List<T>(Count(sizeof(T)));
  }

 private:
  std::string_view rest_;
  bool has_high_byte_first_;
};

}  // namespace kvn::kernel

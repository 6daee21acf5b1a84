// Numbers and texts as they stand in a file.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "base/text.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::jt {

// Thrown for what can't be as the format has it. It costs the piece that is being read, not the file.
struct Damage {};

// What all pieces of a file have in common.
struct Layout {
  int major = 9, minor = 0;
  bool has_high_byte_first = false;
};

class Bytes {
 public:
  // The allowance is for what arrays unpack to: a few bits can stand for any number of equal values.
  Bytes(std::string_view bytes, const Layout& layout, Allowance& allowance)
      : bytes_(bytes), layout_(&layout), allowance_(&allowance) {}

  const Layout& layout() const { return *layout_; }
  size_t left() const { return bytes_.size(); }
  void Allow(size_t size) const {
    if (!allowance_->Take(size)) throw Damage{};
  }

  template <class T>
  T Get() {
    std::array<char, sizeof(T)> bytes;
    std::memcpy(bytes.data(), Take(sizeof(T)).data(), sizeof(T));
    if (layout_->has_high_byte_first) std::ranges::reverse(bytes);
    return std::bit_cast<T>(bytes);
  }
  uint8_t U8() { return Get<uint8_t>(); }
  uint16_t U16() { return Get<uint16_t>(); }
  int32_t I32() { return Get<int32_t>(); }
  uint32_t U32() { return Get<uint32_t>(); }
  uint64_t U64() { return Get<uint64_t>(); }
  float F32() { return Get<float>(); }
  double F64() { return Get<double>(); }
  Vec3 Point() {
    const float x = F32(), y = F32();
    return {x, y, F32()};
  }
  // Nearly everything has a version of its own.
  uint32_t Version() { return layout_->major >= 10 ? U8() : U16(); }

  std::string_view Take(size_t size) {
    if (size > bytes_.size()) throw Damage{};
    const std::string_view taken = bytes_.substr(0, size);
    bytes_.remove_prefix(size);
    return taken;
  }
  Bytes Part(size_t size) { return {Take(size), *layout_, *allowance_}; }

  // How many there are of something that takes so many bytes at least.
  size_t Count(size_t size_of_each) {
    const int32_t count = I32();
    if (count < 0 || static_cast<size_t>(count) > bytes_.size() / size_of_each) throw Damage{};
    return static_cast<size_t>(count);
  }
  template <class T>
  std::vector<T> List(size_t count) {
    if (count > bytes_.size() / sizeof(T)) throw Damage{};
    std::vector<T> values(count);
    for (T& value : values) value = Get<T>();
    return values;
  }
  template <class T>
  std::vector<T> List() {
    return List<T>(Count(sizeof(T)));
  }

  std::string Text() {
    std::u16string text(Count(2), u'\0');
    for (char16_t& character : text) character = Get<char16_t>();
    text.resize(std::min(text.find(u'\0'), text.size()));
    return Utf16ToUtf8(text).value_or("");
  }
  std::string NarrowText() {
    const std::string_view text = Take(Count(1));
    return ToUtf8(text.substr(0, text.find('\0')));
  }

 private:
  std::string_view bytes_;
  const Layout* layout_;
  Allowance* allowance_;
};

}  // namespace kvn::kernel::jt

// Numbers and texts as they stand in a file.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "base/text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::jt {

// What all pieces of a file have in common.
struct Layout {
  int major = 9, minor = 0;
  bool has_high_byte_first = false;
};

class Bytes : public kernel::Bytes {
 public:
  // The allowance is for what arrays unpack to: a few bits can stand for any number of equal values.
  Bytes(std::string_view bytes, const Layout& layout, Allowance& allowance)
      : kernel::Bytes(bytes, layout.has_high_byte_first), layout_(&layout), allowance_(&allowance) {}

  const Layout& layout() const { return *layout_; }
  Allowance& allowance() const { return *allowance_; }
  void Allow(size_t size) const {
    if (!allowance_->Take(size)) throw Unreadable{};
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
  Bytes Part(size_t size) { return {Take(size), *layout_, *allowance_}; }

  std::string Text() {
    const auto letters = List<char16_t>();
    return Utf16ToUtf8({letters.begin(), std::ranges::find(letters, u'\0')}).value_or("");
  }
  std::string NarrowText() {
    const std::string_view text = Take(Count(1));
    return ToUtf8(text.substr(0, text.find('\0')));
  }

 private:
  const Layout* layout_;
  Allowance* allowance_;
};

}  // namespace kvn::kernel::jt

// Numbers and texts that follow each other.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/stored_text.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::inventor {

// What lies behind the end is zero.
inline uint32_t Whole(std::string_view bytes, size_t at) { return LittleEndian<uint32_t>(bytes, at); }

class Fields {
 public:
  Fields(std::string_view bytes, size_t at) : bytes_(bytes), at_(at) {}

  uint32_t Number() {
    at_ += 4;
    return Whole(bytes_, at_ - 4);
  }
  std::string Text() { return FromUtf16(Letters()); }
  // Two bytes for each.
  std::string_view Letters() {
    const size_t length = Number();
    if (at_ > bytes_.size() || length > (bytes_.size() - at_) / 2) {
      at_ = bytes_.size() + 1;
      return {};
    }
    at_ += 2 * length;
    return bytes_.substr(at_ - 2 * length, 2 * length);
  }
  void Pass(size_t size) { at_ += size; }
  // Behind the mark of a list; it has two more numbers unless it is empty.
  std::vector<uint32_t> List(size_t numbers_of_each = 1) {
    Pass(4);
    const uint32_t count = Number();
    if (count > 0) Pass(8);
    std::vector<uint32_t> numbers;
    while (numbers.size() < numbers_of_each * count && at_ < bytes_.size()) numbers.push_back(Number());
    return numbers;
  }
  size_t position() const { return at_; }
  bool AreThere() const { return at_ <= bytes_.size(); }

 private:
  const std::string_view bytes_;
  size_t at_;
};

}  // namespace kvn::kernel::inventor

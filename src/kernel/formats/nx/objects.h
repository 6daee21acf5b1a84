// The streams in which NX keeps its objects: behind each other, without names for their values, and a table of where
// each begins.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/formats.h"

namespace kvn::kernel::nx {

// Reads the values of an object. Throws ReadFailure where there are none of the kind.
class ObjectInput {
 public:
  // Of the object with this place in the stream, as far as others matter.
  explicit ObjectInput(std::string_view bytes, size_t at = 0, uint32_t object = kHere)
      : bytes_(bytes), at_(at), object_(object) {}

  size_t at() const { return at_; }
  uint8_t Byte() {
    if (at_ >= bytes_.size()) throw ReadFailure{};
    return static_cast<uint8_t>(bytes_[at_++]);
  }
  // One more than the number that is meant: 0 stands for none. Lists begin with their length like this.
  uint32_t Whole();
  uint32_t Object();  // one more than the place of another one; 0 for none
  double Number();
  std::string Text();
  void Name();      // a text, or the number of one that all files know
  uint64_t Mask();  // of the values that an object has: seven bits a byte

  template <class Item>
  std::vector<Item> List(Item (ObjectInput::*read)()) {
    std::vector<Item> list;
    const uint8_t is_there = Byte();
    if (!is_there) return list;
    const uint32_t count = Whole();
    if (is_there != 1 || !count || count - 1 > bytes_.size() - at_) throw ReadFailure{};
    for (uint32_t i = 1; i < count; ++i) list.push_back((this->*read)());
    return list;
  }

 private:
  uint32_t Bytes(int count) {
    uint32_t value = 0;
    while (count--) value = value << 8 | Byte();
    return value;
  }

  static constexpr uint32_t kHere = 64;  // near objects are told by how far away they are, from here on

  std::string_view bytes_;
  size_t at_;
  uint32_t object_;
};

struct ObjectPlace {
  uint32_t number;
  size_t at;
};
// In the order in which they lie. Throws ReadFailure when the stream has no such table.
std::vector<ObjectPlace> ObjectsIn(std::string_view stream);

}  // namespace kvn::kernel::nx

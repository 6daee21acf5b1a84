#include "kernel/formats/prc/huffman.h"

#include <algorithm>

namespace kvn::kernel::prc {

namespace {

// Bits in 32-bit words, the lowest first.
class Words {
 public:
  explicit Words(BitReader& bits) {
    words_.resize(bits.Count(32));
    for (uint32_t& word : words_)
      for (int shift = 0; shift < 32; shift += 8) word |= static_cast<uint32_t>(bits.Bits(8)) << shift;
    bits.Uint();  // used in the last word
  }

  bool Bit() {
    if (position_ >> 5 >= words_.size()) throw Damage();
    const bool bit = words_[position_ >> 5] >> (position_ & 31) & 1;
    ++position_;
    return bit;
  }
  uint32_t Bits(int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i) value |= static_cast<uint32_t>(Bit()) << i;
    return value;
  }
  size_t BitsLeft() const { return words_.size() * 32 - position_; }

 private:
  std::vector<uint32_t> words_;
  size_t position_ = 0;
};

class Tree {
 public:
  void Add(uint32_t code, int length, uint16_t value) {
    uint32_t node = 0;
    while (length-- > 0) {
      uint32_t next = nodes_[node].next[code >> length & 1];
      if (!next) {
        next = static_cast<uint32_t>(nodes_.size());
        nodes_[node].next[code >> length & 1] = next;
        nodes_.emplace_back();
      }
      node = next;
    }
    nodes_[node].value = value;
  }

  uint16_t Read(Words& words) const {
    uint32_t node = 0;
    do {
      node = nodes_[node].next[words.Bit()];
      if (!node) throw Damage();
    } while (nodes_[node].next[0] || nodes_[node].next[1]);
    return nodes_[node].value;
  }

 private:
  struct Node {
    uint32_t next[2] = {};
    uint16_t value = 0;
  };
  std::vector<Node> nodes_{1};
};

std::vector<uint16_t> ReadPacked(BitReader& bits, int width) {
  Words words(bits);
  const uint32_t leaves = words.Bits(width + 1);
  const int length_width = static_cast<int>(words.Bits(8));
  if (length_width > 32) throw Damage();
  Tree tree;
  for (uint32_t i = 0; i < leaves; ++i) {
    const auto value = static_cast<uint16_t>(words.Bits(width));
    const int length = static_cast<int>(words.Bits(length_width));
    if (length > 32) throw Damage();
    tree.Add(words.Bits(length), length, value);
  }
  const uint32_t count = words.Bits(32);
  if (count > words.BitsLeft()) throw Damage();
  std::vector<uint16_t> values(count);
  for (uint16_t& value : values) value = tree.Read(words);
  return values;
}

int32_t Signed(BitReader& bits, int width) {
  if (width < 0 || width > 32) throw Damage();
  const bool negative = bits.Bit();
  const auto value = static_cast<int32_t>(bits.Bits(std::max(width - 1, 0)));
  return negative ? -value : value;
}

}  // namespace

std::vector<uint16_t> ReadArray(BitReader& bits, int width, bool is_short, Packing packing) {
  const bool is_packed = packing == Packing::Stored ? bits.Bit() : packing == Packing::Packed;
  if (is_packed) return ReadPacked(bits, width);
  std::vector<uint16_t> values(bits.Count(is_short ? 16 : 8));
  for (uint16_t& value : values) {
    value = static_cast<uint16_t>(bits.Bits(8));
    if (is_short) value = static_cast<uint16_t>(value | bits.Bits(8) << 8);
  }
  return values;
}

std::vector<int32_t> ReadIntegers(BitReader& bits) {
  std::vector<int32_t> values;
  for (const uint16_t width : ReadArray(bits, 6)) values.push_back(width ? Signed(bits, width) : 0);
  return values;
}

std::vector<int32_t> ReadIndexes(BitReader& bits, Packing packing) {
  std::vector<int32_t> values;
  int width = 0;
  uint32_t value = 0;  // may run over in a damaged file
  for (const uint16_t change : ReadArray(bits, 6, false, packing)) {
    width += change & 32 ? (change & 63) - 64 : change & 63;
    values.push_back(static_cast<int32_t>(value += static_cast<uint32_t>(Signed(bits, width))));
  }
  return values;
}

}  // namespace kvn::kernel::prc

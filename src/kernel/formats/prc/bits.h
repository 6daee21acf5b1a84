// The bit stream inside a section: numbers and texts without alignment, the most significant bit first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::prc {

class BitWriter {
 public:
  BitWriter() : bytes_(64, '\0') {}

  // The lowest bits of the value, at most 56; the others must be 0.
  void Bits(uint64_t value, int count) {
    pending_ = pending_ << count | value;
    used_ += count;
    if (size_ + 8 > bytes_.size()) bytes_.resize(bytes_.size() * 2);
    const uint64_t word = __builtin_bswap64(pending_ << ((64 - used_) & 63));
    std::memcpy(bytes_.data() + size_, &word, 8);
    size_ += used_ >> 3;
    used_ &= 7;
  }
  void Uint(uint32_t value) {
    uint64_t bits = 0;
    int count = 1;
    for (; value; value >>= 8, count += 9) bits = bits << 9 | 0x100 | (value & 0xff);
    Bits(bits << 1, count);
  }
  void Int(int32_t value);
  void Double(double value);
  void Text(std::string_view text);
  void Append(const BitWriter& other);

  size_t BitCount() const { return size_ * 8 + used_; }
  std::string_view Bytes() const { return {bytes_.data(), size_ + (used_ > 0)}; }

 private:
  std::string bytes_;
  size_t size_ = 0;  // complete bytes
  uint64_t pending_ = 0;
  int used_ = 0;  // bits of the next byte
};

// Throws Unreadable for what makes no sense.
class BitReader {
 public:
  // Behind the bytes at least kPadding more must be readable. Some writers leave out the last bytes when they are 0, so
  // a few more than there are can be read.
  static constexpr size_t kPadding = 24;
  explicit BitReader(std::string_view bytes) : data_(bytes.data()), end_(bytes.size() * 8) {}

  uint64_t Bits(int count) {  // at most 56
    if (!count) return 0;
    const uint64_t bits = Peek() >> (64 - count);
    Skip(count);
    return bits;
  }
  bool Bit() { return Bits(1); }
  uint32_t Uint() {
    const uint64_t bits = Peek();
    if (!(bits >> 63)) return Skip(1), 0;
    uint32_t value = 0;
    for (int i = 0; i < 4; ++i) {
      if (!(bits >> (63 - 9 * i) & 1)) return Skip(9 * i + 1), value;
      value |= static_cast<uint32_t>(bits >> (55 - 9 * i) & 0xff) << (8 * i);
    }
    if (bits >> 27 & 1) Refuse();
    Skip(37);
    return value;
  }
  int32_t Int();
  double Double();
  std::string Text();

  size_t position() const { return position_; }
  void MoveTo(size_t position) {
    if (position > end_ || position > block_end_) Refuse();
    position_ = position;
  }
  size_t BitsLeft() const { return position_ < end_ ? end_ - position_ : 0; }

  // While it lives, nothing but zeros comes after these bits: what later versions add to the end of a block is not
  // there in older files.
  class Block {
   public:
    Block(BitReader& bits, size_t end) : bits_(bits), outer_(bits.block_end_) { bits.block_end_ = end; }
    ~Block() { bits_.block_end_ = outer_; }
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

   private:
    BitReader& bits_;
    const size_t outer_;
  };

  // A number of things that follow, each taking some bits at least: no more than there is data for.
  uint32_t Count(size_t least_bits) {
    const uint32_t count = Uint();
    if (count * uint64_t{least_bits} > BitsLeft() + 16) Refuse();
    return count;
  }

 private:
  uint64_t Peek() const {  // at least 57 bits
    uint64_t word;
    std::memcpy(&word, data_ + (position_ >> 3), 8);
    word = __builtin_bswap64(word) << (position_ & 7);
    const size_t left = block_end_ - position_;
    return left >= 64 ? word : left == 0 ? 0 : word & ~uint64_t{0} << (64 - left);
  }
  void Skip(int count) {
    position_ += count;
    if (position_ > block_end_) position_ = block_end_;
    if (position_ > end_ + 64) Refuse();
  }

  [[noreturn]] static void Refuse();  // not inline: all that reads bits is

  const char* data_;
  size_t end_, position_ = 0, block_end_ = SIZE_MAX;
};

}  // namespace kvn::kernel::prc

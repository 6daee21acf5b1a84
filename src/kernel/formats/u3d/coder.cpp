#include "kernel/formats/u3d/coder.h"

#include <algorithm>
#include <array>

namespace kvn::kernel::u3d {
namespace {

constexpr uint32_t kLargestSymbol = 0xffff, kLargestTotal = 0x1fff;
constexpr uint32_t kLargestRange = 0x3ffe;  // above it values are plain

constexpr std::array<uint8_t, 256> kReversed = [] {
  std::array<uint8_t, 256> reversed{};
  for (int i = 0; i < 256; ++i)
    for (int bit = 0; bit < 8; ++bit)
      if (i & 1 << bit) reversed[i] |= 0x80 >> bit;
  return reversed;
}();
constexpr uint32_t Reversed16(uint32_t value) { return kReversed[value & 0xff] << 8 | kReversed[value >> 8 & 0xff]; }

}  // namespace

// --- contexts

Histogram::Histogram() {
  Resize(16);
  Count(0, 1);
}

Histogram::Slot Histogram::Of(uint32_t symbol) const {
  if (symbol >= counts_.size()) return {symbol, 0, 0};
  uint32_t below = 0;
  for (size_t i = symbol; i > 0; i &= i - 1) below += sums_[i];
  return {symbol, below, counts_[symbol]};
}

Histogram::Slot Histogram::At(uint32_t frequency) const {
  uint32_t symbol = 0, below = 0;
  for (size_t step = counts_.size() / 2; step > 0; step /= 2) {
    const uint32_t sum = below + sums_[symbol + step];
    if (sum <= frequency) symbol += static_cast<uint32_t>(step), below = sum;
  }
  return {symbol, below, counts_[symbol]};
}

void Histogram::Add(uint32_t symbol) {
  if (symbol > kLargestSymbol) return;
  if (total_ >= kLargestTotal) {
    std::vector<uint16_t> old = std::move(counts_);
    Resize(old.size());
    old[0] += 2;  // counts one more after it is halved
    for (size_t i = 0; i < old.size(); ++i)
      if (old[i] > 1) Count(static_cast<uint32_t>(i), old[i] / 2);
  }
  if (symbol >= counts_.size()) {
    const std::vector<uint16_t> old = std::move(counts_);
    Resize(std::bit_ceil(size_t{symbol} + 1));
    for (size_t i = 0; i < old.size(); ++i)
      if (old[i] > 0) Count(static_cast<uint32_t>(i), old[i]);
  }
  Count(symbol, 1);
}

void Histogram::Count(uint32_t symbol, uint32_t count) {
  counts_[symbol] += count;
  total_ += count;
  for (size_t i = size_t{symbol} + 1; i < sums_.size(); i += i & -i) sums_[i] += count;
}

void Histogram::Resize(size_t size) {
  counts_.assign(size, 0);
  sums_.assign(size, 0);
  total_ = 0;
}

// --- the interval

CoderState::Shift CoderState::Normalize() {
  const uint32_t settled = std::countl_zero(static_cast<uint16_t>(low_ ^ high_));
  low_ = low_ << settled & 0xffff;
  high_ = (high_ << settled | ((1u << settled) - 1)) & 0xffff;
  // The ends differ now. While they lie close around the middle, the next bits can't be told yet.
  const uint32_t postponed = std::countl_one(static_cast<uint16_t>((low_ & ~high_) << 1));
  low_ = low_ << postponed & 0x7fff;
  high_ = (high_ << postponed | 0x8000 | ((1u << postponed) - 1)) & 0xffff;
  return {settled, postponed};
}

Histogram& CoderState::ContextAt(uint32_t number) {
  if (number >= contexts_.size()) contexts_.resize(number + 1);
  if (!contexts_[number]) contexts_[number] = std::make_unique<Histogram>();
  return *contexts_[number];
}

// --- writing

void BlockWriter::Text(std::string_view text) {
  text = text.substr(0, 0xffff);
  U16(static_cast<uint16_t>(text.size()));
  for (const char c : text) U8(static_cast<uint8_t>(c));
}

void BlockWriter::Range(uint32_t limit, uint32_t value) {
  is_coded_ = true;
  if (limit > kLargestRange) U32(value);
  else Encode(value, 1, limit);
}

void BlockWriter::PutCoded(const char* bytes, size_t size) {
  for (size_t i = 0; i < size; ++i) Encode(kReversed[static_cast<uint8_t>(bytes[i])], 1, 256);
}

void BlockWriter::Encode(uint32_t below, uint32_t count, uint32_t total) {
  Narrow(below, count, total);
  const uint32_t before = low_;
  const auto [settled, postponed] = Normalize();
  if (settled > 0) {
    const uint32_t bits = Reversed16(before), first = bits & 1;
    PutBits(first, 1);
    for (; pending_ > 0; --pending_) PutBits(!first, 1);
    PutBits(bits >> 1 & ((1u << (settled - 1)) - 1), settled - 1);
  }
  pending_ += postponed;
}

void BlockWriter::PutBits(uint64_t bits, uint32_t count) {
  bits_ |= bits << bit_count_;
  for (bit_count_ += count; bit_count_ >= 8; bit_count_ -= 8, bits_ >>= 8) bytes_.push_back(static_cast<char>(bits_));
}

std::string BlockWriter::Finish() {
  if (is_coded_) {
    U32(0);  // drives the last bits out
    if (bit_count_ > 0) PutBits(0, 8 - bit_count_);
  }
  std::string bytes = std::move(bytes_);
  *this = BlockWriter();
  return bytes;
}

// --- reading

std::string BlockReader::Text() {
  std::string text(U16(), '\0');
  if (!text.empty()) GetBytes(text.data(), text.size());
  return text;
}

void BlockReader::Skip(size_t size) {
  if (is_coded_ || size > data_.size() - position_) throw Unreadable{"a block ends too early"};
  position_ += size;
}

void BlockReader::GetBytes(char* bytes, size_t size) {
  if (!is_coded_) {
    if (size > data_.size() - position_) throw Unreadable{"a block ends too early"};
    std::memcpy(bytes, data_.data() + position_, size);
    position_ += size;
    return;
  }
  for (size_t i = 0; i < size; ++i) {
    const uint32_t value = Frequency(256);
    Take(value, 1, 256);
    bytes[i] = static_cast<char>(kReversed[value]);
  }
}

uint32_t BlockReader::Range(uint32_t limit) {
  Spend(1);
  if (!is_plain_) {
    StartCoding();
    if (limit == 0) return Adaptive(1024);
    if (limit <= kLargestRange) {
      const uint32_t value = Frequency(limit);
      Take(value, 1, limit);
      return value;
    }
  }
  const uint32_t value = U32();
  if (value >= limit && limit > 0) throw Unreadable{"a number beyond its limit"};
  return value;
}

uint32_t BlockReader::Count(size_t bytes_each) {
  const uint32_t count = U32();
  Need(count, bytes_each);
  return count;
}

void BlockReader::Need(uint64_t count, size_t bytes_each) const {
  if (count > (data_.size() - std::min(position_, data_.size())) / bytes_each)
    throw Unreadable{"a block ends too early"};
}

void BlockReader::StartCoding() {
  if (is_coded_) return;
  is_coded_ = true;
  code_ = NextBits(16);
}

void BlockReader::Take(uint32_t below, uint32_t count, uint32_t total) {
  Narrow(below, count, total);
  const auto [settled, postponed] = Normalize();
  if (settled > 0) code_ = (code_ << settled | NextBits(settled)) & 0xffff;
  if (postponed > 0) code_ = ((code_ << postponed ^ 0x8000) | NextBits(postponed)) & 0xffff;
}

uint32_t BlockReader::NextBits(uint32_t count) {
  constexpr size_t kBeyondEnd = 16;  // the last values may lean on zeros that nobody wrote
  while (bit_count_ < count) {
    if (position_ >= data_.size() + kBeyondEnd) throw Unreadable{"a block ends too early"};
    const uint64_t byte = position_ < data_.size() ? static_cast<uint8_t>(data_[position_]) : 0;
    bits_ |= byte << bit_count_;
    ++position_, bit_count_ += 8;
  }
  const uint32_t bits = Reversed16(static_cast<uint32_t>(bits_ & 0xffff)) >> (16 - count);
  bits_ >>= count, bit_count_ -= count;
  return bits;
}

}  // namespace kvn::kernel::u3d

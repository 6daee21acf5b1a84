// The data of a block: plain fields up to the first coded value, and from there on everything through one arithmetic
// coder. Plain fields are numbers with the low byte first, and texts.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::u3d {

// How often each symbol of a context has occurred. Symbol 0 announces one that is new.
class Histogram {
 public:
  struct Slot {
    uint32_t symbol, below, count;  // below: what all smaller symbols count together
  };

  Histogram();
  uint32_t total() const { return total_; }
  Slot Of(uint32_t symbol) const;
  Slot At(uint32_t frequency) const;
  void Add(uint32_t symbol);
  // Large values have none that is kept.
  static uint32_t SymbolOf(uint32_t value) { return std::min(value, 0xffffu) + 1; }

 private:
  void Count(uint32_t symbol, uint32_t count);
  void Resize(size_t size);

  std::vector<uint16_t> counts_;  // a power of two of them
  std::vector<uint16_t> sums_;    // of the same counts, as a binary indexed tree
  uint32_t total_ = 0;
};

// What both directions share.
class CoderState {
 protected:
  // Takes the interval to the share of a symbol; what its ends have in common then is settled.
  void Narrow(uint32_t below, uint32_t count, uint32_t total) {
    const uint32_t range = high_ - low_ + 1;
    high_ = low_ + range * (below + count) / total - 1;
    low_ += range * below / total;
  }
  struct Shift {
    uint32_t settled, postponed;  // bits
  };
  Shift Normalize();
  Histogram& ContextAt(uint32_t number);

  uint32_t low_ = 0, high_ = 0xffff;

 private:
  std::vector<std::unique_ptr<Histogram>> contexts_;
};

class BlockWriter : private CoderState {
 public:
  // A number, or an array of them.
  template <class T>
  void Put(const T& value) {
    char bytes[sizeof value];
    std::memcpy(bytes, &value, sizeof value);
    if (is_coded_) PutCoded(bytes, sizeof value);
    else bytes_.append(bytes, sizeof value);
  }
  void U8(uint8_t value) { Put(value); }
  void U16(uint16_t value) { Put(value); }
  void U32(uint32_t value) { Put(value); }
  template <class... Values>
  void Floats(Values... values) {
    (Put(static_cast<float>(values)), ...);
  }
  void Text(std::string_view text);
  void Bytes(std::string_view bytes) { bytes_.append(bytes); }  // among plain fields only

  // A value below the limit, all equally likely.
  void Range(uint32_t limit, uint32_t value);
  template <class T = uint32_t>
  void Adaptive(uint32_t context, T value);

  // The whole data; the writer is empty then.
  std::string Finish();

 private:
  void PutCoded(const char* bytes, size_t size);
  void Encode(uint32_t below, uint32_t count, uint32_t total);
  void PutBits(uint64_t bits, uint32_t count);

  std::string bytes_;
  bool is_coded_ = false;
  uint32_t pending_ = 0;  // bits that will be the opposite of the next one
  uint64_t bits_ = 0;     // not yet a whole byte, low bit first
  uint32_t bit_count_ = 0;
};

// Reads what a file says, whatever it says: beyond the end, and where values take more work than any real file asks for
// its size, it throws Unreadable.
class BlockReader : private CoderState {
 public:
  // Without compression all values are plain.
  BlockReader(std::string_view data, bool is_plain)
      : data_(data), is_plain_(is_plain), work_left_(kWorkPerByte * data.size() + kFreeWork) {}

  template <class T>
  T Get() {
    char bytes[sizeof(T)];
    GetBytes(bytes, sizeof bytes);
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }
  uint8_t U8() { return Get<uint8_t>(); }
  uint16_t U16() { return Get<uint16_t>(); }
  uint32_t U32() { return Get<uint32_t>(); }
  float Float() { return Get<float>(); }
  std::string Text();
  void Skip(size_t size);

  uint32_t Range(uint32_t limit);
  template <class T = uint32_t>
  uint32_t Adaptive(uint32_t context);

  // A number of things that follow, each of at least so many bytes.
  uint32_t Count(size_t bytes_each);
  void Need(uint64_t count, size_t bytes_each) const;

  // The position among plain fields.
  size_t position() const { return position_; }
  std::string_view Rest() const { return data_.substr(position_); }
  size_t size() const { return data_.size(); }

  // Work on a value beyond reading it counts too.
  void Spend(uint64_t steps) {
    if (steps > work_left_) throw Unreadable{"more work than its size allows"};
    work_left_ -= steps;
  }

 private:
  // Values that are always the same take nearly no room, but never all of them do.
  static constexpr uint64_t kWorkPerByte = 256, kFreeWork = 4096;

  void GetBytes(char* bytes, size_t size);
  void StartCoding();
  uint32_t Frequency(uint32_t total) const { return (total * (code_ - low_ + 1) - 1) / (high_ - low_ + 1); }
  void Take(uint32_t below, uint32_t count, uint32_t total);
  uint32_t NextBits(uint32_t count);  // the first one highest

  std::string_view data_;
  const bool is_plain_;
  bool is_coded_ = false;
  size_t position_ = 0;  // next byte
  uint64_t work_left_;
  uint32_t code_ = 0;
  uint64_t bits_ = 0;
  uint32_t bit_count_ = 0;
};

template <class T>
void BlockWriter::Adaptive(uint32_t context, T value) {
  is_coded_ = true;
  Histogram& histogram = ContextAt(context);
  Histogram::Slot slot = histogram.Of(Histogram::SymbolOf(value));
  if (slot.count == 0) slot = histogram.Of(0);
  Encode(slot.below, slot.count, histogram.total());
  histogram.Add(slot.symbol);
  if (slot.symbol != 0) return;
  Put(value);
  histogram.Add(Histogram::SymbolOf(value));
}

template <class T>
uint32_t BlockReader::Adaptive(uint32_t context) {
  Spend(1);
  if (is_plain_) return Get<T>();
  StartCoding();
  Histogram& histogram = ContextAt(context);
  const Histogram::Slot slot = histogram.At(Frequency(histogram.total()));
  Take(slot.below, slot.count, histogram.total());
  histogram.Add(slot.symbol);
  if (slot.symbol != 0) return slot.symbol - 1;
  const uint32_t value = Get<T>();
  histogram.Add(Histogram::SymbolOf(value));
  return value;
}

}  // namespace kvn::kernel::u3d

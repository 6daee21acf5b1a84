/*
 * Writes lists of integers in the smallest of three codecs, judged by estimated bits. Packed makes
 * that choice; PutArithmetic and PutChopped hand the lists they split off back to it one level
 * deeper, until only plain bits are left. PackDifferences first replaces values by what a guess
 * from their neighbours leaves over. PackStarts does so too, but writes a layout of its own
 * without Packed. BitText gathers the bits for all of them.
 */
#include "kernel/formats/jt/pack_integers.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace kvn::kernel::jt {
namespace {

enum Codec : uint8_t { kPlainBits = 1, kArithmetic = 3, kChopped = 4 };
// Chopped lists and rare values are lists again, but not for ever.
constexpr int kMostDepth = 3;

// Bits from the highest down, in words.
class BitText {
 public:
  void Put(uint32_t value, int count) {
    // A value may straddle two words. With 30 bits there, the three bits of 5 (101) put 10 at the
    // end of this word and 1 at the top of the next. A count of 0 adds nothing.
    for (int left = count; left > 0;) {
      if (size_ % 32 == 0) words_.push_back(0);
      const int room = 32 - static_cast<int>(size_ % 32), taken = std::min(room, left);
      const uint64_t bits = value >> (left - taken) & ((uint64_t{1} << taken) - 1);
      words_.back() |= static_cast<uint32_t>(bits << (room - taken));
      left -= taken, size_ += static_cast<size_t>(taken);
    }
  }
  size_t size() const { return size_; }
  const std::vector<uint32_t>& words() const { return words_; }

 private:
  std::vector<uint32_t> words_;
  size_t size_ = 0;
};

int WidthOf(uint32_t value) { return std::bit_width(value); }
// Negative values are folded onto the others before counting, and one bit is added for the sign: 5
// and -5 both take 4 bits, 0 and -1 take 1.
int SignedWidthOf(int32_t value) { return std::bit_width(static_cast<uint32_t>(value ^ value >> 31)) + 1; }

void PutText(Output& out, const BitText& text) {
  out.I32(static_cast<int32_t>(text.size()));
  for (const uint32_t word : text.words()) out.U32(word);
}

// --- plain bits: all values in the width of the widest

// Four bits at a time from the lowest up, each time with a bit that tells whether more follow.
void PutNibbles(BitText& text, int32_t value) {
  // The sign needs its bit within the groups: 9 has a signed width of 5 and so takes two, 9 and
  // then 0.
  int left = (SignedWidthOf(value) + 3) / 4;
  for (int shift = 0; left > 0; shift += 4)
    text.Put(static_cast<uint32_t>(value >> shift) & 15, 4), text.Put(--left > 0, 1);
}

void PutPlain(Output& out, std::span<const int32_t> values, int32_t min, int32_t max) {
  BitText text;
  text.Put(0, 1);  // one width for all
  if (out.major() >= 10) {
    PutNibbles(text, min), PutNibbles(text, max);
  } else {
    text.Put(static_cast<uint32_t>(SignedWidthOf(min)), 6), text.Put(static_cast<uint32_t>(SignedWidthOf(max)), 6);
    text.Put(static_cast<uint32_t>(min), SignedWidthOf(min)), text.Put(static_cast<uint32_t>(max), SignedWidthOf(max));
  }
  // Unsigned, because the difference of two int32_t may not fit into one. For 5, 7, 6 the width is
  // 2 and the offsets are 0, 2, 1. Equal values have width 0 and take no bits beyond min and max.
  const int width = WidthOf(static_cast<uint32_t>(max) - static_cast<uint32_t>(min));
  for (const int32_t value : values) text.Put(static_cast<uint32_t>(value) - static_cast<uint32_t>(min), width);
  out.U8(kPlainBits);
  PutText(out, text);
}

// --- arithmetic: frequent values take few bits, rare ones stand in a list of their own

struct Entry {
  int32_t value;
  uint32_t count, start;  // the latter among all counts
};

class ArithmeticCoder {
 public:
  void Put(const Entry& entry, uint32_t total) {
    // The interval from low_ to high_, both included, shrinks to the entry's share; high_ comes
    // first because it needs the old low_. An entry with start 1 and count 1 of 4 narrows
    // 0..0xffff to 0x4000..0x7fff, which gives the bits 0 and 1 and leaves the full interval
    // again.
    const uint32_t range = high_ - low_ + 1;
    high_ = low_ + range * (entry.start + entry.count) / total - 1;
    low_ += range * entry.start / total;
    for (;; low_ = low_ << 1 & 0xffff, high_ = (high_ << 1 & 0xffff) | 1) {
      if ((low_ ^ high_) & 0x8000) {
        // Here low_ begins with 01 and high_ with 10: the next bit is open, but the one after it
        // will be its opposite. It is counted in held_ and taken out, so the interval stays wider
        // than a quarter of the 16 bits.
        if (!(low_ & 0x4000) || high_ & 0x4000) return;
        ++held_, low_ &= 0x3fff, high_ |= 0x4000;
      } else {
        PutBit(high_ >> 15);
      }
    }
  }
  // Readers are always 16 bits ahead.
  const BitText& Finish() {
    // Two differing bits pick a point inside the interval, and 14 zeros fill up the 16 that a
    // reader looks ahead.
    ++held_;
    PutBit(low_ >> 14 & 1);
    text_.Put(0, 14);
    return text_;
  }

 private:
  void PutBit(uint32_t bit) {
    text_.Put(bit, 1);
    for (; held_ > 0; --held_) text_.Put(bit ^ 1, 1);
  }

  BitText text_;
  uint32_t low_ = 0, high_ = 0xffff;
  size_t held_ = 0;  // bits that the next one decides
};

// The frequent values of a list, in their order.
struct Frequencies {
  std::vector<Entry> entries;
  size_t rare = 0;  // how many of the list aren't among them
  double bits = 0;  // for all of the list, roughly
};

Frequencies FrequenciesOf(std::span<const int32_t> values, int width) {
  constexpr size_t kMostEntries = 2000;
  std::vector<int32_t> sorted(values.begin(), values.end());
  std::ranges::sort(sorted);
  const double all = static_cast<double>(values.size()), entry_bits = width + 24;
  Frequencies result;
  result.rare = values.size();
  for (size_t i = 0; i < sorted.size();) {
    const size_t end =
        static_cast<size_t>(std::upper_bound(sorted.begin() + i, sorted.end(), sorted[i]) - sorted.begin());
    // An entry has to pay for its place in the table. With 100 values of width 8, one that occurs
    // 25 times costs 25 * 2 + 32 = 82 bits against 225 as a rare one, and is kept. One that occurs
    // once is always rare.
    const double count = static_cast<double>(end - i), own_bits = count * std::log2(all / count) + entry_bits;
    if (own_bits < count * (width + 1)) result.entries.push_back({sorted[i], static_cast<uint32_t>(end - i), 0});
    i = end;
  }
  if (result.entries.size() > kMostEntries) {
    std::ranges::nth_element(result.entries, result.entries.begin() + kMostEntries, std::greater(), &Entry::count);
    result.entries.resize(kMostEntries);
    // nth_element broke the order by value, which the binary search in PutArithmetic and its
    // smallest and largest value rely on.
    std::ranges::sort(result.entries, {}, &Entry::value);
  }
  for (const Entry& entry : result.entries) {
    result.rare -= entry.count;
    result.bits += entry.count * std::log2(all / entry.count) + entry_bits;
  }
  if (result.rare > 0) {
    const double rare = static_cast<double>(result.rare);
    result.bits += rare * (std::log2(all / rare) + width) + 200;
  }
  return result;
}

std::string Packed(int major, std::span<const int32_t> values, int depth);

void PutArithmetic(Output& out, std::span<const int32_t> values, Frequencies frequencies, int depth) {
  // More than the coder can tell apart.
  constexpr uint32_t kMostCounts = 1 << 13;
  std::vector<Entry>& entries = frequencies.entries;
  // Keeps the total within kMostCounts and each count at 1 or more, so that no entry's share of
  // the interval becomes empty. With 20000 values and 3 entries the room is 8188, and a count of
  // 5000 becomes 1 + 2047 = 2048.
  const auto scaled = [&](size_t count) {
    const size_t room = kMostCounts - entries.size() - 1;
    return static_cast<uint32_t>(values.size() <= kMostCounts ? count : 1 + count * room / values.size());
  };
  uint32_t total = 0, most = 0;
  for (Entry& entry : entries) {
    entry.count = scaled(entry.count), entry.start = total;
    total += entry.count, most = std::max(most, entry.count);
  }
  const Entry escape{0, frequencies.rare ? scaled(frequencies.rare) : 0, total};
  total += escape.count, most = std::max(most, escape.count);

  ArithmeticCoder coder;
  std::vector<int32_t> rare;
  for (const int32_t value : values) {
    const auto found = std::ranges::lower_bound(entries, value, {}, &Entry::value);
    const bool is_rare = found == entries.end() || found->value != value;
    coder.Put(is_rare ? escape : *found, total);
    if (is_rare) rare.push_back(value);
  }
  out.U8(kArithmetic);
  PutText(out, coder.Finish());

  BitText table;
  const bool is_new = out.major() >= 10;
  const int32_t min = entries.empty() ? 0 : entries.front().value;
  const auto offset = [&](int32_t value) { return static_cast<uint32_t>(value) - static_cast<uint32_t>(min); };
  const auto count = static_cast<uint32_t>(entries.size() + (escape.count > 0));
  const int number_width = is_new ? 1 : WidthOf(count + 2), count_width = WidthOf(most);
  const int value_width = entries.empty() ? 1 : std::max(1, WidthOf(offset(entries.back().value)));
  table.Put(count, 16);
  if (!is_new) table.Put(static_cast<uint32_t>(number_width), 6);
  table.Put(static_cast<uint32_t>(count_width), 6);
  table.Put(static_cast<uint32_t>(value_width), is_new ? 7 : 6);
  table.Put(static_cast<uint32_t>(min), 32);
  const auto put = [&](uint32_t number, uint32_t occurrences, uint32_t value) {
    table.Put(number, number_width), table.Put(occurrences, count_width), table.Put(value, value_width);
  };
  // Numbers begin with 2, and 0 stands for all rare values; later a single bit tells these apart.
  for (uint32_t i = 0; i < entries.size(); ++i) put(is_new ? 0 : i + 2, entries[i].count, offset(entries[i].value));
  // The escape stands last, as its start is the sum of all other counts. Its number is 1 from
  // version 10 on and 0 before.
  if (escape.count > 0) put(is_new, escape.count, 0);
  // Unlike PutText this writes no length and only the bytes in use, the highest of each word
  // first: 70 bits take 9 bytes.
  for (size_t i = 0; i < (table.size() + 7) / 8; ++i)
    out.U8(static_cast<uint8_t>(table.words()[i / 4] >> (24 - i % 4 * 8)));
  // Before version 10 the list of rare values is there even when empty, as a mere count of 0.
  if (!is_new || escape.count > 0) out.Bytes(Packed(out.major(), rare, depth + 1));
}

// --- chopped: the high bits apart from the low ones, which no codec makes smaller

struct Chop {
  int high_bits = 0;
  double bits = 0;
};

Chop BestChop(std::span<const int32_t> values, int32_t min, int width) {
  Chop best{0, 1e300};
  for (const int high_bits : {4, 8}) {
    if (high_bits >= width) break;
    std::vector<uint32_t> counts(size_t{1} << high_bits);
    for (const int32_t value : values)
      ++counts[(static_cast<uint32_t>(value) - static_cast<uint32_t>(min)) >> (width - high_bits)];
    const double all = static_cast<double>(values.size());
    // Low bits count in full, high ones by how unevenly they are spread, plus their table. If the
    // width is 4 or less nothing is tried, and the 1e300 of best never wins.
    double bits = all * (width - high_bits) + 400;
    for (const uint32_t count : counts)
      if (count > 0) bits += count * std::log2(all / count) + high_bits + 24;
    if (bits < best.bits) best = {high_bits, bits};
  }
  return best;
}

void PutChopped(Output& out, std::span<const int32_t> values, int32_t min, int width, int high_bits, int depth) {
  std::vector<int32_t> high, low;
  high.reserve(values.size()), low.reserve(values.size());
  // With a width of 12 and 4 high bits, offset 0xABC becomes 0xA and 0xBC. Both lists keep the
  // order and length of the values.
  const int shift = width - high_bits;
  for (const int32_t value : values) {
    const uint32_t offset = static_cast<uint32_t>(value) - static_cast<uint32_t>(min);
    high.push_back(static_cast<int32_t>(offset >> shift));
    low.push_back(static_cast<int32_t>(offset & ((uint32_t{1} << shift) - 1)));
  }
  out.U8(kChopped);
  out.U8(static_cast<uint8_t>(high_bits));
  out.I32(min);
  out.U8(static_cast<uint8_t>(width));
  out.Bytes(Packed(out.major(), high, depth + 1));
  out.Bytes(Packed(out.major(), low, depth + 1));
}

std::string Packed(int major, std::span<const int32_t> values, int depth) {
  Output out(major);
  out.I32(static_cast<int32_t>(values.size()));
  if (values.empty()) return out.Take();
  const auto [min, max] = std::ranges::minmax(values);
  const int width = WidthOf(static_cast<uint32_t>(max) - static_cast<uint32_t>(min));
  // Readers take the range for a signed number.
  const bool is_too_wide = width == 32;
  const double plain_bits = is_too_wide ? 1e300 : static_cast<double>(values.size()) * width;
  if (depth < kMostDepth && width > 0) {
    const Frequencies frequencies = FrequenciesOf(values, width);
    const Chop chop = is_too_wide ? Chop{16, 1e299} : BestChop(values, min, width);
    // A range of 32 bits can't be written plainly, and the list of rare values may be as wide
    // again. So at the last level above the plain one such a list is chopped into halves of 16
    // bits, which always fit.
    const bool may_be_rare = !is_too_wide || depth + 1 < kMostDepth;
    if (may_be_rare && frequencies.bits < plain_bits && frequencies.bits < chop.bits) {
      PutArithmetic(out, values, frequencies, depth);
      return out.Take();
    }
    if (chop.bits < plain_bits) {
      PutChopped(out, values, min, width, chop.high_bits, depth);
      return out.Take();
    }
  }
  PutPlain(out, values, min, max);
  return out.Take();
}

template <class F>
std::vector<int32_t> Residuals(std::span<const int32_t> values, F&& expected) {
  std::vector<int32_t> result(values.begin(), values.end());
  // Differences wrap around as unsigned numbers. For PackDifferences 10, 11, 12, 13, 15, 18 become
  // 10, 11, 12, 13, 2, 3.
  for (size_t i = 4; i < values.size(); ++i)  // the first four stay as they are
    result[i] = static_cast<int32_t>(static_cast<uint32_t>(values[i]) - expected(i));
  return result;
}

}  // namespace

void PackIntegers(Output& out, std::span<const int32_t> values) { out.Bytes(Packed(out.major(), values, 0)); }

void PackDifferences(Output& out, std::span<const int32_t> values) {
  PackIntegers(out, Residuals(values, [&](size_t i) { return static_cast<uint32_t>(values[i - 1]); }));
}

void PackStarts(Output& out, std::span<const int32_t> starts) {
  // Each start is expected one step on, as far as the last: 0, 4, 8, 12, 16, 21 leave 0, 4, 8, 12,
  // 0, 1.
  const std::vector<int32_t> values =
      Residuals(starts, [&](size_t i) { return static_cast<uint32_t>(2 * starts[i - 1] - starts[i - 2]); });
  // A bit tells whether the width stays. Else bits of one kind change it by two each, and one of the other kind ends
  // them.
  BitText text;
  int width = 0;
  for (const int32_t value : values) {
    // Widths are even, as they change by two. One that is two too large stays, since changing it
    // costs bits as well. From 0 to 4 the bits are 1, then 1 1 to grow twice, then 0 to end.
    const int wanted = (SignedWidthOf(value) + 1) / 2 * 2;
    if (wanted > width || wanted < width - 2) {
      const uint32_t grows = wanted > width;
      text.Put(1, 1);
      for (; width != wanted; width += grows ? 2 : -2) text.Put(grows, 1);
      text.Put(grows ^ 1, 1);
    } else {
      text.Put(0, 1);
    }
    text.Put(static_cast<uint32_t>(value), width);
  }
  out.U8(kPlainBits);
  out.I32(static_cast<int32_t>(text.size()));
  out.I32(static_cast<int32_t>(values.size()));
  out.I32(static_cast<int32_t>(text.words().size()));
  for (const uint32_t word : text.words()) out.U32(word);
}

}  // namespace kvn::kernel::jt

/*
 * Unpacks lists of integers and reals in the layouts that the versions of the format use.
 * ReadIntegers and ReadReals choose a packet reader, which reads the header and turns the code
 * words into bits. These are then cut into fields, or go through Decoded to an arithmetic or
 * Huffman decoder that works with the counts of a Context. Escaped values, split bits and places
 * among recent values come from further packets, so the readers call each other. Input that fails
 * a check throws Unreadable, and integers are at last added to what was expected from those
 * before.
 */
#include "kernel/formats/jt/packets.h"

#include <limits>

namespace kvn::kernel::jt {
namespace {

// Depths 0 to 8 pass, so nine packets can stand one in another; a damaged file can't recurse
// without end.
constexpr int kDeepest = 8;  // what one packet leaves out stands in another

// Bits from the highest of the first byte on.
class Bits {
 public:
  explicit Bits(std::string_view bytes, size_t count = std::numeric_limits<size_t>::max())
      : bytes_(bytes), end_(std::min(count, 8 * bytes.size())) {}

  // OrZeros can run past the end, and without the minimum the difference would wrap.
  size_t left() const { return end_ - std::min(at_, end_); }
  size_t BytesTaken() const { return (at_ + 7) / 8; }

  uint32_t Unsigned(uint32_t width) {
    if (width > 32 || width > left()) throw Unreadable{};
    return Next(width);
  }
  int32_t Signed(uint32_t width) { return Extended(Unsigned(width), width); }
  // The lower half first.
  uint64_t Wide(uint32_t width) {
    // The first 32 bits read are the low ones: a width of 40 takes 32 bits and then 8 that go
    // above them. Widths over 64 throw in Unsigned.
    if (width <= 32) return Unsigned(width);
    const uint64_t lower = Unsigned(32);
    return lower | uint64_t{Unsigned(width - 32)} << 32;
  }
  uint32_t OrZeros(uint32_t width) { return Next(width); }  // behind the end

  static int32_t Extended(uint32_t value, uint32_t width) {
    // A shift by 32 would be undefined, hence the early return. With width 4, 13 goes to the top
    // and comes back as -3, since the shift to the right copies the sign.
    if (width == 0) return 0;
    const uint32_t unused = 32 - width;
    return static_cast<int32_t>(value << unused) >> unused;
  }

 private:
  uint32_t Next(uint32_t width) {
    // Up to 32 bits touch at most five bytes, which fit in 64 bits. From bit 3 with width 7 two
    // bytes are loaded, 6 bits shifted out and 7 kept. Bytes behind the last count as zero.
    uint64_t value = 0;
    const size_t first = at_ / 8, last = (at_ + width + 7) / 8;
    for (size_t i = first; i < last; ++i)
      value = value << 8 | (i < bytes_.size() ? static_cast<uint8_t>(bytes_[i]) : 0);
    value >>= 8 * last - (at_ + width);
    at_ += width;
    return static_cast<uint32_t>(value & ((uint64_t{1} << width) - 1));
  }

  std::string_view bytes_;
  size_t at_ = 0, end_;
};

// How often values occur: the more often, the fewer bits they take. An escape stands for all that are rare.
struct Context {
  struct Entry {
    int64_t value = 0;
    uint32_t count = 0, end = 0;  // end: what all up to this one count together
    uint32_t next = 0;            // the context of the value behind it
    bool is_escape = false;
    int32_t symbol = 0;
  };

  // Finds the first entry whose end is above place. Counts 3, 0, 5 give ends 3, 3, 8: place 2
  // belongs to the first, place 3 to the third, and the one with count 0 is never found.
  const Entry& At(uint32_t place) const {
    const auto found = std::ranges::upper_bound(entries, place, {}, &Entry::end);
    if (found == entries.end()) throw Unreadable{};
    return *found;
  }
  uint32_t Total() const { return entries.empty() ? 0 : entries.back().end; }

  std::vector<Entry> entries;
};
using Contexts = std::vector<Context>;

struct Widths {
  uint32_t symbol = 0, count = 0, value = 0, next = 0;
  uint32_t All() const { return symbol + count + value + next; }
};

Context ReadEntries(Bits& bits, size_t count, const Widths& widths, int64_t least, bool has_flag) {
  constexpr int32_t kEscape = -2;
  // Comes before the resize, so that a damaged count can't claim more entries than there are bits
  // for. Entries without any width count as one bit.
  if (count > bits.left() / std::max(widths.All(), 1u)) throw Unreadable{};
  Context context;
  context.entries.resize(count);
  uint64_t sum = 0;
  for (Context::Entry& entry : context.entries) {
    const uint32_t symbol = bits.Unsigned(widths.symbol);
    // Symbols are stored two higher than they are, so a stored 0 is the escape. With has_flag it
    // is the other way round: 0 is an ordinary value.
    entry.symbol = static_cast<int32_t>(symbol) - 2;
    entry.is_escape = has_flag ? symbol != 0 : entry.symbol == kEscape;
    entry.count = bits.Unsigned(widths.count);
    entry.value = static_cast<int64_t>(bits.Wide(widths.value) + static_cast<uint64_t>(least));
    entry.next = bits.Unsigned(widths.next);
    sum += entry.count;
    // The arithmetic decoder multiplies a range of up to 65536 by this sum, and with 65535 that
    // still fits in 32 bits.
    if (sum > 0xffff) throw Unreadable{};
    entry.end = static_cast<uint32_t>(sum);
  }
  return context;
}

Contexts ReadContexts(Bytes& in, int major, bool is_wide = false) {
  const size_t count = major == 8 ? in.U8() : 1;
  // How long the table is shows only after reading it, so a copy reads ahead, and in then moves on
  // by the bytes taken, a begun one included.
  Bytes ahead = in;
  Bits bits(ahead.Take(ahead.left()));
  Contexts contexts;
  for (size_t i = 0; i < count; ++i) {
    const size_t entries = bits.Unsigned(major == 8 ? 32 : 16);
    Widths widths;
    widths.symbol = major >= 10 ? 1 : bits.Unsigned(6);
    widths.count = bits.Unsigned(6);
    // Values stand only in the first context, and next only in version 8. Elsewhere the width
    // stays 0, which reads as 0 and takes no bits.
    if (i == 0) widths.value = bits.Unsigned(major >= 10 ? 7 : 6);
    if (major == 8) widths.next = bits.Unsigned(6);
    const int64_t least = i > 0 ? 0 : is_wide ? static_cast<int64_t>(bits.Wide(64)) : bits.Signed(32);
    contexts.push_back(ReadEntries(bits, entries, widths, least, major >= 10));
    if (i == 0) continue;
    // Only the first knows the values of its symbols.
    for (Context::Entry& entry : contexts[i].entries)
      for (const Context::Entry& known : contexts[0].entries)
        if (known.symbol == entry.symbol) entry.value = known.value;
  }
  // The decoders use next as an index without testing it again.
  for (const Context& context : contexts)
    for (const Context::Entry& entry : context.entries)
      if (entry.next >= count) throw Unreadable{};
  in.Take(bits.BytesTaken());
  return contexts;
}

// Both coders of symbols. An escape takes the next of the values that stand elsewhere; in the second context it only
// leads back.
template <class T, class Decoder>
std::vector<T> Decoded(Decoder&& decoder, size_t symbols, size_t values, const std::vector<T>& others) {
  // There can be more symbols than values, since an escape in the second context adds nothing. The
  // test in each round stops a damaged file from giving more values than announced.
  std::vector<T> result;
  result.reserve(values);
  uint32_t context = 0;
  size_t next_other = 0;
  for (size_t i = 0; i < symbols; ++i) {
    const Context::Entry& entry = decoder.Next(context);
    if (!entry.is_escape) {
      result.push_back(static_cast<T>(entry.value));
    } else if (context == 0) {
      if (next_other == others.size()) throw Unreadable{};
      result.push_back(others[next_other++]);
    }
    if (result.size() > values) throw Unreadable{};
    context = entry.next;
  }
  return result;
}

class ArithmeticDecoder {
 public:
  ArithmeticDecoder(Bits bits, const Contexts& contexts) : bits_(bits), contexts_(contexts), code_(bits_.OrZeros(16)) {}

  const Context::Entry& Next(uint32_t number) {
    const Context& context = contexts_[number];
    const uint32_t total = context.Total(), range = high_ - low_ + 1;
    if (total == 0 || code_ < low_ || code_ > high_) throw Unreadable{};
    // Scales the code to a place among the counts. With the full range, counts 3 and 1 and code
    // 32768 this is 131075 / 65536 = 2, so the first entry is meant. high_ then becomes 49151; it
    // is set first because it needs the old low_.
    const Context::Entry& entry = context.At(((code_ - low_ + 1) * total - 1) / range);
    high_ = low_ + range * entry.end / total - 1;
    low_ += range * (entry.end - entry.count) / total;
    while (true) {
      if (((high_ ^ low_) & kTop) != 0) {
        if ((low_ & kSecond) == 0 || (high_ & kSecond) != 0) break;
        // Here low_ begins with 01 and high_ with 10, so the top bit isn't settled although they
        // are close. Taking out the second bit turns 0x7ffe and 0x8001 into 0x7ffc and 0x8003
        // after the shift.
        code_ ^= kSecond, low_ &= kSecond - 1, high_ |= kSecond;  // or the range would become too narrow
      }
      low_ = low_ << 1 & kAll;
      high_ = (high_ << 1 & kAll) | 1;
      code_ = (code_ << 1 & kAll) | bits_.OrZeros(1);
    }
    return entry;
  }

 private:
  static constexpr uint32_t kAll = 0xffff, kTop = 0x8000, kSecond = 0x4000;
  // Declared before code_, which the constructor fills from it.
  Bits bits_;
  const Contexts& contexts_;
  uint32_t low_ = 0, high_ = kAll, code_;
};

class HuffmanDecoder {
 public:
  HuffmanDecoder(Bits bits, const Contexts& contexts) : bits_(bits), contexts_(contexts) {
    for (const Context& context : contexts) trees_.push_back(TreeOf(context));
  }

  const Context::Entry& Next(uint32_t number) {
    const Tree& tree = trees_[number];
    // A tree of one entry is all root, so its value takes no bits.
    size_t node = tree.size() - 1;
    while (tree[node].entry < 0) node = tree[node].below[bits_.Unsigned(1)];
    return contexts_[number].entries[static_cast<size_t>(tree[node].entry)];
  }

 private:
  struct Node {
    uint64_t count;
    int64_t entry;  // -1 for a fork
    size_t below[2] = {};
  };
  using Tree = std::vector<Node>;  // the root is the last

  // Among equal counts the order of this very heap decides, so no other will do.
  class Heap {
   public:
    explicit Heap(const Tree& tree) : tree_(tree) {}
    size_t size() const { return nodes_.size(); }

    void Add(size_t node) {
      nodes_.push_back(node);
      size_t at = nodes_.size();  // from 1 on, as below
      // A new node stays below its equals, while Take lets the last node sink past them and
      // prefers the left of two equal children. Changing any of this would join other nodes first
      // and give other codes.
      for (; at > 1 && CountAt(at / 2) > tree_[node].count; at /= 2) nodes_[at - 1] = nodes_[at / 2 - 1];
      nodes_[at - 1] = node;
    }

    size_t Take() {
      const size_t least = nodes_.front(), last = nodes_.back();
      nodes_.pop_back();
      if (nodes_.empty()) return least;
      size_t at = 1;
      for (size_t below = 2; below <= nodes_.size(); below *= 2) {
        if (below < nodes_.size() && CountAt(below) > CountAt(below + 1)) ++below;
        if (tree_[last].count < CountAt(below)) break;
        nodes_[at - 1] = nodes_[below - 1];
        at = below;
      }
      nodes_[at - 1] = last;
      return least;
    }

   private:
    uint64_t CountAt(size_t place) const { return tree_[nodes_[place - 1]].count; }

    const Tree& tree_;
    std::vector<size_t> nodes_;
  };

  static Tree TreeOf(const Context& context) {
    if (context.entries.empty()) throw Unreadable{};
    Tree tree;
    // The heap refers to the vector and not to its nodes, so it also sees those that are added
    // later.
    Heap heap(tree);
    for (const Context::Entry& entry : context.entries) {
      tree.push_back({entry.count, static_cast<int64_t>(tree.size())});
      heap.Add(tree.size() - 1);
    }
    while (heap.size() > 1) {
      const size_t first = heap.Take(), second = heap.Take();
      // The node taken first gets bit 1. Entries with counts 2, 1, 1 thus have the codes 1, 01 and
      // 00.
      tree.push_back({tree[first].count + tree[second].count, -1, {second, first}});
      heap.Add(tree.size() - 1);
    }
    return tree;
  }

  Bits bits_;
  const Contexts& contexts_;
  std::vector<Tree> trees_;
};

// --- values without statistics: fields whose width changes

Integers FieldsOf8(Bits bits, size_t count) {
  Integers values;
  values.reserve(count);
  uint32_t width = 0;
  while (values.size() < count) {
    // One bit says whether the width changes, the next in which direction, and each repetition of
    // that one goes two further. From width 0, the bits 1 1 1 0 lead to 4. Below zero the width
    // wraps to a huge number, and reading with it throws.
    if (bits.Unsigned(1)) {
      const uint32_t grows = bits.Unsigned(1);
      do width += grows ? 2 : -2;
      while (bits.Unsigned(1) == grows);
    }
    values.push_back(bits.Signed(width));
  }
  return values;
}

// Four bits, and whether more follow.
int32_t Nibbles(Bits& bits) {
  // The lowest four bits come first: 3, then 15 with nothing to follow, make 0xf3 in 8 bits, which
  // is -13.
  uint32_t value = 0, width = 0;
  do {
    if (width == 32) throw Unreadable{};
    value |= bits.Unsigned(4) << width;
    width += 4;
  } while (bits.Unsigned(1));
  return Bits::Extended(value, width);
}

// Without the overflow that damaged files would cause.
template <class T>
T Sum(T a, uint64_t b) {
  return static_cast<T>(static_cast<uint64_t>(a) + b);
}

template <class T>
std::vector<T> Fields(Bits bits, size_t count, bool is_10) {
  constexpr bool kIsWide = sizeof(T) > 4;
  const auto number = [&] { return kIsWide ? static_cast<T>(bits.Wide(64)) : static_cast<T>(Nibbles(bits)); };
  std::vector<T> values;
  values.reserve(count);
  if (!bits.Unsigned(1)) {  // all fields have one width
    T least, greatest;
    if (is_10) {
      least = number(), greatest = number();
    } else {
      const uint32_t width = bits.Unsigned(6), other_width = bits.Unsigned(6);
      least = bits.Signed(width), greatest = bits.Signed(other_width);
    }
    // Fields hold the distance from the least: from -2 to 5 the range is 7 and the width 3, and a
    // stored 6 means 4. If both ends are equal, no bits are read.
    const auto range = static_cast<uint32_t>(greatest) - static_cast<uint32_t>(least);
    const auto width = static_cast<uint32_t>(std::bit_width(range));
    while (values.size() < count) values.push_back(Sum(least, bits.Unsigned(width)));
    return values;
  }
  const T mean = is_10 ? number() : bits.Signed(32);
  const uint32_t change_width = is_10 ? 4 : bits.Unsigned(3), run_width = is_10 ? 4 : bits.Unsigned(3);
  if (change_width == 0 || run_width == 0) throw Unreadable{};
  const int32_t most = (1 << (change_width - 1)) - 1;
  uint32_t width = 0;
  while (values.size() < count) {
    int32_t change;
    // The two outermost changes mean that another one follows: with 4 bits, 7 and then 2 widen by
    // 9. A width below zero wraps and fails the test that follows.
    do width += static_cast<uint32_t>(change = bits.Signed(change_width));
    while (change == most || change == -most - 1);
    const uint32_t run = bits.Unsigned(run_width);
    if (run > count - values.size() || width > 8 * sizeof(T)) throw Unreadable{};
    for (uint32_t i = 0; i < run; ++i) {
      uint64_t value = bits.Wide(width);
      // At width 64 the sign is in place already, and a shift by 64 would be undefined. A 6 in 3
      // bits is -2, so a mean of 10 gives 8.
      if (width > 0 && width < 64 && value >> (width - 1)) value |= ~uint64_t{0} << width;  // below zero
      values.push_back(Sum(mean, value));
    }
  }
  return values;
}

// --- packets

enum Packing : uint8_t { Plain = 0, FieldWidths = 1, Huffman = 2, Arithmetic = 3, Chopped = 4, Recent = 5 };

// Words, whose bits count from the highest on.
std::string CodeOf(Bytes& in, size_t words) {
  // Divides the bytes left, as four times a huge number of words could overflow.
  if (words > in.left() / 4) throw Unreadable{};
  std::string code(in.Take(4 * words));
  // Bits begins at the top of the first byte, so words with the low byte first are turned round:
  // 78 56 34 12 becomes 12 34 56 78.
  if (!in.layout().has_high_byte_first)
    for (size_t i = 0; i < code.size(); i += 4) std::reverse(&code[i], &code[i] + 4);
  return code;
}

Integers ReadPacketOf8(Bytes& in, int depth) {
  if (depth > kDeepest) throw Unreadable{};
  const uint8_t packing = in.U8();
  if (packing == Plain) return in.List<int32_t>();
  Contexts contexts;
  Integers others;
  if (packing != FieldWidths) {
    contexts = ReadContexts(in, 8);
    if (in.I32() > 0) others = ReadPacketOf8(in, depth + 1);
  }
  const size_t size = in.U32(), count = in.U32(), symbols = contexts.size() > 1 ? in.U32() : count;
  const size_t words = in.U32();
  const std::string code = CodeOf(in, words);
  // Without any code, a full list of others already is the result, in its order.
  if (size == 0 && others.size() == count) return others;
  in.Allow(4 * std::max(count, symbols));
  const Bits bits(code, size);
  if (packing == FieldWidths) return FieldsOf8(bits, count);
  if (packing == Huffman) return Decoded(HuffmanDecoder(bits, contexts), symbols, count, others);
  if (packing == Arithmetic) return Decoded(ArithmeticDecoder(bits, contexts), symbols, count, others);
  throw Unreadable{};
}

// Of bits alone: what values mean, their readers know.
std::vector<int64_t> ReadWidePacketOf8(Bytes& in) {
  const uint8_t packing = in.U8();
  if (packing == Plain) {
    // This counts words of four bytes, two for each value.
    const size_t words = in.Count(4);
    return in.List<int64_t>(words / 2);
  }
  Contexts contexts(in.Count(4));
  for (Context& context : contexts) {
    context.entries.resize(in.Count(20));
    uint64_t sum = 0;
    for (Context::Entry& entry : context.entries) {
      constexpr int32_t kEscape = -2;
      entry.is_escape = in.I32() == kEscape;
      entry.count = in.U32();
      entry.value = in.Get<int64_t>();
      // Read only to get past it: next stays 0, so decoding doesn't leave the first context.
      in.I32();
      sum += entry.count;
      if (sum > 0xffff) throw Unreadable{};
      entry.end = static_cast<uint32_t>(sum);
    }
  }
  in.F64(), in.F64();  // the least and the greatest
  in.I32();            // how many follow, twice
  const std::vector<int64_t> others = in.List<int64_t>();
  const size_t size = in.U32(), count = in.U32(), symbols = contexts.size() > 1 ? in.U32() : count;
  const size_t words = in.U32();
  const std::string code = CodeOf(in, words);
  if (size == 0 && others.size() == count) return others;
  in.Allow(8 * std::max(count, symbols));
  const Bits bits(code, size);
  if (contexts.empty()) throw Unreadable{};
  if (packing == Huffman) return Decoded(HuffmanDecoder(bits, contexts), symbols, count, others);
  if (packing == Arithmetic) return Decoded(ArithmeticDecoder(bits, contexts), symbols, count, others);
  throw Unreadable{};
}

// Declared ahead because the two readers below call it and it calls them.
template <class T>
std::vector<T> ReadPacket(Bytes& in, Form form, int depth);

// The upper and the lower bits apart.
template <class T>
std::vector<T> ReadChopped(Bytes& in, Form form, int depth) {
  constexpr uint32_t kWidth = 8 * sizeof(T);
  const uint32_t chopped = in.U8();
  if (chopped == 0) return ReadPacket<T>(in, form, depth + 1);
  const T least = in.Get<T>();
  const uint32_t width = in.U8();
  if (width > kWidth || chopped > width || width - chopped >= kWidth) throw Unreadable{};
  std::vector<T> values = ReadPacket<T>(in, form, depth + 1);
  const std::vector<T> lower = ReadPacket<T>(in, form, depth + 1);
  if (lower.size() != values.size()) throw Unreadable{};
  // The packet read first has the upper bits. With least 100, width 10 and chopped 4, an upper 3
  // and a lower 5 give 100 + (3 * 64 + 5) = 297.
  for (size_t i = 0; i < values.size(); ++i)
    values[i] = Sum(least, static_cast<uint64_t>(values[i]) << (width - chopped) | static_cast<uint64_t>(lower[i]));
  return values;
}

// Places in the list of the last values; -1 for one that is new.
template <class T>
std::vector<T> ReadRecent(Bytes& in, Form form, int depth) {
  constexpr size_t kMost = 16;
  const std::vector<T> fresh = ReadPacket<T>(in, form, depth + 1);
  std::vector<T> values = ReadPacket<T>(in, form, depth + 1), recent;
  size_t next = 0;
  // A value used again moves to the front, and a new one drops the last when sixteen are there.
  // Fresh values 7, 9 with places -1, -1, 1, 0 give 7, 9, 7, 7.
  for (T& value : values) {
    if (value == -1) {
      if (next == fresh.size()) throw Unreadable{};
      if (recent.size() == kMost) recent.pop_back();
      recent.insert(recent.begin(), fresh[next++]);
    } else {
      if (value < 0 || static_cast<size_t>(value) >= recent.size()) throw Unreadable{};
      std::rotate(recent.begin(), recent.begin() + value, recent.begin() + value + 1);
    }
    value = recent.front();
  }
  return values;
}

template <class T>
std::vector<T> ReadPacket(Bytes& in, Form form, int depth) {
  if (depth > kDeepest) throw Unreadable{};
  const bool is_10 = in.layout().major >= 10;
  const size_t count = in.U32();
  // An empty packet ends here and doesn't even name its packing.
  if (count == 0) return {};
  in.Allow(sizeof(T) * count);
  const uint8_t packing = in.U8();
  std::vector<T> values;
  if (packing == Chopped) {
    values = ReadChopped<T>(in, form, depth);
  } else if (packing == Recent && is_10) {
    values = ReadRecent<T>(in, form, depth);
  } else {
    // Plain packets have this number too, so it is read before they are told apart.
    const size_t size = in.U32();
    if (packing == Plain) return in.List<T>(count);
    const std::string code = CodeOf(in, (size + 31) / 32);
    const Bits bits(code, size);
    if (packing == FieldWidths) return Fields<T>(bits, count, is_10);
    if (packing != Arithmetic) throw Unreadable{};
    const Contexts contexts = ReadContexts(in, in.layout().major, sizeof(T) > 4);
    const bool has_escape = std::ranges::any_of(contexts[0].entries, &Context::Entry::is_escape);
    std::vector<T> others;
    // Before version 10 a packet of others follows even if there is no escape. From then on it
    // takes an escape, and the plain form has a bare list instead of a packet.
    if (!is_10 || (has_escape && form != Form::Plain)) others = ReadPacket<T>(in, form, depth + 1);
    else if (has_escape) others = in.List<T>();
    if (size == 0 && others.size() == count) return others;
    return Decoded(ArithmeticDecoder(bits, contexts), count, count, others);
  }
  if (values.size() != count) throw Unreadable{};
  return values;
}

}  // namespace

Integers ReadIntegers(Bytes& in, Expected expected, Form form) {
  const bool is_older = in.layout().major == 8 || form == Form::Older;
  Integers values = is_older ? ReadPacketOf8(in, 0) : ReadPacket<int32_t>(in, form, 0);
  if (expected == Expected::Nothing) return values;
  // The first four stay as stored, since a strip looks back four places. The loop has to run
  // forwards, as each value builds on restored ones.
  for (size_t i = 4; i < values.size(); ++i) {
    const auto before = [&](size_t steps) { return static_cast<uint32_t>(values[i - steps]); };
    uint32_t next = before(1);
    if (expected == Expected::Line) next += before(1) - before(2);
    if (expected == Expected::Strip) {
      const auto step = static_cast<int32_t>(before(2) - before(4));
      // After 10 and 12, two places apart, 14 is expected. After 10 and 50 the step of 40 is too
      // wide, so it is 52.
      next = before(2) + static_cast<uint32_t>(step > -8 && step < 8 ? step : 2);
    }
    if (expected == Expected::Flag) values[i] ^= values[i - 1];
    else values[i] = Sum(values[i], next);
  }
  return values;
}

std::vector<double> ReadReals(Bytes& in) {
  const std::vector<int64_t> packet =
      in.layout().major >= 10 ? ReadPacket<int64_t>(in, Form::Plain, 0) : ReadWidePacketOf8(in);
  std::vector<double> values(packet.size());
  // The integers hold the bit patterns of the doubles, so the bits are taken over and the numbers
  // are not converted.
  std::ranges::transform(packet, values.begin(), [](int64_t bits) { return std::bit_cast<double>(bits); });
  return values;
}

}  // namespace kvn::kernel::jt

/*
 * Unpacks pages in which runs of plain bytes alternate with repeats of what was already unpacked.
 * Both functions read codes through Packed, which holds the rest of the input and the output so
 * far, and cuts the output at the size asked for. A code gives the length and distance of a
 * repeat, and its lowest bits also tell how many plain bytes come next, so the order of the calls
 * to Next is part of the format. The way of 2007 also stores its plain bytes in shuffled groups,
 * which AppendGroups puts back in order.
 */
#include "kernel/formats/dwg/packed_pages.h"

#include <algorithm>
#include <array>

#include "kernel/formats/dwg/bits.h"

namespace kvn::kernel::dwg {
namespace {

// Goes through packed bytes, and builds what they stand for.
class Packed {
 public:
  Packed(std::string_view packed, size_t most) : rest_(packed), most_(most) { plain_.reserve(most); }

  bool IsAtEnd() const { return rest_.empty() || plain_.size() >= most_; }
  uint8_t Next() {
    if (rest_.empty()) throw Unreadable{"a page that ends too early"};
    const auto byte = static_cast<uint8_t>(rest_.front());
    rest_.remove_prefix(1);
    return byte;
  }
  std::string_view Take(size_t count) {
    const std::string_view taken = Part(rest_, 0, count);
    rest_.remove_prefix(count);
    return taken;
  }
  // Cuts off what goes beyond the size. plain_ never gets longer than most_, so the difference
  // can't wrap around.
  void Append(std::string_view bytes) { plain_ += bytes.substr(0, most_ - plain_.size()); }
  // What stood so many bytes before, or more of it than there is yet.
  void Repeat(size_t count, size_t distance) {
    // A distance can reach back at most to the first byte of the output.
    if (distance == 0 || distance > plain_.size()) throw Unreadable{"a damaged page"};
    count = std::min(count, most_ - plain_.size());
    // Byte by byte, since the source may run into what is being added: "ab" with distance 1 and
    // count 3 becomes "abbbb".
    for (size_t from = plain_.size() - distance; count > 0; --count) plain_ += plain_[from++];
  }
  std::string Plain() && { return std::move(plain_); }

 private:
  std::string_view rest_;
  std::string plain_;
  const size_t most_;
};

}  // namespace

std::string Unpacked(std::string_view packed, size_t size) {
  constexpr uint8_t kEnd = 0x11;
  Packed page(packed, size);
  // Long counts go on in zeros.
  const auto count = [&](size_t first, size_t full) {
    if (first > 0) return first;
    // With full = 15, the bytes 0, 0, 5 give 15 + 255 + 255 + 5 = 530.
    size_t total = full;
    uint8_t byte = 0;
    while ((byte = page.Next()) == 0) total += 255;
    return total + byte;
  };
  uint8_t code = page.Next();
  const auto copy_plain = [&] {  // where the next byte tells to
    // Only codes below 0x10 begin a plain run: 4 stands for 4 + 3 = 7 bytes, and 0 followed by 2
    // for 15 + 2 + 3 = 20. Other codes are left for the loop.
    if (code & 0xf0) return;
    page.Append(page.Take(count(code & 15, 15) + 3));
    code = page.Next();
  };
  copy_plain();
  while (code != kEnd && !page.IsAtEnd()) {
    size_t length = 0, distance = 1;
    uint8_t last = code;  // tells how many bytes follow as they are
    if (code >= 0x40 || code < 0x10) {
      // Code 0x6D followed by 2 repeats 6 - 1 = 5 bytes from 1 + (3 | 8) = 12 back, and its lowest
      // two bits leave 1 plain byte.
      length = (code >> 4) - 1, distance += (code >> 2 & 3) | size_t{page.Next()} << 2;
    } else {
      const bool is_far = code < 0x20;
      // The bytes that lengthen the count stand before the two of the distance, so this has to
      // come first.
      length = is_far ? count(code & 7, 7) : count(code & 31, 31);
      // Replaces the 1: near repeats reach back 1 to 0x4000 bytes, far ones start from 0x4000, or
      // from 0x8000 if the bit 8 is set.
      if (is_far) distance = 0x4000 + ((code & 8) << 11);
      last = page.Next();
      distance += last >> 2 | size_t{page.Next()} << 6;
      length += 2;
    }
    page.Repeat(length, distance);
    // After one to three plain bytes the next byte is a code for the loop. Only where there are
    // none may a longer plain run follow, hence copy_plain in the other branch.
    if (const int few = last & 3; few > 0) {
      page.Append(page.Take(few));
      code = page.Next();
    } else {
      code = page.Next();
      copy_plain();
    }
  }
  return std::move(page).Plain();
}

namespace {

// Bytes that stand for themselves come in groups, the last ones first. Counts and places for each length.
struct Group {
  // The place is counted from the start of the packed bytes; the order in the row is that of the
  // output.
  uint8_t count, place;
};
// The row is chosen by the number of bytes left, 0 to 31. Row 6 takes byte 5, then bytes 1 to 4,
// then byte 0, so "abcdef" becomes "fbcdea". Unused groups of a row have a count of 0 and add
// nothing.
constexpr std::array<std::array<Group, 5>, 32> kGroups{{{},
                                                        {{{1, 0}}},
                                                        {{{1, 1}, {1, 0}}},
                                                        {{{1, 2}, {1, 1}, {1, 0}}},
                                                        {{{4, 0}}},
                                                        {{{1, 4}, {4, 0}}},
                                                        {{{1, 5}, {4, 1}, {1, 0}}},
                                                        {{{2, 5}, {4, 1}, {1, 0}}},
                                                        {{{8, 0}}},
                                                        {{{1, 8}, {8, 0}}},
                                                        {{{1, 9}, {8, 1}, {1, 0}}},
                                                        {{{2, 9}, {8, 1}, {1, 0}}},
                                                        {{{4, 8}, {8, 0}}},
                                                        {{{1, 12}, {4, 8}, {8, 0}}},
                                                        {{{1, 13}, {4, 9}, {8, 1}, {1, 0}}},
                                                        {{{2, 13}, {4, 9}, {8, 1}, {1, 0}}},
                                                        {{{16, 0}}},
                                                        {{{8, 9}, {1, 8}, {8, 0}}},
                                                        {{{1, 17}, {16, 1}, {1, 0}}},
                                                        {{{3, 16}, {16, 0}}},
                                                        {{{4, 16}, {16, 0}}},
                                                        {{{1, 20}, {4, 16}, {16, 0}}},
                                                        {{{2, 20}, {4, 16}, {16, 0}}},
                                                        {{{3, 20}, {4, 16}, {16, 0}}},
                                                        {{{8, 16}, {16, 0}}},
                                                        {{{8, 17}, {1, 16}, {16, 0}}},
                                                        {{{1, 25}, {8, 17}, {1, 16}, {16, 0}}},
                                                        {{{2, 25}, {8, 17}, {1, 16}, {16, 0}}},
                                                        {{{4, 24}, {8, 16}, {16, 0}}},
                                                        {{{1, 28}, {4, 24}, {8, 16}, {16, 0}}},
                                                        {{{2, 28}, {4, 24}, {8, 16}, {16, 0}}},
                                                        {{{1, 30}, {4, 26}, {8, 18}, {16, 2}, {2, 0}}}}};

void AppendGroups(std::string_view bytes, Packed& page) {
  // Swaps the halves of sixteen bytes, but keeps the order within each eight.
  const auto append_sixteen = [&](std::string_view group) {
    page.Append(group.substr(8, 8)), page.Append(group.substr(0, 8));
  };
  // Of 32 bytes, 24 to 31 come first, then 16 to 23, 8 to 15 and 0 to 7. Fewer than 32 are left
  // after the loop, as kGroups needs.
  for (; bytes.size() >= 32; bytes.remove_prefix(32))
    append_sixteen(bytes.substr(16, 16)), append_sixteen(bytes.substr(0, 16));
  for (const auto& [count, place] : kGroups[bytes.size()]) {
    const std::string_view group = bytes.substr(place, count);
    if (count == 16) append_sixteen(group);
    else if (count > 3) page.Append(group);
    else page.Append(std::string(group.rbegin(), group.rend()));
  }
}

}  // namespace

std::string UnpackedOf2007(std::string_view packed, size_t size) {
  Packed page(packed, size);
  uint8_t code = page.Next();
  size_t length = 0;
  // Such a first code is no repeat: two bytes are passed, and the third gives the length of the
  // first plain run.
  if (code >> 4 == 2) page.Take(2), length = page.Next() & 7;
  while (!page.IsAtEnd()) {
    if (length == 0) {
      // A length of zero means that the code itself tells it: code 2 stands for 10 bytes.
      length = code + 8;
      if (length == 0x17) {
        // Code 15 goes on: a next byte of 10 makes 23 + 10 = 33. After 0xff, numbers of two bytes
        // are added, the low byte first, until one is not 0xffff.
        size_t more = page.Next();
        length += more;
        if (more == 0xff) do {
            more = page.Next(), more |= size_t{page.Next()} << 8;
            length += more;
          } while (more == 0xffff);
      }
    }
    AppendGroups(page.Take(length), page);
    if (page.IsAtEnd()) break;
    code = page.Next();
    // Repeats may follow each other without plain bytes between them. Each form ends with its last
    // byte in code, whose lowest three bits aren't used for the repeat but count the plain bytes
    // after it.
    while (true) {
      size_t distance = 0;
      switch (code >> 4) {
        case 0:
          // Lengths of 19 to 50 and distances of 1 to 4096; the top bit of the second byte adds
          // the 16.
          length = (code & 15) + 0x13, distance = page.Next(), code = page.Next();
          length += code >> 3 & 16, distance += ((code & 0x78) << 5) + 1;
          break;
        case 1:
          length = (code & 15) + 3, distance = page.Next(), code = page.Next();
          distance += ((code & 0xf8) << 5) + 1;
          break;
        case 2: {
          distance = page.Next(), distance |= size_t{page.Next()} << 8;
          length = code & 7;
          const bool is_long = code & 8;
          // The long form counts its distance from 1 and its length from 256, while the short one
          // takes both as they are, with lengths up to 255.
          if (is_long) ++distance, length += size_t{page.Next()} << 3;
          code = page.Next();
          length += is_long ? ((code & 0xf8) << 8) + 0x100 : code & 0xf8;
          break;
        }
        default:
          // Code 0x52 followed by 0x0B repeats 5 bytes from 2 + 16 + 1 = 19 back, then leaves 3
          // plain ones.
          length = code >> 4, distance = code & 15, code = page.Next();
          distance += ((code & 0xf8) << 1) + 1;
      }
      page.Repeat(length, distance);
      length = code & 7;
      if (length != 0 || page.IsAtEnd()) break;
      code = page.Next();
      // Right after a repeat, a code below 0x10 begins a long plain run, with length still 0 for
      // the outer loop. A repeat of that form is therefore written here with 15 in the upper half,
      // which is taken off below.
      if (code >> 4 == 0) break;
      if (code >> 4 == 15) code &= 15;
    }
  }
  return std::move(page).Plain();
}

}  // namespace kvn::kernel::dwg

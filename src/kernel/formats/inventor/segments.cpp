/*
 * Finds a named segment in a compound file and cuts it into blocks. FindSegment goes through the
 * description streams until one bears the wanted name, then unpacks the rest of that description
 * and the content stream whose path ends the same way. The constructor of Segment takes sizes and
 * kinds from the description's tables and walks through the content with them. Afterwards At and
 * NumberAt turn the numbers inside a block into blocks of this segment, or into the numbers by
 * which blocks of others are known.
 */
#include "kernel/formats/inventor/segments.h"

#include <algorithm>
#include <initializer_list>

#include "base/packing.h"
#include "kernel/formats/inventor/fields.h"

namespace kvn::kernel::inventor {
namespace {

struct Description {
  std::string name;
  std::string_view packed;  // what it says of the blocks
};

// Steps over fields of varying length to the packed rest, which begins one byte after the second
// text. Offsets are clamped because substr throws beyond the end; a stream that is cut short gives
// an empty rest.
Description Describe(std::string_view stream) {
  constexpr size_t kNumbers = 18, kId = 16, kMoreNumbers = 12;
  constexpr int kPlainTexts = 7;  // since then they have no number before them
  size_t at = 4 + size_t{Whole(stream, 0)};
  const auto version = LittleEndian<uint16_t>(stream, at);
  at += kNumbers;
  const size_t length = std::min<size_t>(Whole(stream, at), stream.size() / 2);
  const std::string name = FromUtf16(stream.substr(std::min(at + 4, stream.size()), 2 * length));
  at += 4 + 2 * length + kId + kMoreNumbers;
  for (int i = 0; i < 2; ++i) {
    if (version < kPlainTexts) at += 4;
    at += 4 + size_t{Whole(stream, at)};
  }
  return {name, stream.substr(std::min(at + 1, stream.size()))};
}

// What a description consists of: a count, so many entries, and the size of both.
struct Table {
  size_t begin = 0, count = 0, end = 0;
};

// Null entries when none of the sizes fits.
Table TableAt(std::string_view description, size_t at, std::initializer_list<size_t> entry_sizes) {
  const size_t count = Whole(description, at);
  // The size behind the entries tells which entry size is right. With 3 entries of 10 bytes, the
  // number 34 must stand 34 bytes after the place of the count, and the next table begins at 38.
  for (const size_t entry_size : entry_sizes) {
    const size_t size = 4 + entry_size * count;
    if (at + size < description.size() && Whole(description, at + size) == size) return {at + 4, count, at + size + 4};
  }
  // With this end, the tables that are looked for after this one come out empty too.
  return {0, 0, description.size()};
}

// Since 2026 they are packed in another way.
std::optional<std::string> Unpack(std::string_view packed, Allowance& allowance) {
  constexpr std::string_view kZstd = "\x28\xB5\x2F\xFD";
  return packed.starts_with(kZstd) ? UnpackZstd(packed, allowance) : UnpackZlib(packed, allowance);
}

// 0x0001 and 0x0002 give 0x00010002. Whatever high has above its lower 16 bits is shifted out.
uint32_t Joined(uint32_t high, uint32_t low) { return high << 16 | low; }

}  // namespace

uint32_t Block::Number() const { return Joined(Whole(data, 0), LittleEndian<uint16_t>(data, 4)); }

bool Block::HasPlaces() const {
  constexpr uint32_t kHead = 6;
  return Whole(data, kHead) == kHead;
}

// A block begins with the number of its kind and ends with its size. Newer files have something behind it that is
// seldom more than a zero.
Segment::Segment(const std::string& description, std::string content) : content_(std::move(content)) {
  constexpr uint32_t kIsStored = 0x80000000, kFirstKind = 0x100;
  constexpr size_t kNumbers = 14, kKindSize = 28, kMostBetween = 4096;
  const Table sizes = TableAt(description, kNumbers, {4});
  const Table first = TableAt(description, sizes.end, {10, 20, 32}), second = TableAt(description, first.end, {28});
  const Table kinds = TableAt(description, second.end, {kKindSize});
  size_t at = 0;
  for (size_t i = 0; i < sizes.count; ++i) {
    uint32_t size = Whole(description, sizes.begin + 4 * i);
    // Such an entry takes no place in blocks_, so the numbers that At looks up count stored blocks
    // only.
    if (!(size & kIsStored)) continue;
    size &= ~kIsStored;
    // A number below kFirstKind wraps around to a huge one and fails the same comparison as one
    // past the table.
    const auto is_here = [&](size_t begin) {
      return Whole(content_, begin) - kFirstKind < kinds.count && begin + 8 + size <= content_.size() &&
             Whole(content_, begin + 4 + size) == size;
    };
    size_t begin = at;
    while (begin < at + kMostBetween && !is_here(begin)) ++begin;
    // Blocks are known by their position, so leaving one out would shift all that follow. Those
    // found so far stay right.
    if (!is_here(begin)) break;
    const uint32_t kind = Whole(description, kinds.begin + kKindSize * (Whole(content_, begin) - kFirstKind));
    // The view points into content_, which is why that is const and a Segment can't be copied.
    blocks_.push_back({kind, std::string_view(content_).substr(begin + 4, size)});
    at = begin + 4 + size + 4;
  }

  // Before the last table, which always has the same size, stand references to other segments.
  constexpr size_t kLast = 96, kReferenceSize = 8;
  // The size of the table of references stands right before the last table. For two references it
  // is 4 + 2 * 8 = 20, so the entries begin at end - 16 and end - 8.
  const size_t end = description.size() - std::min(kLast, description.size()), size = Whole(description, end);
  for (at = end - std::min(size, end) + 4; at + kReferenceSize <= end; at += kReferenceSize)
    others_.push_back(Joined(LittleEndian<uint16_t>(description, at + 4), LittleEndian<uint16_t>(description, at + 6)));
}

const Block* Segment::At(const Block& from, size_t position) const {
  const uint32_t number = Whole(from.data, position) & 0x7fffffff;  // the rest tells who owns it
  // Numbers count from 1. One that points past the blocks that were found gives null, as 0 does.
  return number > 0 && number <= blocks_.size() ? &blocks_[number - 1] : nullptr;
}

uint32_t Segment::NumberAt(const Block& from, size_t position) const {
  const uint32_t place = Whole(from.data, position);
  return place > 0 && place <= others_.size() ? others_[place - 1] : 0;
}

std::unique_ptr<Segment> FindSegment(const CompoundFile& file, std::string_view name, Allowance& allowance) {
  constexpr std::string_view kDescriptions = "RSeStorage/M", kContents = "RSeStorage/B";
  constexpr size_t kHeader = 18;
  for (const std::string_view path : file.Paths()) {
    if (!path.starts_with(kDescriptions)) continue;
    const std::string stream = file.Read(path).value_or("");
    const Description description = Describe(stream);
    if (description.name != name) continue;
    const std::string packed =
        file.Read(std::string(kContents) + std::string(path.substr(kDescriptions.size()))).value_or("");
    auto unpacked = Unpack(description.packed, allowance);
    auto content = packed.size() > kHeader ? Unpack(std::string_view(packed).substr(kHeader), allowance) : std::nullopt;
    // If either part can't be unpacked, the search goes on to the next description of that name.
    if (unpacked && content) return std::make_unique<Segment>(*unpacked, std::move(*content));
  }
  return nullptr;
}

}  // namespace kvn::kernel::inventor

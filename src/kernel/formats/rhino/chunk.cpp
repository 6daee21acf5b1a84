/*
 * Reads the nested chunks of a file and the plain values within them. Next cuts a chunk out of its
 * parent and moves the parent past all of it, so a reader may stop early without upsetting what
 * follows. Records are built on this: a class, the data of that class and then notes, each a
 * chunk. Input that makes no sense throws Unreadable, which callers catch where they can do
 * without the piece.
 */
#include "kernel/formats/rhino/chunk.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/packing.h"
#include "base/text.h"

namespace kvn::kernel::rhino {
namespace {

// The modeller writes classes of its own, which hold the same as those that others write.
Id Common(Id kind) {
  // Left is what may be in the file, right what readers compare with. As ReadRecord maps each kind
  // through here, readers need to know the right ones only.
  static constexpr std::pair<Id, Id> kOwn[] = {
      {"5EAF1119-0B51-11d4-BFFE-0010830122F0"_id, "4ED7D4DD-E947-11d3-BFE5-0010830122F0"_id},
      {"76A709D5-1550-11d4-8000-0010830122F0"_id, "4ED7D4DD-E947-11d3-BFE5-0010830122F0"_id},
      {"4760C817-0BE3-11d4-BFFE-0010830122F0"_id, "4ED7D4DE-E947-11d3-BFE5-0010830122F0"_id},
      {"FA4FD4B5-1613-11d4-8000-0010830122F0"_id, "4ED7D4DE-E947-11d3-BFE5-0010830122F0"_id},
      {"EF638317-154B-11d4-8000-0010830122F0"_id, "4ED7D4E0-E947-11d3-BFE5-0010830122F0"_id},
      {"0705FDEF-3E2A-11d4-800E-0010830122F0"_id, "60B5DBC5-E660-11d3-BFE4-0010830122F0"_id},
      {"2D4CFEDB-3E2A-11d4-800E-0010830122F0"_id, "60B5DBC5-E660-11d3-BFE4-0010830122F0"_id},
      {"F06FC243-A32A-4608-9DD8-A7D2C4CE2A36"_id, "60B5DBC5-E660-11d3-BFE4-0010830122F0"_id},
      {"0A8401B6-4D34-4b99-8615-1B4E723DC4E5"_id, "A16220D3-163B-11d4-8000-0010830122F0"_id},
      {"665F6331-2A66-4cce-81D0-B5EEBD9B5417"_id, "C4CD5359-446D-4690-9FF5-29059732472B"_id}};
  const auto own = std::ranges::find(kOwn, kind, &std::pair<Id, Id>::first);
  return own == std::end(kOwn) ? kind : own->second;
}

}  // namespace

int FormatOf(std::string_view content) {
  constexpr size_t kDigits = 8;
  // The mark itself isn't compared, only skipped. The minimum keeps substr from throwing when the
  // content is shorter than the mark.
  const std::string_view number = Trimmed(content.substr(std::min(kMark.size(), content.size()), kDigits));
  int format = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), format);
  // The whole field has to be a number: \"50\" with blanks around it gives 50, while \"5x\" or
  // nothing gives 0.
  return error == std::errc() && end == number.data() + number.size() ? format : 0;
}

std::string TextOf(Id id) {
  std::string text;
  for (int i = 0; i < 32; ++i) {
    if (i == 8 || i == 12 || i == 16 || i == 20) text += '-';
    // Takes four bits at a time from the top: digit 0 is shifted by 60, digit 15 by 0, and digit
    // 16 begins with the low half.
    text += "0123456789abcdef"[(i < 16 ? id.high : id.low) >> (60 - i % 16 * 4) & 15];
  }
  return text;
}

double Chunk::Number() {
  constexpr double kFarthest = 1e30;  // beyond it, squares overflow
  const auto number = Get<double>();
  // Written as a negation so that NaN, for which each comparison is false, is refused as well.
  if (!(std::abs(number) < kFarthest)) throw Unreadable{"a number without sense"};
  return number;
}

Vec3 Chunk::Point() {
  const double x = Number(), y = Number(), z = Number();
  return {x, y, z};
}

Interval Chunk::Range() {
  const double min = Number(), max = Number();
  return {min, max};
}

Placement Chunk::Plane() {
  Placement plane;
  plane.origin = Point();
  plane.x = Normalized(Point());
  const Vec3 y = Point();
  // Takes from y its share along x: with x (1, 0, 0) and y (1, 1, 0) that leaves (0, 1, 0). If y
  // runs along x nothing is left, which the check below refuses.
  plane.y = Normalized(y - plane.x * Dot(y, plane.x));
  Pass(7 * sizeof(double));  // its normal and its equation, which follow
  if (plane.x == Vec3() || plane.y == Vec3()) throw Unreadable{"a plane without axes"};
  return plane;
}

Id Chunk::Identifier() {
  const uint64_t first = Get<uint32_t>(), second = Get<uint16_t>(), third = Get<uint16_t>();
  Id id{first << 32 | second << 16 | third, 0};
  // The last eight bytes are taken in their order, unlike the three numbers before them, which
  // gives the same Id as its text does. Without the cast, a byte above 127 could be extended by
  // its sign and overwrite those already there.
  for (const char byte : Take(8)) id.low = id.low << 8 | static_cast<uint8_t>(byte);
  return id;
}

std::optional<Color> Chunk::PlainColor() {
  const auto parts = List<uint8_t>(4);
  const auto part = [&](int i) { return static_cast<float>(parts[i]) / 255; };
  // Four bytes of 255 mean that no colour is set. White with another fourth byte is a colour, and
  // that byte is dropped.
  if (std::ranges::all_of(parts, [](uint8_t part) { return part == 255; })) return {};
  return Color{part(0), part(1), part(2)};
}

std::string Chunk::Text() {
  const auto letters = List<char16_t>();
  // The text ends at the first zero, even if the list goes on.
  std::u16string text(letters.begin(), std::ranges::find(letters, u'\0'));
  if (const auto utf8 = Utf16ToUtf8(text)) return *utf8;
  std::erase_if(text, [](char16_t letter) { return letter >= 0xd800 && letter < 0xe000; });  // half a pair
  return Utf16ToUtf8(text).value_or("");
}

std::string Chunk::Unpacked() {
  const size_t size = Get<uint32_t>();
  // An empty list has neither checksum nor flag behind its size, so nothing more may be read.
  if (size == 0) return {};
  Pass(4);  // a checksum
  const bool is_packed = Flag();
  if (!is_packed) return std::string(Take(size));
  Chunk packed = Next();
  auto bytes = UnpackZlib(packed.Take(packed.left()), release_->allowance);
  if (!bytes || bytes->size() != size) throw Unreadable{"a damaged list"};
  return *std::move(bytes);
}

Version Chunk::ReadVersion() {
  const auto byte = Get<uint8_t>();
  // Major in the upper four bits, minor in the lower: 0x16 is 1.6.
  return {byte >> 4, byte & 15};
}

Chunk Chunk::Next() {
  constexpr int kDeepest = 100;
  constexpr uint32_t kShort = 0x80000000;
  const auto next_type = Get<uint32_t>();
  // The highest bit of the type marks a short chunk: its value stands where others have their
  // length, and no content follows. Lengths take eight bytes from format 50 on, four before.
  const bool is_short = next_type & kShort, is_long_length = release_->format >= 50;
  int64_t length = 0;
  if (is_long_length) length = Get<int64_t>();
  else length = is_short ? Get<int32_t>() : Get<uint32_t>();
  if (!is_short && length < 0) throw Unreadable{"a piece of negative length"};
  Chunk next(*release_, is_short ? std::string_view() : Take(length));
  next.type = next_type, next.value = length, next.depth_ = depth_ + 1;
  // Curves may hold curves, and reading them recurses. As each record inside another adds two
  // levels, itself and its data, this ends the recursion after about fifty.
  if (next.depth_ > kDeepest) throw Unreadable{"nested too deep"};
  return next;
}

Chunk Chunk::Next(Version& version) {
  Chunk next = Next();
  if (next.type != kAnonymous && next.type != kHead) throw Unreadable{"a piece of another kind"};
  version.major = next.Whole(), version.minor = next.Whole();
  return next;
}

const Note* Record::Find(Id wanted) const {
  const auto found = std::ranges::find(notes, wanted, &Note::kind);
  return found == notes.end() ? nullptr : &*found;
}

std::vector<Note> ReadNotes(Chunk& from) {
  std::vector<Note> notes;
  while (from.HasChunk()) {
    Chunk note = from.Next();
    if (note.type == kRecordEnd) break;
    if (note.type != kRecordNote) continue;
    const Version version = note.ReadVersion();
    Id kind;
    // Version 2 keeps the kind in a chunk of its own, so whatever else is in there is passed with
    // it. Version 1 has it in the open, and the rest must be passed by size. The data comes next
    // in both.
    if (version.major == 2) {
      kind = note.Next().Identifier();
    } else if (version.major == 1) {
      kind = note.Identifier();
      note.Pass(16 + 4 + 16 * sizeof(double));  // whose it is, and what has happened to it
    } else {
      continue;
    }
    notes.push_back({kind, note.Next()});
  }
  return notes;
}

Record ReadRecord(Chunk& from) {
  Chunk all = from.Next();
  if (all.type != kRecord) throw Unreadable{"a record expected"};
  Chunk kind = all.Next();
  if (kind.type != kRecordClass) throw Unreadable{"a record without class"};
  Record record{Common(kind.Identifier()), Chunk(from.release(), {}), {}};
  // A record with a zero kind holds nothing, so it comes back with empty data instead of failing.
  if (!record.kind) return record;
  record.data = all.Next();
  if (record.data.type != kRecordData) throw Unreadable{"a record without data"};
  record.notes = ReadNotes(all);
  return record;
}

std::vector<std::pair<std::string, std::string>> UserTextsOf(const std::vector<Note>& notes) {
  constexpr Id kUserTexts = "CE28DE29-F4C5-4faa-A50A-C3A6849B6329"_id;
  std::vector<std::pair<std::string, std::string>> texts;
  for (const Note& note : notes) {
    if (note.kind != kUserTexts) continue;
    // A copy, so that the note stays as it is and can be read again.
    Chunk list = note.data;
    Version version;
    list = list.Next(version);
    for (size_t count = list.Count(8); count > 0; --count) {
      Chunk text = list.Next(version);
      // The name is read in a statement of its own, because the order in which arguments are
      // evaluated isn't fixed and name and text could change places.
      std::string name = text.Text();
      texts.emplace_back(std::move(name), text.Text());
    }
  }
  return texts;
}

}  // namespace kvn::kernel::rhino

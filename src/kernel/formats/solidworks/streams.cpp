/*
 * Offers the named streams of both kinds of file through one interface. The constructor opens a
 * compound file, or else searches a container for headers and notes where each name lies; in any
 * other file no name is found. Read unpacks a stream on request, and NextPiece unpacks what is
 * packed within one. Both draw on the same allowance, so repeated reading uses it up further.
 */
#include "kernel/formats/solidworks/streams.h"

#include <libdeflate.h>

#include <algorithm>

#include "base/packing.h"
#include "base/report.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

// What the headers of all streams have in common, behind four bytes that change from file to file.
constexpr std::string_view kMark = "\x14\0\x06\0\x08\0"sv;
// Places within a header, as used below: checksum at 14, packed size at 18, unpacked size at 22,
// length of the name at 26, length of a further field at 28. The name follows at 30, then that
// field, then the data.
constexpr size_t kBeforeMark = 4, kHeaderSize = 30;
constexpr std::string_view kPackedEnding = "__ZLB";

// IsContainer has made sure that byte 7 exists and is 4, so the two halves of each byte change
// places: 0x34 becomes 0x43, "C".
std::string NameAt(std::string_view file, size_t header) {
  const int turn = file[7] & 7;  // by which the bits of names are rotated
  std::string name(file.substr(header + kHeaderSize, LittleEndian<uint16_t>(file, header + 26)));
  for (char& c : name) {
    const auto byte = static_cast<uint8_t>(c);
    c = static_cast<char>(byte << turn | byte >> (8 - turn));
  }
  return name;
}

}  // namespace

bool IsContainer(std::string_view head) { return head.size() > 8 && head.substr(4, 4) == "\0\0\0\4"sv; }

Streams::Streams(const Source& file)
    : file_(file.Content()),
      old_(CompoundFile::IsOne(file_) ? std::optional<CompoundFile>(std::in_place, file_) : std::nullopt),
      allowance_(file.budget().unpacked) {
  if (!old_ && IsContainer(file_)) FindPacked(file_);
}

// Nothing public tells where the directory is. The mark stands in packed data too, by chance: what it leads to there
// has no name that anybody asks for.
void Streams::FindPacked(std::string_view file) {
  constexpr size_t kLongestName = 300;
  for (size_t at = file.find(kMark); at != file.npos; at = file.find(kMark, at + 1)) {
    if (at < kBeforeMark) continue;
    const size_t header = at - kBeforeMark, name_size = LittleEndian<uint16_t>(file, header + 26);
    if (name_size == 0 || name_size > kLongestName || header + kHeaderSize + name_size > file.size()) continue;
    // Some headers with good names are there to mislead.
    const auto sum = LittleEndian<uint32_t>(file, header + 14), size = LittleEndian<uint32_t>(file, header + 22);
    if (size > 0 && sum == 2 * size) continue;
    std::string name = NameAt(file, header);
    // Names may come up more than once; all are kept, as only unpacking shows which are good.
    if (std::ranges::all_of(name, [](uint8_t c) { return c >= ' '; })) headers_.emplace(std::move(name), header);
  }
}

std::vector<std::string> Streams::Names() const {
  std::vector<std::string> names;
  if (old_) {
    for (std::string_view path : old_->Paths()) {
      // Callers see names without the ending, which Read adds again where it needs to.
      if (path.ends_with(kPackedEnding)) path.remove_suffix(kPackedEnding.size());
      names.emplace_back(path);
    }
  }
  // Jumps behind all headers of the same name, so each name is listed once.
  for (auto entry = headers_.begin(); entry != headers_.end(); entry = headers_.upper_bound(entry->first))
    names.push_back(entry->first);
  return names;
}

std::optional<std::string> Streams::Read(std::string_view name) {
  if (old_) {
    // Plain streams count towards the allowance too, and are refused when it doesn't suffice.
    if (auto plain = old_->Read(name)) return allowance_.Take(plain->size()) ? plain : std::nullopt;
    const auto packed = old_->Read(std::string(name) + std::string(kPackedEnding));
    auto piece = packed ? NextPiece(*packed, 0) : std::nullopt;
    if (!piece) return {};
    return std::move(piece->content);
  }
  const auto [first, last] = headers_.equal_range(name);
  // The first header whose data pass the checks of ReadPacked wins, so a false or damaged one
  // doesn't hide a good one behind it.
  for (auto entry = first; entry != last; ++entry)
    if (auto content = ReadPacked(entry->second)) return content;
  return {};
}

std::optional<Piece> Streams::NextPiece(std::string_view stream, size_t from) {
  constexpr std::string_view kPieceMark = "\x23\x1D\xD5\x71\xDA\x81\x48\xA2\xA8\x58\x98\xB2\x1B\x89\xEF\x99";
  size_t at = stream.find(kPieceMark, from);
  if (at == stream.npos) return {};
  at += kPieceMark.size();
  Piece piece;
  // Blocks of up to a megabyte follow each other, with their sizes; an empty one is the last.
  while (true) {
    // Eight bytes precede each block, the packed size in the latter four. With the mark at 0 and a
    // size of 100, the data begin at 24 and the next block at 124.
    const auto packed_size = LittleEndian<uint32_t>(stream, at + 4);
    at += 8;
    // The first test keeps the subtraction from wrapping. One bad block costs the whole piece.
    if (at > stream.size() || packed_size > stream.size() - at) return {};
    if (packed_size == 0) break;
    const auto block = UnpackZlib(stream.substr(at, packed_size), allowance_);
    if (!block) return {};
    piece.content += *block;
    at += packed_size;
  }
  piece.end = at;
  return piece;
}

bool Streams::Has(const std::string& name) const {
  return headers_.contains(name) || (old_ && (old_->Has(name) || old_->Has(name + std::string(kPackedEnding))));
}

const std::string& Streams::DrawnLists() {
  if (drawn_) return *drawn_;
  const std::string name = "Contents/DisplayLists";
  drawn_ = Read(name);
  if (!drawn_ && Has(name))
    Report(Severity::Warning, "What was drawn can't be read: annotations are missing, and hidden bodies are shown");
  // An empty text is kept after a failure as well, so that reading and the warning aren't
  // repeated.
  if (!drawn_) drawn_.emplace();
  // Where the stream has a packed piece within, the content of that piece takes its place.
  if (auto piece = NextPiece(*drawn_, 0)) drawn_ = std::move(piece->content);
  return *drawn_;
}

std::optional<std::string> Streams::ReadPacked(size_t header) {
  const auto sum = LittleEndian<uint32_t>(file_, header + 14), packed_size = LittleEndian<uint32_t>(file_, header + 18),
             size = LittleEndian<uint32_t>(file_, header + 22);
  const size_t start =
      header + kHeaderSize + LittleEndian<uint16_t>(file_, header + 26) + LittleEndian<uint16_t>(file_, header + 28);
  if (start > file_.size() || packed_size > file_.size() - start) return {};
  // An empty stream has no data to unpack, but it does exist, unlike one that gives nothing.
  if (packed_size == 0 && size == 0 && sum == 0) return std::string();
  auto content = UnpackDeflated(file_.substr(start, packed_size), allowance_);
  // Size and checksum together also weed out headers that FindPacked met by chance.
  if (!content || content->size() != size) return {};
  return libdeflate_crc32(0, content->data(), content->size()) == sum ? content : std::nullopt;
}

}  // namespace kvn::kernel::solidworks

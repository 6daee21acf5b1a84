/*
 * Opens a document as a small file system and finds the containers in it. The constructor first
 * reads the directory, which gives each stream path its pieces, and then the list of containers,
 * which is itself a stream and can be read only after that. Containers are tied to streams by
 * names made from their identifiers. Contents are put together from the pieces only when somebody
 * reads them, straight from the bytes that were passed in.
 */
#include "kernel/formats/catia/file.h"

#include <algorithm>
#include <cstdio>
#include <unordered_map>

#include "base/stored_text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {
namespace {

constexpr std::string_view kDirectoryMark = "CATIA_V5 CB0001", kList = "CATIA1/Data";

// FromUtf16 gets the low byte of each pair first, while the names are stored with the high one
// first.
std::string Name(std::string_view bytes) {
  std::string low_first(bytes);
  for (size_t i = 0; i + 1 < low_first.size(); i += 2) std::swap(low_first[i], low_first[i + 1]);
  return FromUtf16(low_first);
}

// Has to match the stored stream names digit by digit: only the third number is padded, so 1a, 2,
// 3, 4 gives "Cont_1a_2_00000003_4".
std::string StreamOf(const Identifier& identifier) {
  char name[48];
  std::snprintf(name, sizeof name, "Cont_%x_%x_%08x_%x", identifier[0], identifier[1], identifier[2], identifier[3]);
  return name;
}

}  // namespace

Identifier ReadIdentifier(std::string_view bytes) {
  Identifier identifier;
  Bytes in(bytes, true);
  for (uint32_t& number : identifier) number = in.Get<uint32_t>();
  return identifier;
}

File::File(std::string_view content) : content_(content) {
  Bytes header(content.substr(std::min<size_t>(8, content.size())), true);
  if (!IsOne(content) || header.left() < 8) throw ReadFailure{};
  const auto at = header.Get<uint32_t>(), size = header.Get<uint32_t>();
  // The place is checked before substr, which would throw an exception of another kind beyond the
  // end. A size that is too large is merely cut off there.
  if (at > content.size() || !content.substr(at).starts_with(kDirectoryMark)) throw ReadFailure{};
  try {
    ReadDirectory(content.substr(at, size));
  } catch (const Unreadable&) {
  }
  const std::string list = Read(kList).value_or("");
  try {
    ReadContainers(list);
  } catch (const Unreadable&) {
  }
}

void File::ReadDirectory(std::string_view directory) {
  enum Kind : uint32_t { Folder = 1, Stream = 2 };
  constexpr size_t kHeader = 64, kBeforeEntries = 8, kSmallestEntry = 80, kBeforePieces = 82, kLongestPath = 200;
  std::unordered_map<uint32_t, std::string> folders;  // their paths, each with its last separator
  Bytes in(directory, true);
  in.Pass(kHeader);
  // The block tells its size without its own 8 bytes, 4 of which have just been read.
  in.Pass(size_t{in.Get<uint32_t>()} + kBeforeEntries - 4);
  while (in.left() > kSmallestEntry) {
    const auto father = in.Get<uint32_t>(), kind = in.Get<uint32_t>();
    in.Pass(68);  // size, times
    const std::string name = Name(in.Take(in.Get<uint32_t>()));
    const size_t size = in.Get<uint32_t>();
    // The size counts its own 4 bytes. The smallest one, 82, leaves 78: 4 for the number and the
    // 74 that are passed.
    if (size < kBeforePieces) return;
    Bytes details(in.Take(size - 4), true);
    const auto number = details.Get<uint32_t>();
    details.Pass(kBeforePieces - 8);
    // A piece takes 20 bytes: 8 for its place and size, 12 that are passed.
    std::vector<Piece> pieces(details.Count(20));
    for (Piece& piece : pieces) {
      piece = {details.Get<uint32_t>(), details.Get<uint32_t>()};
      details.Pass(12);
    }
    // The folder around all others is called after the moment when the file was made.
    const auto around = folders.find(father);
    // An entry whose father isn't known yet becomes a root with an empty path, so fathers must
    // come before their children. Below it "CATIA1" becomes "CATIA1/", and its stream
    // "CATIA1/Data".
    if (around == folders.end()) folders[number] = "";
    else if (kind == Stream) streams_.emplace(around->second + name, std::move(pieces));
    else if (kind == Folder && around->second.size() + name.size() < kLongestPath)
      folders[number] = around->second + name + "/";
  }
}

// A table whose rows and fields begin with their size in steps of 8 bytes.
void File::ReadContainers(std::string_view list) {
  constexpr uint32_t kUnit = 8, kOwnStream = 0x30001;
  constexpr uint16_t kContent = 0x3FFC;
  enum Field : uint16_t { Names = 2, Number = 3 };
  // From the last part of each path to the whole one. Both are views of the keys in streams_,
  // which mustn't change meanwhile.
  std::unordered_map<std::string_view, std::string_view> paths;
  for (const auto& [path, pieces] : streams_) paths.emplace(std::string_view(path).substr(path.rfind('/') + 1), path);
  for (Bytes in(list); in.left() > 0;) {
    in.Pass(4);
    // Sizes include the 8 bytes of the row's head: 3 units are 24 bytes, of which 16 follow.
    // Smaller sizes would wrap round in the subtraction below, so they end the reading.
    const size_t size = size_t{in.Get<uint32_t>()} * kUnit;
    if (size < 16) return;
    Bytes row(in.Take(size - kUnit));
    const bool has_stream = row.Get<uint32_t>() == kOwnStream;
    row.Pass(4);
    Container container;
    while (row.left() > 0) {
      const auto field = row.Get<uint16_t>(), kind = row.Get<uint16_t>();
      const size_t field_size = size_t{row.Get<uint32_t>()} * kUnit;
      if (field_size < kUnit) return;
      const std::string_view value = row.Take(field_size - kUnit);
      if (field == Names) {
        // Two texts, each ended by a zero byte: the name, then the type. Without a first zero the
        // whole value is the name.
        const size_t end = value.find('\0');
        container.name = value.substr(0, end);
        if (end != value.npos) container.type = value.substr(end + 1, value.find('\0', end + 1) - end - 1);
      } else if (field == Number) {
        container.identifier = ReadIdentifier(value);
      } else if (kind == kContent) {
        container.content = value;
      }
    }
    if (const auto found = paths.find(StreamOf(container.identifier)); has_stream && found != paths.end())
      container.path = found->second;
    containers_.push_back(std::move(container));
  }
}

std::vector<std::string_view> File::Paths() const {
  std::vector<std::string_view> paths;
  for (const auto& [path, pieces] : streams_) paths.push_back(path);
  return paths;
}

std::optional<std::string> File::Read(std::string_view path) const {
  const auto found = streams_.find(path);
  if (found == streams_.end()) return {};
  std::string stream;
  for (const auto [at, size] : found->second) {
    // Subtracting can't wrap round as a 32-bit sum of place and size could. In 100 bytes, a piece
    // of 20 at 90 fails because only 10 are left.
    const bool is_whole = at <= content_.size() && size <= content_.size() - at;
    // A stream may not grow larger than the file, even when its pieces overlap: two pieces of 60
    // in 100 bytes are refused at the second.
    if (!is_whole || size > content_.size() - stream.size()) return {};
    stream += content_.substr(at, size);
  }
  return stream;
}

const Container* File::FindContainer(std::string_view name) const {
  const auto found = std::ranges::find(containers_, name, &Container::name);
  return found == containers_.end() ? nullptr : &*found;
}

std::optional<std::string> File::ReadContainer(std::string_view name) const {
  const Container* const found = FindContainer(name);
  if (!found) return {};
  return found->path.empty() ? found->content : Read(found->path);
}

}  // namespace kvn::kernel::catia

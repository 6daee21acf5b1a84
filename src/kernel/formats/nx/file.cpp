/*
 * Finds the named streams of an NX file and, within a model stream, the sections that hold bodies
 * or components. File tells two containers apart: a compound file answers Read itself, otherwise
 * the constructor walks a directory of names and keeps views into the content, copied only in
 * Read. The free functions then work on the model that Read gave; both go through SectionsOf,
 * whose places count from the model's start. ReadSection unpacks one section for
 * TransmittedStreams.
 */
#include "kernel/formats/nx/file.h"

#include <algorithm>

#include "base/allowance.h"
#include "base/packing.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {
namespace {

constexpr std::string_view kRoot = "/Root/";

// What the table of a model says of a section.
struct Section {
  uint32_t kind;
  uint64_t at;
};

bool HasBodies(uint32_t kind) {
  enum : uint32_t { Solids = 10, Sheets = 13, SolidPartition = 16, SheetPartition = 17 };
  return kind == Solids || kind == Sheets || kind == SolidPartition || kind == SheetPartition;
}

// Those that the model's table lists; nothing where there is none.
std::vector<Section> SectionsOf(std::string_view model) {
  // The table starts the model unless "UGII" stands at its third byte; then it lies at 0x21C. The
  // places in it still count from the start of the model.
  constexpr size_t kOldTable = 0x21C;  // behind a page for the whole file
  const size_t table = model.substr(std::min<size_t>(2, model.size())).starts_with("UGII") ? kOldTable : 0;
  const auto version = LittleEndian<uint32_t>(model, table), count = LittleEndian<uint32_t>(model, table + 4);
  if (version != 1 && version != 2) return {};
  const size_t header = table + 12;
  const size_t size = version == 1 ? 16 : 20;  // later files may be larger than 4 GB
  // Tested before the loop, so that a damaged count can't make the vector grow beyond what the
  // model has room for.
  if (count > model.size() / size) throw ReadFailure{};
  std::vector<Section> sections;
  for (uint32_t i = 0; i < count; ++i) {
    // The place has 8 bytes in version 2: its entry 2 begins at 12 + 2 * 20 = 52, with the kind at
    // 56 and the place at 60.
    const size_t at = header + i * size;
    sections.push_back({LittleEndian<uint32_t>(model, at + 4),
                        version == 1 ? LittleEndian<uint32_t>(model, at + 8) : LittleEndian<uint64_t>(model, at + 8)});
  }
  return sections;
}

// The stream of a section behind a header, which the oldest ones lack, and perhaps lines for people.
std::optional<std::string> ReadSection(std::string_view section, Allowance& allowance) {
  constexpr uint32_t kIsPacked = 0x80000000, kHasHeader = 0x40000000, kLines = 0xFFFFFF;
  const auto flags = LittleEndian<uint32_t>(section, 0), size = LittleEndian<uint32_t>(section, 4);
  // An empty string is a valid answer that the caller skips, while an empty optional means damage
  // and makes it throw.
  if (size == 0) return std::string();  // its body came with that of another section
  size_t start = 8;
  if (flags & kHasHeader) {
    start = LittleEndian<uint32_t>(section, 8);
    const auto version = LittleEndian<uint32_t>(section, 12) & 0xFFFF;
    if (version == 4) start -= 4;
    if (version >= 4) start += 4 * size_t{LittleEndian<uint32_t>(section, version == 4 ? 25 : 37)};  // of numbers
  }
  // The low 24 bits count the bytes of the lines. With a header of 41 bytes in version 5, three
  // numbers and ten bytes of lines, the stream begins at 41 + 12 + 10 = 63.
  start += flags & kLines;
  if (start > section.size() || size > section.size() - start) return {};
  section = section.substr(start, size);
  return flags & kIsPacked ? UnpackZlib(section, allowance) : std::string(section);
}

}  // namespace

File::File(std::string_view content)
    : content_(content),
      old_(CompoundFile::IsOne(content) ? std::optional<CompoundFile>(std::in_place, content) : std::nullopt) {
  if (old_) return;
  constexpr size_t kLongestName = 1000;
  // Names with their lengths, each with the place and size of its stream.
  size_t at = content.find(kRoot);
  if (at == content.npos || at < 4) return;
  // From here on, the place is that of a length, four bytes before its name. The walk ends at the
  // first entry whose name does not begin with the root.
  for (at -= 4; content.substr(std::min(at + 4, content.size())).starts_with(kRoot);) {
    const size_t length = LittleEndian<uint32_t>(content, at);
    // An entry takes 4 bytes for the length, the name, and 16 for place and size, hence the 20.
    if (length < kRoot.size() || length > kLongestName || content.size() - at < length + 20) break;
    std::string name(content.substr(at + 4 + kRoot.size(), length - kRoot.size()));
    at += 4 + length;
    const auto start = LittleEndian<uint64_t>(content, at), size = LittleEndian<uint64_t>(content, at + 8);
    // An entry that points outside the file is passed over, and the walk goes on. Of two equal
    // names, emplace keeps the first.
    if (start <= content.size() && size <= content.size() - start)
      streams_.emplace(std::move(name), content.substr(start, size));
    at += 16;
  }
}

std::string File::Read(std::string_view name) const {
  if (old_) return old_->Read(name).value_or("");
  const auto stream = streams_.find(name);
  return stream == streams_.end() ? std::string() : std::string(stream->second);
}

std::vector<std::string> TransmittedStreams(std::string_view model, Allowance& allowance) {
  std::vector<std::string> streams;
  for (const Section& section : SectionsOf(model)) {
    if (!HasBodies(section.kind)) continue;
    auto stream = section.at < model.size() ? ReadSection(model.substr(section.at), allowance) : std::nullopt;
    if (!stream) throw ReadFailure{};
    if (!stream->empty()) streams.push_back(std::move(*stream));
  }
  return streams;
}

std::string_view ComponentSection(std::string_view model) {
  constexpr uint32_t kComponents = 6;
  const std::vector<Section> sections = SectionsOf(model);
  const auto section = std::ranges::find(sections, kComponents, &Section::kind);
  if (section == sections.end() || section->at >= model.size()) return {};
  // The table gives no size, so the section reaches to the nearest one behind it, whatever their
  // order: with places 100, 400 and 250, the one at 100 ends at 250.
  uint64_t end = model.size();
  for (const Section& other : sections)
    if (other.at > section->at) end = std::min(end, other.at);
  return model.substr(section->at, end - section->at);
}

}  // namespace kvn::kernel::nx

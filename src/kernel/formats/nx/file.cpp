#include "kernel/formats/nx/file.h"

#include <algorithm>

#include "base/allowance.h"
#include "base/packing.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {
namespace {

constexpr std::string_view kRoot = "/Root/";
constexpr std::string_view kTransmitted = ": TRANSMIT FILE", kDeltas = "(deltas)";

// What the table of a model says of a section.
struct Section {
  uint32_t kind;
  uint64_t at;
};

bool HasBodies(uint32_t kind) {
  enum : uint32_t { Solids = 10, Sheets = 13, SolidPartition = 16, SheetPartition = 17 };
  return kind == Solids || kind == Sheets || kind == SolidPartition || kind == SheetPartition;
}

// The sections that the table there lists; nothing where there is none.
std::vector<Section> SectionsOf(std::string_view model, size_t table = 0) {
  const auto version = LittleEndian<uint32_t>(model, table), count = LittleEndian<uint32_t>(model, table + 4);
  if (version != 1 && version != 2) return {};
  const size_t header = table + 12;
  const size_t size = version == 1 ? 16 : 20;  // later files may be larger than 4 GB
  if (count > model.size() / size) throw ReadFailure{};
  std::vector<Section> sections;
  for (uint32_t i = 0; i < count; ++i) {
    const size_t at = header + i * size;
    sections.push_back({LittleEndian<uint32_t>(model, at + 4),
                        version == 1 ? LittleEndian<uint32_t>(model, at + 8) : LittleEndian<uint64_t>(model, at + 8)});
  }
  return sections;
}

// A packed stream with what stands before it: how long that is, and perhaps lines for people.
std::optional<std::string> ReadSection(std::string_view section, Allowance& allowance) {
  constexpr uint32_t kIsPacked = 0x80000000, kLines = 0xFFFFFF;
  const auto flags = LittleEndian<uint32_t>(section, 0), packed_size = LittleEndian<uint32_t>(section, 4);
  if (!(flags & kIsPacked)) return std::string();  // its body came with that of another section
  const auto header_size = LittleEndian<uint32_t>(section, 8), version = LittleEndian<uint32_t>(section, 12) & 0xFFFF;
  const bool is_old = version < 5;
  const size_t numbers = LittleEndian<uint32_t>(section, is_old ? 25 : 37);  // which the size leaves out
  const size_t start = size_t{header_size} - (is_old ? 4 : 0) + (flags & kLines) + 4 * numbers;
  if (start > section.size() || packed_size > section.size() - start) return {};
  return UnpackZlib(section.substr(start, packed_size), allowance);
}

// Older models don't tell where their streams are. The first ones aren't packed.
std::vector<std::string> FindStreams(std::string_view model, Allowance& allowance) {
  std::vector<std::string> streams;
  constexpr size_t kBefore = 6;  // "PS", zeros and the length of the line
  for (size_t at = model.find(kTransmitted); at != model.npos; at = model.find(kTransmitted, at + 1)) {
    if (at < kBefore || model.substr(at, 40).find(kDeltas) != model.npos) continue;
    const size_t end = std::min(model.find(kTransmitted, at + 1), model.size());
    streams.emplace_back(model.substr(at - kBefore, end - at + kBefore));
  }
  if (!streams.empty()) return streams;
  // The size of a packed stream stands before it, with lines for people in between where it is the first.
  constexpr std::string_view kLinesEnd = "**\n";
  constexpr size_t kHeader = 33, kSize = 29;
  for (size_t at = model.find('\x78'); at != model.npos;) {
    const std::string_view before = model.substr(at < kHeader ? 0 : at - kHeader, std::min(at, kHeader));
    const auto size = before.size() == kHeader ? LittleEndian<uint32_t>(before, kHeader - kSize) : 0;
    const bool is_sized = size > 100 && size <= model.size() - at;
    size_t next = at + 1;
    if (is_sized || before.substr(before.size() - std::min<size_t>(before.size(), 4)).find(kLinesEnd) != before.npos) {
      auto stream = UnpackZlib(model.substr(at, is_sized ? size : model.npos), allowance);
      if (stream && stream->substr(0, 40).find(kTransmitted) != std::string::npos) {
        if (is_sized) next = at + size;
        if (stream->substr(0, 40).find(kDeltas) == std::string::npos) streams.push_back(std::move(*stream));
      }
    }
    at = model.find('\x78', next);
  }
  return streams;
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
  for (at -= 4; content.substr(std::min(at + 4, content.size())).starts_with(kRoot);) {
    const size_t length = LittleEndian<uint32_t>(content, at);
    if (length < kRoot.size() || length > kLongestName || content.size() - at < length + 20) break;
    std::string name(content.substr(at + 4 + kRoot.size(), length - kRoot.size()));
    at += 4 + length;
    const auto start = LittleEndian<uint64_t>(content, at), size = LittleEndian<uint64_t>(content, at + 8);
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
  const std::vector<Section> sections = SectionsOf(model);
  if (sections.empty()) return FindStreams(model, allowance);
  std::vector<std::string> streams;
  for (const Section& section : sections) {
    if (!HasBodies(section.kind)) continue;
    auto stream = section.at < model.size() ? ReadSection(model.substr(section.at), allowance) : std::nullopt;
    if (!stream) throw ReadFailure{};
    if (!stream->empty()) streams.push_back(std::move(*stream));
  }
  return streams;
}

std::string_view ComponentSection(std::string_view model) {
  constexpr uint32_t kComponents = 6;
  constexpr size_t kOldTable = 0x21C;  // behind a page for the whole file
  std::vector<Section> sections = SectionsOf(model);
  if (model.substr(std::min<size_t>(2, model.size())).starts_with("UGII")) sections = SectionsOf(model, kOldTable);
  const auto section = std::ranges::find(sections, kComponents, &Section::kind);
  if (section == sections.end() || section->at >= model.size()) return {};
  uint64_t end = model.size();
  for (const Section& other : sections)
    if (other.at > section->at) end = std::min(end, other.at);
  return model.substr(section->at, end - section->at);
}

}  // namespace kvn::kernel::nx

/*
 * Reads a compound file from a view of its bytes. The constructor first loads the table that
 * chains the sectors, since the table of small pieces and the directory are chains themselves, and
 * then turns the directory into a map from paths to streams. Reading a stream follows its chain
 * later, on demand. Where the header is unusable, the map stays empty and no stream is found.
 * Loops over numbers from the file have a bound, as a damaged chain may never end.
 */
#include "kernel/formats/shared/compound_file.h"

#include <algorithm>
#include <limits>

#include "base/stored_text.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/source.h"

namespace kvn::kernel {
namespace {

constexpr uint32_t kPieceSize = 64;           // of shared sectors
constexpr uint32_t kLastSector = 0xFFFFFFFA;  // what is above has another meaning
constexpr size_t kHeaderSize = 512, kEntrySize = 128;
constexpr uint64_t kNoLimit = std::numeric_limits<uint64_t>::max();

void AppendNumbers(std::string_view sector, std::vector<uint32_t>& numbers) {
  for (size_t at = 0; at + 4 <= sector.size(); at += 4) numbers.push_back(LittleEndian<uint32_t>(sector, at));
}

}  // namespace

bool IsCompoundFile(const Source& source) { return CompoundFile::IsOne(source.Head()); }

bool HoldsStream(const Source& source, std::string_view beginning) {
  // The content is asked for only after the head has matched. The paths are views into the
  // temporary file, which lives until this expression ends.
  return IsCompoundFile(source) &&
         std::ranges::any_of(CompoundFile(source.Content()).Paths(),
                             [&](std::string_view path) { return path.starts_with(beginning); });
}

CompoundFile::CompoundFile(std::string_view content) : content_(content) {
  if (!IsOne(content) || content.size() < kHeaderSize) return;
  const auto shift = LittleEndian<uint16_t>(content, 30);
  // Sectors of 128 to 65536 bytes pass; a shift of 9 gives 512. Otherwise the sector size stays 0,
  // and nothing below may divide by it.
  if (shift < 7 || shift > 16) return;
  sector_size_ = 1u << shift;
  smallest_whole_ = LittleEndian<uint32_t>(content, 56);
  ReadTable();
  AppendNumbers(Chain(LittleEndian<uint32_t>(content, 60), kNoLimit), next_small_);
  ReadFolders(Chain(LittleEndian<uint32_t>(content, 48), kNoLimit));
}

// The table that chains the sectors lies in sectors itself. The header lists the first of them, and where more lists
// are.
void CompoundFile::ReadTable() {
  std::vector<uint32_t> sectors;
  // The rest of the header has room for (512 - 76) / 4 = 109 sector numbers.
  AppendNumbers(content_.substr(76, kHeaderSize - 76), sectors);
  const size_t most = content_.size() / sector_size_ + 1;
  uint32_t list = LittleEndian<uint32_t>(content_, 68);
  for (size_t i = 0; i < most && list < kLastSector; ++i) {
    AppendNumbers(Sector(list), sectors);
    if (sectors.empty()) break;
    // The last number in a list isn't a part of the table but the sector of the next list, so it's
    // taken off again.
    list = sectors.back();
    sectors.pop_back();
  }
  for (const uint32_t sector : sectors)
    if (sector < kLastSector && next_.size() <= most) AppendNumbers(Sector(sector), next_);
}

// Each folder has its entries as a binary tree.
void CompoundFile::ReadFolders(const std::string& directory) {
  const size_t count = directory.size() / kEntrySize;
  if (count == 0) return;
  const bool has_long_sizes = LittleEndian<uint16_t>(content_, 26) > 3;
  const auto field = [&](size_t entry, size_t at) {
    return LittleEndian<uint32_t>(directory, entry * kEntrySize + at);
  };
  const auto size_of = [&](size_t entry) {
    return field(entry, 120) | (has_long_sizes ? uint64_t{field(entry, 124)} << 32 : 0);
  };
  // The first entry is the root. Its chain holds the sectors that small streams share, and its
  // name is in no path.
  shared_ = Chain(field(0, 116), size_of(0));

  enum Kind : uint8_t { Folder = 1, File = 2 };
  std::vector<std::pair<uint32_t, std::string>> open = {{field(0, 76), ""}};  // entries, and the path of their folder
  std::vector<bool> seen(count);
  while (!open.empty()) {
    const auto [entry, folder] = std::move(open.back());
    open.pop_back();
    // A missing neighbour has a number beyond the count. An entry that was seen before would lead
    // in circles.
    if (entry >= count || seen[entry]) continue;
    seen[entry] = true;
    // Both neighbours in the tree lie in the same folder, so they get its path and not that of
    // this entry.
    open.push_back({field(entry, 68), folder});
    open.push_back({field(entry, 72), folder});
    constexpr size_t kNameSize = 64;
    const std::string path = folder + FromUtf16(std::string_view(directory).substr(entry * kEntrySize, kNameSize));
    const auto kind = static_cast<Kind>(directory[entry * kEntrySize + 66]);
    // Of two streams with the same path the first one found stays. The limit on the path keeps
    // deep nesting from piling up ever longer texts.
    if (kind == File) streams_.emplace(path, Stream{field(entry, 116), size_of(entry)});
    else if (kind == Folder && path.size() < 1000) open.push_back({field(entry, 76), path + "/"});
  }
}

std::string_view CompoundFile::Sector(uint32_t index) const {
  // The header takes the place of one sector: with 512 bytes each, sector 0 starts at 512 and
  // sector 2 at 1536. In 32 bits a large index would overflow.
  const uint64_t at = (uint64_t{index} + 1) * sector_size_;
  return at < content_.size() ? content_.substr(at, sector_size_) : std::string_view();
}

std::string CompoundFile::Chain(uint32_t first, uint64_t size) const {
  std::string result;
  size_t left = content_.size() / sector_size_ + 1;  // a damaged file leads in circles
  for (uint32_t sector = first; sector < next_.size() && left > 0 && result.size() < size;
       sector = next_[sector], --left)
    result += Sector(sector);
  if (result.size() > size) result.resize(size);
  return result;
}

std::vector<std::string_view> CompoundFile::Paths() const {
  std::vector<std::string_view> paths;
  for (const auto& [path, stream] : streams_) paths.push_back(path);
  return paths;
}

bool CompoundFile::IsWhole() const {
  constexpr uint32_t kFree = 0xFFFFFFFF;
  // The header says how many sectors the table takes: one of 512 bytes has to give 128 entries.
  if (next_.empty() || next_.size() < uint64_t{LittleEndian<uint32_t>(content_, 44)} * sector_size_ / 4) return false;
  for (uint32_t i = 0; i < next_.size(); ++i)
    if (next_[i] != kFree && Sector(i).empty()) return false;
  return true;
}

std::optional<std::string> CompoundFile::Read(std::string_view path) const {
  const auto found = streams_.find(path);
  if (found == streams_.end()) return {};
  const auto [first, size] = found->second;
  std::string result;
  if (size >= smallest_whole_) {
    result = Chain(first, size);
  } else if (size <= shared_.size()) {
    // Here the first number counts pieces, not sectors. A stream of 150 bytes takes 64, 64 and 22
    // from three of them.
    for (uint32_t piece = first; piece < next_small_.size() && result.size() < size; piece = next_small_[piece]) {
      const size_t at = size_t{piece} * kPieceSize;
      if (at >= shared_.size()) break;
      result.append(shared_, at, std::min<size_t>(kPieceSize, size - result.size()));
    }
  }
  // A chain that broke off gives too little. An empty stream passes here and gives an empty text,
  // unlike a missing one.
  if (result.size() != size) return {};
  return result;
}

}  // namespace kvn::kernel

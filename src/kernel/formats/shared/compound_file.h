// Files that are a small file system, with folders and streams: what many CAD systems of the nineties chose.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel {

class Source;

bool IsCompoundFile(const Source& source);
// Whether it is one with a stream or folder whose path begins like this: only that tells whose file it is.
bool HoldsStream(const Source& source, std::string_view beginning);

class CompoundFile {
 public:
  static bool IsOne(std::string_view content) { return content.starts_with("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"); }

  // The content has to outlive it. A damaged file has the streams that can still be found.
  explicit CompoundFile(std::string_view content);

  bool Has(std::string_view path) const { return streams_.contains(path); }
  std::vector<std::string_view> Paths() const;  // of all streams: "Contents/Config-0"
  bool IsWhole() const;                         // else its end is missing
  // Nothing when there is no such stream, or a piece of it is missing.
  std::optional<std::string> Read(std::string_view path) const;

 private:
  struct Stream {
    uint32_t first;  // sector
    uint64_t size;
  };

  void ReadTable();
  void ReadFolders(const std::string& directory);
  std::string_view Sector(uint32_t index) const;
  // The sectors from this one on, up to so many bytes.
  std::string Chain(uint32_t first, uint64_t size) const;

  const std::string_view content_;
  uint32_t sector_size_ = 0;
  uint32_t smallest_whole_ = 0;       // streams below this size share sectors
  std::vector<uint32_t> next_;        // of each sector
  std::vector<uint32_t> next_small_;  // of each piece of the shared sectors
  std::string shared_;                // these sectors
  std::map<std::string, Stream, std::less<>> streams_;
};

}  // namespace kvn::kernel

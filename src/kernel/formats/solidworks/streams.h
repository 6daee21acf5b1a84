// The named streams of a SolidWorks file. Files up to 2014 are compound files, with most streams packed; since then
// there is a container of its own, whose headers look like those of zip archives but for their first bytes.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/source.h"

namespace kvn::kernel::solidworks {

bool IsContainer(std::string_view head);

// Streams have packed pieces within, each behind a mark.
struct Piece {
  std::string content;
  size_t end = 0;  // in the stream
};

class Streams {
 public:
  explicit Streams(const Source& file);  // which has to outlive it

  std::vector<std::string> Names() const;  // "Contents/Config-0-Partition"
  // Unpacked; nothing when there is no such stream, or it is damaged.
  std::optional<std::string> Read(std::string_view name);
  // The first from this place on; nothing where there is none, or it is damaged.
  std::optional<Piece> NextPiece(std::string_view stream, size_t from);
  // What was drawn when the file was saved. Empty where nothing was stored; what can't be read is reported.
  const std::string& DrawnLists();

 private:
  bool Has(const std::string& name) const;
  void FindPacked(std::string_view file);
  std::optional<std::string> ReadPacked(size_t header);

  const std::string_view file_;
  const std::optional<CompoundFile> old_;
  std::multimap<std::string, size_t, std::less<>> headers_;  // in the order in which they lie in the file
  std::optional<std::string> drawn_;
  Allowance& allowance_;
};

}  // namespace kvn::kernel::solidworks

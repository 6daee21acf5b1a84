#include <algorithm>
#include <cstdio>

#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/origin.h"
#include "kernel/formats/solid_edge/solid_edge.h"

namespace kvn::kernel {

bool IsSolidEdge(const Source& source) { return HoldsStream(source, "PSMroots"); }

FileInformation DescribeSolidEdge(const Source& source) {
  const CompoundFile file(source.Content());
  FileInformation information = SummaryOf(file.Read("\5SummaryInformation").value_or(""));
  // Of the programs that made and saved it, with a number in each byte: 222.00.00.132.
  const std::string versions = file.Read("BuildVersions").value_or("");
  const uint32_t version = std::max(LittleEndian<uint32_t>(versions, 0), LittleEndian<uint32_t>(versions, 4));
  char text[20];
  std::snprintf(text, sizeof text, "%u.%02u.%02u.%03u", version >> 24, version >> 16 & 255, version >> 8 & 255,
                version & 255);
  if (version) information.version = text;
  return information;
}

std::optional<std::string> SolidEdgePicture(const Source& source) {
  using std::string_view_literals::operator""sv;
  // A property of the file: its type, its size, a mark, and a bitmap as it lies in memory.
  const std::string properties = CompoundFile(source.Content()).Read("\5C3teagxwOttdbfkuIaamtae3Ie").value_or("");
  constexpr std::string_view kMark = "\xFF\xFF\xFF\xFF\x28\0\0\0"sv;
  const size_t mark = properties.find(kMark);
  if (mark == properties.npos || mark < 4) return {};
  const size_t size = LittleEndian<uint32_t>(properties, mark - 4), start = mark + 4;
  if (size < 4 || size - 4 > properties.size() - start) return {};
  return BitmapFile(std::string_view(properties).substr(start, size - 4));
}

}  // namespace kvn::kernel

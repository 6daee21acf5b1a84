/*
 * Recognises DXF data by its first bytes and reads the version and the time of saving from its
 * header.
 */
#include <algorithm>
#include <cmath>

#include "kernel/formats/dxf/dxf.h"
#include "kernel/formats/dxf/file.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {

// Comments may stand before the first section.
bool IsDxf(const Source& source) {
  // Codes may be padded with spaces. A head of spaces alone gives npos, which substr would throw
  // on.
  const std::string_view head = source.Head(), start = head.substr(std::min(head.find_first_not_of(' '), head.size()));
  return head.starts_with("AutoCAD Binary DXF") || start.starts_with("0\nSECTION") ||
         start.starts_with("0\r\nSECTION") || (start.starts_with("999") && head.find("SECTION") != head.npos);
}

FileInformation DescribeDxf(const Source& source) {
  const std::string_view content = source.Content();
  // Without an ENDSEC, find gives npos and the whole content is read.
  const dxf::File header(content.substr(0, content.find("ENDSEC")), source.budget().unpacked);
  const dxf::Record* const version = header.Variable("$ACADVER");
  const dxf::Record* const saved = header.Variable("$TDUPDATE");
  FileInformation information;
  if (version) information.version = version->Text(1);
  const double day = saved ? saved->Number(40) : 0;
  // The bounds keep the cast defined. The fraction becomes milliseconds: 0.5 gives 43200 seconds,
  // so 43200000.
  if (day > 0 && day < INT32_MAX)
    information.time = TimeOfJulianDay(static_cast<int32_t>(day),
                                       static_cast<int32_t>(std::round((day - std::floor(day)) * 86400) * 1000));
  return information;
}

}  // namespace kvn::kernel

// DWG: the drawings of AutoCAD. They are read as the DXF files that they could have been saved as.
#pragma once

#include "kernel/formats/dxf/dxf.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsDwg(const Source& source);
FileInformation DescribeDwg(const Source& source);
std::optional<std::string> DwgPicture(const Source& source);  // of the drawing, as a PNG or BMP file

constexpr FormatModule kDwgModule{.recognises = IsDwg, .read = ReadDxf, .describe = DescribeDwg, .picture = DwgPicture};

}  // namespace kvn::kernel

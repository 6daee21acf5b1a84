// DXF: drawings and simple models, as text or binary.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsDxf(const Source& source);
FileInformation DescribeDxf(const Source& source);
void ReadDxf(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kDxfModule{.recognises = IsDxf, .read = ReadDxf, .describe = DescribeDxf};

}  // namespace kvn::kernel

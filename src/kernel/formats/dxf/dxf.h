// DXF: drawings and simple models, as text or binary.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

void ReadDxf(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

// IFC: buildings. Objects with their shapes, names, properties and colours; relationships as building information.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

void ReadIfc(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

// VDA-FS (DIN 66301): points, curves, surfaces and faces, as piecewise polynomials.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsVda(const Source& source);
void ReadVda(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

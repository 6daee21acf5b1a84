// Triangles and nothing else, as text or binary.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

bool IsStl(const Source& source);
void ReadStl(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

// COLLADA, alone or packed together with its pictures and a description of the place on the globe.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsDae(const Source& source);
void ReadDae(const Source& source, const LoadOptions& options, ModelFile& model);

void ReadKmz(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

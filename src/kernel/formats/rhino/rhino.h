// 3dm: what a modeller of free forms writes, from its first release on.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

void ReadRhino(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

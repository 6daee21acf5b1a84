// Parts and assemblies of Inventor: compound files, whose bodies are stored as ACIS keeps them.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

void ReadInventor(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

// OBJ, with its materials in an MTL file beside it.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

void ReadObj(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteObj(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

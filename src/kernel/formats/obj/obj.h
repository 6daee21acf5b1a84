// OBJ, with its materials in an MTL file beside it. assimp reads it.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

void WriteObj(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

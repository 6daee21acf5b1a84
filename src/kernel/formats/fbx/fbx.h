// FBX 7.4, binary. assimp reads it.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

void WriteFbx(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

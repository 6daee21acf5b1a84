// glTF 2.0, as text with a buffer beside it or as one binary file.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

void ReadGltf(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteGltf(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

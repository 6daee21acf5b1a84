// FBX from 7.1 on, binary or text; written as binary 7.4.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

bool IsFbx(const Source& source);
void ReadFbx(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteFbx(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

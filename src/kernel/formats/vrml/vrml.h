// VRML 1.0, VRML 97 and its successor X3D, which says the same in XML.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsVrml(const Source& source);
void ReadVrml(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteVrml(const ModelFile& model, const WriteOptions& options, OutputFiles& files);
void WriteX3d(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

}  // namespace kvn::kernel

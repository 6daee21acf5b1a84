// The XML form of STEP assemblies (ISO 10303-242, business object or domain model): products, their uses and
// properties. Their shapes stand in files of their own.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsStepXml(const Source& source);
void ReadStepXml(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

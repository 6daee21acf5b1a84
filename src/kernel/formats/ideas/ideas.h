// I-DEAS universal files: nodes and elements of a mesh, with groups, colours and traced lines. Results that hang on
// them have no place in a model.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsUnv(const Source& source);
void ReadUnv(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

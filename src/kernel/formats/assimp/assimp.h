// The mesh formats that are read through assimp.
#pragma once

#include "kernel/formats/module.h"

namespace kvn::kernel {

void ReadDae(const Source& source, const LoadOptions& options, ModelFile& model);
void ReadFbx(const Source& source, const LoadOptions& options, ModelFile& model);
void ReadKmz(const Source& source, const LoadOptions& options, ModelFile& model);  // a DAE file among its pictures
void ReadObj(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

// What the tessellation options of a host mean to the mesher.
#pragma once

#include <kvnlibs/load.h>

#include "kernel/tessellation/mesh_parameters.h"

namespace kvn {

kernel::MeshParameters FromHost(const KVNRWParamsTessellationData& options);

}  // namespace kvn

#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// Halves the edges of triangles until none is longer. The surface stays as it is, and neighbouring triangles stay
// joined, also across faces. For meshes that hold triangles only, no fans or strips.
void SplitLongEdges(Tessellation3D& mesh, double max_length);

}  // namespace kvn::kernel

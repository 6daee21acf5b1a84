// Operations that change the indexes of a mesh.
#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// Replaces the points; those closer than 1e-6 become one, and so do the mesh's normals. The indexes follow. An index of
// no point stays as it is.
void SetMergedPoints(Tessellation3D& mesh, std::span<const double> coordinates);

// Gives every stored corner a normal made from the triangles around its point, as far as they lie within the crease
// angle of its own triangle. Triangles with one normal get that of their plane.
void ComputeNormals(Tessellation3D& mesh);

}  // namespace kvn::kernel

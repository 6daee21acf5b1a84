// What is left of a mesh when it is so small that its details can't be seen.
#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// Points within a cube of this size become one, and triangles that have no extent then are gone. Faces keep their
// numbers, edges are left out.
Ref<Tessellation3D> Reduced(const Tessellation3D& mesh, double size);

}  // namespace kvn::kernel

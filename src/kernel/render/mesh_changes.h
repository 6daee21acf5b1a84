// Meshes changed for a picture. Faces keep their numbers; edges are left out.
#pragma once

#include <functional>

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// What is left when it is so small that its details can't be seen: points within a cube of this size become one, and
// triangles without extent are gone.
Ref<Tessellation3D> Reduced(const Tessellation3D& mesh, double size);

// What is above a plane. The height of a point may have any unit.
using Height = std::function<double(Vec3 point)>;
Ref<Tessellation3D> Above(const Height& height, const Tessellation3D& mesh);

}  // namespace kvn::kernel

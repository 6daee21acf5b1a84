// Cuts polygons into triangles.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// Appends the corners of the triangles as positions in the polygon; they turn as the polygon does.
void Triangulate(std::span<const Vec3> polygon, std::vector<uint32_t>& corners);

// One polygon of several: cuts lead from the first, the outline, to each of the others, its holes.
std::vector<Vec3> JoinHoles(std::vector<std::vector<Vec3>> polygons);

}  // namespace kvn::kernel

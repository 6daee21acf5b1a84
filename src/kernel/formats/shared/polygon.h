// Cuts polygons into triangles.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// Appends the corners of the triangles as positions in the polygon; they turn as the polygon does.
void Triangulate(std::span<const Vec3> polygon, std::vector<uint32_t>& corners);

// The same for a polygon with holes, which may run either way: positions count on from one outline to the next. False,
// and nothing is appended, where holes cross the outline or each other.
bool Triangulate(const std::vector<std::vector<Vec3>>& outlines, std::vector<uint32_t>& corners);

}  // namespace kvn::kernel

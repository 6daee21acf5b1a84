// The area that closed lines enclose, as triangles.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

using Triangle2 = std::array<Vec2, 3>;

// Lines within lines cut holes when they run the other way around; lines may cross and overlap. The triangles meet
// corner to corner, so that no gap shows between them. Nothing is enclosed where lines cross more often than that: it
// would take too long.
std::vector<Triangle2> FillPolygons(std::span<const std::vector<Vec2>> lines, size_t most_crossings = 20'000);
// The same for lines of one plane in space.
std::vector<std::array<Vec3, 3>> FillPolygons(std::span<const std::vector<Vec3>> lines);

}  // namespace kvn::kernel

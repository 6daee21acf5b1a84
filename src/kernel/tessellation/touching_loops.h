// Holes of a plane face that touch each other, as where ribs of different heights meet on a plate.
#pragma once

#include <gp_XY.hxx>
#include <vector>

namespace kvn::kernel {

// Loops round the same area that only touch themselves: without the pieces of sides that two of them have in common, and
// with corners wherever another one has touched them. Nothing where none do.
std::vector<std::vector<int>> JoinedLoops(const std::vector<gp_XY>& points, const std::vector<std::vector<int>>& loops);

}  // namespace kvn::kernel

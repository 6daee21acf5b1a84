// Holes of a plane face that lie side by side, as where ribs of different heights meet on a plate.
#pragma once

#include <gp_XY.hxx>
#include <vector>

namespace kvn::kernel {

// Loops round the same area, without the pieces of sides that two of them have in common. They have corners wherever
// another one touches them. Nothing where none do.
std::vector<std::vector<int>> WithoutCommonSides(const std::vector<gp_XY>& points,
                                                 const std::vector<std::vector<int>>& loops);

}  // namespace kvn::kernel

// Holes of a face that touch each other or its border, as where ribs of different heights meet on a plate, or that cross
// it by a bit, as in rough files.
#pragma once

#include <gp_XY.hxx>
#include <vector>

namespace kvn::kernel {

// The pieces of the area between loops, which may hang together by a point alone. Each is a loop around it and its
// holes, without the bits of sides that two loops have in common, and with corners wherever another one has touched them.
// Nothing where none do. Loops that may cross get further points there.
std::vector<std::vector<std::vector<int>>> PiecesBetween(std::vector<gp_XY>& points,
                                                         const std::vector<std::vector<int>>& loops, bool may_cross);

}  // namespace kvn::kernel

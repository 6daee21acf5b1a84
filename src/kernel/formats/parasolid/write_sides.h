// Which regions the faces of a body part space into. Each face has a back and a front; sides that meet around an edge
// belong to one shell, and shells to the region that they bound.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "kernel/bodies/exact_edges.h"

namespace kvn::kernel::parasolid {

struct FaceSide {
  uint32_t face;
  bool front;
  bool operator==(const FaceSide&) const = default;
};

struct ShellOfSides {
  std::vector<FaceSide> sides;
};

// The fins of each edge stand in their order around it, clockwise in its direction.
std::vector<ShellOfSides> ShellsOfSides(size_t face_count, const std::vector<std::vector<Fin>>& edges);

}  // namespace kvn::kernel::parasolid

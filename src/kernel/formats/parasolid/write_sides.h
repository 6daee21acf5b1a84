// Which regions the faces of a body part space into. Each face has a back and a front; sides that meet around an edge
// belong to one shell, and shells to the region that they bound.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "kernel/bodies/exact_edges.h"

namespace kvn::kernel::parasolid {

struct SidedFace {
  TopoDS_Face shape;                                           // turned as it is in its shell
  int solids[2] = {WrittenEdges::kNone, WrittenEdges::kNone};  // that lie behind it and before it
};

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

// Regions, of which the first is the space outside, and by its number the one that each shell bounds.
struct PartedSpace {
  std::vector<bool> are_solid{false};
  std::vector<size_t> region_of;
};
// Without solids, all faces are surfaces, also those that enclose something. Points closer than the resolution are one.
PartedSpace PartSpace(const std::vector<SidedFace>& faces, const std::vector<ShellOfSides>& shells, bool has_solids,
                      double resolution);

}  // namespace kvn::kernel::parasolid

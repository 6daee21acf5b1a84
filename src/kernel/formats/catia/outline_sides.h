// Which faces lie beside the edges of a body.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/formats/catia/outline_geometry.h"

namespace kvn::kernel::catia {

// Along the edge's way, and against it. Open edges have faces on one side only, and those where parts of a body touch
// several: the first of both is the one that the file names.
struct EdgeSides {
  std::vector<uint32_t> left, right;
};
// For each edge. Throws Unreadable.
std::vector<EdgeSides> SidesOf(const Outline& outline, const std::vector<ExactEdge>& edges);

}  // namespace kvn::kernel::catia

// Where the faces of a mesh end: what viewers draw as its edges.
#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

enum class Border : uint8_t {
  None,
  Smooth,  // the faces run into each other there
  Sharp
};

// For each side of each triangle, in the order in which ForEachTriangle gives them for one face after the other; a side
// leads from one corner to the next. Where two triangles meet, only one of them has the border.
std::vector<Border> BordersOf(const Tessellation3D& mesh);

}  // namespace kvn::kernel

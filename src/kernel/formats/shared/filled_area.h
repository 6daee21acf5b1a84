// What fills an area of a drawing, as triangles or as lines.
#pragma once

#include <vector>

#include "kernel/drawing/block.h"
#include "kernel/geometry/polygon_fill.h"
#include "kernel/graphics/pattern.h"

namespace kvn::kernel {

using Outlines = std::vector<std::vector<Vec2>>;

// Those that count, each with the area on its left: those within others run the other way.
Outlines OutlinesOf(Outlines outlines, FillMode mode);

// Pieces of the parallel lines that lie within outlines, two points for each. Empty when there would be more than that.
std::vector<Vec2> LinesWithin(const Outlines& outlines, const HatchLines& lines, size_t most_points);

}  // namespace kvn::kernel

// What fills an area of a drawing, as triangles or as lines; and the dashes of lines.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/drawing/block.h"
#include "kernel/geometry/polygon_fill.h"
#include "kernel/graphics/pattern.h"

namespace kvn::kernel {

using Outlines = std::vector<std::vector<Vec2>>;

// Those that count, each with the area on its left: those within others run the other way.
Outlines OutlinesOf(Outlines outlines, FillMode mode);

// Parallel lines as CAD systems describe them.
struct LineFamily {
  Vec2 start, direction{1, 0};
  Vec2 offset;                 // from the start of a line to that of the next, along them too
  std::vector<double> dashes;  // their lengths, below 0 for gaps; none for whole lines
};
// Patterns know no offset along the lines. Where dashes are shifted from one line to the next, as those of bricks are,
// every second or third line is an entry of its own. All begin near the place where the area is.
void AddLines(LineFamily family, Style style, Vec2 place, HatchingPattern& pattern);

// Pieces of the parallel lines that lie within outlines, two points for each. Nothing when there would be more than that.
std::optional<std::vector<Vec2>> LinesWithin(const Outlines& outlines, const HatchLines& lines,
                                             std::span<const float> dashes, size_t most_points);

// A line with gaps, as CAD systems draw it: with a dash at either end. Nothing when it is too short for a gap, or would
// have more dashes than that.
using Lines = std::vector<std::vector<Vec3>>;
std::optional<Lines> DashesOf(std::span<const Vec3> line, std::span<const float> dashes, size_t most);

}  // namespace kvn::kernel

#pragma once

#include <span>
#include <string>
#include <vector>

#include "kernel/geometry/polygon_fill.h"

namespace kvn::kernel {

// The digits and capitals that a letter may be, whatever font it is drawn in: filled, in outlines or in strokes. It
// stands on the x axis, one unit high, with its middle at 0.
std::string LikelyLetters(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines);

}  // namespace kvn::kernel

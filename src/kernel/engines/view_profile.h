// The surface that the clipping planes of a saved view make together.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class View;

// A line through the points, its ends going on straight, moved along the direction. What lies on the side that the side
// vector points to is cut away.
struct CutProfile {
  std::vector<Vec3> points;
  Vec3 direction, side;
};

bool HasClippingPlanes(const View& view);
// Nothing for planes that can't be chained, such as parallel ones.
std::optional<CutProfile> ProfileOf(const View& view);
std::optional<CutProfile> ProfileOf(std::span<const Placement> planes);

}  // namespace kvn::kernel

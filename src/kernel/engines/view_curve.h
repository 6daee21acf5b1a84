// The curves that a view shows: what is drawn through points of a line that was seen.
#pragma once

#include <optional>
#include <vector>

#include "kernel/geometry/curve.h"

namespace kvn::kernel {

// An ellipse in the plane of the view: center + a cos t + b sin t.
struct ViewEllipse {
  Vec2 center, a, b;
};

// An arc of the ellipse from the first to the last point, the way the points lead; or a polyline without the points
// that aren't needed, or a line. The plane is z = 0.
Ref<Curve> CurveThrough(const std::vector<Vec3>& points, const std::optional<ViewEllipse>& ellipse, double tolerance);

}  // namespace kvn::kernel

// Triangles against triangles: what collision and comparison ask about them.
#pragma once

#include <utility>
#include <vector>

#include "kernel/engines/triangle_tree.h"

namespace kvn::kernel {

using Polygon = std::vector<Vec3>;

// What is left of a convex polygon where a linear function isn't negative; empty when less than a triangle is.
template <class F>
Polygon Clipped(const Polygon& polygon, F&& value) {
  Polygon kept;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Vec3 p = polygon[i], q = polygon[(i + 1) % polygon.size()];
    const double a = value(p), b = value(q);
    if (a >= 0) kept.push_back(p);
    if ((a >= 0) != (b >= 0) && a != b) kept.push_back(p + (q - p) * (a / (a - b)));
  }
  return kept.size() < 3 ? Polygon() : kept;
}

std::pair<double, Vec3> AreaAndCenter(const Polygon& polygon);

// What two triangles cover together, seen along the normal of the second and lying in its plane.
Polygon Overlap(const TreeTriangle& a, const TreeTriangle& b);

struct Nearest {
  Vec3 first, second;  // the same point where the triangles cross
  bool crosses;
};
Nearest NearestOf(const TreeTriangle& a, const TreeTriangle& b);

}  // namespace kvn::kernel

// What can be done with vectors of a plane.
#pragma once

#include <cmath>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

constexpr double Dot(Vec2 a, Vec2 b) { return a.x * b.x + a.y * b.y; }
constexpr double Cross(Vec2 a, Vec2 b) { return a.x * b.y - a.y * b.x; }  // above 0 where b is to the left
inline double Length(Vec2 v) { return std::hypot(v.x, v.y); }

}  // namespace kvn::kernel

// Angles are radians everywhere; files and hosts often have degrees.
#pragma once

#include <numbers>

namespace kvn {

constexpr double kDegree = std::numbers::pi / 180;

}  // namespace kvn

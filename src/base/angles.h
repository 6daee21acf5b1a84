// Angles are radians everywhere; files and hosts often have degrees.
#pragma once

#include <cmath>
#include <numbers>

namespace kvn {

constexpr double kDegree = std::numbers::pi / 180, kTurn = 2 * std::numbers::pi;

// In single precision, a whole turn may end beside its start.
inline bool IsWholeTurn(double start, double end) { return std::abs(end - start - kTurn) < 1e-5; }

}  // namespace kvn

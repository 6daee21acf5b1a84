// The steps of which mesh formats make up placements. Points are rows here, so what is done first stands first.
#pragma once

#include <cmath>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

inline Matrix4x4 Moved(Vec3 by) {
  Matrix4x4 matrix;
  matrix.m[12] = by.x, matrix.m[13] = by.y, matrix.m[14] = by.z;
  return matrix;
}

inline Matrix4x4 Scaled(Vec3 by) {
  Matrix4x4 matrix;
  matrix.m[0] = by.x, matrix.m[5] = by.y, matrix.m[10] = by.z;
  return matrix;
}

inline Matrix4x4 Rotated(Vec3 axis, double angle) {
  axis = Normalized(axis);
  const double cosine = std::cos(angle), sine = std::sin(angle);
  const auto image = [&](Vec3 v) { return v * cosine + Cross(axis, v) * sine + axis * (Dot(axis, v) * (1 - cosine)); };
  Matrix4x4 matrix;
  int at = 0;
  for (const Vec3 v : {image({1, 0, 0}), image({0, 1, 0}), image({0, 0, 1})}) {
    matrix.m[at] = v.x, matrix.m[at + 1] = v.y, matrix.m[at + 2] = v.z;
    at += 4;
  }
  return matrix;
}

// But for the noise of numbers with few digits.
inline bool IsNearly(const Matrix4x4& one, const Matrix4x4& other) {
  for (size_t i = 0; i < 16; ++i)
    if (!(std::abs(one.m[i] - other.m[i]) < 1e-4 * (1 + std::abs(other.m[i])))) return false;
  return true;
}

// From files whose Y axis points up to models, where Z does.
inline Matrix4x4 YUpToZUp() { return Matrix4x4({1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1}); }

}  // namespace kvn::kernel

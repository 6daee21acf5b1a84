// The steps of which formats make up placements. Points are rows here, so what is done first stands first.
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

// The matrix that takes the axes and the origin there.
inline Matrix4x4 MatrixOf(Vec3 x, Vec3 y, Vec3 z, Vec3 origin) {
  return Matrix4x4({x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, origin.x, origin.y, origin.z, 1});
}

// The identity for an axis without length.
inline Matrix4x4 Rotated(Vec3 axis, double angle) {
  axis = Normalized(axis);
  if (axis == Vec3()) return {};
  const double cosine = std::cos(angle), sine = std::sin(angle);
  const auto image = [&](Vec3 v) { return v * cosine + Cross(axis, v) * sine + axis * (Dot(axis, v) * (1 - cosine)); };
  return MatrixOf(image({1, 0, 0}), image({0, 1, 0}), image({0, 0, 1}), {});
}

// Whether both are the same, but for the noise of numbers with few digits.
inline bool IsNearly(const Matrix4x4& one, const Matrix4x4& other) {
  for (size_t i = 0; i < 16; ++i)
    if (!(std::abs(one.m[i] - other.m[i]) < 1e-4 * (1 + std::abs(other.m[i])))) return false;
  return true;
}

// Turns files whose Y axis points up to models, where Z does.
inline Matrix4x4 YUpToZUp() { return Matrix4x4({1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1}); }

}  // namespace kvn::kernel

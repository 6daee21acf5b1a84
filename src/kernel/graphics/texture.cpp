/*
 * Checks a texture matrix by its axes, and in two dimensions also that it keeps to the plane and
 * its normal to +z.
 */
#include "kernel/graphics/texture.h"

namespace kvn::kernel {

bool IsTextureMatrix(const Matrix4x4& matrix, bool is_2d) {
  constexpr double kTolerance = 1e-12;
  const auto& m = matrix.m;
  const Vec3 x{m[0], m[1], m[2]}, y{m[4], m[5], m[6]}, z{m[8], m[9], m[10]};
  // Negated so that a NaN length fails too.
  for (Vec3 axis : {x, y, z})
    if (!(Length(axis) >= kTolerance)) return false;
  if (!is_2d) return true;
  const auto is_null = [](double value) { return std::abs(value) < kTolerance; };
  const Vec3 normal = Normalized(z);
  return is_null(m[14]) && is_null(Normalized(x).z) && is_null(Normalized(y).z) && is_null(normal.x) &&
         is_null(normal.y) && normal.z > 0;
}

}  // namespace kvn::kernel

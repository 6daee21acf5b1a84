#include "kernel/geometry/vector.h"

namespace kvn::kernel {

Matrix4x4::Matrix4x4(const Placement& p, Vec3 scale) {
  const Vec3 rows[] = {p.x * scale.x, p.y * scale.y, p.Z() * scale.z, p.origin};
  for (int r = 0; r < 4; ++r) {
    m[4 * r] = rows[r].x;
    m[4 * r + 1] = rows[r].y;
    m[4 * r + 2] = rows[r].z;
  }
}

Vec3 Matrix4x4::AxisScales() const {
  return {Length({m[0], m[1], m[2]}), Length({m[4], m[5], m[6]}), Length({m[8], m[9], m[10]})};
}

Vec3 Matrix4x4::TransformVector(Vec3 v) const {
  return {v.x * m[0] + v.y * m[4] + v.z * m[8], v.x * m[1] + v.y * m[5] + v.z * m[9],
          v.x * m[2] + v.y * m[6] + v.z * m[10]};
}

Vec3 Matrix4x4::TransformNormal(Vec3 n) const {
  const Vec3 x{m[0], m[1], m[2]}, y{m[4], m[5], m[6]}, z{m[8], m[9], m[10]};
  const Vec3 normal = Normalized(Cross(y, z) * n.x + Cross(z, x) * n.y + Cross(x, y) * n.z);
  return Determinant() < 0 ? -normal : normal;
}

Vec3 Matrix4x4::TransformPoint(Vec3 p) const { return TransformVector(p) + Vec3{m[12], m[13], m[14]}; }

Box Matrix4x4::TransformBox(const Box& box) const {
  Box transformed;
  if (box.IsEmpty()) return transformed;
  for (double x : {box.min.x, box.max.x}) {
    for (double y : {box.min.y, box.max.y}) {
      for (double z : {box.min.z, box.max.z}) transformed.Extend(TransformPoint({x, y, z}));
    }
  }
  return transformed;
}

double Matrix4x4::Determinant() const {
  return Dot(Cross({m[0], m[1], m[2]}, {m[4], m[5], m[6]}), {m[8], m[9], m[10]});
}

std::optional<double> Matrix4x4::UniformScale() const {
  constexpr double kTolerance = 1e-9;
  const Vec3 axes[] = {{m[0], m[1], m[2]}, {m[4], m[5], m[6]}, {m[8], m[9], m[10]}};
  const double square = Dot(axes[0], axes[0]);
  for (int i = 0; i < 3; ++i) {
    const bool is_as_long = std::abs(Dot(axes[i], axes[i]) - square) <= kTolerance * square;
    if (!is_as_long || std::abs(Dot(axes[i], axes[(i + 1) % 3])) > kTolerance * square) return {};
  }
  return square > 0 ? std::optional(std::sqrt(square)) : std::nullopt;
}

Matrix4x4 Matrix4x4::Inverse() const {
  const double determinant = Determinant();
  if (determinant == 0) return {};
  const Vec3 x{m[0], m[1], m[2]}, y{m[4], m[5], m[6]}, z{m[8], m[9], m[10]};
  const Vec3 a = Cross(y, z) * (1 / determinant), b = Cross(z, x) * (1 / determinant),
             c = Cross(x, y) * (1 / determinant);
  Matrix4x4 inverse({a.x, b.x, c.x, 0, a.y, b.y, c.y, 0, a.z, b.z, c.z, 0, 0, 0, 0, 1});
  const Vec3 origin = inverse.TransformVector({-m[12], -m[13], -m[14]});
  inverse.m[12] = origin.x, inverse.m[13] = origin.y, inverse.m[14] = origin.z;
  return inverse;
}

Matrix4x4 operator*(const Matrix4x4& a, const Matrix4x4& b) {
  Matrix4x4 product;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      double sum = 0;
      for (int k = 0; k < 4; ++k) sum += a.m[4 * row + k] * b.m[4 * k + column];
      product.m[4 * row + column] = sum;
    }
  }
  return product;
}

}  // namespace kvn::kernel

/*
 * Puts a shape where a matrix says, by the mildest means that will do: a rigid matrix becomes a
 * location and leaves the geometry shared, a similarity transforms a copy, and only the rest goes
 * through the general transformation.
 */
#include "kernel/formats/placed_shape.h"

#include <BRepBuilderAPI_GTransform.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <cmath>

namespace kvn::kernel {
namespace {

// Compares squares relative to that of the first axis, so the size of the scale doesn't matter.
// Mirrored matrices pass as well.
bool IsSimilarity(const Matrix4x4& matrix) {
  const Vec3 x = matrix.TransformVector({1, 0, 0}), y = matrix.TransformVector({0, 1, 0});
  const Vec3 z = matrix.TransformVector({0, 0, 1});
  const double square = Dot(x, x), tolerance = 1e-9 * square;
  const auto is_zero = [&](double value) { return std::abs(value) <= tolerance; };
  return square > 0 && is_zero(Dot(y, y) - square) && is_zero(Dot(z, z) - square) && is_zero(Dot(x, y)) &&
         is_zero(Dot(y, z)) && is_zero(Dot(z, x));
}

}  // namespace

// The determinant rules out scales, and mirrors, which have -1.
bool IsRigid(const Matrix4x4& matrix) { return IsSimilarity(matrix) && std::abs(matrix.Determinant() - 1) < 1e-9; }

gp_Trsf TrsfOf(const Matrix4x4& m) {
  gp_Trsf trsf;
  // The matrix is stored by columns and SetValues takes rows, with the translation from 12 to 14
  // last in each.
  trsf.SetValues(m.m[0], m.m[4], m.m[8], m.m[12], m.m[1], m.m[5], m.m[9], m.m[13], m.m[2], m.m[6], m.m[10], m.m[14]);
  return trsf;
}

TopoDS_Shape Placed(const TopoDS_Shape& shape, const Matrix4x4& matrix) {
  if (shape.IsNull() || matrix.IsIdentity()) return shape;
  if (IsRigid(matrix)) {
    gp_Trsf rigid = TrsfOf(matrix);
    rigid.SetScaleFactor(1);  // locations refuse the slightest other scale
    return shape.Moved(rigid);
  }
  if (IsSimilarity(matrix)) return BRepBuilderAPI_Transform(shape, TrsfOf(matrix), true).Shape();
  gp_GTrsf general;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 4; ++column) general.SetValue(row + 1, column + 1, matrix.m[4 * column + row]);
  return BRepBuilderAPI_GTransform(shape, general, true).Shape();
}

}  // namespace kvn::kernel

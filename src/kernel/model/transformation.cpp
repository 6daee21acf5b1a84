#include "kernel/model/transformation.h"

namespace kvn::kernel {

Ref<Transformation> MakeTransformation(const Matrix4x4& matrix) {
  const auto& m = matrix.m;
  const Vec3 x{m[0], m[1], m[2]}, y{m[4], m[5], m[6]};
  Frame frame{{{m[12], m[13], m[14]}, Normalized(x), Normalized(y)}, matrix.AxisScales()};
  if (matrix.Determinant() < 0) frame.scale.z = -frame.scale.z;
  const Matrix4x4 rebuilt(frame);
  double largest = 1;
  for (int i = 0; i < 12; ++i) largest = std::max(largest, std::abs(m[i]));
  for (int i = 0; i < 16; ++i)
    if (!(std::abs(rebuilt.m[i] - m[i]) <= 1e-9 * largest)) return Make<GeneralTransformation>(matrix);
  return Make<CartesianTransformation>(frame);
}

}  // namespace kvn::kernel

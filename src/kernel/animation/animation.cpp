#include "kernel/animation/animation.h"

namespace kvn::kernel {

Matrix4x4 MotionKey::ToMatrix() const {
  const auto [w, x, y, z] = rotation;
  const Placement placement{position,
                            {1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w)},
                            {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w)}};
  return Matrix4x4(placement, scale);
}

}  // namespace kvn::kernel

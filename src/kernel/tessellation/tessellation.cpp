#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

uint32_t Tessellation::AddPoint(Vec3 point) {
  const auto index = static_cast<uint32_t>(coordinates.size());
  for (double value : {point.x, point.y, point.z}) coordinates.push_back(static_cast<float>(value));
  return index;
}

Box Tessellation::BoundingBox() const {
  Box box;
  for (size_t i = 0; i + 2 < coordinates.size(); i += 3) box.Extend(Point(static_cast<uint32_t>(i)));
  return box;
}

}  // namespace kvn::kernel

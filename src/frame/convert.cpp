#include "frame/convert.h"

#include <cmath>

namespace kvn {
namespace {

bool Equal(double a, double b) { return std::abs(a - b) < (std::max(std::abs(a), std::abs(b)) + 1) * 1e-12; }
bool Equal(kernel::Vec3 a, kernel::Vec3 b) { return Equal(a.x, b.x) && Equal(a.y, b.y) && Equal(a.z, b.z); }

uint8_t BehaviourOf(const kernel::Frame& frame) {
  const auto& [placement, scale] = frame;
  uint8_t behaviour = 0;
  if (Dot(placement.origin, placement.origin) > 1e-24) behaviour |= kKVNTransformationTranslate;
  if (!Equal(placement.x, {1, 0, 0}) || !Equal(placement.y, {0, 1, 0})) behaviour |= kKVNTransformationRotate;
  if (!Equal(scale.x, scale.y) || !Equal(scale.x, std::abs(scale.z))) behaviour |= kKVNTransformationNonUniformScale;
  else if (!Equal(scale.x, 1) && !Equal(scale.x, 0)) behaviour |= kKVNTransformationScale;
  if (scale.x * scale.z < 0) behaviour |= kKVNTransformationMirror;
  return behaviour;
}

bool IsOrthonormal(const kernel::Placement& placement) {
  constexpr double kTolerance = 1e-6;  // hosts may have computed the axes in single precision
  return std::abs(Dot(placement.x, placement.x) - 1) <= kTolerance &&
         std::abs(Dot(placement.y, placement.y) - 1) <= kTolerance &&
         std::abs(Dot(placement.x, placement.y)) <= kTolerance;
}

}  // namespace

KVNMiscCartesianTransformationData ToHost(const kernel::Frame& frame) {
  return {sizeof(KVNMiscCartesianTransformationData),
          ToHost(frame.placement.origin),
          ToHost(frame.placement.x),
          ToHost(frame.placement.y),
          ToHost(frame.scale),
          BehaviourOf(frame)};
}

kernel::Frame FromHost(const KVNMiscCartesianTransformationData& data) {
  const kernel::Placement placement{FromHost(data.m_sOrigin), FromHost(data.m_sXAxis), FromHost(data.m_sYAxis)};
  if (data.m_ucBehaviour == 0 && placement == kernel::Placement{{}, {}, {}}) return {};
  const kernel::Vec3 scale = FromHost(data.m_sScale);
  const bool is_finite = std::isfinite(Length(placement.origin)) && std::isfinite(Length(scale));
  Require(IsOrthonormal(placement) && is_finite, KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
  // A scale that the host left as it was prepared: nothing could be seen at 0.
  return {placement, scale == kernel::Vec3() ? kernel::Vec3{1, 1, 1} : scale};
}

kernel::Frame TransformationFromHost(const KVNMiscCartesianTransformationData& data) {
  kernel::Frame frame = FromHost(data);
  const bool mirrors = frame.scale.x * frame.scale.z < 0;
  if (mirrors != bool(data.m_ucBehaviour & kKVNTransformationMirror)) frame.scale.z = -frame.scale.z;
  return frame;
}

}  // namespace kvn

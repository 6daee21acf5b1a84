#include "kernel/animation/animation.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {

namespace {

double Cosine(const Quaternion& a, const Quaternion& b) { return a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z; }

}  // namespace

Quaternion Normalized(const Quaternion& q) {
  const double length = std::sqrt(Cosine(q, q));
  return length > 0 ? Quaternion{q.w / length, q.x / length, q.y / length, q.z / length} : Quaternion();
}

double AngleBetween(const Quaternion& a, const Quaternion& b) {
  return 2 * std::acos(std::min(std::abs(Cosine(a, b)), 1.0));
}

Quaternion Between(const Quaternion& a, const Quaternion& b, double part) {
  const double angle = AngleBetween(a, b) / 2;
  double from = 1 - part, to = part;
  if (angle > 1e-6) from = std::sin(from * angle) / std::sin(angle), to = std::sin(to * angle) / std::sin(angle);
  if (Cosine(a, b) < 0) to = -to;
  return {from * a.w + to * b.w, from * a.x + to * b.x, from * a.y + to * b.y, from * a.z + to * b.z};
}

Matrix4x4 MotionKey::ToMatrix() const {
  const auto [w, x, y, z] = rotation;
  const Placement placement{position,
                            {1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w)},
                            {2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w)}};
  return Matrix4x4(placement, scale);
}

MotionKey Between(const MotionKey& a, const MotionKey& b, double part) {
  return {a.time + (b.time - a.time) * part, Between(a.position, b.position, part),
          Between(a.rotation, b.rotation, part), Between(a.scale, b.scale, part)};
}

Entity* AnimationChannel::Moved() const {
  if (!target) return nullptr;
  return As<Entity>(target->target() ? target->target() : target->occurrence.get());
}

}  // namespace kvn::kernel

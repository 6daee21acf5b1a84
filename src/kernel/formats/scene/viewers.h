// Cameras and lights, which most mesh formats let look along the negative Z axis of their nodes.
#pragma once

#include <algorithm>
#include <cmath>

#include "kernel/formats/shared/placement.h"
#include "kernel/graphics/moved_scene.h"

namespace kvn::kernel {

inline Ref<Camera> CameraAt(const Matrix4x4& place, const std::string& name) {
  auto camera = Make<Camera>();
  camera->set_name(name);
  camera->location = place.TransformPoint({});
  camera->look_at = camera->location + Normalized(place.TransformVector({0, 0, -1}));
  camera->up = Normalized(place.TransformVector({0, 1, 0}));
  return camera;
}

// The place of a node that looks in a direction from somewhere; any will do for what is upwards when that isn't said.
inline Matrix4x4 LookingAlong(Vec3 direction, Vec3 up, Vec3 location) {
  const Vec3 z = Normalized(-direction);
  Vec3 x = Normalized(Cross(up, z));
  if (x == Vec3()) x = Normalized(Cross(std::abs(z.x) < 0.9 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}, z));
  const Vec3 y = Cross(z, x);
  return MatrixOf(x, y, z, location);
}
inline Matrix4x4 PlaceOf(const Camera& camera) {
  return LookingAlong(camera.look_at - camera.location, camera.up, camera.location);
}

// The distances between which a camera sees things.
struct CameraReach {
  explicit CameraReach(const Camera& camera) {
    const double distance = std::max(Length(camera.look_at - camera.location), 1e-3);
    const bool is_told = camera.z_far > camera.z_near && camera.z_near > 0;
    nearest = is_told ? camera.z_near : distance / 1000, farthest = is_told ? camera.z_far : distance * 1000;
  }
  double nearest, farthest;
};

// How far a camera sees up and down, as an angle. One without perspective gets that which shows as much of the thing
// that it looks at.
inline double AngleOf(const Camera& camera) {
  constexpr double kUsual = 0.8, kLeast = 0.001, kMost = 3.1;
  const double size = camera.y_fov, distance = Length(camera.look_at - camera.location);
  const double angle = camera.is_orthographic && distance > 0 ? 2 * std::atan(size / distance) : size;
  return angle > 0 ? std::clamp(angle, kLeast, kMost) : kUsual;
}

}  // namespace kvn::kernel

// Lights and cameras.
#pragma once

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel {

// The common base of all lights.
class AmbientLight : public Of<Entity, Kind::AmbientLight> {
 public:
  uint32_t ambient = kNoIndex, diffuse = kNoIndex, specular = kNoIndex;  // colours
};

class PointLight final : public Of<AmbientLight, Kind::PointLight> {
 public:
  Vec3 location;
  double constant_attenuation = 1, linear_attenuation = 0, quadratic_attenuation = 0;
};

class DirectionalLight final : public Of<AmbientLight, Kind::DirectionalLight> {
 public:
  double intensity = 1;
  Vec3 direction{0, 0, -1};
};

class SpotLight final : public Of<AmbientLight, Kind::SpotLight> {
 public:
  Vec3 direction{0, 0, -1};
  double fall_off_angle = 0, fall_off_exponent = 0;
  Vec3 location;
  double constant_attenuation = 1, linear_attenuation = 0, quadratic_attenuation = 0;
};

class Camera final : public Of<Entity, Kind::Camera> {
 public:
  bool is_orthographic = false;
  Vec3 location, look_at, up{0, 1, 0};
  double x_fov = 0, y_fov = 0;  // radians; half the size of the view when orthographic
  double aspect_ratio = 1, z_near = 0, z_far = 0, zoom_factor = 1;
};

}  // namespace kvn::kernel

// Cameras and lights, which most mesh formats let look along the negative Z axis of their nodes.
#pragma once

#include "kernel/graphics/light.h"

namespace kvn::kernel {

inline Ref<Camera> CameraAt(const Matrix4x4& place, const std::string& name) {
  auto camera = Make<Camera>();
  camera->set_name(name);
  camera->location = place.TransformPoint({});
  camera->look_at = camera->location + Normalized(place.TransformVector({0, 0, -1}));
  camera->up = Normalized(place.TransformVector({0, 1, 0}));
  return camera;
}

}  // namespace kvn::kernel

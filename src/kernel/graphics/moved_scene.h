// Cameras and clipping planes as they are from outside of what they stand in.
#pragma once

#include "kernel/graphics/scene.h"

namespace kvn::kernel {

// Copies that stand elsewhere and show the same there, if all is moved with them.
Ref<Camera> MovedCamera(const Camera& camera, const Matrix4x4& placement);
Ref<SceneDisplayParameters> MovedScene(const SceneDisplayParameters& scene, const Matrix4x4& placement);

}  // namespace kvn::kernel

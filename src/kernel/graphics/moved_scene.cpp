#include "kernel/graphics/moved_scene.h"

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

Ref<Camera> MovedCamera(const Camera& camera, const Matrix4x4& placement) {
  auto moved = Make<Camera>(camera);
  moved->location = placement.TransformPoint(camera.location);
  moved->look_at = placement.TransformPoint(camera.look_at);
  moved->up = Normalized(placement.TransformVector(camera.up));
  const double scale = placement.UniformScale().value_or(1);
  moved->z_near *= scale, moved->z_far *= scale;
  if (camera.is_orthographic) moved->x_fov *= scale, moved->y_fov *= scale;
  return moved;
}

Ref<SceneDisplayParameters> MovedScene(const SceneDisplayParameters& scene, const Matrix4x4& placement) {
  auto moved = Make<SceneDisplayParameters>(scene);
  if (scene.camera) moved->camera = MovedCamera(*scene.camera, placement);
  for (Ref<SurfacePlane>& plane : moved->clipping_planes) {
    const Placement from = plane->frame().placement;
    const Vec3 x = Normalized(placement.TransformVector(from.x)), normal = placement.TransformNormal(from.Z());
    plane = Make<SurfacePlane>(*plane);
    plane->set_frame({{placement.TransformPoint(from.origin), x, Cross(normal, x)}});
  }
  if (moved->rotation_center) moved->rotation_center = placement.TransformPoint(*moved->rotation_center);
  return moved;
}

}  // namespace kvn::kernel

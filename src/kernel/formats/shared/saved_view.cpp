#include "kernel/formats/shared/saved_view.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {

Ref<View> MakeSavedView(std::string name, const Ref<Camera>& camera) {
  auto view = Make<View>();
  view->set_name(std::move(name));
  view->scene_display_parameters.Reset(new SceneDisplayParameters);
  view->scene_display_parameters->camera = camera;
  view->has_section = view->has_colors = view->has_placements = false;
  return view;
}

Ref<Camera> ParallelCamera(Vec3 middle, const Placement& pose, double half_width, double half_height) {
  constexpr double kFar = 10;  // in front of all that is seen
  auto camera = Make<Camera>();
  camera->is_orthographic = true;
  camera->look_at = middle;
  camera->location = middle + pose.Z() * (kFar * std::max(half_width, half_height));
  camera->up = pose.y;
  camera->x_fov = half_width, camera->y_fov = half_height;
  camera->aspect_ratio = half_width / half_height;
  return camera;
}

Ref<Camera> CameraOnto(const Box& room, const Placement& pose) {
  constexpr double kMargin = 1.05, kSlim = 0.1;
  const Vec3 size = room.max - room.min;
  const auto half = [&](Vec3 axis) {
    return kMargin / 2 * (std::abs(axis.x) * size.x + std::abs(axis.y) * size.y + std::abs(axis.z) * size.z);
  };
  const double width = half(pose.x), height = half(pose.y), least = std::max({width, height, 1e-6}) * kSlim;
  const Vec3 middle = (room.min + room.max) * 0.5;
  const Ref<Camera> camera = ParallelCamera(middle, pose, std::max(width, least), std::max(height, least));
  if (Distance(camera->location, middle) < room.Diagonal()) camera->location = middle + pose.Z() * room.Diagonal();
  return camera;
}

void SettleAnnotations(const std::vector<Ref<View>>& views) {
  const bool tells_annotations =
      std::ranges::any_of(views, [](const Ref<View>& view) { return !view->annotations.empty(); });
  for (const Ref<View>& view : views) view->has_visibility = tells_annotations;
}

}  // namespace kvn::kernel

#include "kernel/formats/shared/saved_view.h"

#include <algorithm>
#include <cmath>

#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/item_box.h"

namespace kvn::kernel {

Ref<View> MakeSavedView(std::string name, const Ref<Camera>& camera) {
  auto view = Make<View>();
  view->set_name(std::move(name));
  view->scene_display_parameters.Reset(new SceneDisplayParameters);
  view->scene_display_parameters->camera = camera;
  view->has_section = view->has_colors = view->has_placements = false;
  return view;
}

Ref<View> ViewOnto(const std::vector<Ref<AnnotationEntity>>& annotations, const Box& room, const Placement& pose,
                   std::string name) {
  const std::vector<Ref<AnnotationEntity>> shown = ShownAmong(annotations);
  std::vector<Box> rooms{room};
  for (const Markup* const markup : MarkupsOf(shown))
    if (markup->tessellation) Extend(rooms.emplace_back(), *markup->tessellation, {});
  Ref<View> view = MakeSavedView(std::move(name), CameraOnto(rooms, pose));
  view->annotations = shown;
  view->has_visibility = true;
  return view;
}

Ref<View> LastView(const std::vector<Ref<AnnotationEntity>>& annotations, const Box& room, const Placement& pose) {
  Ref<View> view = ViewOnto(annotations, room, pose, "Last view");
  view->is_default_view = true;
  return view;
}

Ref<Camera> ParallelCamera(Vec3 middle, const Placement& pose, double half_size) {
  constexpr double kFar = 10;  // in front of all that is seen
  auto camera = Make<Camera>();
  camera->is_orthographic = true;
  camera->look_at = middle;
  camera->location = middle + pose.Z() * (kFar * half_size);
  camera->up = pose.y;
  camera->x_fov = camera->y_fov = half_size;
  camera->aspect_ratio = 1;
  return camera;
}

Ref<Camera> CameraOnto(const Box& room, const Placement& pose) { return CameraOnto(std::vector{room}, pose); }

Ref<Camera> CameraOnto(const std::vector<Box>& rooms, const Placement& pose) {
  constexpr double kMargin = 1.05, kLeast = 1e-6;
  const Vec3 axes[] = {pose.x, pose.y, pose.Z()};
  Box seen;  // along these
  for (const Box& room : rooms) {
    if (room.IsEmpty()) continue;
    const Vec3 middle = (room.min + room.max) * 0.5, half = (room.max - room.min) * 0.5;
    const auto at = [&](Vec3 axis) { return Dot(middle, axis); };
    const auto reach = [&](Vec3 axis) {
      return std::abs(axis.x) * half.x + std::abs(axis.y) * half.y + std::abs(axis.z) * half.z;
    };
    const Vec3 place{at(axes[0]), at(axes[1]), at(axes[2])}, size{reach(axes[0]), reach(axes[1]), reach(axes[2])};
    seen.Extend(Box{place - size, place + size});
  }
  if (seen.IsEmpty()) seen.Extend(Vec3());
  const Vec3 middle = (seen.min + seen.max) * 0.5, half = (seen.max - seen.min) * (kMargin / 2);
  const Ref<Camera> camera = ParallelCamera(axes[0] * middle.x + axes[1] * middle.y + axes[2] * middle.z, pose,
                                            std::max({half.x, half.y, kLeast}));
  if (Distance(camera->location, camera->look_at) < seen.Diagonal())
    camera->location = camera->look_at + pose.Z() * seen.Diagonal();
  return camera;
}

std::vector<Ref<AnnotationEntity>> ShownAmong(const std::vector<Ref<AnnotationEntity>>& annotations) {
  std::vector<Ref<AnnotationEntity>> shown;
  for (const Ref<AnnotationEntity>& annotation : annotations) {
    const auto* const item = As<AnnotationItem>(annotation.get());
    if (!item || Appearance().Below(*item->markup).IsVisible()) shown.push_back(annotation);
  }
  return shown;
}

void SettleAnnotations(const std::vector<Ref<View>>& views) {
  const bool tells_annotations =
      std::ranges::any_of(views, [](const Ref<View>& view) { return !view->annotations.empty(); });
  for (const Ref<View>& view : views) view->has_visibility = tells_annotations;
}

}  // namespace kvn::kernel

#include "kernel/formats/step/saved_views.h"

#include <StepData_GlobalFactors.hxx>
#include <StepGeom_Axis2Placement.hxx>
#include <StepGeom_Axis2Placement2d.hxx>
#include <StepGeom_Axis2Placement3d.hxx>
#include <StepGeom_CartesianPoint.hxx>
#include <StepVisual_AnnotationPlane.hxx>
#include <StepVisual_CameraModelD3.hxx>
#include <StepVisual_PlanarBox.hxx>
#include <StepVisual_ViewVolume.hxx>
#include <cmath>

#include "kernel/formats/step/measures.h"

namespace kvn::kernel {
namespace {

Vec3 PointOf(const Handle(StepGeom_CartesianPoint)& point) {
  Vec3 result;
  double* const coordinates[] = {&result.x, &result.y, &result.z};
  const double factor = StepData_GlobalFactors::Intance().LengthFactor();
  for (Standard_Integer i = 1; !point.IsNull() && i <= std::min(point->NbCoordinates(), 3); ++i)
    *coordinates[i - 1] = point->CoordinatesValue(i) * factor;
  return result;
}

Vec3 OriginOf(const StepGeom_Axis2Placement& placement) {
  if (const auto flat = placement.Axis2Placement2d(); !flat.IsNull()) return PointOf(flat->Location());
  const auto in_space = placement.Axis2Placement3d();
  return in_space.IsNull() ? Vec3() : PointOf(in_space->Location());
}

// The file has a frame whose z axis points to the eye, and in it the eye and a window that it looks at.
Ref<Camera> CameraOf(const StepVisual_CameraModelD3& model) {
  const std::optional<Placement> frame = PlacementOf(model.ViewReferenceSystem());
  const Handle(StepVisual_ViewVolume) volume = model.PerspectiveOfVolume();
  if (!frame || volume.IsNull() || volume->ViewWindow().IsNull()) return nullptr;
  const Matrix4x4 placement(*frame);
  const double factor = StepData_GlobalFactors::Intance().LengthFactor();
  const double width = volume->ViewWindow()->SizeInX() * factor, height = volume->ViewWindow()->SizeInY() * factor;
  const Vec3 eye = PointOf(volume->ProjectionPoint());
  Vec3 target = OriginOf(volume->ViewWindow()->Placement()) + Vec3{width / 2, height / 2, 0};
  target.z = volume->ViewPlaneDistance() * factor;
  const double distance = Distance(eye, target);
  if (!(distance > 0) || !(width > 0) || !(height > 0)) return nullptr;

  auto camera = Make<Camera>();
  camera->location = placement.TransformPoint(eye);
  camera->look_at = placement.TransformPoint(target);
  camera->up = placement.TransformVector({0, 1, 0});
  camera->is_orthographic = volume->ProjectionType() == StepVisual_copParallel;
  const auto field = [&](double size) {
    return camera->is_orthographic ? size / 2 : 2 * std::atan(size / 2 / distance);
  };
  camera->x_fov = field(width);
  camera->y_fov = field(height);
  camera->aspect_ratio = width / height;
  return camera;
}

}  // namespace

Ref<View> SavedViewOf(const StepVisual_DraughtingModel& model) {
  for (Standard_Integer i = 1; !model.Items().IsNull() && i <= model.NbItems(); ++i) {
    const auto source = Handle(StepVisual_CameraModelD3)::DownCast(model.ItemsValue(i));
    const Ref<Camera> camera = source.IsNull() ? nullptr : CameraOf(*source);
    if (!camera) continue;
    auto view = Make<View>();
    const std::string name = TextOf(model.Name());
    view->set_name(name.empty() ? TextOf(source->Name()) : name);
    view->scene_display_parameters.Reset(new SceneDisplayParameters);
    view->scene_display_parameters->camera = camera;
    view->has_colors = view->has_section = view->has_placements = false;
    return view;
  }
  return nullptr;
}

std::vector<const Standard_Transient*> AnnotationsOf(const StepVisual_DraughtingModel& model) {
  std::vector<const Standard_Transient*> annotations;
  for (Standard_Integer i = 1; !model.Items().IsNull() && i <= model.NbItems(); ++i) {
    annotations.push_back(model.ItemsValue(i).get());
    const auto plane = Handle(StepVisual_AnnotationPlane)::DownCast(model.ItemsValue(i));
    for (Standard_Integer j = 1; !plane.IsNull() && j <= plane->NbElements(); ++j)
      annotations.push_back(plane->ElementsValue(j).Value().get());
  }
  return annotations;
}

}  // namespace kvn::kernel

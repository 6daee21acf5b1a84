// The saved views of a STEP file: what its draughting models show, and from where.
#pragma once

#include "kernel/formats/step/stated_markups.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {

class StepSavedViews {
 public:
  explicit StepSavedViews(const StepPmiSource& source);

  // The view of a draughting model without its annotations. Null for a draughting model that has no camera.
  Ref<View> ViewOf(int model) const;
  // The callouts and single annotations that a draughting model lists, also on planes.
  std::vector<int> AnnotationsOf(int model) const;

  int CameraOf(int model) const;  // 0 for none

  static std::vector<int> ItemsOf(const StepEntities& entities, int model);

 private:
  struct Volume;
  Volume VolumeOf(int camera, double unit) const;
  Ref<Camera> CameraFrom(const Volume& volume) const;
  void SetPlane(int model, double unit, View& view) const;
  void AddPlanes(int clipping, double unit, int depth, SceneDisplayParameters& scene) const;

  const StepPmiSource& source_;
  bool has_model_coordinates_ = false;
};

// Some systems write the cameras in metres where the model is in millimetres. Such a camera stands inside the model and
// sees next to nothing of it.
void MendScale(View& view, double size_of_model);

}  // namespace kvn::kernel

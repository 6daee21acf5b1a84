// Saved views of files that tell how somebody looked at the model.
#pragma once

#include <string>
#include <vector>

#include "kernel/markup/view.h"

namespace kvn::kernel {

// It cuts, colours and moves nothing.
Ref<View> MakeSavedView(std::string name, const Ref<Camera>& camera);

// Where only the direction is known: takes in the whole room, with x to the right and y up. Several rooms let it come
// closer than one around all of them.
Ref<Camera> CameraOnto(const Box& room, const Placement& pose);
Ref<Camera> CameraOnto(const std::vector<Box>& rooms, const Placement& pose);
// At the middle of what is seen, at least half as wide and half as high as it says.
Ref<Camera> ParallelCamera(Vec3 middle, const Placement& pose, double half_width, double half_height);

// Where some views of a file have annotations, those without show none.
void SettleAnnotations(const std::vector<Ref<View>>& views);
// For systems that show annotations in their views only: otherwise a model opens with those of all views at once.
void HideOutsideViews(const std::vector<Ref<View>>& views);

}  // namespace kvn::kernel

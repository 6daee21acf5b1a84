// Saved views of files that tell how somebody looked at the model.
#pragma once

#include <string>
#include <vector>

#include "kernel/markup/view.h"

namespace kvn::kernel {

// It cuts, colours and moves nothing.
Ref<View> MakeSavedView(std::string name, const Ref<Camera>& camera);
// Shows the annotations that aren't hidden together with the room around the bodies.
Ref<View> ViewOnto(const std::vector<Ref<AnnotationEntity>>& annotations, const Box& room, const Placement& pose,
                   std::string name);
// From where somebody last looked at the model, who could read its texts: it opens that way. How near he was is left
// out, since many files were saved with a detail on the screen.
Ref<View> LastView(const std::vector<Ref<AnnotationEntity>>& annotations, const Box& room, const Placement& pose);

// Where only the direction is known: takes in the whole room, with x to the right and y up. Several rooms let it come
// closer than one around all of them.
Ref<Camera> CameraOnto(const Box& room, const Placement& pose);
Ref<Camera> CameraOnto(const std::vector<Box>& rooms, const Placement& pose);
// Half of what is to be seen in the longer direction: windows of documents are often as high as wide.
Ref<Camera> ParallelCamera(Vec3 middle, const Placement& pose, double half_size);

// Views that show all annotations would show hidden ones too.
std::vector<Ref<AnnotationEntity>> ShownAmong(const std::vector<Ref<AnnotationEntity>>& annotations);
// Where some views of a file have annotations, those without show none.
void SettleAnnotations(const std::vector<Ref<View>>& views);

}  // namespace kvn::kernel

// The saved views of a STEP file: what its draughting models show, and from where.
#pragma once

#include <StepVisual_DraughtingModel.hxx>

#include "kernel/formats/step/step_file.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {

// Without its annotations. Null for a draughting model that has no camera.
Ref<View> SavedViewOf(const StepVisual_DraughtingModel& model);

// The callouts and single annotations that a draughting model lists, also on planes.
std::vector<const Standard_Transient*> AnnotationsOf(const StepVisual_DraughtingModel& model);

}  // namespace kvn::kernel

// How users look at a part or an assembly: the views that they keep, and the last one.
#pragma once

#include <vector>

#include "kernel/formats/creo/sections.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::creo {

// Around all that is shown, as the file tells it. Throws Unreadable.
Box ShownRoom(const Sections& sections);

// How it was seen when it was saved, from the middle of the model. Throws Unreadable.
Placement LastPose(const Sections& sections);

// Each of them shows all annotations. What can't be read is reported.
std::vector<Ref<View>> ReadSavedViews(const Sections& sections, const std::vector<Ref<AnnotationEntity>>& annotations);

}  // namespace kvn::kernel::creo

// What annotations say, found in their texts.
#pragma once

#include "kernel/formats/solidworks/drawn_annotations.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel::solidworks {

// Texts that turn to the viewer stand in the plane that he saw last.
Ref<Markup> MeaningOf(const DrawnAnnotation& drawn, double scale, const Placement& seen);

}  // namespace kvn::kernel::solidworks

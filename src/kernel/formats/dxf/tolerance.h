// Frames of geometric tolerances. Files have their texts only: the frame is drawn here.
#pragma once

#include "kernel/formats/dxf/looks.h"
#include "kernel/markup/gdt.h"

namespace kvn::kernel::dxf {

// Letters are as high as that. Null for an empty frame.
Ref<GdtMarkup> ToleranceOf(const Record& record, const File& file, double height, const Look& look, Box& box);

}  // namespace kvn::kernel::dxf

// Frames of geometric tolerances. Files have their texts only: the frame is drawn here.
#pragma once

#include "kernel/formats/dxf/looks.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel::dxf {

// Letters are as high as that. Null for an empty frame.
Ref<Markup> ToleranceOf(const Record& record, const File& file, double height, const Look& look, Box& box);

}  // namespace kvn::kernel::dxf

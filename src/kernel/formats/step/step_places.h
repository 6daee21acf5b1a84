// Placements and transformations of a STEP file. `unit` is the size of the file's lengths.
#pragma once

#include <gp_Ax3.hxx>
#include <gp_Trsf.hxx>

#include "kernel/formats/step/step_text.h"

namespace kvn::kernel {

gp_Ax3 FrameOf(const StepText& text, int placement, double unit);

// CARTESIAN_TRANSFORMATION_OPERATOR_3D, which may mirror and scale.
gp_Trsf OperationOf(const StepText& text, int transformation, double unit);

}  // namespace kvn::kernel

// Some faces share their record with others in the same surface, or have none at all. Their edges know where they are.
#pragma once

#include <span>

#include "kernel/bodies/mesh_between.h"
#include "kernel/formats/creo/exact_surfaces.h"

namespace kvn::kernel::creo {

// The plane, cylinder or cone that has these points at their parameters.
ExactSurface HiddenSurface(std::span<const BorderPoint> points, double tolerance);

}  // namespace kvn::kernel::creo

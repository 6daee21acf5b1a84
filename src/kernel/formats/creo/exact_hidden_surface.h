// Some faces share their record with others in the same surface, or have none at all. Their edges know where they are.
#pragma once

#include <span>

#include "kernel/formats/creo/exact_surfaces.h"

namespace kvn::kernel::creo {

struct SurfacePoint {
  gp_Pnt2d uv;
  gp_XYZ at;
};
// The plane, cylinder or cone that has these points at their parameters.
ExactSurface HiddenSurface(std::span<const SurfacePoint> points, double tolerance);

}  // namespace kvn::kernel::creo

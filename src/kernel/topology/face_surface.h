// Puts faces onto other surfaces that pass the same places.
#pragma once

#include "kernel/topology/topology.h"

namespace kvn::kernel {

class SurfaceNurbs;

// One with parameters of its own. Edges without a curve in space get one. False, and the face stays as it is, when that
// can't be done.
bool ReplaceSurface(Face& face, Surface& surface, double tolerance);

// Edges of a plane need no UV curves; those of what the plane becomes do.
void GiveUvCurves(Face& plane, double tolerance);

// The same surface with parameters from 0 to 1.
void ReplaceSurfaceByUnitForm(Face& face, const SurfaceNurbs& surface);

}  // namespace kvn::kernel

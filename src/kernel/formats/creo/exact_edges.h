// The curves that edges of a part run along. Files know them by points in the parameters of both their surfaces.
#pragma once

#include <Geom2d_Curve.hxx>
#include <span>

#include "kernel/bodies/edge_ends.h"
#include "kernel/formats/creo/exact_surfaces.h"

namespace kvn::kernel::creo {

struct EdgePoint {
  gp_Pnt2d uv[2];  // as the file counts them
};

struct ExactCurve {
  EdgeCurve curve;  // from the first point to the last; null where all of them are one
  double gap = 0;   // between the surfaces
  // The same in the parameters of a spline, where it is straight there: nobody needs to look for it then.
  Handle(Geom2d_Curve) flat[2];
};
// A surface is null where the file has none. Exact where both surfaces tell how the edge runs; else it follows their
// crossing within the tolerance.
ExactCurve CurveBetween(const ExactSurface* const (&surfaces)[2], std::span<const EdgePoint> points, double tolerance);

}  // namespace kvn::kernel::creo

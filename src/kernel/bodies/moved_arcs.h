// Surfaces that an arc leaves on its way, such as the round of a rolling ball.
#pragma once

#include <Geom_Surface.hxx>
#include <functional>
#include <gp_XYZ.hxx>
#include <vector>

namespace kvn::kernel {

// Turns from the start towards the side; both are as long as the radius, and lie across each other.
struct MovedArc {
  gp_XYZ center, start, side;
  double from, angle;
};
// Cubic along the way, across it round, in so many pieces. Begins with arcs at these parameters, and takes more where a
// cubic would leave the tolerance.
Handle(Geom_Surface) SurfaceOfArcs(const std::function<MovedArc(double)>& arc_at, const std::vector<double>& along,
                                   int pieces, double tolerance);

}  // namespace kvn::kernel

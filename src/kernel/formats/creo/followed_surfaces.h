// Surfaces that have no counterpart: cubics follow them from place to place.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <functional>
#include <gp_XYZ.hxx>
#include <vector>

#include "base/angles.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::creo {

constexpr double kArc = 10 * kDegree;  // that a cubic follows to a few millionths of its radius

struct Place {
  gp_XYZ point, along_u, along_v, mixed;  // and its derivatives
};
Handle(Geom_Surface) Followed(std::vector<double> u, std::vector<double> v,
                              const std::function<Place(double, double)>& at);

// Those of the places that lie in a range, in their order, and its ends, which have a little more than the face.
std::vector<double> PlacesIn(const Interval& range, std::vector<double> places);

// What a rolling ball leaves: arcs that begin at one curve and turn about another; a third tells their axes. Its
// parameters are the angle and that of the curves.
struct Round {
  Handle(Geom_Curve) starts, centres, axes;
};
Handle(Geom_Surface) SurfaceOf(const Round& round, const Domain& part);

}  // namespace kvn::kernel::creo

/*
 * Builds surfaces from a function of u and v: it samples point, slopes and mixed derivative on a
 * grid and has cubics laid through them. For a round, the grid has even steps in angle and the
 * knots of its curves along v, and a formula gives each place.
 */
#include "kernel/formats/creo/followed_surfaces.h"

#include <Geom_BSplineCurve.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/cubics.h"

namespace kvn::kernel::creo {
namespace {

std::vector<double> EvenPlaces(const Interval& range, double step) {
  // At least one piece and at most 2000: 95 degrees in steps of 10 give 10 pieces and 11 places,
  // both ends included.
  const int pieces = std::clamp(static_cast<int>(std::ceil(range.Length() / step)), 1, 2000);
  std::vector<double> places;
  for (int i = 0; i <= pieces; ++i) places.push_back(range.min + range.Length() * i / pieces);
  return places;
}

// Where cubics end, and the middle between.
void AddPlacesOf(const Handle(Geom_Curve)& curve, std::vector<double>& places) {
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
  if (spline.IsNull()) return;
  for (int i = 1; i <= spline->NbKnots(); ++i) {
    places.push_back(spline->Knot(i));
    if (i > 1) places.push_back((spline->Knot(i - 1) + spline->Knot(i)) / 2);
  }
}

}  // namespace

Handle(Geom_Surface) Followed(std::vector<double> u, std::vector<double> v,
                              const std::function<Place(double, double)>& at) {
  constexpr size_t kMost = 200'000;
  SurfaceGrid grid;
  grid.u = std::move(u), grid.v = std::move(v);
  // Checked before at is called for the first time, so an oversized grid costs no sampling.
  if (grid.size() > kMost) throw Unreadable{"surface with too many points"};
  for (const double of_u : grid.u)
    for (const double of_v : grid.v) {
      const Place place = at(of_u, of_v);
      grid.points.push_back(place.point), grid.along_u.push_back(place.along_u);
      grid.along_v.push_back(place.along_v), grid.mixed.push_back(place.mixed);
    }
  return MakeCubicSurface(grid, Bends::AtKnots);
}

std::vector<double> PlacesIn(const Interval& range, std::vector<double> places) {
  const double margin = 1e-3 * range.Length() + 1e-9;
  const Interval wide{range.min - margin, range.max + margin};
  std::ranges::sort(places);
  std::vector<double> inside{wide.min};
  // A place within the margin of the one before or of an end is dropped, so the result rises
  // strictly. For 0 to 1 the margin is about 0.001: of 0.5 and 0.5005 only the first stays.
  for (const double place : places)
    if (place > inside.back() + margin && place < wide.max - margin) inside.push_back(place);
  inside.push_back(wide.max);
  return inside;
}

Handle(Geom_Surface) SurfaceOf(const Round& round, const Domain& part) {
  std::vector<double> places;
  for (const Handle(Geom_Curve)& curve : {round.starts, round.centres, round.axes}) AddPlacesOf(curve, places);
  return Followed(EvenPlaces(part.u, kArc), PlacesIn(part.v, std::move(places)), [&](double u, double v) {
    gp_Pnt start, centre, axis;
    gp_Vec start_slope, centre_slope, axis_slope;
    round.starts->D1(v, start, start_slope), round.centres->D1(v, centre, centre_slope);
    round.axes->D1(v, axis, axis_slope);
    const gp_Vec out(centre, start), out_slope = start_slope - centre_slope, way(axis.XYZ());
    // At angle u the point is centre + out cos u + side sin u, so u = 0 lies on the starting
    // curve. This is a circle where way is a unit vector square to out. The slope of side follows
    // from the product rule.
    const gp_Vec side = way.Crossed(out), side_slope = axis_slope.Crossed(out) + way.Crossed(out_slope);
    const double c = std::cos(u), s = std::sin(u);
    return Place{centre.XYZ() + (out * c + side * s).XYZ(), (side * c - out * s).XYZ(),
                 (centre_slope + out_slope * c + side_slope * s).XYZ(), (side_slope * c - out_slope * s).XYZ()};
  });
}

}  // namespace kvn::kernel::creo

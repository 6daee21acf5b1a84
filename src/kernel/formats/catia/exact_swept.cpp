/*
 * Turns stored sweeps into surfaces. A straight or round one takes its direction or axis from the
 * stream, which has to stand right behind the curve. A fillet comes from a table instead: its
 * columns become quintic curves along the way, and an arc between the two touching curves is
 * carried along them.
 */
#include "kernel/formats/catia/exact_swept.h"

#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/cubics.h"
#include "kernel/bodies/moved_arcs.h"
#include "kernel/formats/catia/exact_chart.h"

namespace kvn::kernel::catia {

Handle(Geom_Surface) SweptSurface(const Handle(Geom_Curve)& curve, Way way, Bytes& in) {
  if (way == Way::Straight) return new Geom_SurfaceOfLinearExtrusion(curve, ReadPoint(in));
  return new Geom_SurfaceOfRevolution(curve, ReadChart(in, Zeros::Stored).Place().Axis());
}

Handle(Geom_Surface) FilletSurface(const std::vector<double>& knots, const std::vector<double>& rows) {
  constexpr double kWidest = 2, kTolerance = 1e-5;
  // One block of ten numbers for each knot: 5 knots make 50, and with both derivatives the rows
  // must hold 150.
  const size_t order = kFilletNumbers * knots.size();
  if (rows.size() != 3 * order) throw Unreadable{"way of a fillet"};
  const auto way_of = [&](size_t first, size_t count) {
    std::vector<BentPoint> points;
    for (size_t i = first; i < order; i += kFilletNumbers) {
      const auto vector = [&](size_t at) {
        return count == 1 ? gp_XYZ(rows[at], 0, 0) : gp_XYZ(rows[at], rows[at + 1], rows[at + 2]);
      };
      points.push_back({vector(i), vector(i + order), vector(i + 2 * order)});
    }
    return MakeQuintics(knots, points);
  };
  const Handle(Geom_BSplineCurve) touched[] = {way_of(0, 3), way_of(3, 3)}, center = way_of(6, 3), angle = way_of(9, 1);
  const auto arc_at = [&](double along) {
    const gp_XYZ middle = center->Value(along).XYZ();
    const gp_XYZ start = touched[0]->Value(along).XYZ() - middle, end = touched[1]->Value(along).XYZ() - middle;
    // The part of end that is square to start, stretched to the same radius: start (2, 0, 0) and
    // end (1, 1.7, 0) give side (0, 2, 0). Where both points coincide it stays zero, as there is
    // nothing to divide by.
    const gp_XYZ across = end - start * (end.Dot(start) / start.SquareModulus());
    const gp_XYZ side = across.Modulus() > 0 ? across * (start.Modulus() / across.Modulus()) : across;
    return MovedArc{middle, start, side, 0, angle->Value(along).X()};
  };
  double widest = 0;
  for (size_t i = 9; i < order; i += kFilletNumbers) widest = std::max(widest, rows[i]);
  if (!(widest < 2 * M_PI)) throw Unreadable{"fillet that turns too far"};
  return SurfaceOfArcs(arc_at, knots, 1 + static_cast<int>(widest / kWidest), kTolerance);
}

}  // namespace kvn::kernel::catia

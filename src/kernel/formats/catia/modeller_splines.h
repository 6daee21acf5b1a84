// What splines have in common, and those that are told by points with two derivatives.
#pragma once

#include <vector>

#include "kernel/bodies/cubics.h"
#include "kernel/formats/catia/modeller_objects.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {

struct SplineBasis {
  int degree = 0;
  Knots knots = {};
  int first = 0;  // the knot where the used part begins

  size_t Poles() const;  // how many there are; throws Unreadable for none
  Interval Range() const { return {knots.values.front(), knots.values.back()}; }
};
SplineBasis ReadBasis(ObjectReader& in);  // throws Unreadable

// Of rows with as many numbers for each knot: first their values, then all first derivatives, then all second ones. A
// point has one or three of these numbers.
std::vector<BentPoint> BentPoints(const std::vector<double>& rows, size_t width, size_t first, size_t count = 3);
// Knots may nearly be the same.
Handle(Geom_BSplineCurve) BentCurve(const std::vector<double>& knots, const std::vector<BentPoint>& points);

}  // namespace kvn::kernel::catia

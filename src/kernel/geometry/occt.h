// Curves on their way to Open CASCADE and back. For kernel sources only.
//
// Open CASCADE gets its own classes, untrimmed, in their own parameter. The map leads from the parameter that our curve
// shows to that one; it never reverses.
#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <gp_Ax2.hxx>

#include "kernel/geometry/curve.h"

namespace kvn::kernel {

struct OcctCurve {
  opencascade::handle<Geom_Curve> curve;
  ParameterMap parameter;
};
struct OcctCurve2d {
  opencascade::handle<Geom2d_Curve> curve;
  ParameterMap parameter;
};

// An ellipse by its radii along the axes, or a circle. The parameter leads from the angle that begins at the x axis: the
// longer radius comes first there.
OcctCurve MakeEllipse(const gp_Ax2& axes, double along_x, double along_y);

// Exact where Open CASCADE has the same curve, else a B-spline of the interval, within the tolerance and with the same
// parameter. Throws GeometryError.
OcctCurve ToOcct(const Curve& curve, double tolerance = 1e-6);
OcctCurve2d ToOcct2d(const Curve& curve, double tolerance = 1e-6);

// The curve shows the parameter of Open CASCADE. Without a range it keeps the one of the curve. Throws GeometryError.
Ref<Curve> FromOcct(const opencascade::handle<Geom_Curve>& curve, Interval range);
Ref<Curve> FromOcct(const opencascade::handle<Geom2d_Curve>& curve);
Ref<Curve> FromOcct(const opencascade::handle<Geom2d_Curve>& curve, Interval range);

// Each knot of a spline once, with its multiplicity. A rounding step apart, two are one.
struct DistinctKnots {
  explicit DistinctKnots(const std::vector<double>& knots);
  TColStd_Array1OfReal Values() const { return {values.front(), 1, static_cast<int>(values.size())}; }
  TColStd_Array1OfInteger Multiplicities() const {
    return {multiplicities.front(), 1, static_cast<int>(multiplicities.size())};
  }
  std::vector<double> values;
  std::vector<int> multiplicities;
};

}  // namespace kvn::kernel

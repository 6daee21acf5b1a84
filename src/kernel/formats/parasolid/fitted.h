// Splines through what can only be evaluated.
#pragma once

#include <Geom_BSplineCurve.hxx>
#include <functional>
#include <gp_XYZ.hxx>
#include <vector>

namespace kvn::kernel::parasolid {

struct CurvePlace {
  double parameter = 0;
  gp_XYZ point, speed;  // the derivative by the parameter
};

// A curve that is known by places on it, and where it runs near others. It comes out cubic, each piece within the
// tolerance; `place` is asked for the true place near one between two others.
using TruePlace = std::function<CurvePlace(const CurvePlace& guess)>;
Handle(Geom_BSplineCurve) FitCurve(std::vector<CurvePlace> places, const TruePlace& true_place, double tolerance);

// Curves of which each goes on where the one before ends, also in its parameter.
Handle(Geom_BSplineCurve) Chained(const std::vector<Handle(Geom_BSplineCurve)>& parts);

// The same where only the points are known: smooth through them.
Handle(Geom_BSplineCurve) FitCurve(const std::vector<gp_XYZ>& points);

}  // namespace kvn::kernel::parasolid

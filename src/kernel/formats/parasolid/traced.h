// Curves that a file knows by some of their points, and by surfaces that tell how they run in between.
#pragma once

#include <Geom_Curve.hxx>
#include <vector>

#include "kernel/formats/parasolid/fitted.h"

namespace kvn::kernel::parasolid {

class TracedCurve {
 public:
  // `onto` gets a place near the curve onto it, or throws Unreadable. The parameter starts from a value, and grows
  // along each chord at a rate that makes it smooth.
  TracedCurve(std::vector<gp_XYZ> points, TruePlace onto, double start, double rate);

  // Adds what lies beyond the first or the last point: there the surfaces touch, and help no more.
  void AddEnd(const gp_XYZ& point, bool is_first);

  // Near a place that has the curve's parameter.
  CurvePlace At(const CurvePlace& guess) const;
  Handle(Geom_BSplineCurve) Spline(double tolerance) const { return FitCurve(places_, *this, tolerance); }
  CurvePlace operator()(const CurvePlace& guess) const { return At(guess); }

 private:
  CurvePlace Onto(const CurvePlace& guess, double farthest) const;

  const TruePlace onto_;
  std::vector<CurvePlace> places_;
  // Surfaces that are splines here pass the points by a little. What is in between has to follow.
  std::vector<gp_XYZ> gaps_;
};

}  // namespace kvn::kernel::parasolid

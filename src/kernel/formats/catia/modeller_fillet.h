// The surface that a rolling ball leaves: arcs between the two ways on which it touches its supports.
#pragma once

#include <Geom_BSplineCurve.hxx>
#include <Geom_Surface.hxx>
#include <vector>

#include "kernel/bodies/moved_arcs.h"

namespace kvn::kernel::catia {

class Fillet {
 public:
  // At each knot of the ball's way: both points where it touches, its centre, the angle in between.
  static constexpr size_t kNumbers = 10;

  // The rows are those of BentPoints. Throws Unreadable.
  Fillet(const std::vector<double>& knots, const std::vector<double>& rows);

  gp_XYZ At(double along, double share) const;  // of the arc's angle
  Handle(Geom_Surface) Surface() const;

 private:
  MovedArc ArcAt(double along) const;

  std::vector<double> knots_;
  Handle(Geom_BSplineCurve) touched_[2], center_, angle_;
  double widest_ = 0;
};

}  // namespace kvn::kernel::catia

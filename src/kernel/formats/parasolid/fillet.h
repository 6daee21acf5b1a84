// The surface that a rolling ball leaves between two others: arcs about the way of its centre.
#pragma once

#include <Geom_Surface.hxx>

#include "kernel/formats/parasolid/contact.h"
#include "kernel/formats/parasolid/fitted.h"

namespace kvn::kernel {

class Fillet {
 public:
  // Where the spine isn't exact, `onto_spine` tells where it runs near a place on it; else it is empty.
  Fillet(const Handle(Geom_Curve)& spine, TruePlace onto_spine, Contact& first, Contact& second, double radius)
      : spine_(spine),
        onto_spine_(std::move(onto_spine)),
        foot_(spine, radius),
        supports_{&first, &second},
        radius_(radius) {}

  const Handle(Geom_Curve)& spine() const { return spine_; }

  // Where the ball touches a support while its centre is next to the point.
  gp_XYZ TouchedNear(int support, const gp_XYZ& near);
  CurvePlace BorderNear(int support, const CurvePlace& guess);

  // At a share of the way from the first support to the second, with the centre at a parameter of the spine.
  gp_XYZ At(double along, double share);

  // A spline along the spine (u) and from the first support to the second (v). Lines and circles as spines have no
  // need of it.
  Handle(Geom_Surface) Surface(double tolerance);

 private:
  struct Arc {
    gp_XYZ centre, start, side;  // the latter two of unit length; the arc begins at the first and turns to the second
    double angle;
  };
  CurvePlace CentreAt(double along) const;
  Arc ArcAt(double along);
  using Section = std::vector<double>;  // poles times their weights, and the weights
  Section SectionAt(double along, int pieces, bool is_whole);

  const Handle(Geom_Curve) spine_;
  const TruePlace onto_spine_;
  CurveFoot foot_;
  Contact* const supports_[2];
  const double radius_;
  double turn_ = 0;  // how the arcs turn about the spine: 1 or -1
};

}  // namespace kvn::kernel

// The surface that a rolling ball leaves between two others: arcs about the way of its centre.
#pragma once

#include <Geom_Surface.hxx>
#include <vector>

#include "kernel/bodies/moved_arcs.h"
#include "kernel/formats/parasolid/contact.h"
#include "kernel/formats/parasolid/fitted.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::parasolid {

class Fillet {
 public:
  // Where the spine isn't exact, `onto_spine` tells where it runs near a place on it; else it is empty.
  Fillet(const Handle(Geom_Curve)& spine, TruePlace onto_spine, Contact& first, Contact& second, double radius)
      : spine_(spine),
        onto_spine_(std::move(onto_spine)),
        foot_(spine, radius),
        supports_{&first, &second},
        radius_(radius) {}

  // Where the ball touches a support while its centre is next to the point.
  gp_XYZ TouchedNear(int support, const gp_XYZ& near);
  CurvePlace BorderNear(int support, const CurvePlace& guess);

  // At a share of the way from the first support to the second, with the centre at a parameter of the spine.
  gp_XYZ At(double along, double share);

  // Its v runs as the arcs turn. It covers the border of a face; all of the spine where that has no points.
  Handle(Geom_Surface) Surface(const std::vector<gp_XYZ>& border, double tolerance);

 private:
  CurvePlace CentreAt(double along) const;
  struct Touch {
    gp_XYZ centre, tangent, ends[2];  // directions, of unit length
  };
  Touch TouchAt(double along);
  void FindTurn(Interval along);
  MovedArc ArcAt(double along);  // between the supports

  // How its sections lie about the spine where the supports don't tell.
  struct Window {
    gp_XYZ start;  // where angles begin, as far as the spine lets them
    double first, angle;
  };
  Interval Reach(const std::vector<gp_XYZ>& border);
  Window WindowOf(const std::vector<gp_XYZ>& border, Interval along);
  MovedArc SectionAt(double along, const Window* window);
  Handle(Geom_Surface) Skin(Interval along, int pieces, const Window* window, double tolerance);

  const Handle(Geom_Curve) spine_;
  const TruePlace onto_spine_;
  CurveFoot foot_;
  Contact* const supports_[2];
  const double radius_;
  double turn_ = 0;  // 1 where the arcs turn as a right-handed screw that moves along the spine, or -1; 0 not yet known
};

}  // namespace kvn::kernel::parasolid

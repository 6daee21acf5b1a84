// Surfaces that are made from others, for files that say no more than how.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_Pnt.hxx>
#include <gp_XYZ.hxx>
#include <vector>

namespace kvn::kernel::acis {

// The cone, wider or narrower in one direction, as far as the model reaches.
Handle(Geom_Surface) EllipticCone(const Handle(Geom_Surface)& cone, const gp_XYZ& direction, double ratio,
                                  double reach);

// All sums of a point of each curve, less the offset: u runs along the first, v along the second.
Handle(Geom_Surface) SumOf(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second, const gp_XYZ& offset);

// Lines from each point of the one to the same of the other.
Handle(Geom_Surface) RuledBetween(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second);

// Where a ball touches that rolls along the curve.
Handle(Geom_Surface) PipeAround(const Handle(Geom_Curve)& curve, double radius);

// A profile that keeps its angle to the path.
Handle(Geom_Surface) SweptAlong(const Handle(Geom_Curve)& path, const Handle(Geom_Curve)& profile);

// About a line, over some range of the angle.
struct Helix {
  double from = 0, to = 0;
  gp_XYZ center, major, minor;  // at the angles of 0 and a quarter turn, but for the rise
  gp_XYZ rise;                  // with each turn
  double growth = 0;            // of the radii with each turn, as a part of those
  gp_XYZ axis;
};
Handle(Geom_Curve) CurveAlong(const Helix& helix);

// What a circle passes that lies in a plane with the axis. Its normal points out where the helix turns left.
Handle(Geom_Surface) TubeAlong(const Helix& helix, double radius);

// What a straight line passes, in the same way. The border of the face tells which: its points follow each other, and the
// first lies on the helix.
Handle(Geom_Surface) StrapAlong(Helix helix, const std::vector<gp_Pnt>& border);

}  // namespace kvn::kernel::acis

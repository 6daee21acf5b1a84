// The curves in which planes cut surfaces. For kernel sources only.
#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <Geom_Curve.hxx>
#include <gp_Pln.hxx>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// A part of a curve, from vertex to vertex.
struct Stretch {
  Handle(Geom_Curve) curve;  // null where there is none
  double from = 0, to = 0;
  bool is_turned = false;  // it begins at the last vertex
};

using Points = std::vector<gp_Pnt>;  // along a face, both ends included; they are the same in a closed outline

Stretch LineThrough(const Points& points);

// The line or conic in which the plane cuts the surface, along these points; null where it is none.
Stretch ConicAlong(const BRepAdaptor_Surface& surface, const gp_Pln& plane, const Points& points, bool is_whole,
                   double tolerance);

// Whether a cone ends there: a way over it has a corner.
bool IsTip(const BRepAdaptor_Surface& surface, const gp_Pnt& point, double tolerance);

// Of a way over a surface.
struct WayPoint {
  Vec3 point;
  Vec2 arriving, leaving;  // parameters of the surface; they differ at seams
};

// From rough places, along which the plane cuts a surface, to the curve there: a line or conic, or a spline that leaves
// neither of them. Nowhere is it farther from the rough places than the reach. It keeps the ends, unless these are rough
// as well; a ring has the same place at both.
Stretch StretchAlong(const BRepAdaptor_Surface& surface, const gp_Pln& plane, const std::vector<WayPoint>& rough,
                     bool is_ring, bool has_free_ends, double reach);

}  // namespace kvn::kernel

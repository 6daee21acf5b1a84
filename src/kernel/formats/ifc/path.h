// Paths: curves without kinks that follow each other. Outlines of profiles, and ways that these are swept along.
#pragma once

#include <Geom_Curve.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

using IfcPath = std::vector<Handle(Geom_Curve)>;

void AddLine(Vec3 from, Vec3 to, IfcPath& path);  // nothing when the points coincide
void AddArc(Vec3 from, Vec3 through, Vec3 to, IfcPath& path);
// Through points that lie close to each other on a smooth curve; the ways are those at its ends.
void AddSmooth(const std::vector<Vec3>& points, Vec3 first_way, Vec3 last_way, IfcPath& path);
// What files say about the sense of pieces is often wrong. Their ends tell it.
void Append(IfcPath next, bool is_second, IfcPath& path);

gp_Pnt StartOf(const Handle(Geom_Curve)& curve);
gp_Pnt EndOf(const Handle(Geom_Curve)& curve);
double LengthOf(const Handle(Geom_Curve)& curve);
bool IsLine(const Handle(Geom_Curve)& curve);
bool IsArc(const Handle(Geom_Curve)& curve);  // of a circle or an ellipse

// The path without gaps. Pieces miss each other by a hair in many files: lines are moved to what they meet. Where
// pieces miss each other by more, a line leads over.
IfcPath Connected(IfcPath path, bool is_outline);
// An outline ends where it began, whether the file says so or not.
TopoDS_Wire WireAlong(const IfcPath& path, bool is_outline);

// Between outlines in the plane of X and Y. The outer one comes first; holes may run either way.
TopoDS_Face AreaWithin(const std::vector<IfcPath>& loops);

struct RoundCorner {
  Vec3 point;
  double radius = 0;
};
// Lines from corner to corner, with arcs where these are round.
IfcPath Polygon(const std::vector<RoundCorner>& corners, bool is_closed);
// The same for a path of lines; others stay.
IfcPath Rounded(const IfcPath& path, double radius);

// A point of a path, and where the path leads right before and behind it.
struct Station {
  Vec3 point, before, after;
  Vec3 Way() const { return Normalized(before + after); }
  bool IsKink() const;
  bool TurnsBack() const;
  // Across the path. In a kink it lies on both sides of it: there a section is longer than elsewhere.
  Vec3 Stretched(Vec3 across) const;
};
Station StationAt(const Handle(Geom_Curve)& piece, double share);
std::vector<Station> JointsOf(const IfcPath& path);    // before each piece, and after the last
std::vector<Station> StationsOf(const IfcPath& path);  // close to each other where it is round
bool IsRing(const std::vector<Station>& stations);

// Nothing can follow a path that turns back on the spot: it ends there, and another one begins.
std::vector<IfcPath> Followable(const IfcPath& path);

// Runs to the left of the path, seen from where a vector points.
IfcPath Beside(const IfcPath& path, double distance, Vec3 up);
// The outline of a band in a plane.
IfcPath BandAlong(const IfcPath& path, double width);

}  // namespace kvn::kernel

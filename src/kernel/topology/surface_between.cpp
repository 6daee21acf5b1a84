/*
 * Makes a surface from border curves alone and tells which way such borders run round it.
 * SurfaceBetween turns away borders it can't fill, tries a B-spline patch for two to four of them,
 * and goes on to the general filling when there is no patch. Both results pass through Checked,
 * which samples them for points far from the borders. RunsClockwise takes the same borders, in the
 * same order, with a finished surface. No state is kept between calls.
 */
#include "kernel/topology/surface_between.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepFill_Filling.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <GeomFill_BSplineCurves.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>

#include "kernel/geometry/error.h"
#include "kernel/geometry/vector.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel {
namespace {

// The share is one of the parameter range, not of the length: over 2 to 6, a share of 0.25 gives 2
// * 0.75 + 6 * 0.25 = 3.
gp_Pnt PointAt(const Handle(Geom_Curve)& curve, double share) {
  return curve->Value(curve->FirstParameter() * (1 - share) + curve->LastParameter() * share);
}

bool IsClosed(const Handle(Geom_Curve)& curve) { return PointAt(curve, 0).Distance(PointAt(curve, 1)) < 1e-6; }

bool IsStraight(const Handle(Geom_Curve)& curve) {
  const gp_Pnt start = PointAt(curve, 0), middle = PointAt(curve, 0.5), end = PointAt(curve, 1);
  // A bend makes the way through the middle longer than the chord. With a chord of 2 and a middle
  // 0.01 beside it, the way is about 2.0001, so the curve isn't straight.
  return start.Distance(middle) + middle.Distance(end) < start.Distance(end) + 1e-6;
}

bool IsPoint(const Handle(Geom_Curve)& curve) {
  // Closed alone isn't enough: halfway round, a circle is a diameter away from its start.
  return IsClosed(curve) && PointAt(curve, 0).Distance(PointAt(curve, 0.5)) < 1e-6;
}

// As those of threads do, or damaged ones that lead far away and back.
bool Wind(const std::vector<Handle(Geom_Curve)>& borders) {
  constexpr int kSamples = 8, kLongest = 12, kFarthest = 100;
  Box box, corners;
  double length = 0;
  for (const auto& border : borders)
    for (int i = 0; i < kSamples; ++i) {
      const gp_Pnt from = PointAt(border, double(i) / kSamples), to = PointAt(border, double(i + 1) / kSamples);
      box.Extend(Vec3{from.X(), from.Y(), from.Z()});
      // Each border begins where the one before ends, so the first samples are the corners.
      if (i == 0) corners.Extend(Vec3{from.X(), from.Y(), from.Z()});
      length += from.Distance(to);
    }
  // A single border has one corner and thus a diagonal of 0, which any extent would exceed; hence
  // the check of the size.
  const bool is_stray = borders.size() > 1 && box.Diagonal() > kFarthest * corners.Diagonal();
  // A plain circle of radius 1 has a sampled length of about 6.1 and a diagonal of about 2.8, far
  // below the limit. Only borders that turn back again and again reach it.
  return is_stray || length > kLongest * box.Diagonal();
}

// Three or four borders make a grid, with about as many rows and columns as they have poles.
double PolesBetween(const std::vector<Handle(Geom_BSplineCurve)>& borders) {
  // Opposite borders share an entry, as i % 2 pairs 0 with 2 and 1 with 3. Poles of 10, 20, 10 and
  // 20 give 21 * 41 = 861. Any other number of borders gives 1, which never exceeds the limit.
  double poles[2] = {1, 1};
  if (borders.size() == 3 || borders.size() == 4)
    for (size_t i = 0; i < borders.size(); ++i) poles[i % 2] += borders[i]->NbPoles();
  return poles[0] * poles[1];
}

// Where its borders are, in the parameters of a surface that four curves at most make up.
std::vector<gp_Pnt2d> CornersOf(const Geom_Surface& surface) {
  double u[2], v[2];
  surface.Bounds(u[0], u[1], v[0], v[1]);
  return {{u[0], v[0]}, {u[1], v[0]}, {u[1], v[1]}, {u[0], v[1]}};
}

// The same for one that reaches beyond its face.
std::vector<gp_Pnt2d> BorderOf(const TopoDS_Face& face) {
  constexpr int kSamples = 4;
  std::vector<gp_Pnt2d> border;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, first, last);
    // The last point of an edge is left out. Even a face with one closed edge gets four points,
    // and an edge without a curve on the surface adds none. Their order doesn't matter to Checked,
    // which uses them one by one.
    for (int i = 0; i < kSamples && !curve.IsNull(); ++i)
      border.push_back(curve->Value(first + (last - first) * i / kSamples));
  }
  return border;
}

// Between borders that lie close to each other, some surfaces lead far away and back.
Handle(Geom_Surface) Checked(const Handle(Geom_Surface)& surface, const std::vector<gp_Pnt2d>& around,
                             const std::vector<Handle(Geom_Curve)>& borders) {
  constexpr int kSamples = 8, kSteps = 8;
  constexpr double kFarthest = 0.5;  // beside the borders, of their size
  Box box;
  for (const auto& border : borders)
    for (int i = 0; i <= kSamples; ++i) {
      const gp_Pnt at = PointAt(border, double(i) / kSamples);
      box.Extend(Vec3{at.X(), at.Y(), at.Z()});
    }
  // Borders with a diagonal of 10 may have the surface up to 5 outside their box, along each axis.
  const double farthest = kFarthest * box.Diagonal();
  const Vec3 margin{farthest, farthest, farthest};
  const Box reach{box.min - margin, box.max + margin};
  gp_XY middle;
  // Starts from zero, as a default gp_XY is, and adds up to the mean of the points.
  for (const gp_Pnt2d& corner : around) middle += corner.XY() / double(around.size());
  for (const gp_Pnt2d& corner : around)
    for (int i = 0; i <= kSteps; ++i) {
      // Walks from the middle to each point, both ends included. On a unit square, the fourth step
      // towards (1, 0) is at (0.75, 0.25).
      const gp_XY uv = middle + (corner.XY() - middle) * (double(i) / kSteps);
      const gp_Pnt at = surface->Value(uv.X(), uv.Y());
      const Vec3 point{at.X(), at.Y(), at.Z()};
      if (!reach.Contains(Box{point, point}))
        throw GeometryError("the surface between the borders of a face leads far away");
    }
  return surface;
}

}  // namespace

Handle(Geom_Surface) SurfaceBetween(const std::vector<Handle(Geom_Curve)>& borders) try {
  // Round a closed curve, the bulge of the others would have to turn.
  if (std::ranges::any_of(borders, IsClosed) &&
      !std::ranges::all_of(borders, [](const auto& border) { return IsClosed(border) || IsStraight(border); }))
    throw GeometryError("nobody knows the inside of a round face");
  constexpr double kMostPoles = 10'000;
  std::vector<Handle(Geom_BSplineCurve)> splines;
  // The patch takes B-splines only, and the poles can be counted only after the conversion. It has
  // to come before the limit, and the limit before the costly filling.
  for (const auto& border : borders) splines.push_back(GeomConvert::CurveToBSplineCurve(border));
  if (PolesBetween(splines) > kMostPoles) throw GeometryError("nobody knows the inside of a face with such borders");
  GeomFill_BSplineCurves filled;
  const auto& c = splines;
  if (c.size() == 2) filled.Init(c[0], c[1], GeomFill_StretchStyle);
  else if (c.size() == 3) filled.Init(c[0], c[1], c[2], GeomFill_StretchStyle);
  else if (c.size() == 4) filled.Init(c[0], c[1], c[2], c[3], GeomFill_StretchStyle);
  // With one border or more than four, nothing was initialised and the surface is null, so control
  // goes on to the general filling.
  if (const auto surface = filled.Surface(); !surface.IsNull()) return Checked(surface, CornersOf(*surface), borders);
  if (Wind(borders)) throw GeometryError("nobody knows the inside of a face that winds");  // asking ends the process
  constexpr size_t kMostBorders = 100;  // the time grows with their cube: 360 take minutes
  // By that cube, 100 borders take about a 47th of the time of 360.
  if (borders.size() > kMostBorders) throw GeometryError("nobody knows the inside of a face with so many borders");
  BRepFill_Filling filling;
  // C0 asks the surface only to meet the edges; nothing is known of the tangents across them.
  for (const auto& border : borders)  // along one without length, it would never arrive
    if (!IsPoint(border)) filling.Add(BRepBuilderAPI_MakeEdge(border).Edge(), GeomAbs_C0);
  filling.Build();
  if (!filling.IsDone()) throw GeometryError("no surface lies between the borders of a face");
  // The surface leaves without the trimming of its face, so the check takes its points from the
  // edges, not from the bounds.
  return Checked(BRep_Tool::Surface(filling.Face()), BorderOf(filling.Face()), borders);
} catch (const Standard_Failure& failure) {
  // Has to come first, since the next line turns whatever failure is left into a GeometryError.
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

bool RunsClockwise(const std::vector<Handle(Geom_Curve)>& borders, const Geom_Surface& surface) {
  constexpr int kSamples = 8;
  std::vector<gp_Pnt> points;
  for (const auto& border : borders)
    for (int i = 0; i < kSamples; ++i) points.push_back(PointAt(border, double(i) / kSamples));
  gp_Vec area;
  // Each cross product is twice the area of a triangle in a fan from the first point, and parts
  // that turn back cancel out. A unit square, run counterclockwise in the XY plane, adds up to (0,
  // 0, 2).
  for (size_t i = 2; i < points.size(); ++i) area += gp_Vec(points[0], points[i - 1]) ^ gp_Vec(points[0], points[i]);
  double u_min, u_max, v_min, v_max;
  surface.Bounds(u_min, u_max, v_min, v_max);
  gp_Pnt middle;
  gp_Vec du, dv;
  surface.D1((u_min + u_max) / 2, (v_min + v_max) / 2, middle, du, dv);
  // Only the sign counts, so the normal needs no unit length. With a normal along +Z, the square
  // above gives a positive product and thus false; so does a product of zero.
  return (du ^ dv) * area < 0;
}

}  // namespace kvn::kernel

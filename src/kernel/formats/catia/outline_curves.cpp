/*
 * Finds the curve of an edge from its points and the surfaces beside it. Lines and circles are
 * made directly, though the plane of a circle has to be found. Any other curve starts as a row of
 * stations, which hold each point with its feet on the surfaces; from these an ellipse, a
 * parameter line, the crossing of both surfaces and a curve drawn on the first one are tried in
 * turn. A try that gives null passes the edge on to the next, and the last one either makes a
 * curve or throws.
 */
#include "kernel/formats/catia/outline_curves.h"

#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ElementarySurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <IntAna_QuadQuadGeo.hxx>
#include <algorithm>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/crossings.h"
#include "kernel/bodies/cubics.h"
#include "kernel/bodies/flat_surface.h"

namespace kvn::kernel::catia {
namespace {

constexpr double kImported = 1e-2;  // how well others than the modeller do it

struct Station {
  gp_Pnt point;
  gp_Pnt2d uv[2];  // on both surfaces
  double length;   // from the first point
};

// A cubic through points, which leaves the first and arrives at the last as if three points lay on a parabola.
Handle(Geom_BSplineCurve) Through(const std::vector<double>& at, const std::vector<gp_XYZ>& points) {
  const size_t last = points.size() - 1;
  // The slope of the chord at the end, corrected by how much the next chord differs. For values 0,
  // 1, 4 at 0, 1, 2 the chords have slopes 1 and 3, which gives 1 + (1 - 3) / 2 = 0 at the start
  // and 3 + (3 - 1) / 2 = 4 at the end, as for a square. The places in at must differ, since their
  // differences are divided by.
  const auto end_slope = [&](size_t a, size_t b, size_t c) {
    const gp_XYZ near = (points[b] - points[a]) / (at[b] - at[a]);
    if (last < 2) return near;
    return near + (near - (points[c] - points[b]) / (at[c] - at[b])) * ((at[b] - at[a]) / (at[c] - at[a]));
  };
  // With only two points there is no third, and the index stays within the list; the slope is then
  // that of the chord.
  const size_t third = std::min<size_t>(2, last);
  const std::vector<gp_XYZ> slopes =
      SlopesOf(at, points, end_slope(0, 1, third), end_slope(last, last - 1, last - third));
  return MakeCubics(at, points, slopes, Bends::Smoothly);
}

// Along one surface, or where two of them meet.
class FreeCurve {
 public:
  FreeCurve(const std::vector<const ExactFace*>& beside, const std::vector<gp_XYZ>& points, double resolution)
      : resolution_(resolution) {
    for (const ExactFace* const face : beside) flats_.emplace_back(face->surface);
    for (const gp_XYZ& point : points) {
      Station station{point, {}, 0};
      if (!stations_.empty()) station.length = stations_.back().length + stations_.back().point.Distance(point);
      for (size_t side = 0; side < flats_.size(); ++side) station.uv[side] = FootOn(side, point);
      // Only now, as FootOn starts from the last station and needs its feet on both sides.
      stations_.push_back(station);
    }
  }

  Handle(Geom_Curve) Make() {
    const bool is_between = flats_.size() == 2;
    Handle(Geom_Curve) curve = is_between ? Ellipse() : nullptr;
    // Free surfaces mostly end where their faces do.
    for (size_t side = 0; side < flats_.size(); ++side)
      if (curve.IsNull() && !IsSimple(side)) curve = LineOn(side);
    // Lines of simple surfaces come only after this has given null, as it may where a plane just
    // touches a cylinder along a straight line.
    if (curve.IsNull() && is_between) curve = Crossing();
    for (size_t side = 0; side < flats_.size(); ++side)
      if (curve.IsNull() && IsSimple(side)) curve = LineOn(side);
    return curve.IsNull() ? Along() : curve;
  }

 private:
  // Near the last one. From a pole nothing leads away.
  gp_Pnt2d FootOn(size_t side, const gp_XYZ& point) {
    FlatSurface& flat = flats_[side];
    if (stations_.empty()) return flat.Foot(point, nullptr);
    const gp_Pnt2d near = flat.Foot(point, &stations_.back().uv[side]);
    // A foot this far off means that the search from the last one went astray, so it is done again
    // without a start.
    const double gap = flat.surface->Value(near.X(), near.Y()).Distance(point);
    return gap > kImported ? flat.Foot(point, nullptr) : near;
  }

  bool IsSimple(size_t side) const { return flats_[side].surface->IsKind(STANDARD_TYPE(Geom_ElementarySurface)); }

  Handle(Geom_Curve) Ellipse() const {
    // Either side may be the plane. One that lies square to the cylinder's axis or along it gives
    // no ellipse, and is left to the other tries.
    for (const int side : {0, 1}) {
      const FlatSurface &plane = flats_[side], &other = flats_[1 - side];
      if (plane.type != GeomAbs_Plane || other.type != GeomAbs_Cylinder) continue;
      const IntAna_QuadQuadGeo crossing(plane.adaptor.Plane(), other.adaptor.Cylinder(), 1e-9, 1e-9);
      if (!crossing.IsDone() || crossing.TypeInter() != IntAna_Ellipse) continue;
      gp_Elips ellipse = crossing.Ellipse(1);
      // The ellipse has to run as the points do. If the first step goes clockwise about its axis,
      // the product is negative and the axis is turned round.
      const gp_XYZ spoke = stations_[0].point.XYZ() - ellipse.Location().XYZ();
      const gp_XYZ way = stations_[1].point.XYZ() - stations_[0].point.XYZ();
      if (spoke.Crossed(way).Dot(ellipse.Axis().Direction().XYZ()) < 0) ellipse.SetAxis(ellipse.Axis().Reversed());
      return new Geom_Ellipse(ellipse);
    }
    return nullptr;
  }

  // A line of one parameter that has all of the points.
  Handle(Geom_Curve) LineOn(size_t side) const {
    const Handle(Geom_Surface)& surface = flats_[side].surface;
    const gp_Pnt2d middle = stations_[stations_.size() / 2].uv[side];
    // A line of constant u runs along v, and the other way round, so the parameter on the line is
    // the other coordinate of the foot. The middle station gives the constant one, since an end
    // may lie on a seam or a pole.
    for (const bool is_u : {true, false}) {
      const auto at = [&](const Station& station) { return station.uv[side].Coord(is_u ? 2 : 1); };
      const Handle(Geom_Curve) line = is_u ? surface->UIso(middle.X()) : surface->VIso(middle.Y());
      const auto is_on = [&](const Station& station) {
        return line->Value(at(station)).Distance(station.point) <= 2 * resolution_;
      };
      // Where a surface meets itself, the first point may have been found on the wrong side.
      const Station& early = stations_[stations_.size() > 2];
      // If v falls from 5 to 2 along the edge, the line is reversed, since the curve has to go
      // from the first point to the last.
      if (std::ranges::all_of(stations_, is_on)) return at(early) < at(stations_.back()) ? line : line->Reversed();
    }
    return nullptr;
  }

  // Null where the surfaces don't cross.
  Handle(Geom_Curve) Crossing() const {
    std::vector<double> lengths;
    std::vector<gp_XYZ> points;
    for (const Station& station : stations_) lengths.push_back(station.length), points.push_back(station.point.XYZ());
    const Handle(Geom_BSplineCurve) rough = Through(lengths, points);
    // Tells roughly where the crossing is at a share of its length, with a foot on each surface as
    // a start for the exact search.
    const auto place_at = [&](double share) {
      const double length = share * lengths.back();
      // Searches only the inner lengths, so that there is a station on both sides even at shares 0
      // and 1. For lengths 0, 2, 6 and a share of 0.5, the length is 3, next is 2 and part is (3 -
      // 2) / (6 - 2) = 0.25.
      const size_t next = std::upper_bound(lengths.begin() + 1, lengths.end() - 1, length) - lengths.begin();
      const Station &a = stations_[next - 1], &b = stations_[next];
      const double part = (length - a.length) / (b.length - a.length);
      RoughPlace place;
      rough->D1(length, place.point, place.along);
      for (const int side : {0, 1}) place.uv[side] = a.uv[side].XY() * (1 - part) + b.uv[side].XY() * part;
      return place;
    };
    const Handle(Geom_Surface) both[] = {flats_[0].surface, flats_[1].surface};
    return CrossingOf(both, place_at, false, resolution_, lengths.back() / 8);
  }

  // Through the points, on the first surface. Where two of them touch, any such curve will do that the modeller couldn't
  // tell from theirs.
  Handle(Geom_Curve) Along() {
    std::vector<double> lengths;
    // Feet on the first surface, as points with no height: the curve is drawn in the plane of its
    // parameters and then lifted onto it.
    std::vector<gp_XYZ> flat;
    for (const Station& station : stations_)
      lengths.push_back(station.length), flat.emplace_back(station.uv[0].X(), station.uv[0].Y(), 0);
    const Handle(Geom_BSplineCurve) way = Through(lengths, flat);
    for (size_t i = 0; i + 1 < flat.size() && flats_.size() == 2; ++i) {
      // Checked halfway between stations, where the curve is free to leave the second surface.
      const gp_Pnt uv = way->Value((lengths[i] + lengths[i + 1]) / 2);
      const gp_Pnt here = flats_[0].surface->Value(uv.X(), uv.Y());
      const gp_Pnt2d there = flats_[1].Foot(here, &stations_[i].uv[1]);
      if (flats_[1].surface->Value(there.X(), there.Y()).Distance(here) > kImported)
        throw Unreadable{"curve that nothing tells"};
    }
    return OnSurface(way, 0, lengths.back(), flats_[0].surface);
  }

  std::vector<FlatSurface> flats_;
  const double resolution_;
  std::vector<Station> stations_;
};

// The plane isn't told: it lies across the axis of a face, or in a flat one.
Handle(Geom_Curve) CircleOf(const ExactEdge& edge, const std::vector<gp_XYZ>& points,
                            const std::vector<const ExactFace*>& beside, double resolution) {
  const auto gap = [&](const gp_XYZ& normal) {
    double widest = 0;
    for (const gp_XYZ& point : points) widest = std::max(widest, std::abs((point - edge.center).Dot(normal)));
    return widest;
  };
  // The sum of these products points along the axis about which the points run, and long steps
  // count more than short ones. It is nothing if all points are in line with the center.
  gp_XYZ turn;
  for (size_t i = 0; i + 1 < points.size(); ++i) turn += (points[i] - edge.center).Crossed(points[i + 1] - edge.center);
  if (!(turn.Modulus() > 0)) throw Unreadable{"circle without plane"};
  gp_XYZ normal = turn.Normalized();
  // The normal from the points is only as exact as they are. The axis of a face is better, and is
  // taken if it fits them as well or within the resolution. Faces without an axis have a zero one
  // and are passed over.
  const double least = std::max(gap(normal), resolution);
  for (const ExactFace* const face : beside)
    if (face->axis.Modulus() > 0.5 && gap(face->axis) <= least) {
      normal = face->axis * (face->axis.Dot(turn) < 0 ? -1 : 1);
      break;
    }
  if (gap(normal) > std::max(kImported, 10 * resolution)) throw Unreadable{"circle that leaves its plane"};
  // The circle starts at the first point, so the edge begins at parameter 0 and doesn't run across
  // the start.
  return new Geom_Circle(gp_Ax2(edge.center, normal, points[0] - edge.center), edge.radius);
}

}  // namespace

Handle(Geom_Curve) CurveOf(const ExactEdge& edge, const std::vector<gp_XYZ>& points,
                           const std::vector<const ExactFace*>& beside, double resolution) {
  if (edge.kind == ExactEdge::Kind::Line) {
    // The vertices are made from the same meant points, so the line goes exactly through them.
    const gp_Pnt from = Meant(points.front()), to = Meant(points.back());
    return new Geom_Line(from, gp_Vec(from, to));
  }
  if (edge.kind == ExactEdge::Kind::Circle) return CircleOf(edge, points, beside, resolution);
  return FreeCurve(beside, points, resolution).Make();
}

}  // namespace kvn::kernel::catia

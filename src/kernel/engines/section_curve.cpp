#include "kernel/engines/section_curve.h"

#include <ElCLib.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_Parabola.hxx>
#include <IntAna_QuadQuadGeo.hxx>

#include "kernel/bodies/cubics.h"
#include "kernel/engines/surface_foot.h"

namespace kvn::kernel {
namespace {

// The conic in which the plane cuts a surface, near a point; null for others.
Handle(Geom_Curve) ConicOn(const BRepAdaptor_Surface& surface, const gp_Pln& plane, gp_Pnt near, double tolerance) {
  IntAna_QuadQuadGeo cut;
  if (surface.GetType() == GeomAbs_Cylinder) cut.Perform(plane, surface.Cylinder(), 1e-9, 1e-7);
  else if (surface.GetType() == GeomAbs_Cone) cut.Perform(plane, surface.Cone(), 1e-9, 1e-7);
  else if (surface.GetType() == GeomAbs_Sphere) cut.Perform(plane, surface.Sphere());
  else return {};
  Handle(Geom_Curve) best;
  double least = tolerance;
  for (int i = 1; cut.IsDone() && i <= cut.NbSolutions(); ++i) {
    Handle(Geom_Curve) curve;
    double t = 0;
    switch (cut.TypeInter()) {
      case IntAna_Line:
        curve = new Geom_Line(cut.Line(i)), t = ElCLib::Parameter(cut.Line(i), near);
        break;
      case IntAna_Circle:
        curve = new Geom_Circle(cut.Circle(i)), t = ElCLib::Parameter(cut.Circle(i), near);
        break;
      case IntAna_Ellipse:
        curve = new Geom_Ellipse(cut.Ellipse(i)), t = ElCLib::Parameter(cut.Ellipse(i), near);
        break;
      case IntAna_Parabola:
        curve = new Geom_Parabola(cut.Parabola(i)), t = ElCLib::Parameter(cut.Parabola(i), near);
        break;
      case IntAna_Hyperbola:
        curve = new Geom_Hyperbola(cut.Hyperbola(i)), t = ElCLib::Parameter(cut.Hyperbola(i), near);
        break;
      default:
        return {};
    }
    if (const double off = curve->Value(t).Distance(near); off < least) least = off, best = curve;
  }
  return best;
}

Stretch ConicThrough(const Handle(Geom_Curve)& curve, const Points& points, bool is_whole, double tolerance) {
  const auto at = [&](const gp_Pnt& p) { return GeomAPI_ProjectPointOnCurve(p, curve).LowerDistanceParameter(); };
  const gp_Pnt &first = points.front(), &last = points.back();
  double from = at(first), to = at(last);
  // The mesh may end beside a surface that the plane hardly touches.
  if (std::max(curve->Value(from).Distance(first), curve->Value(to).Distance(last)) > tolerance) return {};
  if (!curve->IsPeriodic()) return {curve, std::min(from, to), std::max(from, to), to < from};
  const double period = curve->Period();
  const auto after = [&](double t) { return t - from - period * std::floor((t - from) / period); };
  if (is_whole) return {curve, from, from + period, after(at(points[(points.size() + 2) / 4])) > period / 2};
  // The way that leads through the point that is clearly neither end.
  double middle = from + std::remainder(to - from, period) / 2, apart = tolerance;
  for (const gp_Pnt& p : points)
    if (const double d = std::min(p.Distance(first), p.Distance(last)); d > apart) apart = d, middle = at(p);
  const double way = after(to);
  if (after(middle) > way) return {curve, from + way, from + period, true};
  return {curve, from, from + way};
}

// Follows the way of a plane over a surface.
class Tracer {
 public:
  Tracer(const BRepAdaptor_Surface& surface, const gp_Pln& plane)
      : surface_(surface), origin_(ToVec(plane.Location().XYZ())), normal_(ToVec(plane.Axis().Direction().XYZ())) {}

  struct Place {
    Vec3 point, slope;  // of unit length
    Vec2 arriving, leaving;
    bool IsAtSeam() const { return std::abs(arriving.x - leaving.x) + std::abs(arriving.y - leaving.y) > 1e-9; }
  };
  // Moves the parameters the shortest way into the plane. Nothing where the surface lies in it, or has a pole.
  std::optional<Place> At(Vec2 uv, Vec3 along) const;
  // What comes after the first place, as far apart as cubics between them allow.
  void Trace(const Place& from, const Place& to, int depth, std::vector<Place>& places) const;

 private:
  static constexpr double kFit = 1e-6;
  static bool Fits(const Place& from, const Place& to, const Place& between);

  const BRepAdaptor_Surface& surface_;
  const Vec3 origin_, normal_;
};

std::optional<Tracer::Place> Tracer::At(Vec2 uv, Vec3 along) const {
  constexpr int kSteps = 20;
  for (int step = 0; step < kSteps; ++step) {
    gp_Pnt at;
    gp_Vec du, dv;
    surface_.D1(uv.x, uv.y, at, du, dv);
    const Vec3 p = ToVec(at.XYZ()), u = ToVec(du.XYZ()), v = ToVec(dv.XYZ());
    const double uu = Dot(u, u), uv_ = Dot(u, v), vv = Dot(v, v), det = uu * vv - uv_ * uv_;
    if (!(det > 1e-14 * uu * vv)) return {};
    const double a = Dot(normal_, u), b = Dot(normal_, v), height = Dot(p - origin_, normal_);
    const Vec2 up{(vv * a - uv_ * b) / det, (uu * b - uv_ * a) / det};
    const double steepness = a * up.x + b * up.y;
    if (!(steepness > 1e-8)) return {};
    if (std::abs(height) < 1e-9) {
      const Vec3 slope = Normalized(Cross(normal_, Cross(u, v)));
      return Place{p, Dot(slope, along) < 0 ? -slope : slope, uv, uv};
    }
    uv = uv - up * (height / steepness);
  }
  return {};
}

double LengthBetween(const Tracer::Place& from, const Tracer::Place& to) {
  const double turn = 1 - Dot(from.slope, to.slope);  // half the square of the angle
  return Distance(from.point, to.point) * (1 + turn / 12);
}

bool Tracer::Fits(const Place& from, const Place& to, const Place& between) {
  if (Dot(from.slope, to.slope) < 0.5) return false;
  // Where the cubic is beside the point: by halves, as it has its speed from its ends.
  const double length = LengthBetween(from, to);
  const auto at = [&](double t) {
    const double s = 1 - t;
    return from.point * (s * s * (1 + 2 * t)) + to.point * (t * t * (1 + 2 * s)) +
           (from.slope * s - to.slope * t) * (s * t * length);
  };
  double low = 0, high = 1;
  for (int i = 0; i < 30; ++i) {
    const double middle = (low + high) / 2;
    (Dot(at(middle) - between.point, between.slope) < 0 ? low : high) = middle;
  }
  return Distance(at(low), between.point) < kFit;
}

void Tracer::Trace(const Place& from, const Place& to, int depth, std::vector<Place>& places) const {
  constexpr int kDeepest = 12;
  const auto between = At((from.leaving + to.arriving) * 0.5, to.point - from.point);
  const double whole = Distance(from.point, to.point);
  // One that isn't between them was found on another branch.
  const bool is_between = between && Distance(between->point, from.point) < whole &&
                          Distance(between->point, to.point) < whole && whole > 10 * kFit;
  if (!is_between || depth == kDeepest || Fits(from, to, *between)) return places.push_back(to);
  Trace(from, *between, depth + 1, places), Trace(*between, to, depth + 1, places);
}

}  // namespace

Stretch LineThrough(const Points& points) {
  const double length = points.front().Distance(points.back());
  if (length < 1e-9) return {};
  return {new Geom_Line(points.front(), gp_Vec(points.front(), points.back())), 0, length};
}

Stretch ConicAlong(const BRepAdaptor_Surface& surface, const gp_Pln& plane, const Points& points, bool is_whole,
                   double tolerance) {
  if (surface.GetType() == GeomAbs_Plane) return LineThrough(points);
  const Handle(Geom_Curve) conic = ConicOn(surface, plane, points[(points.size() - 1) / 2], tolerance);
  return conic.IsNull() ? Stretch() : ConicThrough(conic, points, is_whole, tolerance);
}

bool IsTip(const BRepAdaptor_Surface& surface, const gp_Pnt& point, double tolerance) {
  return surface.GetType() == GeomAbs_Cone && surface.Cone().Apex().Distance(point) < tolerance;
}

Stretch StretchAlong(const BRepAdaptor_Surface& surface, const gp_Pln& plane, const std::vector<WayPoint>& rough,
                     bool is_ring, bool has_free_ends, double reach) {
  constexpr double kNearConic = 1e-4;
  const Tracer tracer(surface, plane);
  std::vector<Tracer::Place> known;
  const size_t count = rough.size();
  for (size_t i = 0; i < count; ++i) {
    const Vec3 along = rough[std::min(i + 1, count - 1)].point - rough[i > 0 ? i - 1 : 0].point;
    auto place = tracer.At(rough[i].arriving, along);
    // Where the plane hardly meets the surface, the way into it leads anywhere.
    if (place && Distance(place->point, rough[i].point) > reach) place.reset();
    const bool is_end = i == 0 || i + 1 == count;
    if (!place && !is_end) continue;
    if (!place) place = Tracer::Place{{}, Normalized(along), rough[i].arriving, {}};
    if (is_end && (!has_free_ends || place->point == Vec3())) place->point = rough[i].point;
    place->leaving = place->arriving + rough[i].leaving - rough[i].arriving;
    // Slivers of the mesh lead back and forth.
    while (known.size() > 1 && !known.back().IsAtSeam() &&
           Dot(place->point - known.back().point, known.back().slope) < 1e-5)
      known.pop_back();
    known.push_back(*place);
  }
  if (known.size() < 2) return {};
  if (is_ring) known.back().point = known.front().point;
  Points exact;
  for (const Tracer::Place& place : known) exact.push_back(ToPnt(place.point));
  if (const Stretch conic = ConicAlong(surface, plane, exact, is_ring, kNearConic); !conic.curve.IsNull()) return conic;
  std::vector<Tracer::Place> places{known[0]};
  for (size_t i = 1; i < known.size(); ++i) tracer.Trace(known[i - 1], known[i], 0, places);
  std::vector<double> lengths{0};
  std::vector<gp_XYZ> points{ToPnt(places[0].point).XYZ()}, slopes{ToPnt(places[0].slope).XYZ()};
  for (size_t i = 1; i < places.size(); ++i) {
    const double length = LengthBetween(places[i - 1], places[i]);
    if (!(length > 0)) return {};
    lengths.push_back(lengths.back() + length);
    points.push_back(ToPnt(places[i].point).XYZ()), slopes.push_back(ToPnt(places[i].slope).XYZ());
  }
  return {MakeCubics(lengths, points, slopes, Bends::AtKnots), 0, lengths.back()};
}

}  // namespace kvn::kernel

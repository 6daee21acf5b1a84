/*
 * Finds the space curve of an edge from points given in the parameters of one or two surfaces.
 * Edge unwinds the parameters, takes its points from the simpler surface and measures how far off
 * the other lies. Curve then tries one shape after another: a line of constant parameter, a
 * straight line, a conic, a straight run in a spline's parameters, the crossing of both surfaces,
 * and last a smooth curve through the points. The shapes before the crossing must pass Fits, which
 * holds them against the surfaces between the ends.
 */
#include "kernel/formats/creo/exact_edges.h"

#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_Plane.hxx>
#include <IntAna_QuadQuadGeo.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "base/angles.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/crossings.h"
#include "kernel/bodies/cubics.h"

namespace kvn::kernel::creo {
namespace {

class Edge {
 public:
  Edge(const ExactSurface* const (&surfaces)[2], std::span<const EdgePoint> points, double tolerance)
      : tolerance_(tolerance) {
    for (const int k : {0, 1})
      if (surfaces[k]) sides_.push_back({*surfaces[k], RankOf(*surfaces[k]), k, {}});
    if (sides_.empty() || points.size() < 2) throw Unreadable{"edge without a surface"};
    for (Side& side : sides_) side.uv = ParametersOf(side, points);
    // The uv and the place move along with their side, so flat still ends up at the index that the
    // caller used.
    if (sides_.size() == 2 && sides_[1].rank < sides_[0].rank) std::swap(sides_[0], sides_[1]);
    // The simpler surface knows best.
    for (size_t i = 0; i < points.size(); ++i) {
      points_.push_back(PointOf(sides_[0], i));
      // The largest distance between both surfaces at the same point. Allowed widens with it,
      // since a curve can't lie on both where they are apart.
      if (sides_.size() == 2) gap_ = std::max(gap_, points_[i].Distance(PointOf(sides_[1], i)));
      length_.push_back(i == 0 ? 0 : length_[i - 1] + points_[i].Distance(points_[i - 1]));
    }
  }

  ExactCurve Made() const {
    ExactCurve made{{}, gap_, {}};
    if (!(length_.back() > 1e-9)) return made;
    made.curve = Curve();
    for (const Side& side : sides_)
      if (side.rank > GeomAbs_Torus) made.flat[side.place] = StraightIn(side, made.curve);
    return made;
  }

 private:
  EdgeCurve Curve() const {
    // The order counts: the first shape that passes wins, and Smooth comes last as it checks
    // nothing.
    for (const Side& side : sides_)
      for (const bool is_u : {true, false})
        if (const auto found = AlongParameter(side, is_u)) return *found;
    if (const auto found = Straight()) return *found;
    if (const auto found = Conic()) return *found;
    for (const Side& side : sides_)
      if (const auto found = AlongLine(side)) return *found;
    if (const auto found = Crossing()) return *found;
    return Smooth();
  }

  struct Side {
    ExactSurface surface;
    int rank, place;  // how complicated it is; which of both
    std::vector<gp_Pnt2d> uv;
  };

  // Where a surface runs round several times, the next point may be on another round. Between two rounds it may be
  // anywhere: such edges are spoiled.
  static std::vector<gp_Pnt2d> ParametersOf(const Side& side, std::span<const EdgePoint> points) {
    constexpr double kLongestStep = kTurn / 8;  // points are about 18 degrees apart
    std::vector<gp_Pnt2d> uv;
    for (const EdgePoint& point : points) {
      gp_Pnt2d at = side.surface.Parameters(point.uv[side.place].X(), point.uv[side.place].Y());
      if (side.surface.HasRounds() && !uv.empty()) {
        // Takes the short way round: after 350 degrees, 10 degrees is a step of 20 and is stored
        // as 370. A ring thus ends a whole turn from its start, and AlongParameter gets its full
        // range.
        const double step = std::remainder(at.X() - uv.back().X(), kTurn);
        if (std::abs(step) > kLongestStep) throw Unreadable{"edge that jumps between rounds"};
        at.SetX(uv.back().X() + step);
      }
      uv.push_back(at);
    }
    return uv;
  }

  static EdgeCurve Whole(const Handle(Geom_Curve)& curve) {
    return {curve, curve->FirstParameter(), curve->LastParameter()};
  }
  // The order of GeomAbs_SurfaceType is the measure: plane, cylinder, cone, sphere, torus, then
  // Bezier and B-spline surfaces and the rest. The comparisons with GeomAbs_Torus rest on it.
  static int RankOf(const ExactSurface& surface) { return GeomAdaptor_Surface(surface.geometry).GetType(); }
  static gp_Pnt PointOf(const Side& side, size_t i) {
    return side.surface.geometry->Value(side.uv[i].X(), side.uv[i].Y());
  }
  // Such files don't know their splines any better. Simpler surfaces tell more.
  bool IsBetweenSplines() const { return sides_[0].rank > GeomAbs_Torus; }
  double Rough() const { return 100 * tolerance_; }
  // What passes the points as closely as the file knows them.
  double Allowed() const { return tolerance_ + 1.5 * gap_; }

  // Whether a curve that has the right ends runs between the points as the surfaces do.
  bool Fits(const EdgeCurve& found) const {
    constexpr int kMost = 12;
    // Two points still give checks at one and two thirds; twelve or more give eleven checks. The
    // ends aren't looked at, so callers must see to them.
    const int count = std::clamp(static_cast<int>(points_.size()), 3, kMost);
    for (int i = 1; i < count; ++i) {
      const gp_Pnt at = found.curve->Value(found.first + (found.last - found.first) * i / count);
      const double passed = LengthNear(at);
      for (const Side& side : sides_) {
        // Approach starts from the uv that the edge has near there, so that on a winding surface
        // the search begins on the right round.
        SurfaceNear near{side.surface.geometry, UvAt(side, passed)};
        if (!(Approach(near, at) <= Allowed())) return false;
      }
    }
    return true;
  }

  // Drops a foot on each chord and returns the nearest as length along the chords from the first
  // point. A chord without length counts as its first point.
  double LengthNear(const gp_Pnt& at) const {
    double nearest = 1e300, length = 0;
    for (size_t i = 0; i + 1 < points_.size(); ++i) {
      const gp_Vec way(points_[i], points_[i + 1]);
      const double square = way.SquareMagnitude();
      const double share = square > 0 ? std::clamp(way.Dot(gp_Vec(points_[i], at)) / square, 0., 1.) : 0;
      const double distance = points_[i].Translated(way * share).SquareDistance(at);
      if (distance < nearest) nearest = distance, length = length_[i] + share * way.Magnitude();
    }
    return length;
  }

  gp_Pnt2d UvAt(const Side& side, double length) const {
    // The search leaves out the first and last entry, so i + 1 stays within the list for any
    // length. With lengths 0, 2, 5 and length 3, i is 1 and share is 1/3.
    const size_t i = std::upper_bound(length_.begin() + 1, length_.end() - 1, length) - length_.begin() - 1;
    const double piece = length_[i + 1] - length_[i];
    const double share = piece > 0 ? std::clamp((length - length_[i]) / piece, 0., 1.) : 0;
    return side.uv[i].XY() * (1 - share) + side.uv[i + 1].XY() * share;
  }

  // The edge begins and ends on the curve where its outer points are; rings go all the way round.
  std::optional<EdgeCurve> Part(const Handle(Geom_Curve)& curve, double first, double last) const {
    if (curve.IsNull() || first == last) return {};
    EdgeCurve part{curve, first, last};
    // The result has to run with rising parameter. A copy is turned, so the curve passed in stays
    // as it is. On a circle, 3 to 1 becomes 3.283 to 5.283.
    if (last < first) {
      part = {Handle(Geom_Curve)::DownCast(curve->Copy()), curve->ReversedParameter(first),
              curve->ReversedParameter(last)};
      part.curve->Reverse();
    }
    if (part.curve->IsPeriodic()) {
      // Moves the start into the first period: 7 to 8 on a circle becomes 0.717 to 1.717. The 1e-9
      // lets a start just below a whole period count as 0, not as the far end.
      const double period = part.curve->Period(), turns = std::floor(part.first / period + 1e-9) * period;
      part.first -= turns, part.last = std::min(part.last - turns, part.first + period);
    }
    return Fits(part) ? std::optional(part) : std::nullopt;
  }

  // One parameter of a surface stays the same: it tells the curve.
  std::optional<EdgeCurve> AlongParameter(const Side& side, bool is_u) const {
    if (side.rank == GeomAbs_Plane) return {};
    const auto kept = [&](size_t i) { return is_u ? side.uv[i].X() : side.uv[i].Y(); };
    const auto running = [&](size_t i) { return is_u ? side.uv[i].Y() : side.uv[i].X(); };
    const double at = kept(0);
    for (size_t i = 0; i < side.uv.size(); ++i) {
      const gp_Pnt on =
          is_u ? side.surface.geometry->Value(at, running(i)) : side.surface.geometry->Value(running(i), at);
      // Measured in space, not in parameters: near the tip of a cone, a large change of the angle
      // hardly moves the point.
      if (on.Distance(PointOf(side, i)) > tolerance_) return {};
      // An edge that turns back can't be told by one range from its first to its last parameter.
      if (i > 1 && (running(i) - running(i - 1)) * (running(1) - running(0)) < 0) return {};
    }
    return Part(is_u ? side.surface.geometry->UIso(at) : side.surface.geometry->VIso(at), running(0),
                running(side.uv.size() - 1));
  }

  // Borders between splines may run across their parameters, yet straight.
  std::optional<EdgeCurve> AlongLine(const Side& side) const {
    const gp_Vec2d way(side.uv.front(), side.uv.back());
    // Two points are always in line and would prove nothing, so it takes three.
    if (!IsBetweenSplines() || side.uv.size() < 3 || !(way.SquareMagnitude() > 0)) return {};
    for (size_t i = 0; i < side.uv.size(); ++i) {
      const double share = gp_Vec2d(side.uv.front(), side.uv[i]).Dot(way) / way.SquareMagnitude();
      const gp_Pnt2d at = side.uv.front().Translated(way * share);
      if (side.surface.geometry->Value(at.X(), at.Y()).Distance(PointOf(side, i)) > Rough()) return {};
    }
    const gp_Pnt start(side.uv.front().X(), side.uv.front().Y(), 0);
    // The line lies in a plane whose x and y are u and v, and OnSurface carries it over to the
    // surface. Its parameter is the distance in uv, hence the range up to the length of way.
    const Handle(Geom_Curve) line = new Geom_Line(start, gp_Vec(way.X(), way.Y(), 0));
    const EdgeCurve found = Whole(OnSurface(line, 0, way.Magnitude(), side.surface.geometry));
    return Fits(found) ? std::optional(found) : std::nullopt;
  }

  std::optional<EdgeCurve> Straight() const {
    const double length = points_.front().Distance(points_.back());
    // Rings drop out here, as their ends meet. An arc of up to about 9 degrees still passes, its
    // chord being 0.999 of its length; telling it from a line is left to Fits.
    if (length < 0.999 * length_.back()) return {};
    return Part(new Geom_Line(points_.front(), gp_Vec(points_.front(), points_.back())), 0, length);
  }

  // Where planes cut cylinders and cones.
  std::optional<EdgeCurve> Conic() const {
    if (sides_.size() < 2 || sides_[0].rank != GeomAbs_Plane) return {};
    const gp_Pln plane = GeomAdaptor_Surface(sides_[0].surface.geometry).Plane();
    const GeomAdaptor_Surface other(sides_[1].surface.geometry);
    IntAna_QuadQuadGeo cut;
    if (other.GetType() == GeomAbs_Cylinder)
      cut.Perform(plane, other.Cylinder(), Precision::Angular(), Precision::Confusion());
    else if (other.GetType() == GeomAbs_Cone)
      cut.Perform(plane, other.Cone(), Precision::Angular(), Precision::Confusion());
    else if (other.GetType() == GeomAbs_Sphere) cut.Perform(plane, other.Sphere());
    else return {};
    if (!cut.IsDone()) return {};
    // A hyperbola has two branches, for instance; the first solution that passes the points is
    // taken.
    for (int i = 1; i <= cut.NbSolutions(); ++i) {
      Handle(Geom_Curve) curve;
      switch (cut.TypeInter()) {
        case IntAna_Ellipse:
          curve = new Geom_Ellipse(cut.Ellipse(i));
          break;
        case IntAna_Circle:
          curve = new Geom_Circle(cut.Circle(i));
          break;
        case IntAna_Parabola:
          curve = new Geom_Parabola(cut.Parabola(i));
          break;
        case IntAna_Hyperbola:
          curve = new Geom_Hyperbola(cut.Hyperbola(i));
          break;
        default:
          return {};
      }
      if (const auto found = Between(curve)) return found;
    }
    return {};
  }

  // The part of a curve that runs past the points.
  std::optional<EdgeCurve> Between(const Handle(Geom_Curve)& curve) const {
    double first = FootOn(curve, points_.front()), last = FootOn(curve, points_.back());
    if (curve->IsPeriodic()) {
      // The point after the first tells which way it goes.
      const double period = curve->Period();
      const auto ahead = [&](double t) { return t - std::floor(t / period) * period; };
      gp_Pnt at;
      gp_Vec along;
      curve->D1(first, at, along);
      const gp_Pnt middle = points_.size() > 2 ? points_[1] : points_.back();
      // With period 6.283, first 6 and last 1, the way forward is ahead(-5) = 1.283 and last
      // becomes 7.283. Backward it is ahead(5) = 5 and last stays 1, which Part then turns round.
      const bool is_forward = along.Dot(gp_Vec(points_.front(), middle)) > 0;
      const double way = IsRing() ? period : is_forward ? ahead(last - first) : ahead(first - last);
      last = is_forward ? first + way : first - way;
    }
    if (curve->Value(first).Distance(points_.front()) > Allowed() ||
        curve->Value(last).Distance(points_.back()) > Allowed())
      return {};
    return Part(curve, first, last);
  }

  bool IsRing() const { return points_.front().Distance(points_.back()) < 1e-7 && points_.size() > 3; }

  // Null where the curve isn't straight in the parameters.
  Handle(Geom2d_Curve) StraightIn(const Side& side, const EdgeCurve& made) const {
    constexpr int kChecks = 8;
    TColgp_Array1OfPnt2d ends(1, 2);
    TColStd_Array1OfReal knots(1, 2);
    TColStd_Array1OfInteger multiplicities(1, 2);
    ends(1) = side.uv.front(), ends(2) = side.uv.back(), knots(1) = made.first, knots(2) = made.last;
    multiplicities.Init(2);
    // The knots are the range of the space curve, so both are compared at the same t: a straight
    // path that runs at another pace is refused too.
    const Handle(Geom2d_Curve) line = new Geom2d_BSplineCurve(ends, knots, multiplicities, 1);
    for (int i = 0; i <= kChecks; ++i) {
      const double t = made.first + (made.last - made.first) * i / kChecks;
      const gp_Pnt2d at = line->Value(t);
      const double gap = side.surface.geometry->Value(at.X(), at.Y()).Distance(made.curve->Value(t));
      if (!(gap <= Allowed() + (IsBetweenSplines() ? Rough() : 0))) return {};
    }
    return line;
  }

  // Cubics through the points, with the length of their chords as parameter.
  Handle(Geom_BSplineCurve) Through() const {
    std::vector<double> lengths{0};
    std::vector<gp_XYZ> points{points_[0].XYZ()};
    // Points that nearly coincide are left out, as slope would divide by a chord of almost no
    // length.
    for (size_t i = 1; i < points_.size(); ++i)
      if (length_[i] > lengths.back() + 1e-6 * length_.back())
        lengths.push_back(length_[i]), points.push_back(points_[i].XYZ());
    const size_t n = points.size();
    if (n < 2) throw Unreadable{"edge without length"};
    const auto slope = [&](size_t i) { return (points[i + 1] - points[i]) / (lengths[i + 1] - lengths[i]); };
    const auto between = [&](size_t before, size_t after) {
      const double a = lengths[before + 1] - lengths[before], b = lengths[after + 1] - lengths[after];
      // The slope of the parabola through three points, where the shorter chord weighs more. Slope
      // 1 over length 1 and slope 4 over length 3 give (1 * 3 + 4 * 1) / 4 = 1.75.
      return (slope(before) * b + slope(after) * a) / (a + b);
    };
    std::vector<gp_XYZ> slopes(n);
    for (size_t i = 1; i + 1 < n; ++i) slopes[i] = between(i - 1, i);
    // Rings take the slope across the seam, from the last chord and the first, so that they close
    // without a corner. Open ends continue the parabola: twice the slope of the chord less that of
    // the neighbour.
    if (n == 2) slopes[0] = slopes[1] = slope(0);
    else if (IsRing()) slopes[0] = slopes[n - 1] = between(n - 2, 0);
    else slopes[0] = slope(0) * 2 - slopes[1], slopes[n - 1] = slope(n - 2) * 2 - slopes[n - 2];
    return MakeCubics(lengths, points, slopes, Bends::AtKnots);
  }

  std::optional<EdgeCurve> Crossing() const {
    if (sides_.size() < 2) return {};
    const Handle(Geom_BSplineCurve) rough = Through();
    const auto at = [&](double share) {
      // The parameter of rough is the length along the chords from 0, so the same number serves
      // UvAt and the point and both uv belong together.
      const double length = share * rough->LastParameter();
      RoughPlace place;
      rough->D1(length, place.point, place.along);
      for (const int k : {0, 1}) place.uv[k] = UvAt(sides_[k], length);
      return place;
    };
    const Handle(Geom_Surface) both[] = {sides_[0].surface.geometry, sides_[1].surface.geometry};
    const double reach = Allowed() + 0.1 * length_.back();
    const Handle(Geom_BSplineCurve) curve = CrossingOf(both, at, IsRing(), std::max(tolerance_, 1e-6), reach);
    if (curve.IsNull()) return {};
    // Fits isn't asked here; the ends alone are held against the points.
    const EdgeCurve found = Whole(curve);
    // It mustn't have slid along the surfaces.
    const double far = std::max(2 * Allowed(), 1e-3 * length_.back());
    if (curve->Value(found.first).Distance(points_.front()) > far ||
        curve->Value(found.last).Distance(points_.back()) > far)
      return {};
    return found;
  }

  // Surfaces that touch don't tell where.
  EdgeCurve Smooth() const { return Whole(Through()); }

  const double tolerance_;
  std::vector<Side> sides_;  // the simpler one first
  std::vector<gp_Pnt> points_;
  std::vector<double> length_;  // up to each point
  double gap_ = 0;              // between the surfaces
};

}  // namespace

ExactCurve CurveBetween(const ExactSurface* const (&surfaces)[2], std::span<const EdgePoint> points, double tolerance) {
  return Edge(surfaces, points, tolerance).Made();
}

}  // namespace kvn::kernel::creo

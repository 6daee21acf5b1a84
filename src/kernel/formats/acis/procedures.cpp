/*
 * Builds the surfaces and curves that are described by how they are made: stretched cones, sums of
 * two curves, ruled surfaces, pipes, sweeps and coils. Where a line or circle allows an exact
 * elementary surface or extrusion, that is returned; otherwise a spline is made or fitted. The
 * helix functions share one path: AnglesOf divides the range, a Winding gives point and
 * derivatives at these angles, PolesOf turns them into quintic poles, and QuinticKnots must get
 * the same angles. What can't be built throws Unreadable.
 */
#include "kernel/formats/acis/procedures.h"

#include <GeomConvert.hxx>
#include <GeomFill.hxx>
#include <GeomFill_Pipe.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <cmath>
#include <gp_XY.hxx>

#include "base/angles.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/cubics.h"

namespace kvn::kernel::acis {
namespace {

// Lets the tests for lines and circles see through a trimming.
Handle(Geom_Curve) Basis(const Handle(Geom_Curve)& curve) {
  const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve);
  return trimmed.IsNull() ? curve : trimmed->BasisCurve();
}

// An open spline has as many poles as its knots and degree call for, which SumOf needs when it
// passes them on separately.
Handle(Geom_BSplineCurve) SplineOf(const Handle(Geom_Curve)& curve) {
  const Handle(Geom_BSplineCurve) spline = GeomConvert::CurveToBSplineCurve(curve);
  if (spline->IsPeriodic()) spline->SetNotPeriodic();
  return spline;
}

Knots KnotsOf(const Handle(Geom_BSplineCurve)& curve) {
  Knots knots;
  for (int i = 1; i <= curve->NbKnots(); ++i)
    knots.values.push_back(curve->Knot(i)), knots.multiplicities.push_back(curve->Multiplicity(i));
  return knots;
}

Handle(Geom_Surface) Made(GeomFill_Pipe&& pipe) {
  constexpr double kFit = 1e-5;
  // False allows a rational result.
  pipe.Perform(kFit, false);
  if (!pipe.IsDone() || pipe.Surface().IsNull()) throw Unreadable{"sweep"};
  return Periodic(pipe.Surface());
}

// A curve that winds about a line, by the angle.
struct Winding {
  // Rise and growths are per radian. The arms cosine and sine point to where the curve is at angle
  // 0 and a quarter turn later, apart from rise and growth.
  gp_XYZ origin, rise, cosine, cosine_growth, sine, sine_growth;

  // The point, or its first or second change.
  gp_XYZ At(double t, int order) const {
    const double c = std::cos(t), s = std::sin(t);
    const gp_XYZ across = cosine + cosine_growth * t, along = sine + sine_growth * t;
    if (order == 0) return origin + rise * t + across * c + along * s;
    // By the product rule: each arm changes through its growth and through the turning. In the
    // second derivative the rise drops out, being linear, and the growths count twice.
    if (order == 1) return rise + (cosine_growth + along) * c + (sine_growth - across) * s;
    return (sine_growth * 2 - across) * c - (cosine_growth * 2 + along) * s;
  }
};

int PiecesOf(const Helix& helix) {
  // One full turn gives 16 pieces.
  constexpr double kPiece = M_PI / 8, kMost = 1e5;
  const double count = std::ceil((helix.to - helix.from) / kPiece);
  // Written as a negation so that NaN fails too. An empty or reversed range gives less than 1, and
  // the upper limit keeps the conversion to int within range.
  if (!(count >= 1 && count <= kMost)) throw Unreadable{"length of a helix"};
  return static_cast<int>(count);
}

std::vector<double> AnglesOf(const Helix& helix) {
  const int pieces = PiecesOf(helix);
  std::vector<double> angles;
  // One angle more than there are pieces. Multiplying afresh keeps rounding errors from adding up
  // along the helix.
  for (int i = 0; i <= pieces; ++i) angles.push_back(helix.from + i * (helix.to - helix.from) / pieces);
  return angles;
}

std::vector<gp_Pnt> PolesOf(const Winding& winding, const std::vector<double>& angles) {
  std::vector<BentPoint> points;
  // Position, first and second derivative at both ends are six conditions, as many as a quintic
  // has coefficients.
  for (const double t : angles) points.push_back({winding.At(t, 0), winding.At(t, 1), winding.At(t, 2)});
  return QuinticPoles(angles, points);
}

Winding WindingOf(const Helix& helix) {
  // Rise and growth are given for a full turn. Growth is a share of the radius: with 0.5 the arms
  // are 1.5 times as long after one turn.
  return {helix.center, helix.rise / kTurn,
          helix.major,  helix.major * (helix.growth / kTurn),
          helix.minor,  helix.minor * (helix.growth / kTurn)};
}

// The way of a point beside the helix: so far out, and so far along the axis.
Winding Beside(const Helix& helix, double out, double along) {
  Winding winding = WindingOf(helix);
  // The directions are normalised, so the distance is a length whatever the radius. It goes into
  // the fixed part of the arms and doesn't grow with the turns.
  winding.cosine += gp_Dir(helix.major).XYZ() * out;
  winding.sine += gp_Dir(helix.minor).XYZ() * out;
  winding.origin += gp_Dir(helix.axis).XYZ() * along;
  return winding;
}

// Places beside a helix, and the angles at which they were met.
struct Profile {
  std::vector<gp_XY> places;
  std::vector<double> angles;
};

// Unwinds the border: the helix is taken off from each point, so that a coil's surface shrinks to
// its profile. The points must follow one another along the border, less than half a turn apart,
// since each angle is chosen next to the one before.
Profile ProfileOf(const Helix& helix, const std::vector<gp_Pnt>& border) {
  const gp_XYZ axis = gp_Dir(helix.axis).XYZ(), major = gp_Dir(helix.major).XYZ(), minor = gp_Dir(helix.minor).XYZ();
  const double radius = helix.major.Modulus(), rise = helix.rise.Dot(axis);
  Profile profile;
  for (const gp_Pnt& point : border) {
    const gp_XYZ from = point.XYZ() - helix.center;
    const double across = from.Dot(major), up = from.Dot(minor), height = from.Dot(axis);
    const double reach = std::hypot(across, up), angle = std::atan2(up, across);
    // The first point has no predecessor, so its turns are estimated from the height or, in a flat
    // spiral, from the reach: radius 5, growth 0.2 and reach 7 give (1.4 - 1) / 0.2 = 2 turns.
    const double turns = rise != 0 ? height / rise : helix.growth != 0 ? (reach / radius - 1) / helix.growth : 0;
    const double near = profile.angles.empty() ? turns * kTurn : profile.angles.back();
    // Adds the whole turns that atan2 can't know. With a rise of 10, height 26 and a quarter turn,
    // the estimate is 2.6 turns and the result 2.25; the place then lies 26 - 22.5 = 3.5 above the
    // helix.
    const double whole = angle + kTurn * std::round((near - angle) / kTurn);
    profile.angles.push_back(whole);
    profile.places.emplace_back(reach - radius * (1 + helix.growth * whole / kTurn), height - rise * whole / kTurn);
  }
  return profile;
}

}  // namespace

Handle(Geom_Surface) EllipticCone(const Handle(Geom_Surface)& surface, const gp_XYZ& direction, double ratio,
                                  double reach) {
  const auto cone = Handle(Geom_ConicalSurface)::DownCast(surface);
  // The radius is RefRadius + v * sin(angle), which is 0 here. With radius 2, 30 degrees and a
  // reach of 10, v runs from -4 to 50.2.
  const double tip = -cone->RefRadius() / std::sin(cone->SemiAngle());
  const double end = 4 * reach / std::cos(cone->SemiAngle()) + std::abs(tip);
  const Handle(Geom_BSplineSurface) spline =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(cone, 0, 2 * M_PI, tip, end));
  const gp_XYZ across = gp_Dir(direction).XYZ(), center = cone->Location().XYZ();
  for (int u = 1; u <= spline->NbUPoles(); ++u)
    for (int v = 1; v <= spline->NbVPoles(); ++v) {
      const gp_XYZ pole = spline->Pole(u, v).XYZ();
      // Stretches along one direction through the axis: with ratio 0.5 a pole 6 away comes to 3.
      // Moving the poles and keeping the weights stretches the surface exactly.
      spline->SetPole(u, v, pole + across * ((pole - center).Dot(across) * (ratio - 1)));
    }
  return Handle(Geom_Surface)(spline);
}

Handle(Geom_Surface) SumOf(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second, const gp_XYZ& offset) {
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(second)); !line.IsNull()) {
    // The line's own location goes into the moved curve, so the extrusion starts where the sum has
    // its parameter 0 on the line.
    const auto moved =
        Handle(Geom_Curve)::DownCast(first->Translated(gp_Vec(line->Position().Location().XYZ() - offset)));
    return new Geom_SurfaceOfLinearExtrusion(Periodic(moved), line->Position().Direction());
  }
  const Handle(Geom_BSplineCurve) u = SplineOf(first), v = SplineOf(second);
  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  for (int i = 1; i <= u->NbPoles(); ++i)
    for (int k = 1; k <= v->NbPoles(); ++k) {
      // Adding poles and multiplying weights gives the exact sum of rational curves, as the
      // weights of one cancel out in the part of the other. The poles of the second curve run
      // fastest.
      poles.emplace_back(u->Pole(i).XYZ() + v->Pole(k).XYZ() - offset);
      weights.push_back(u->Weight(i) * v->Weight(k));
    }
  return MakeSurface({u->Degree(), v->Degree()}, poles, weights, u->NbPoles(), KnotsOf(u), KnotsOf(v));
}

Handle(Geom_Surface) RuledBetween(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second) {
  return Periodic(GeomFill::Surface(first, second));
}

Handle(Geom_Surface) PipeAround(const Handle(Geom_Curve)& curve, double radius) {
  // Exact surfaces where the curve allows them; the fit is for the others.
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(curve)); !line.IsNull())
    return new Geom_CylindricalSurface(gp_Ax3(line->Position().Location(), line->Position().Direction()), radius);
  if (const auto circle = Handle(Geom_Circle)::DownCast(Basis(curve)); !circle.IsNull())
    return new Geom_ToroidalSurface(gp_Ax3(circle->Position()), circle->Radius(), radius);
  return Made(GeomFill_Pipe(curve, radius));
}

Handle(Geom_Surface) SweptAlong(const Handle(Geom_Curve)& path, const Handle(Geom_Curve)& profile) {
  // The line gives the direction alone; the profile stays in its own place.
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(path)); !line.IsNull())
    return new Geom_SurfaceOfLinearExtrusion(Periodic(profile), line->Position().Direction());
  return Made(GeomFill_Pipe(path, profile));
}

Handle(Geom_Curve) CurveAlong(const Helix& helix) {
  const std::vector<double> angles = AnglesOf(helix);
  return MakeCurve(5, PolesOf(WindingOf(helix), angles), {}, QuinticKnots(angles));
}

Handle(Geom_Surface) TubeAlong(const Helix& helix, double radius) {
  // A full circle of four rational quadratic arcs: the multiplicities add up to 12, which is 9
  // poles plus degree plus 1.
  const Knots around{{0, M_PI / 2, M_PI, 3 * M_PI / 2, 2 * M_PI}, {3, 2, 2, 2, 3}};
  const std::vector<double> along = AnglesOf(helix);
  constexpr int kRows = 9;
  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  for (int i = 0; i < kRows; ++i) {
    const bool is_corner = i % 2 != 0;
    // Odd rows are corners of the square about the circle: radius 2 gives 2.828 at 45 degrees, the
    // corner (2, 2). The remainder brings row 8 back to angle 0, so that it equals row 0 and the
    // tube closes.
    const double reach = is_corner ? radius * M_SQRT2 : radius, angle = i % (kRows - 1) * M_PI / 4;
    // Each row of poles is a helix of its own. The circle lies in the plane through the axis, not
    // square to the path.
    const std::vector<gp_Pnt> row = PolesOf(Beside(helix, reach * std::cos(angle), reach * std::sin(angle)), along);
    poles.insert(poles.end(), row.begin(), row.end());
    weights.insert(weights.end(), row.size(), is_corner ? M_SQRT1_2 : 1);
  }
  return Periodic(MakeSurface({2, 5}, poles, weights, kRows, around, QuinticKnots(along)));
}

// The helix is taken by value because its range is replaced by that of the border.
Handle(Geom_Surface) StrapAlong(Helix helix, const std::vector<gp_Pnt>& border) {
  constexpr double kStraight = 1e-3;
  const auto [places, angles] = ProfileOf(helix, border);
  if (places.empty()) throw Unreadable{"coil without border"};
  const auto farthest = [&places = places](const gp_XY& from) {
    return *std::ranges::max_element(places, {}, [&](const gp_XY& place) { return (place - from).SquareModulus(); });
  };
  // On a straight profile the place farthest from any other is one end, and the farthest from that
  // is the other end.
  const gp_XY first = farthest(places[0]), last = farthest(first), line = last - first;
  const auto is_aside = [&](const gp_XY& place) {
    // The cross product is the distance from the line times its length, so the limit is a
    // thousandth of the length: 0.02 for a profile of 20.
    return std::abs(line.Crossed(place - first)) > kStraight * line.SquareModulus();
  };
  // Without length there is no line to measure against, and the test for places aside would let it
  // pass.
  if (line.Modulus() == 0 || std::ranges::any_of(places, is_aside))
    throw Unreadable{"coil whose profile isn't straight"};
  const auto [from, to] = std::ranges::minmax(angles);
  helix.from = from, helix.to = to;
  const std::vector<double> along = AnglesOf(helix);
  std::vector<gp_Pnt> poles = PolesOf(Beside(helix, first.X(), first.Y()), along);
  const std::vector<gp_Pnt> row = PolesOf(Beside(helix, last.X(), last.Y()), along);
  poles.insert(poles.end(), row.begin(), row.end());
  // Two rows of poles and degree 1 across make straight lines from one end of the profile to the
  // other.
  return MakeSurface({1, 5}, poles, {}, 2, {{0, 1}, {2, 2}}, QuinticKnots(along));
}

}  // namespace kvn::kernel::acis

/*
 * Turns curves of Open CASCADE into the kernel's and back. On the way in, trims are taken off,
 * infinite ends replaced, and Definition picks the class while it may narrow the range and fill
 * the parameter map; only then are both set on the curve. On the way out, Native builds the whole
 * definition or gives no curve, in which case a B-spline approximation takes its place, and the
 * maps are chained. Curves in 2D take the same path through 3D: they are lifted into the XY plane
 * or flattened from it.
 */
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Ellipse.hxx>
#include <Geom2d_Hyperbola.hxx>
#include <Geom2d_Line.hxx>
#include <Geom2d_OffsetCurve.hxx>
#include <Geom2d_Parabola.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomConvert.hxx>
#include <GeomLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <Standard_Failure.hxx>
#include <limits>
#include <numbers>

#include "kernel/geometry/bspline.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel {
namespace {

Vec3 FromOcct(const gp_XYZ& v) { return {v.X(), v.Y(), v.Z()}; }
gp_Pnt Point(Vec3 v) { return {v.x, v.y, v.z}; }
gp_Dir Direction(Vec3 v) { return {v.x, v.y, v.z}; }

// Callers have to catch GeometryError alone: what Open CASCADE throws is translated here, and a
// GeometryError from inside passes through as it is.
template <class F>
auto Guarded(F&& convert) {
  try {
    return convert();
  } catch (const Standard_Failure& failure) {
    throw GeometryError(failure.GetMessageString());
  }
}

// --- from Open CASCADE

Interval Bounded(Interval range) {
  // Each end is tested by itself, so a range that is open on one side keeps its other end.
  if (Precision::IsInfinite(range.min)) range.min = Curve::kUnlimited.min;
  if (Precision::IsInfinite(range.max)) range.max = Curve::kUnlimited.max;
  return range;
}

// A line has no second axis, but a frame needs one, and any that is square to x will do. The
// helper changes at 0.9 because a cross product of nearly parallel vectors is too short to
// normalize well. For x = (0, 0, 1) the result is (0, -1, 0).
Vec3 AcrossTo(Vec3 x) {
  const Vec3 aside = std::abs(x.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{1, 0, 0};
  return Normalized(Cross(aside, x));
}

template <class T>
Ref<Curve> Placed(Ref<T> curve, const gp_Ax2& position) {
  curve->set_frame({{FromOcct(position.Location().XYZ()), FromOcct(position.XDirection().XYZ()),
                     FromOcct(position.YDirection().XYZ())}});
  return curve;
}

// Open CASCADE's integrals go wrong where knots lie before the start of a spline or behind its end.
void Clamp(Geom_BSplineCurve& spline) {
  // An end is clamped when its knot is repeated degree + 1 times, four times for a cubic. Cutting
  // the spline to its own full range adds the repeats and leaves the shape alone.
  if (spline.Multiplicity(1) <= spline.Degree() || spline.Multiplicity(spline.NbKnots()) <= spline.Degree())
    spline.Segment(spline.FirstParameter(), spline.LastParameter());
}

// A periodic spline opens at the start of the range.
Handle(Geom_BSplineCurve) Opened(const Handle(Geom_BSplineCurve)& spline, Interval& range, double& shift) {
  // The calls below change a spline in place, and the source belongs to the caller.
  auto opened = Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
  const double slack = Precision::PConfusion();
  if (range.min >= spline->FirstParameter() - slack && range.max <= spline->LastParameter() + slack) {
    opened->SetNotPeriodic();
  } else {
    // One period at most: with a period of 1, a range of 0.75 to 3 ends at 1.75. The caller sees
    // the shorter range.
    range.max = std::min(range.max, range.min + spline->Period());
    opened->Segment(range.min, range.max);
    if (opened->IsPeriodic()) opened->SetNotPeriodic();
    // The segment may begin in another period than the one asked for. If it starts at 0.75 and the
    // range at 2.75, its knots have to move by 2 to agree with the range again.
    shift = range.min - opened->FirstParameter();
  }
  Clamp(*opened);
  return opened;
}

// Copies poles, weights and the knots with all their repeats. The range is the caller's and
// changes: a periodic spline may shorten it, and in the end it is clamped to the knots.
Ref<Curve> FromSpline(const Handle(Geom_BSplineCurve)& source, Interval& range) {
  double shift = 0;
  const Handle(Geom_BSplineCurve) spline = source->IsPeriodic() ? Opened(source, range, shift) : source;
  auto curve = Make<CurveNurbs>();
  curve->degree = spline->Degree();
  curve->control_points.reserve(spline->NbPoles());
  for (const gp_Pnt& pole : spline->Poles()) curve->control_points.push_back(FromOcct(pole.XYZ()));
  // Null for a spline that isn't rational; the weights then stay empty, which Spline reads the
  // same way.
  if (const TColStd_Array1OfReal* weights = spline->Weights()) curve->weights.assign(weights->begin(), weights->end());
  curve->knots.reserve(spline->KnotSequence().Length());
  for (double knot : spline->KnotSequence()) curve->knots.push_back(knot + shift);
  // Edges often end a rounding error beyond their curve.
  const Interval knots = KnotRange(curve->knots, curve->degree);
  range = {std::clamp(range.min, knots.min, knots.max), std::clamp(range.max, knots.min, knots.max)};
  return curve;
}

// Finds the class by trying one cast after another. The range comes back narrowed for a spline,
// and the map changes for a parabola alone, as the other kinds here share their parameter with
// Open CASCADE.
Ref<Curve> Definition(const Handle(Geom_Curve)& source, Interval& range, ParameterMap& map) {
  if (auto line = Handle(Geom_Line)::DownCast(source)) {
    auto curve = Make<CurveLine>();
    const Vec3 x = FromOcct(line->Position().Direction().XYZ());
    curve->set_frame({{FromOcct(line->Position().Location().XYZ()), x, AcrossTo(x)}});
    return curve;
  }
  if (auto circle = Handle(Geom_Circle)::DownCast(source))
    return Placed(Make<CurveCircle>(circle->Radius()), circle->Position());
  if (auto ellipse = Handle(Geom_Ellipse)::DownCast(source)) {
    auto curve = Make<CurveEllipse>();
    curve->radius1 = ellipse->MajorRadius();
    curve->radius2 = ellipse->MinorRadius();
    return Placed(curve, ellipse->Position());
  }
  if (auto parabola = Handle(Geom_Parabola)::DownCast(source)) {
    auto curve = Make<CurveParabola>();
    curve->focal_length = parabola->Focal();
    // Open CASCADE measures a parabola's parameter along the y axis, the definition in units of
    // twice the focal length. At a focal length of 2, its 4 is our 1. Native has the inverse.
    map.a = 0.5 / parabola->Focal();
    return Placed(curve, parabola->Position());
  }
  if (auto hyperbola = Handle(Geom_Hyperbola)::DownCast(source)) {
    auto curve = Make<CurveHyperbola>();
    curve->semi_axis = hyperbola->MajorRadius();
    curve->semi_imaginary_axis = hyperbola->MinorRadius();
    return Placed(curve, hyperbola->Position());
  }
  if (auto offset = Handle(Geom_OffsetCurve)::DownCast(source)) {
    auto curve = Make<CurveOffset>();
    // The base brings its own parameter map along, so the map of the offset stays the identity.
    curve->base = FromOcct(offset->BasisCurve(), range);
    curve->distance = offset->Offset();
    curve->direction = FromOcct(offset->Direction().XYZ());
    return curve;
  }
  if (auto spline = Handle(Geom_BSplineCurve)::DownCast(source)) return FromSpline(spline, range);
  // Bezier curves, and what applications derive from the base class.
  return FromSpline(GeomConvert::CurveToBSplineCurve(source, Convert_RationalC1), range);
}

// --- to Open CASCADE

gp_Ax2 Axes(const Frame& frame) {
  // Takes only the signs of the scales; their sizes go into radii and parameter maps. The third
  // axis is computed anew because gp_Ax2 is right-handed: with scales of -1 and 1, x turns round,
  // y stays and the normal flips.
  const Vec3 x = frame.placement.x * std::copysign(1, frame.scale.x);
  const Vec3 y = frame.placement.y * std::copysign(1, frame.scale.y);
  return {Point(frame.placement.origin), Direction(Cross(x, y)), Direction(x)};
}

Handle(Geom_BSplineCurve) Spline(const CurveNurbs& nurbs) {
  const int count = static_cast<int>(nurbs.control_points.size());
  TColgp_Array1OfPnt poles(1, count);
  for (int i = 0; i < count; ++i) poles(i + 1) = Point(nurbs.control_points[i]);
  // The two arrays below refer to the vectors in here without copying them, so it has to outlive
  // them.
  const DistinctKnots distinct(nurbs.knots);
  const TColStd_Array1OfReal knots = distinct.Values();
  const TColStd_Array1OfInteger repeats = distinct.Multiplicities();
  const Handle(Geom_BSplineCurve) spline =
      nurbs.weights.empty() ? new Geom_BSplineCurve(poles, knots, repeats, nurbs.degree)
                            : new Geom_BSplineCurve(poles, TColStd_Array1OfReal(nurbs.weights.front(), 1, count), knots,
                                                    repeats, nurbs.degree);
  Clamp(*spline);
  return spline;
}

Handle(Geom_BSplineCurve) Spline(const CurvePolyline& polyline) {
  CurveNurbs nurbs;
  nurbs.degree = 1;
  // Three points give the knots 0, 0, 1, 2, 2: the parameter is 0 at the first point and grows by
  // 1 to each next one.
  nurbs.knots = {0};
  const Frame frame = polyline.frame();
  for (Vec3 point : polyline.points) {
    nurbs.control_points.push_back(frame.TransformPoint(point));
    nurbs.knots.push_back(nurbs.control_points.size() - 1.0);
  }
  nurbs.knots.push_back(nurbs.knots.back());
  return Spline(nurbs);
}

// The whole definition in its frame; the map leads from the definition's parameter. No curve when there is no such
// class.
OcctCurve Native(const Curve& curve) {
  const Frame frame = curve.frame();
  const double sx = std::abs(frame.scale.x), sy = std::abs(frame.scale.y);
  // Open CASCADE measures a line by its length: at a scale of 3, parameter 2 lies at 6.
  if (Is<CurveLine>(&curve)) return {new Geom_Line(Axes(frame).Location(), Axes(frame).XDirection()), {sx, 0}};
  if (auto* circle = As<CurveCircle>(&curve)) return MakeEllipse(Axes(frame), circle->radius * sx, circle->radius * sy);
  if (auto* ellipse = As<CurveEllipse>(&curve))
    return MakeEllipse(Axes(frame), ellipse->radius1 * sx, ellipse->radius2 * sy);
  if (auto* nurbs = As<CurveNurbs>(&curve)) return {Spline(*nurbs), {}};
  if (auto* polyline = As<CurvePolyline>(&curve)) return {Spline(*polyline), {}};
  // With the other parameterization no linear map leads to Open CASCADE's, so parabolas and
  // hyperbolas of that kind fall through to the approximation.
  if (auto* parabola = As<CurveParabola>(&curve); parabola && !parabola->other_parameterization) {
    const double f = parabola->focal_length;
    // A point is (f t^2 sx, 2 f t sy), and there it is (u^2 / 4F, u). So u = 2 f sy t and F = f
    // sy^2 / sx. With f = 1, sx = 1 and sy = 2, F is 4 and t = 1 gives u = 4, the point (1, 4)
    // both ways.
    return {new Geom_Parabola(Axes(frame), f * sy * sy / sx), {2 * f * sy, 0}};
  }
  if (auto* hyperbola = As<CurveHyperbola>(&curve); hyperbola && !hyperbola->other_parameterization)
    return {new Geom_Hyperbola(Axes(frame), hyperbola->semi_axis * sx, hyperbola->semi_imaginary_axis * sy), {}};
  if (auto* offset = As<CurveOffset>(&curve)) {
    const OcctCurve base = ToOcct(*offset->base);
    // Open CASCADE refuses to offset a curve with corners. Asking first leads to the approximation
    // instead of an exception.
    if (base.curve->IsCN(1))
      return {new Geom_OffsetCurve(base.curve, offset->distance, Direction(offset->direction)), base.parameter};
  }
  return {};
}

// Drops z, so the curve has to lie in the XY plane or parallel to it; nothing here checks that.
Handle(Geom2d_Curve) Flat(const Handle(Geom_Curve)& source) {
  const auto point = [](const gp_Pnt& p) { return gp_Pnt2d(p.X(), p.Y()); };
  const auto direction = [](const gp_Dir& d) { return gp_Dir2d(d.X(), d.Y()); };
  const auto axes = [&](const gp_Ax2& a) {
    // Both directions are handed over, so a circle that runs clockwise seen from above still does.
    return gp_Ax22d(point(a.Location()), direction(a.XDirection()), direction(a.YDirection()));
  };
  if (auto line = Handle(Geom_Line)::DownCast(source))
    return new Geom2d_Line(point(line->Position().Location()), direction(line->Position().Direction()));
  if (auto circle = Handle(Geom_Circle)::DownCast(source))
    return new Geom2d_Circle(axes(circle->Position()), circle->Radius());
  if (auto ellipse = Handle(Geom_Ellipse)::DownCast(source))
    return new Geom2d_Ellipse(axes(ellipse->Position()), ellipse->MajorRadius(), ellipse->MinorRadius());
  if (auto parabola = Handle(Geom_Parabola)::DownCast(source))
    return new Geom2d_Parabola(axes(parabola->Position()), parabola->Focal());
  if (auto hyperbola = Handle(Geom_Hyperbola)::DownCast(source))
    return new Geom2d_Hyperbola(axes(hyperbola->Position()), hyperbola->MajorRadius(), hyperbola->MinorRadius());
  if (auto offset = Handle(Geom_OffsetCurve)::DownCast(source)) {
    // In 2D the side follows from the sign alone: a distance of 2 about a direction that points
    // down becomes -2.
    const double side = std::copysign(1, offset->Direction().Z());
    return new Geom2d_OffsetCurve(Flat(offset->BasisCurve()), offset->Offset() * side);
  }
  // Native and the approximation yield no kind but a spline beyond those above. A class added to
  // Native needs its own branch here, or this cast gives null.
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(source);
  TColgp_Array1OfPnt2d poles(1, spline->NbPoles());
  for (int i = 1; i <= spline->NbPoles(); ++i) poles(i) = point(spline->Pole(i));
  if (!spline->Weights())
    return new Geom2d_BSplineCurve(poles, spline->Knots(), spline->Multiplicities(), spline->Degree());
  return new Geom2d_BSplineCurve(poles, *spline->Weights(), spline->Knots(), spline->Multiplicities(),
                                 spline->Degree());
}

}  // namespace

Ref<Curve> FromOcct(const Handle(Geom_Curve)& source, Interval range) {
  // The trimmed curve shares the parameter of its basis, so the range stays valid without it.
  if (auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(source)) return FromOcct(trimmed->BasisCurve(), range);
  return Guarded([&] {
    ParameterMap map;
    range = Bounded(range);
    // Has to come before SetParameterization, as it changes both the range and the map.
    Ref<Curve> curve = Definition(source, range, map);
    if (!curve->IsSound()) throw GeometryError("degenerate curve");
    curve->SetParameterization(map, range);
    return curve;
  });
}

Ref<Curve> FromOcct(const Handle(Geom2d_Curve)& source) {
  // Read before any trim is taken off, so the ends of a trimmed curve are kept.
  return FromOcct(source, {source->FirstParameter(), source->LastParameter()});
}

Ref<Curve> FromOcct(const Handle(Geom2d_Curve)& source, Interval range) {
  return Guarded([&] {
    Ref<Curve> curve = FromOcct(GeomLib::To3d(gp_Ax2(), source), range);
    // An offset is only as flat as what it is based on, so the mark goes down the chain to the
    // first curve that isn't an offset.
    for (Curve* c = curve.get(); c; c = Is<CurveOffset>(c) ? static_cast<CurveOffset*>(c)->base.get() : nullptr)
      c->is_2d = true;
    return curve;
  });
}

DistinctKnots::DistinctKnots(const std::vector<double>& knots) {
  for (double knot : knots) {
    // Needs knots in rising order. They are compared with the first of their group, so small steps
    // can't add up: 0, 0, 1, 1 gives the values 0, 1 with 2 repeats each. Near 0 the tolerance
    // vanishes.
    if (values.empty() || knot - values.back() > 4 * std::abs(knot) * std::numeric_limits<double>::epsilon()) {
      values.push_back(knot);
      multiplicities.push_back(0);
    }
    ++multiplicities.back();
  }
}

OcctCurve MakeEllipse(const gp_Ax2& axes, double along_x, double along_y) {
  if (std::abs(along_x - along_y) <= 1e-12 * along_x) return {new Geom_Circle(axes, along_x), {}};
  if (along_x > along_y) return {new Geom_Ellipse(axes, along_x, along_y), {}};
  // Open CASCADE wants the longer radius first, so the x axis turns to where y was. The angle
  // counts from there: what was 0 is now -pi/2.
  const gp_Ax2 turned(axes.Location(), axes.Direction(), axes.YDirection());
  return {new Geom_Ellipse(turned, along_y, along_x), {1, -std::numbers::pi / 2}};
}

OcctCurve ToOcct(const Curve& curve, double tolerance) {
  return Guarded([&] {
    OcctCurve result = Native(curve);
    // The spline already runs in the parameter that the curve shows, so no map is needed.
    if (!result.curve) return OcctCurve{Spline(*ToNurbs(curve, tolerance, true)), {}};
    // From the shown parameter to the definition's, then on to Open CASCADE's; the order matters.
    result.parameter = curve.parameterization().Then(result.parameter);
    // The map may not reverse, so the curve does. On a line, where the reversed parameter is -u,
    // the map -2 t + 3 becomes 2 t - 3. The constant is asked of the curve before it is replaced.
    if (result.parameter.a < 0) {
      // Reversed, a parameter is some constant less the old one.
      result.parameter = {-result.parameter.a, result.curve->ReversedParameter(0) - result.parameter.b};
      result.curve = result.curve->Reversed();
    }
    return result;
  });
}

OcctCurve2d ToOcct2d(const Curve& curve, double tolerance) {
  const OcctCurve result = ToOcct(curve, tolerance);
  // Flat builds Open CASCADE objects outside the guard of ToOcct, so it needs one of its own.
  return Guarded([&] { return OcctCurve2d{Flat(result.curve), result.parameter}; });
}

}  // namespace kvn::kernel

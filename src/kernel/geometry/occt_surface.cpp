/*
 * Turns surfaces of Open CASCADE into the kernel's and back. On the way in, trims are taken off
 * and Definition picks the class, narrows the domain and fills the parameter map, before both are
 * set on the surface. On the way out, Native builds the exact class where there is one; where it
 * gives none or Open CASCADE refuses, ToOcct approximates with a spline and tries again. Curves
 * inside extrusions and revolutions go through the curve conversions and bring their own maps.
 * Revolved shapes that cross their axis are cut there by WithoutTwin.
 */
#include "kernel/geometry/occt_surface.h"

#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <Standard_Failure.hxx>

#include "kernel/geometry/bspline.h"
#include "kernel/geometry/occt.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel {
namespace {

using opencascade::handle;

template <class T>
handle<T> Cast(const handle<Geom_Surface>& surface) {
  return handle<T>::DownCast(surface);
}

Vec3 ToVec3(const gp_XYZ& v) { return {v.X(), v.Y(), v.Z()}; }

// --- from Open CASCADE

Domain BoundsOf(const Geom_Surface& surface) {
  Domain domain;
  surface.Bounds(domain.u.min, domain.u.max, domain.v.min, domain.v.max);
  return domain;
}

Interval Bounded(Interval range) {
  if (Precision::IsNegativeInfinite(range.min)) range.min = Curve::kUnlimited.min;
  if (Precision::IsPositiveInfinite(range.max)) range.max = Curve::kUnlimited.max;
  return range;
}

// A placement holds x and y only and its z follows from them, so a left-handed system is told by a
// z scale of -1.
Frame FrameOf(const gp_Ax3& axes) {
  return {{ToVec3(axes.Location().XYZ()), ToVec3(axes.XDirection().XYZ()), ToVec3(axes.YDirection().XYZ())},
          {1, 1, axes.Direct() ? 1.0 : -1.0}};
}

// --- from Open CASCADE: splines

bool Covers(Interval range, Interval wanted) {
  // Without the slack, a domain a rounding error too wide would have a spline cut open at a new
  // place.
  const double slack = Precision::PConfusion();
  return wanted.min >= range.min - slack && wanted.max <= range.max + slack;
}

// Where a periodic direction is opened: at its own start, unless the domain lies across it.
Interval Opening(Interval range, Interval wanted) {
  // For a period of 0 to 1, a domain of 0.75 to 1.25 opens it at 0.75, and one of 0.75 to 3 is cut
  // to 0.75 to 1.75.
  return Covers(range, wanted) ? range : Interval{wanted.min, std::min(wanted.max, wanted.min + range.Length())};
}

std::vector<double> KnotsOf(const TColStd_Array1OfReal& knots, double shift) {
  std::vector<double> result(knots.begin(), knots.end());
  for (double& knot : result) knot += shift;
  return result;
}

// As for curves: no knots outside.
void Clamp(Geom_BSplineSurface& spline) {
  const int u = spline.UDegree(), v = spline.VDegree();
  if (spline.UMultiplicity(1) > u && spline.UMultiplicity(spline.NbUKnots()) > u && spline.VMultiplicity(1) > v &&
      spline.VMultiplicity(spline.NbVKnots()) > v)
    return;
  // Segment takes both directions at once, so one loose end is enough to send the whole surface
  // through it.
  const Domain all = BoundsOf(spline);
  spline.Segment(all.u.min, all.u.max, all.v.min, all.v.max);
}

Ref<SurfaceNurbs> FromSpline(const handle<Geom_BSplineSurface>& source, const Domain& domain) {
  handle<Geom_BSplineSurface> spline = source;
  Vec2 shift;
  if (source->IsUPeriodic() || source->IsVPeriodic()) {
    // Opening changes the spline in place, and the source belongs to the caller. A spline that
    // isn't periodic is only read, so it needs no copy.
    spline = handle<Geom_BSplineSurface>::DownCast(source->Copy());
    const Domain bounds = BoundsOf(*source);
    // A direction that isn't periodic keeps its bounds, so a cut in the other one leaves it whole.
    const Domain opening{source->IsUPeriodic() ? Opening(bounds.u, domain.u) : bounds.u,
                         source->IsVPeriodic() ? Opening(bounds.v, domain.v) : bounds.v};
    if (opening != bounds) {
      spline->Segment(opening.u.min, opening.u.max, opening.v.min, opening.v.max);
      // The cut surface may begin in another period than the one asked for; the shift brings its
      // knots back to the domain. It is added in KnotsOf.
      shift = {opening.u.min - BoundsOf(*spline).u.min, opening.v.min - BoundsOf(*spline).v.min};
    }
    // Asked again because a cut may already have opened a direction.
    if (spline->IsUPeriodic()) spline->SetUNotPeriodic();
    if (spline->IsVPeriodic()) spline->SetVNotPeriodic();
    Clamp(*spline);
  }
  auto nurbs = Make<SurfaceNurbs>();
  nurbs->u_degree = spline->UDegree();
  nurbs->v_degree = spline->VDegree();
  nurbs->u_knots = KnotsOf(spline->UKnotSequence(), shift.x);
  nurbs->v_knots = KnotsOf(spline->VKnotSequence(), shift.y);
  nurbs->control_points.reserve(static_cast<size_t>(spline->NbUPoles()) * spline->NbVPoles());
  // The poles along v follow each other: with 4 of them along v, the pole (2, 3), counted from 1,
  // lands at 1 * 4 + 2 = 6. Spline reads them in the same order, and the weights below have to
  // match it.
  for (int i = 1; i <= spline->NbUPoles(); ++i) {
    for (int j = 1; j <= spline->NbVPoles(); ++j) nurbs->control_points.push_back(ToVec3(spline->Pole(i, j).XYZ()));
  }
  if (spline->IsURational() || spline->IsVRational()) {
    nurbs->weights.reserve(nurbs->control_points.size());
    for (int i = 1; i <= spline->NbUPoles(); ++i) {
      for (int j = 1; j <= spline->NbVPoles(); ++j) nurbs->weights.push_back(spline->Weight(i, j));
    }
  }
  return nurbs;
}

// --- from Open CASCADE: all kinds

// Faces often end a rounding error beyond their surface.
Interval Within(Interval range, Interval wanted) {
  // What both have in common. If they don't meet, min ends up above max.
  return {std::max(range.min, wanted.min), std::min(range.max, wanted.max)};
}

template <class T>
Ref<Surface> Placed(Ref<T> surface, const gp_Ax3& axes) {
  surface->set_frame(FrameOf(axes));
  return surface;
}

// Tries one class after another. The domain and the map belong to the caller and come back
// changed: the domain where a surface has ends of its own, the map for a cone alone.
Ref<Surface> Definition(const handle<Geom_Surface>& source, Domain& domain, UvMap& map) {
  if (const auto plane = Cast<Geom_Plane>(source)) return Placed(Make<SurfacePlane>(), plane->Position());
  if (const auto cylinder = Cast<Geom_CylindricalSurface>(source)) {
    auto surface = Make<SurfaceCylinder>();
    surface->radius = cylinder->Radius();
    return Placed(surface, cylinder->Position());
  }
  if (const auto cone = Cast<Geom_ConicalSurface>(source)) {
    auto surface = Make<SurfaceCone>();
    surface->radius = cone->RefRadius();
    surface->semi_angle = cone->SemiAngle();
    // At a semi-angle of 60 degrees, 2 along the slope are 1 along the axis. Native divides by the
    // same cosine.
    map.v.a = std::cos(cone->SemiAngle());  // there, v runs along the slope
    return Placed(surface, cone->Position());
  }
  if (const auto sphere = Cast<Geom_SphericalSurface>(source)) {
    auto surface = Make<SurfaceSphere>();
    surface->radius = sphere->Radius();
    // Only v ends, at the poles; round the axis u may go on past a full turn.
    domain.v = Within(BoundsOf(*sphere).v, domain.v);
    return Placed(surface, sphere->Position());
  }
  if (const auto torus = Cast<Geom_ToroidalSurface>(source)) {
    auto surface = Make<SurfaceTorus>();
    surface->major_radius = torus->MajorRadius();
    surface->minor_radius = torus->MinorRadius();
    return Placed(surface, torus->Position());
  }
  if (const auto extrusion = Cast<Geom_SurfaceOfLinearExtrusion>(source)) {
    auto surface = Make<SurfaceExtrusion>();
    surface->curve = FromOcct(extrusion->BasisCurve(), domain.u);
    surface->direction = ToVec3(extrusion->Direction().XYZ());
    // Read back because the curve may have shortened its range, as a spline does at its last knot.
    // The curve has its own parameter map, so the one of the surface stays the identity.
    domain.u = surface->curve->interval();
    return surface;
  }
  if (const auto revolution = Cast<Geom_SurfaceOfRevolution>(source)) {
    auto surface = Make<SurfaceRevolution>();
    surface->curve = FromOcct(revolution->BasisCurve(), domain.v);
    surface->axis_origin = ToVec3(revolution->Location().XYZ());
    surface->axis_direction = ToVec3(revolution->Direction().XYZ());
    domain.v = surface->curve->interval();
    return surface;
  }
  if (const auto offset = Cast<Geom_OffsetSurface>(source)) {
    auto surface = Make<SurfaceOffset>();
    surface->base = FromOcct(offset->BasisSurface(), domain);
    surface->distance = offset->Offset();
    // The base has already cut the domain to what it covers, and the offset covers no more.
    domain = surface->base->domain();
    return surface;
  }
  // What is left are Bezier surfaces and what applications derive from the base class.
  const auto spline = Cast<Geom_BSplineSurface>(source);
  const auto nurbs = FromSpline(spline ? spline : GeomConvert::SurfaceToBSplineSurface(source), domain);
  // Has to follow FromSpline, which may open a periodic direction elsewhere and so move the range
  // of the knots.
  domain = {Within(KnotRange(nurbs->u_knots, nurbs->u_degree), domain.u),
            Within(KnotRange(nurbs->v_knots, nurbs->v_degree), domain.v)};
  return nurbs;
}

// --- to Open CASCADE

gp_Dir ToDir(Vec3 v) { return {v.x, v.y, v.z}; }
gp_Pnt ToPoint(Vec3 v) { return {v.x, v.y, v.z}; }

// Negative scales turn the axes round; that may make them left-handed.
gp_Ax3 AxesOf(const Frame& frame) {
  const Vec3 x = frame.placement.x * std::copysign(1, frame.scale.x);
  const Vec3 y = frame.placement.y * std::copysign(1, frame.scale.y);
  const Vec3 z = frame.placement.Z() * std::copysign(1, frame.scale.z);
  gp_Ax3 axes(ToPoint(frame.placement.origin), ToDir(z), ToDir(x));
  // Built from z and x, the axes are right-handed. A z scale of -1 alone leaves y on the wrong
  // side, and it is reversed; with x and y both turned round, the system is still right-handed and
  // nothing happens.
  if (Dot(Cross(z, x), y) < 0) axes.YReverse();
  return axes;
}

handle<Geom_BSplineSurface> Spline(const SurfaceNurbs& nurbs) {
  const int u_count = static_cast<int>(nurbs.UCount()), v_count = static_cast<int>(nurbs.VCount());
  TColgp_Array2OfPnt poles(1, u_count, 1, v_count);
  TColStd_Array2OfReal weights(1, u_count, 1, v_count);
  for (int i = 0; i < u_count; ++i) {
    for (int j = 0; j < v_count; ++j) {
      const size_t at = static_cast<size_t>(i) * v_count + j;
      poles(i + 1, j + 1) = ToPoint(nurbs.control_points[at]);
      weights(i + 1, j + 1) = nurbs.weights.empty() ? 1 : nurbs.weights[at];
    }
  }
  // The arrays made from these refer to the vectors inside, so both have to live until the
  // constructor is done.
  const DistinctKnots u(nurbs.u_knots), v(nurbs.v_knots);
  const handle<Geom_BSplineSurface> spline = new Geom_BSplineSurface(
      poles, weights, u.Values(), v.Values(), u.Multiplicities(), v.Multiplicities(), nurbs.u_degree, nurbs.v_degree);
  Clamp(*spline);
  return spline;
}

// The whole definition in its frame; the map leads from the definition's parameters. No surface when there is no such
// class.
OcctSurface Native(const Surface& surface, double tolerance) {
  // The kinds are sorted by the scales they bear: first those that take any, then those that need
  // x and y equal, then those that need all three equal. A new kind has to go behind the right
  // test.
  const Frame frame = surface.frame();
  const double x = std::abs(frame.scale.x), y = std::abs(frame.scale.y), z = std::abs(frame.scale.z);
  // Relative to the sizes, so that it judges tiny and huge scales alike.
  const auto equal = [](double a, double b) { return std::abs(a - b) <= 1e-12 * (a + b); };
  // A plane there is measured in lengths, so the scales go into the map: at an x scale of 3, u = 2
  // becomes 6.
  if (Is<SurfacePlane>(&surface)) return {new Geom_Plane(AxesOf(frame)), {{x, 0}, {y, 0}}};
  if (const auto* nurbs = As<SurfaceNurbs>(&surface)) return {Spline(*nurbs), {}};
  // Swept surfaces have no place for a frame there, so the profile itself is moved. The direction
  // or the axis has to be moved as well, which each branch does.
  const auto placed = [&](const Curve& curve) {
    return frame.IsIdentity() ? ToOcct(curve, tolerance) : ToOcct(*Transformed(curve, Matrix4x4(frame)), tolerance);
  };
  if (const auto* extrusion = As<SurfaceExtrusion>(&surface)) {
    const OcctCurve curve = placed(*extrusion->curve);
    const Vec3 direction = frame.TransformVector(extrusion->direction);
    // Open CASCADE keeps a direction without its length, so the length goes into the map: along
    // (0, 0, 5), v = 2 becomes 10.
    return {new Geom_SurfaceOfLinearExtrusion(curve.curve, ToDir(direction)),
            {curve.parameter, {Length(direction), 0}}};
  }
  // What follows is round about z. Unequal scales would make it elliptic, and Open CASCADE has no
  // class for that.
  if (!equal(x, y)) return {};

  if (const auto* cylinder = As<SurfaceCylinder>(&surface))
    return {new Geom_CylindricalSurface(AxesOf(frame), cylinder->radius * x), {{}, {z, 0}}};
  if (const auto* cone = As<SurfaceCone>(&surface)) {
    // The radius grows with x and the height with z: 45 degrees at x = 1 and z = 2 has a tangent
    // of 0.5, about 26.6 degrees. In the map, z scales the height and the cosine leads on to the
    // slope.
    const double angle = std::atan(std::tan(cone->semi_angle) * x / z);
    // Open CASCADE refuses a cone without an angle, but that is a cylinder.
    if (angle == 0) return {new Geom_CylindricalSurface(AxesOf(frame), cone->radius * x), {{}, {z, 0}}};
    return {new Geom_ConicalSurface(AxesOf(frame), angle, cone->radius * x), {{}, {z / std::cos(angle), 0}}};
  }
  if (!equal(x, z)) return {};

  if (const auto* sphere = As<SurfaceSphere>(&surface))
    return {new Geom_SphericalSurface(AxesOf(frame), sphere->radius * x), {}};
  // A negative major radius has no torus there and falls through to the approximation.
  if (const auto* torus = As<SurfaceTorus>(&surface); torus && torus->major_radius >= 0)
    return {WithoutTwin(new Geom_ToroidalSurface(AxesOf(frame), torus->major_radius * x, torus->minor_radius * x),
                        surface.parameterization()(surface.domain()).v),
            {}};
  if (const auto* revolution = As<SurfaceRevolution>(&surface)) {
    const OcctCurve curve = placed(*revolution->curve);
    // A mirror reverses the sense of a turn. With z mirrored, the axis z is moved to -z although
    // the turn in the XY plane is the same as before; the sign of the determinant brings it back
    // to z.
    const Vec3 axis =
        frame.TransformVector(revolution->axis_direction) * std::copysign(1, Matrix4x4(frame).Determinant());
    const gp_Ax1 about(ToPoint(frame.TransformPoint(revolution->axis_origin)), ToDir(axis));
    // WithoutTwin looks at the profile in Open CASCADE's parameter, so the interval has to pass
    // through the map first.
    const Interval used = curve.parameter(revolution->curve->interval());
    return {WithoutTwin(new Geom_SurfaceOfRevolution(curve.curve, about), used), {{}, curve.parameter}};
  }
  if (const auto* offset = As<SurfaceOffset>(&surface); offset && frame.IsIdentity()) {
    const OcctSurface base = ToOcct(*offset->base, tolerance);
    // The offset goes along the normal, and a map that reverses just one parameter turns that
    // round. A distance of 2 then has to be -2 to stay on the same side.
    const double distance = base.parameters.FlipsNormal() ? -offset->distance : offset->distance;
    // Open CASCADE refuses to offset a surface with creases, so such a base is left to the
    // approximation.
    if (base.surface->IsCNu(1) && base.surface->IsCNv(1))
      return {new Geom_OffsetSurface(base.surface, distance), base.parameters};
  }
  return {};
}

}  // namespace

OcctSurface ToNativeOcct(const Surface& surface, double tolerance) {
  try {
    OcctSurface result = Native(surface, tolerance);
    // From the shown parameters to the definition's, then to Open CASCADE's. It also runs when
    // there is no surface, so callers have to look at the surface and not at the map.
    result.parameters = surface.parameterization().Then(result.parameters);
    return result;
  } catch (const Standard_Failure&) {
    return {};  // it has its own idea of what a cone or a spline is
  }
}

OcctSurface ToOcct(const Surface& surface, double tolerance) {
  OcctSurface result = ToNativeOcct(surface, tolerance);
  // Only the domain is approximated, so unlike a native surface the result doesn't go on beyond
  // it. The spline takes the same way as before and can still be refused.
  if (!result.surface) result = ToNativeOcct(*ToNurbs(surface, surface.domain(), tolerance, true), tolerance);
  if (!result.surface) throw GeometryError("Open CASCADE takes no such surface");
  return result;
}

// A trimmed surface gives its trimmed bounds here, before the trim is taken off.
Ref<Surface> FromOcct(const handle<Geom_Surface>& surface) { return FromOcct(surface, BoundsOf(*surface)); }

Ref<Surface> FromOcct(const handle<Geom_Surface>& source, Domain domain) {
  if (const auto trimmed = Cast<Geom_RectangularTrimmedSurface>(source))
    return FromOcct(trimmed->BasisSurface(), domain);
  try {
    UvMap map;
    domain = {Bounded(domain.u), Bounded(domain.v)};
    Ref<Surface> surface = Definition(source, domain, map);
    // Checked before the parameters are set; a GeometryError isn't a Standard_Failure, so the
    // handler below doesn't touch it.
    if (!surface->IsSound()) throw GeometryError("degenerate surface");
    surface->SetParameterization(map, domain);
    return surface;
  } catch (const Standard_Failure& failure) {
    throw GeometryError(failure.GetMessageString());
  }
}

// With the same parameters; null unless it runs through its own axis.
static handle<Geom_SurfaceOfRevolution> TurnedCircle(const Geom_ToroidalSurface& torus) {
  if (!(torus.MinorRadius() > torus.MajorRadius())) return {};
  const gp_Ax3 axes = torus.Position();
  const gp_Dir x = axes.XDirection();
  const gp_Pnt middle = axes.Location().Translated(gp_Vec(x) * torus.MajorRadius());
  // Lies in the plane of the axis and x, begins at the point farthest out and rises along the
  // axis, as v does on the torus.
  const handle<Geom_Circle> circle =
      new Geom_Circle(gp_Ax2(middle, x.Crossed(axes.Direction()), x), torus.MinorRadius());
  // From x towards y, not simply the main direction: in a left-handed system the two are opposite,
  // and u would run backwards.
  return new Geom_SurfaceOfRevolution(circle, gp_Ax1(axes.Location(), x.Crossed(axes.YDirection())));
}

// A profile that crosses its axis sweeps the same points a second time, half a turn on. This keeps
// the side on which the middle of the used range lies: it walks from there both ways until the
// profile reaches the axis, and trims it at those places. What isn't a revolution, doesn't cross
// or has an empty range comes back as it was.
handle<Geom_Surface> WithoutTwin(const handle<Geom_Surface>& surface, Interval used) {
  const auto torus = Cast<Geom_ToroidalSurface>(surface);
  const auto turned = torus ? TurnedCircle(*torus) : Cast<Geom_SurfaceOfRevolution>(surface);
  if (!turned || used.IsEmpty()) return surface;
  handle<Geom_Curve> profile = turned->BasisCurve();
  if (const auto trimmed = handle<Geom_TrimmedCurve>::DownCast(profile)) profile = trimmed->BasisCurve();
  const double middle = (used.min + used.max) / 2;
  // Half a period each way makes one full turn and no overlap. Otherwise the search goes one
  // length of the used range to either side of the middle, as far as the profile reaches.
  const double reach = profile->IsPeriodic() ? profile->Period() / 2 : used.Length();
  if (!(reach < Precision::Infinite())) return surface;
  const gp_Ax1 axis = turned->Axis();
  const auto from_axis = [&](double t) {
    const gp_Vec off(axis.Location(), profile->Value(t));
    // Without its part along the axis, what is left points from the axis straight to the profile;
    // it turns round when the profile crosses.
    return off - gp_Vec(axis.Direction()) * off.Dot(axis.Direction());
  };
  const gp_Vec outwards = from_axis(middle);
  const auto is_inside = [&](double t) { return from_axis(t).Dot(outwards) > 0; };
  double ends[2] = {middle - reach, middle + reach};
  if (!profile->IsPeriodic())
    ends[0] = std::max(ends[0], profile->FirstParameter()), ends[1] = std::min(ends[1], profile->LastParameter());
  bool crosses = false;
  for (double& end : ends) {
    constexpr int kPieces = 50, kHalvings = 60;
    for (int i = 1; i <= kPieces; ++i) {
      // The lower end of a piece is the middle or a sample that was found inside, so a crossing
      // lies between the two.
      double in = middle + (end - middle) * (i - 1) / kPieces, out = middle + (end - middle) * i / kPieces;
      if (is_inside(out)) continue;
      // Keeps one end on each side of the crossing. Sixty halvings shrink the piece by about
      // 10^18, below what a double can tell apart.
      for (int k = 0; k < kHalvings; ++k) (is_inside((in + out) / 2) ? in : out) = (in + out) / 2;
      // The inner end, so that the trimmed profile doesn't reach across the axis.
      end = in, crosses = true;
      break;
    }
  }
  if (!crosses) return surface;
  return new Geom_SurfaceOfRevolution(new Geom_TrimmedCurve(profile, ends[0], ends[1]), axis);
}

bool MayHaveTwin(const Geom_Surface& surface) {
  const auto* torus = dynamic_cast<const Geom_ToroidalSurface*>(&surface);
  // A quick test without a look at the profile: for a torus it is exact, with a minor radius of 3
  // and a major one of 1 it says yes, but for a revolution yes means only that WithoutTwin has to
  // find out.
  return torus ? torus->MinorRadius() > torus->MajorRadius() : surface.IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution));
}

}  // namespace kvn::kernel

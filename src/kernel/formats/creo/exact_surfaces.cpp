/*
 * Makes an Open CASCADE surface from a structure of the file, along with the way from the file's
 * parameters to those of that surface. SurfaceOf picks a builder by kind. Simple shapes map
 * directly, curves to be moved or turned come from GeneratorOf, and ruled surfaces and threads are
 * followed as functions that give places and slopes. Where a surface is built in its own axes,
 * Placed moves it into the part at the end. Unknown kinds throw.
 */
#include "kernel/formats/creo/exact_surfaces.h"

#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/longer_splines.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/exact_circles.h"
#include "kernel/formats/creo/exact_generators.h"
#include "kernel/formats/creo/exact_grids.h"
#include "kernel/formats/creo/exact_values.h"
#include "kernel/formats/creo/followed_surfaces.h"
#include "kernel/formats/creo/splines.h"

namespace kvn::kernel::creo {
namespace {

// Many surfaces are given in axes of their own.
template <class Geometry>
Handle(Geometry) Placed(const Handle(Geometry)& geometry, const gp_Ax3& axes) {
  gp_Trsf place;
  // The displacement carries the standard axes onto the given ones. Transformed makes a moved
  // copy, so the geometry passed in stays as it was.
  place.SetDisplacement(gp_Ax3(), axes);
  return Handle(Geometry)::DownCast(geometry->Transformed(place));
}

ExactSurface Cone(const Field& surface) {
  const double angle = surface.Number("half_angle");
  // With radius 0 at the origin of the axes, the tip lies there. Open CASCADE counts v along the
  // slope: at a half angle of 60 degrees the rate is 2, so height 3 becomes v = 6.
  ExactSurface cone{new Geom_ConicalSurface(AxesOf(surface), angle, 0)};
  cone.v.rate = 1 / std::cos(angle);  // the file counts along the axis
  return cone;
}

ExactSurface Torus(const Field& surface) {
  const gp_Ax3 axes = AxesOf(surface);
  const double major = surface.Number("radius1"), minor = surface.Number("radius2");
  if (!(minor > 0)) throw Unreadable{"radius of a torus"};
  // Without a major radius the circle of the tube turns about its own centre, which is a sphere.
  // The limit is relative to the minor radius, so the scale of the part doesn't matter.
  if (std::abs(major) < 1e-9 * minor) return {new Geom_SphericalSurface(axes, minor)};
  if (major > 0) return {new Geom_ToroidalSurface(axes, major, minor)};
  // The inner part of a torus that meets itself: the same from the other side of the axis.
  return {new Geom_ToroidalSurface(axes, -major, minor), {kTurn / 2, 1}, {kTurn / 2, -1}};
}

// A curve that is moved or turned.
ExactSurface Swept(const Field& surface, const Domain& part) {
  const bool is_turned = surface.kind() == "srf_rev";
  const gp_Ax3 axes = AxesOf(surface);
  const Generator generator = GeneratorOf(surface, "curve");
  if (generator.curve.IsNull()) throw Unreadable{"surface of a point"};
  // A surface of revolution has its angle in u and the curve in v; an extrusion has the curve in
  // u.
  const Interval& range = is_turned ? part.v : part.u;
  const double first = generator.start + generator.rate * range.min,
               last = generator.start + generator.rate * range.max;
  const Handle(Geom_Curve) curve =
      Extended(Periodic(Placed(generator.curve, axes)), {std::min(first, last), std::max(first, last)});
  if (is_turned) return {new Geom_SurfaceOfRevolution(curve, axes.Axis()), {}, {generator.start, generator.rate}};
  if (const auto circle = CircleOf(curve, generator, axes.Direction())) {
    // The circle is copied into the function, since the surface returned outlives this block. The
    // rate of u isn't used for parameters then, but HasRounds reads it.
    const auto angle_at = [circle = *circle](double at) { return circle.AngleAt(at); };
    return {new Geom_CylindricalSurface(circle->axes, circle->radius), {0, circle->turned}, {}, angle_at};
  }
  return {new Geom_SurfaceOfLinearExtrusion(curve, axes.Direction()), {generator.start, generator.rate}};
}

// Lines between two curves.
Handle(Geom_Surface) Ruled(const Field& surface, const Domain& part) {
  const Generator first = GeneratorOf(surface, "curve_1"), second = GeneratorOf(surface, "curve_2");
  // The surface may change wherever either of the curves does, so the places of both are needed.
  std::vector<double> places = first.places;
  places.insert(places.end(), second.places.begin(), second.places.end());
  const auto at = [&](double u, double v) {
    gp_XYZ start, start_slope, end, end_slope;
    first.Evaluate(u, start, start_slope), second.Evaluate(u, end, end_slope);
    // Point, slope along u, slope along v, and the mixed derivative. As v enters linearly, the
    // slope along v is the way from one curve to the other.
    return Place{start * (1 - v) + end * v, start_slope * (1 - v) + end_slope * v, end - start,
                 end_slope - start_slope};
  };
  return Placed(Followed(PlacesIn(part.u, std::move(places)), PlacesIn(part.v, {}), at), AxesOf(surface));
}

ExactSurface Rolled(const Field& surface, const Domain& part) {
  const auto spline = [&](std::string_view name) {
    if (!surface[name]) throw Unreadable{"round without its curves"};
    return CubicsOf(surface[name]);
  };
  const Round round{spline("pnt_spline"), spline("ctr_spline"), spline("tan_spline")};
  // The splines count their length from par_v_0 to par_v_1, the file's v from 0 to 1. With 2 and
  // 5, v = 0.5 becomes 3.5. The rate returned repeats this for later lookups.
  const double first = surface.Number("par_v_0"), rate = surface.Number("par_v_1") - first;
  if (!(rate > 0)) throw Unreadable{"round without length"};
  const Interval along{first + rate * part.v.min, first + rate * part.v.max};
  return {SurfaceOf(round, {part.u, along}), {}, {first, rate}};
}

// Threads: a spline whose points are distances from an axis, angles about it, and heights.
class Thread {
 public:
  // The domain is kept by reference, so a thread must not outlive it. SurfaceOf uses it up within
  // one expression.
  Thread(const Field& spline, const Domain& part) : spline_(spline), part_(part) {
    if (!spline) throw Unreadable{"thread without its spline"};
    unwound_ = GridSurface(spline);
  }

  Handle(Geom_Surface) Wound() const {
    // How far the angle turns along one parameter is measured at the middle of the other one.
    const double u = (part_.u.min + part_.u.max) / 2, v = (part_.v.min + part_.v.max) / 2;
    return Followed(PlacesAlong(part_.u, "u_params", [&](double at) { return unwound_->Value(at, v).Y(); }),
                    PlacesAlong(part_.v, "v_params", [&](double at) { return unwound_->Value(u, at).Y(); }),
                    [&](double u, double v) { return At(u, v); });
  }

 private:
  // As many as the angle needs.
  std::vector<double> PlacesAlong(const Interval& range, std::string_view knots,
                                  const std::function<double(double)>& angle) const {
    const std::vector<double> coarse = PlacesIn(range, NumbersOf(spline_, knots));
    std::vector<double> fine;
    for (size_t i = 0; i + 1 < coarse.size(); ++i) {
      const double turned = std::abs(angle(coarse[i + 1]) - angle(coarse[i]));
      // Whole arcs are counted, and at least one piece remains: a turn of 3.5 arcs gives 3 pieces.
      // The upper limit keeps wild angles from asking for endless places.
      const int pieces = std::clamp(static_cast<int>(turned / kArc), 1, 2000);
      for (int k = 0; k < pieces; ++k) fine.push_back(coarse[i] + (coarse[i + 1] - coarse[i]) * k / pieces);
    }
    // The loop adds just the starts of pieces. Places 0, 1, 2 with two pieces and one become 0,
    // 0.5, 1 and then this last 2.
    fine.push_back(coarse.back());
    return fine;
  }

  // Distance, angle and height become a point by the chain rule. When the angle grows, out turns
  // towards side and side towards -out. Hence the mixed derivative has terms beyond slope(duv):
  // the products of distance and angle slopes along side, and the pull towards the axis.
  Place At(double u, double v) const {
    gp_Pnt p;
    gp_Vec du, dv, duu, dvv, duv;
    unwound_->D2(u, v, p, du, dv, duu, dvv, duv);
    const double r = p.X(), c = std::cos(p.Y()), s = std::sin(p.Y());
    const gp_XYZ out(c, s, 0), side(-s, c, 0), z(0, 0, 1);
    const auto slope = [&](const gp_Vec& d) { return out * d.X() + side * (r * d.Y()) + z * d.Z(); };
    return {out * r + z * p.Z(), slope(du), slope(dv),
            slope(duv) + side * (du.X() * dv.Y() + dv.X() * du.Y()) - out * (r * du.Y() * dv.Y())};
  }

  const Field spline_;
  const Domain& part_;
  Handle(Geom_Surface) unwound_;
};

Handle(Geom_Surface) PolesSurface(const Field& surface) {
  return SurfaceOfPoles(surface.Numbers("degree", 2), PointsOf(surface, "c_pnts"), WeightsOf(surface),
                        NumbersOf(surface, "u_params"), NumbersOf(surface, "v_params"));
}

}  // namespace

ExactSurface SurfaceOf(const Field& surface, const Domain& part) {
  const std::string_view kind = surface.kind();
  if (kind == "plane") return {new Geom_Plane(AxesOf(surface))};
  if (kind == "cylinder") return {new Geom_CylindricalSurface(AxesOf(surface), surface.Number("radius"))};
  if (kind == "cone") return Cone(surface);
  if (kind == "torus") return Torus(surface);
  if (kind == "tab_cyl" || kind == "srf_rev") return Swept(surface, part);
  if (kind == "ruled_srf") return {Ruled(surface, part)};
  if (kind == "fillet_srf") return Rolled(surface, part);
  if (kind == "cyl_splsrf") return {Placed(Thread(surface["splsrf"], part).Wound(), AxesOf(surface))};
  // Faces may reach beyond the knots of a spline, so this kind and the next are extended to the
  // part.
  if (kind == "splsrf") return {Extended(GridSurface(surface), part)};
  if (kind == "b_splsrf") return {Extended(PolesSurface(surface), part)};
  throw Unreadable{"surface of kind " + std::string(kind)};
}

}  // namespace kvn::kernel::creo

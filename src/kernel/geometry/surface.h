// Surfaces: a canonical definition, placed and scaled by a frame, seen through a parameterisation.
//
//   point(u, v) = frame(definition(map(u, v))),  (u, v) within the domain
//
// Projection, NURBS form and recognition of surfaces stand in surface_query.h, the way to Open CASCADE in
// occt_surface.h.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/error.h"
#include "kernel/geometry/function.h"
#include "kernel/geometry/vector.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

enum class Direction { U, V };
constexpr Direction Other(Direction direction) { return direction == Direction::U ? Direction::V : Direction::U; }
constexpr Interval Along(Direction direction, const Domain& domain) {
  return direction == Direction::U ? domain.u : domain.v;
}

// From the parameters of one form of a surface to those of another.
struct UvMap {
  ParameterMap u, v;  // of the first form's u and v
  bool swap = false;  // its u leads to the other form's v, its v to the other's u

  bool operator==(const UvMap&) const = default;
  constexpr Vec2 operator()(Vec2 p) const { return swap ? Vec2{v(p.y), u(p.x)} : Vec2{u(p.x), v(p.y)}; }
  constexpr Domain operator()(const Domain& d) const { return swap ? Domain{v(d.v), u(d.u)} : Domain{u(d.u), v(d.v)}; }
  constexpr UvMap Inverse() const {
    return swap ? UvMap{v.Inverse(), u.Inverse(), true} : UvMap{u.Inverse(), v.Inverse(), false};
  }
  // First this one, then the next.
  constexpr UvMap Then(const UvMap& next) const {
    return {u.Then(swap ? next.v : next.u), v.Then(swap ? next.u : next.v), swap != next.swap};
  }
  // Whether du x dv points to the other side.
  constexpr bool FlipsNormal() const { return (u.a * v.a < 0) != swap; }
};

class Surface : public Of<Object, Kind::Surface> {
 public:
  const Domain& domain() const { return domain_; }
  UvMap parameterization() const { return extras_ ? extras_->parameterization : UvMap(); }
  Frame frame() const { return {placement_, extras_ ? extras_->scale : Vec3{1, 1, 1}}; }
  void set_frame(const Frame& frame);

  // Shows the part of the definition that the map makes of the domain. Throws GeometryError when the domain is empty,
  // the map constant in a direction, or the definition doesn't reach that far.
  void SetParameterization(const UvMap& map, const Domain& domain);
  void Trim(const Domain& domain) { SetParameterization(parameterization(), domain); }
  void TrimToDefinition();  // the whole definition, in its own parameters

  // The point and its derivatives: (order + 1)^2 vectors, of which number i * (order + 1) + j is derived i times by u
  // and j times by v. Throws GeometryError where there is no result. Outside the domain the definition goes on as it
  // can.
  static constexpr int kMaxOrder = 6;
  void Evaluate(Vec2 uv, int order, Vec3* results) const;
  Vec3 Point(Vec2 uv) const {
    Vec3 point;
    Evaluate(uv, 0, &point);
    return point;
  }
  // du x dv, of unit length. At a pole, the limit on the way from the middle of the domain.
  Vec3 Normal(Vec2 uv) const;

  double Period(Direction direction) const;    // 0: not periodic
  bool IsPeriodic(Direction direction) const;  // the domain covers a whole period
  // Where the surface, seen through its parameterisation, can be evaluated.
  Domain DefinedDomain() const;
  // The ends of an interval and what lies between them where derivatives may jump or a quarter turn is done, in
  // ascending order.
  std::vector<double> Breaks(Direction direction, Interval part) const;
  std::vector<double> Breaks(Direction direction) const { return Breaks(direction, Along(direction, domain_)); }

  // Whether the members of the kind make a surface at all. Ask it for data from outside before anything else.
  virtual bool IsSound() const = 0;
  virtual Surface* Clone() const = 0;  // free-standing; curves and surfaces it refers to are shared

 protected:
  Surface() = default;

  // The same in the definition's own parameters and frame.
  virtual void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const = 0;
  // How far the definition goes in a direction; Curve::kUnlimited where it has no end.
  struct Extent {
    Interval interval = Curve::kUnlimited;  // what it covers by itself
    Interval reach = Curve::kUnlimited;     // where it can be evaluated
    double period = 0;
  };
  virtual Extent DefinitionExtent(Direction) const { return {}; }
  virtual std::vector<double> DefinitionBreaks(Direction, Interval) const { return {}; }
  static Extent ExtentOf(const Curve& curve);
  static Extent ExtentOf(const Surface& surface, Direction direction);

 private:
  struct Extras {
    Vec3 scale{1, 1, 1};
    UvMap parameterization;
  };

  Domain domain_;
  Placement placement_;
  std::shared_ptr<const Extras> extras_;  // few surfaces are scaled or reparameterised
};

// Gives a concrete surface its kind and its Clone.
template <class T, Kind K>
class SurfaceOf : public Of<Surface, K> {
 public:
  Surface* Clone() const override { return new T(static_cast<const T&>(*this)); }
};

// --- analytic surfaces

// (u, v, 0)
class SurfacePlane final : public SurfaceOf<SurfacePlane, Kind::SurfacePlane> {
 public:
  bool IsSound() const override { return true; }

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
};

// (r cos u, r sin u, v)
class SurfaceCylinder final : public SurfaceOf<SurfaceCylinder, Kind::SurfaceCylinder> {
 public:
  double radius = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
};

// As a cylinder with the radius r + v tan(semi_angle).
class SurfaceCone final : public SurfaceOf<SurfaceCone, Kind::SurfaceCone> {
 public:
  double radius = 0, semi_angle = 0;
  bool flag = false;  // of the source system

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
};

// (r cos v cos u, r cos v sin u, r sin v)
class SurfaceSphere final : public SurfaceOf<SurfaceSphere, Kind::SurfaceSphere> {
 public:
  double radius = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
};

// ((R + r cos v) cos u, (R + r cos v) sin u, r sin v)
class SurfaceTorus final : public SurfaceOf<SurfaceTorus, Kind::SurfaceTorus> {
 public:
  double major_radius = 0, minor_radius = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
};

// A B-spline with absolute control points, not multiplied by their weights. It always has the identity frame and the
// parameters of its knots.
class SurfaceNurbs final : public SurfaceOf<SurfaceNurbs, Kind::SurfaceNurbs> {
 public:
  int u_degree = 0, v_degree = 0;
  std::vector<Vec3> control_points;      // v runs fastest
  std::vector<double> weights;           // none: not rational
  std::vector<double> u_knots, v_knots;  // each as often as its multiplicity

  size_t UCount() const { return u_knots.size() - u_degree - 1; }
  size_t VCount() const { return v_knots.size() - v_degree - 1; }
  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// --- surfaces made of curves

// curve(u) + v * direction
class SurfaceExtrusion final : public SurfaceOf<SurfaceExtrusion, Kind::SurfaceExtrusion> {
 public:
  Ref<Curve> curve;
  Vec3 direction;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// curve(v), turned by the angle u
class SurfaceRevolution final : public SurfaceOf<SurfaceRevolution, Kind::SurfaceRevolution> {
 public:
  Ref<Curve> curve;
  Vec3 axis_origin, axis_direction{0, 0, 1};

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// (1 - v) * curve1(u) + v * curve2(u)
class SurfaceRuled final : public SurfaceOf<SurfaceRuled, Kind::SurfaceRuled> {
 public:
  Ref<Curve> curve1, curve2;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// curve1(u) + curve2(v) - origin
class SurfaceFromCurves final : public SurfaceOf<SurfaceFromCurves, Kind::SurfaceFromCurves> {
 public:
  Ref<Curve> curve1, curve2;
  Vec3 origin;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// Circles about centre(v), across its tangent, that begin (u = 0) on the side of origin(v).
class SurfacePipe final : public SurfaceOf<SurfacePipe, Kind::SurfacePipe> {
 public:
  Ref<Curve> centre, origin;
  double radius = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// The same with circles that begin at origin(v).
class SurfaceBlend01 final : public SurfaceOf<SurfaceBlend01, Kind::SurfaceBlend01> {
 public:
  Ref<Curve> centre, origin;
  Ref<Curve> tangent;  // of the source system, may be null

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// --- surfaces made of another one

// base + distance * its normal
class SurfaceOffset final : public SurfaceOf<SurfaceOffset, Kind::SurfaceOffset> {
 public:
  Ref<Surface> base;
  double distance = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override {
    return base->Breaks(direction, part);
  }
};

// x, y and z of the base are radius, angle and height.
class SurfaceCylindrical final : public SurfaceOf<SurfaceCylindrical, Kind::SurfaceCylindrical> {
 public:
  Ref<Surface> base;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override {
    return base->Breaks(direction, part);
  }
};

// function(base(u, v))
class SurfaceTransform final : public SurfaceOf<SurfaceTransform, Kind::SurfaceTransform> {
 public:
  Ref<Surface> base;
  Ref<Function3D> function;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  Extent DefinitionExtent(Direction direction) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override {
    return base->Breaks(direction, part);
  }
};

// --- fillets as rolling balls leave them: one parameter runs along the way of the ball, the other from the first
// surface that it touches to the second. Only two derivatives are known.

// Along the curve of the ball's centre.
class SurfaceBlend02 final : public SurfaceOf<SurfaceBlend02, Kind::SurfaceBlend02> {
 public:
  // First surface and its border, second surface and its border, centre, two surfaces of the source system; any may be
  // null.
  std::array<Ref<Object>, 7> parts;
  std::array<bool, 3> senses{};
  double radius1 = 0, radius2 = 0;  // signed
  bool variant = false;

  bool IsSound() const override { return true; }

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

// At a number of sections. Triples of vectors belong to the two lines where the ball touches, and to its centre.
class SurfaceBlend03 final : public SurfaceOf<SurfaceBlend03, Kind::SurfaceBlend03> {
 public:
  std::vector<double> parameters;
  std::vector<uint32_t> multiplicities;
  std::vector<Vec3> points, tangents, second_derivatives;  // three for each section
  std::vector<double> angles, angle_derivatives, angle_second_derivatives;
  double rail2_parameter = 0, trim_min = 0, trim_max = 0, value = 0;
  std::array<uint32_t, 6> integers{};
  std::array<bool, 3> flags{};
  std::vector<double> extra;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(Vec2 uv, int order, Vec3* results) const override;
  std::vector<double> DefinitionBreaks(Direction direction, Interval part) const override;
};

}  // namespace kvn::kernel

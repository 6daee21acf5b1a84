// Curves: a canonical definition, placed and scaled by a frame, seen through a parameterisation.
//
//   point(t) = frame(definition(a * t + b)),  t within the interval
//
// A curve is 3D, or lies in the parameter plane of a surface (is_2d; z is 0). The kinds that lie on surfaces stand in
// surface_curve.h; measuring, projecting and converting curves in curve_query.h.
#pragma once

#include <variant>
#include <vector>

#include "base/cloned_pointer.h"
#include "kernel/geometry/error.h"
#include "kernel/geometry/function.h"
#include "kernel/geometry/vector.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class Curve : public Of<Object, Kind::Curve> {
 public:
  // What stands for infinity where a curve has no end.
  static constexpr Interval kUnlimited{-12345, 12345};

  bool is_2d = false;

  const Interval& interval() const { return interval_; }
  ParameterMap parameterization() const { return extras_ ? extras_->parameterization : ParameterMap(); }
  Frame frame() const { return {placement_, extras_ ? extras_->scale : Vec3{1, 1, 1}}; }
  void set_frame(const Frame& frame);

  // Shows the part of the definition that the map makes of the interval. Throws GeometryError when the interval is
  // empty, the map constant, or the definition doesn't reach that far.
  void SetParameterization(ParameterMap map, Interval interval);
  void Trim(Interval interval) { SetParameterization(parameterization(), interval); }
  void TrimToDefinition();  // the whole definition, in its own parameter

  // The point and its derivatives by t: order + 1 vectors. Throws GeometryError where there is no result. Outside the
  // interval the definition goes on as it can.
  void Evaluate(double t, int order, Vec3* results) const;
  Vec3 Point(double t) const {
    Vec3 point;
    Evaluate(t, 0, &point);
    return point;
  }
  // The same with the derivatives that hold just before t: at a break they differ.
  void EvaluateBefore(double t, int order, Vec3* results) const;
  Taylor3 Expand(double t, int order) const;

  // After how much of its parameter the curve repeats, however it is trimmed; 0 for never.
  double Period() const;
  // Closed, so that the parameter may run on beyond the interval.
  bool IsPeriodic() const;
  // Where the curve, seen through its parameterisation, can be evaluated.
  Interval DefinedRange() const;
  // An interval's ends and what lies between them where derivatives may jump, in ascending order. What winds also
  // breaks at each quarter turn at least: a number of samples between two breaks tells how the curve runs there.
  std::vector<double> Breaks(Interval part) const;
  std::vector<double> Breaks() const { return Breaks(interval_); }

  // Whether the members of the kind make a curve at all. Ask it for data from outside before anything else.
  virtual bool IsSound() const = 0;
  virtual Curve* Clone() const = 0;  // free-standing; curves and surfaces it refers to are shared

 protected:
  Curve() = default;
  Curve(const Curve& other) = default;

  // The same in the definition's own parameter and frame.
  virtual void EvaluateDefinition(double u, int order, Vec3* results) const = 0;
  virtual Interval DefinitionRange() const { return kUnlimited; }  // kUnlimited: without ends
  virtual double DefinitionPeriod() const { return 0; }            // 0: not periodic
  virtual std::vector<double> DefinitionBreaks(Interval) const { return {}; }

 private:
  struct Extras {
    Vec3 scale{1, 1, 1};
    ParameterMap parameterization;
  };
  Extras& EditExtras();

  bool is_placed_ = false;
  Interval interval_;
  Placement placement_;
  ClonedPointer<Extras> extras_;  // few curves are scaled or reparameterised
};

// Gives a concrete curve its kind and its Clone.
template <class T, Kind K>
class CurveOf : public Of<Curve, K> {
 public:
  Curve* Clone() const override { return new T(static_cast<const T&>(*this)); }
};

// (t, 0, 0)
class CurveLine final : public CurveOf<CurveLine, Kind::CurveLine> {
 public:
  bool IsSound() const override { return true; }

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
};

// (r cos t, r sin t, 0)
class CurveCircle final : public CurveOf<CurveCircle, Kind::CurveCircle> {
 public:
  CurveCircle() = default;
  explicit CurveCircle(double radius) : radius(radius) {}
  double radius = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  double DefinitionPeriod() const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// (r1 cos t, r2 sin t, 0); either radius may be the larger one.
class CurveEllipse final : public CurveOf<CurveEllipse, Kind::CurveEllipse> {
 public:
  double radius1 = 0, radius2 = 0;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  double DefinitionPeriod() const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// y^2 = 4 f x, as (f t^2, 2 f t, 0). The other parameterisation has x = t^2 / sqrt(t^2 + 16 f^2).
class CurveParabola final : public CurveOf<CurveParabola, Kind::CurveParabola> {
 public:
  double focal_length = 0;
  bool other_parameterization = false;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
};

// (a cosh t, b sinh t, 0), or (a sqrt(1 + (t / b)^2), t, 0) in the other parameterisation.
class CurveHyperbola final : public CurveOf<CurveHyperbola, Kind::CurveHyperbola> {
 public:
  double semi_axis = 0, semi_imaginary_axis = 0;  // a along X, b along Y
  bool other_parameterization = false;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
};

// A B-spline with absolute control points, not multiplied by their weights. It always has the identity frame and the
// parameter of its knots.
class CurveNurbs final : public CurveOf<CurveNurbs, Kind::CurveNurbs> {
 public:
  int degree = 0;
  std::vector<Vec3> control_points;
  std::vector<double> weights;  // none: not rational
  std::vector<double> knots;    // each as often as its multiplicity

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// Straight from point to point; t counts the points.
class CurvePolyline final : public CurveOf<CurvePolyline, Kind::CurvePolyline> {
 public:
  std::vector<Vec3> points;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// Curves end to end; number i covers i .. i + 1.
class CurveComposite final : public CurveOf<CurveComposite, Kind::CurveComposite> {
 public:
  std::vector<Ref<Curve>> curves;
  std::vector<bool> senses;  // false: runs backwards; none: all run forwards
  bool closed = false;

  bool IsForward(size_t i) const { return senses.empty() || senses[i]; }
  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// About an axis, t being the angle; radius and height grow evenly.
struct SteadyHelix {
  bool counter_clockwise = true;
  Vec3 start, axis_origin, axis_direction{0, 0, 1};
  double rise = 0, growth = 0;  // of height and radius per radian
};
// Cylindrical coordinates about the start point, each a function of t.
struct HelixByLaws {
  bool counter_clockwise = true;
  Vec3 start, z{0, 0, 1}, x{1, 0, 0};
  Ref<Function1D> radius, height, angle;
  double reserved[4] = {};
};

class CurveHelix final : public CurveOf<CurveHelix, Kind::CurveHelix> {
 public:
  std::variant<SteadyHelix, HelixByLaws> form;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// (x(t), y(t), z(t))
class CurveEquation final : public CurveOf<CurveEquation, Kind::CurveEquation> {
 public:
  Interval range;
  Ref<Function1D> x, y, z;  // z may be missing in 2D

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override { return range; }
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// function(base(t))
class CurveTransform final : public CurveOf<CurveTransform, Kind::CurveTransform> {
 public:
  Ref<Curve> base;
  Ref<Function3D> function;

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override { return base->DefinedRange(); }
  double DefinitionPeriod() const override { return base->Period(); }
  std::vector<double> DefinitionBreaks(Interval part) const override { return base->Breaks(part); }
};

// base(t) + distance * unit(tangent x direction). It always has the identity frame.
class CurveOffset final : public CurveOf<CurveOffset, Kind::CurveOffset> {
 public:
  Ref<Curve> base;
  double distance = 0;
  Vec3 direction{0, 0, 1};

  bool IsSound() const override;

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override { return base->DefinedRange(); }
  double DefinitionPeriod() const override { return base->Period(); }
  std::vector<double> DefinitionBreaks(Interval part) const override { return base->Breaks(part); }
};

// A moved, turned, scaled or mirrored copy; the kind stays whenever it can be kept.
Ref<Curve> Transformed(const Curve& curve, const Matrix4x4& matrix);

}  // namespace kvn::kernel

#include "kernel/geometry/curve.h"

#include <algorithm>
#include <numbers>

#include "kernel/geometry/bspline.h"

namespace kvn::kernel {
namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;

bool IsPositive(double x) { return x > 0 && std::isfinite(x); }
bool IsFinite(Vec3 v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }

// (rx cos u, ry sin u, 0) and its derivatives: each is the one before, a quarter turn on.
void EvaluateEllipse(double rx, double ry, double u, int order, Vec3* results) {
  const double sin = std::sin(u), cos = std::cos(u);
  const Vec3 quarters[] = {
      {rx * cos, ry * sin, 0}, {-rx * sin, ry * cos, 0}, {-rx * cos, -ry * sin, 0}, {rx * sin, -ry * cos, 0}};
  for (int k = 0; k <= order; ++k) results[k] = quarters[k % 4];
}

// The piece of a curve in pieces 0 .. count that u falls into; the outer ones go on.
size_t PieceAt(double u, size_t count) { return std::clamp<double>(std::floor(u), 0, count - 1.0); }

std::vector<double> CountingBreaks(size_t count) {
  std::vector<double> breaks(count + 1);
  for (size_t i = 0; i <= count; ++i) breaks[i] = i;
  return breaks;
}

// Within one turn, a conic is simple enough without.
std::vector<double> ConicBreaks(Interval part) {
  return part.Length() > kTwoPi * (1 + 1e-9) ? QuarterTurns(1, part) : std::vector<double>();
}

}  // namespace

// --- what all curves have in common

Curve::Extras& Curve::EditExtras() {
  if (!extras_) extras_ = std::make_unique<Extras>();
  return *extras_;
}

void Curve::set_frame(const Frame& frame) {
  placement_ = frame.placement;
  is_placed_ = !frame.IsIdentity();
  if (extras_ || frame.scale != Vec3{1, 1, 1}) EditExtras().scale = frame.scale;
}

void Curve::SetParameterization(ParameterMap map, Interval interval) {
  if (map.a == 0 || !std::isfinite(map.a) || !std::isfinite(map.b)) throw GeometryError("not a parameterisation");
  if (interval.IsEmpty() || !std::isfinite(interval.min) || !std::isfinite(interval.max))
    throw GeometryError("empty interval");
  if (const Interval range = DefinitionRange(); range != kUnlimited) {
    const Interval wanted = map(interval);
    const double slack = (std::abs(range.min) + std::abs(range.max) + 1) * 1e-9;
    if (wanted.min < range.min - slack || wanted.max > range.max + slack)
      throw GeometryError("interval beyond the curve's definition");
  }
  interval_ = interval;
  if (extras_ || map != ParameterMap()) EditExtras().parameterization = map;
}

void Curve::TrimToDefinition() {
  const double period = DefinitionPeriod();
  SetParameterization({}, period > 0 ? Interval{0, period} : DefinitionRange());
}

void Curve::Evaluate(double t, int order, Vec3* results) const {
  if (!std::isfinite(t) || order < 0 || order > kMaxDerivatives) throw GeometryError("not a parameter");
  EvaluateDefinition(extras_ ? extras_->parameterization(t) : t, order, results);
  if (extras_) {
    double factor = 1;
    for (int k = 0; k <= order; ++k, factor *= extras_->parameterization.a) {
      const Vec3 v = results[k] * factor;
      results[k] = {v.x * extras_->scale.x, v.y * extras_->scale.y, v.z * extras_->scale.z};
    }
  }
  if (is_placed_) {
    const Vec3 z = placement_.Z();
    for (int k = 0; k <= order; ++k) {
      const Vec3 v = results[k];
      results[k] = placement_.x * v.x + placement_.y * v.y + z * v.z;
    }
    results[0] += placement_.origin;
  }
}

void Curve::EvaluateBefore(double t, int order, Vec3* results) const {
  Evaluate(t - (std::abs(t) + interval_.Length()) * 1e-13, order, results);
}

Taylor3 Curve::Expand(double t, int order) const {
  Vec3 derivatives[kMaxDerivatives + 1];
  Evaluate(t, order, derivatives);
  return Taylor3::FromDerivatives(derivatives, order);
}

double Curve::Period() const { return DefinitionPeriod() / std::abs(parameterization().a); }

bool Curve::IsPeriodic() const {
  const double period = Period();
  return period > 0 && interval_.Length() >= period * (1 - 1e-9);
}

Interval Curve::DefinedRange() const {
  const Interval range = DefinitionRange();
  return range == kUnlimited ? range : parameterization().Inverse()(range);
}

std::vector<double> Curve::Breaks(Interval part) const {
  std::vector<double> breaks = DefinitionBreaks(parameterization()(part));
  const ParameterMap map = parameterization().Inverse();
  for (double& t : breaks) t = map(t);
  if (map.a < 0) std::reverse(breaks.begin(), breaks.end());
  const double slack = part.Length() * 1e-12;
  std::erase_if(breaks, [&](double t) { return t <= part.min + slack || t >= part.max - slack; });
  breaks.insert(breaks.begin(), part.min);
  breaks.push_back(part.max);
  return breaks;
}

// --- conics and lines

void CurveLine::EvaluateDefinition(double u, int order, Vec3* results) const {
  results[0] = {u, 0, 0};
  for (int k = 1; k <= order; ++k) results[k] = {k == 1 ? 1.0 : 0.0, 0, 0};
}

// Ruled surfaces end in circles without radius: discs, and tips of cones.
bool CurveCircle::IsSound() const { return radius >= 0 && std::isfinite(radius); }
double CurveCircle::DefinitionPeriod() const { return kTwoPi; }
std::vector<double> CurveCircle::DefinitionBreaks(Interval part) const { return ConicBreaks(part); }
void CurveCircle::EvaluateDefinition(double u, int order, Vec3* results) const {
  EvaluateEllipse(radius, radius, u, order, results);
}

bool CurveEllipse::IsSound() const { return IsPositive(radius1) && IsPositive(radius2); }
double CurveEllipse::DefinitionPeriod() const { return kTwoPi; }
std::vector<double> CurveEllipse::DefinitionBreaks(Interval part) const { return ConicBreaks(part); }
void CurveEllipse::EvaluateDefinition(double u, int order, Vec3* results) const {
  EvaluateEllipse(radius1, radius2, u, order, results);
}

bool CurveParabola::IsSound() const { return IsPositive(focal_length); }
void CurveParabola::EvaluateDefinition(double u, int order, Vec3* results) const {
  const Taylor t = Taylor::Variable(u, order);
  const double f = focal_length;
  if (other_parameterization) {
    const Taylor s = t * t + 16 * f * f;
    Taylor3{t * t * Power(s, -0.5), t * Power(s, -0.25) * (2 * std::sqrt(f)), {order}}.CopyDerivatives(results);
  } else {
    Taylor3{t * t * f, t * (2 * f), {order}}.CopyDerivatives(results);
  }
}

bool CurveHyperbola::IsSound() const { return IsPositive(semi_axis) && IsPositive(semi_imaginary_axis); }
void CurveHyperbola::EvaluateDefinition(double u, int order, Vec3* results) const {
  const double a = semi_axis, b = semi_imaginary_axis;
  if (other_parameterization) {
    const Taylor t = Taylor::Variable(u, order);
    Taylor3{Power(t * t * (1 / (b * b)) + 1, 0.5) * a, t, {order}}.CopyDerivatives(results);
  } else {
    const Vec3 even{a * std::cosh(u), b * std::sinh(u), 0}, odd{a * std::sinh(u), b * std::cosh(u), 0};
    for (int k = 0; k <= order; ++k) results[k] = k % 2 ? odd : even;
  }
}

// --- NURBS

bool CurveNurbs::IsSound() const {
  return AreKnotsSound(knots, degree, control_points.size()) &&
         std::all_of(control_points.begin(), control_points.end(), IsFinite) &&
         (weights.empty() || weights.size() == control_points.size()) &&
         std::all_of(weights.begin(), weights.end(), IsPositive);
}

Interval CurveNurbs::DefinitionRange() const { return KnotRange(knots, degree); }

std::vector<double> CurveNurbs::DefinitionBreaks(Interval) const {
  std::vector<double> breaks(knots.begin() + degree, knots.end() - degree);
  breaks.erase(std::unique(breaks.begin(), breaks.end()), breaks.end());
  return breaks;
}

void CurveNurbs::EvaluateDefinition(double u, int order, Vec3* results) const {
  const Basis basis(knots, degree, u, order);
  const Vec3* const points = &control_points[basis.first()];
  if (weights.empty()) {
    for (int k = 0; k <= order; ++k) {
      results[k] = {};
      for (int i = 0; i <= degree; ++i) results[k] += points[i] * basis(k, i);
    }
    return;
  }
  // C = A / w, so that each derivative of A is a sum of products of those of w and C.
  double w[kMaxDerivatives + 1] = {};
  for (int k = 0; k <= order; ++k) {
    Vec3 sum;
    for (int i = 0; i <= degree; ++i) {
      const double weight = weights[basis.first() + i] * basis(k, i);
      w[k] += weight;
      sum += points[i] * weight;
    }
    double binomial = 1;
    for (int i = 1; i <= k; ++i) {
      binomial = binomial * (k - i + 1) / i;
      sum += results[k - i] * (-binomial * w[i]);
    }
    results[k] = sum * (1 / w[0]);
  }
}

// --- curves in pieces

bool CurvePolyline::IsSound() const {
  return points.size() >= 2 && std::all_of(points.begin(), points.end(), IsFinite);
}
Interval CurvePolyline::DefinitionRange() const { return {0, points.size() - 1.0}; }
std::vector<double> CurvePolyline::DefinitionBreaks(Interval) const { return CountingBreaks(points.size() - 1); }
void CurvePolyline::EvaluateDefinition(double u, int order, Vec3* results) const {
  const size_t i = PieceAt(u, points.size() - 1);
  const Vec3 side = points[i + 1] - points[i];
  results[0] = points[i] + side * (u - i);
  for (int k = 1; k <= order; ++k) results[k] = k == 1 ? side : Vec3();
}

bool CurveComposite::IsSound() const {
  return !curves.empty() && (senses.empty() || senses.size() == curves.size()) &&
         std::all_of(curves.begin(), curves.end(), [](const auto& c) { return c && c->interval().Length() > 0; });
}
Interval CurveComposite::DefinitionRange() const { return {0, static_cast<double>(curves.size())}; }

std::vector<double> CurveComposite::DefinitionBreaks(Interval) const {
  std::vector<double> breaks{0};
  for (size_t i = 0; i < curves.size(); ++i) {
    const Interval piece = curves[i]->interval();
    std::vector<double> inner = curves[i]->Breaks();
    for (double& t : inner) t = (t - piece.min) / piece.Length();
    if (!IsForward(i)) {
      std::reverse(inner.begin(), inner.end());
      for (double& t : inner) t = 1 - t;
    }
    for (size_t j = 1; j < inner.size(); ++j) breaks.push_back(i + inner[j]);
  }
  return breaks;
}

void CurveComposite::EvaluateDefinition(double u, int order, Vec3* results) const {
  const size_t i = PieceAt(u, curves.size());
  const Interval piece = curves[i]->interval();
  const double rate = IsForward(i) ? piece.Length() : -piece.Length();
  curves[i]->Evaluate((IsForward(i) ? piece.min : piece.max) + rate * (u - i), order, results);
  double factor = 1;
  for (int k = 1; k <= order; ++k) results[k] = results[k] * (factor *= rate);
}

// --- curves by formula

bool CurveHelix::IsSound() const {
  if (const auto* laws = std::get_if<HelixByLaws>(&form))
    return IsFinite(laws->start) && IsFinite(laws->z) && IsFinite(laws->x);
  const SteadyHelix& s = std::get<SteadyHelix>(form);
  return IsFinite(s.start) && IsFinite(s.axis_origin) && IsFinite(s.axis_direction) && std::isfinite(s.rise) &&
         std::isfinite(s.growth) && Length(Cross(s.start - s.axis_origin, s.axis_direction)) > 0;
}

void CurveHelix::EvaluateDefinition(double u, int order, Vec3* results) const {
  const Taylor t = Taylor::Variable(u, order);
  const auto at = [&](Vec3 origin, Vec3 z, Vec3 x, bool counter_clockwise, const Taylor& radius, const Taylor& height,
                      const Taylor& angle) {
    const Vec3 y = Cross(z, x) * (counter_clockwise ? 1 : -1);
    const Taylor3 point =
        Taylor3::Constant(origin, order) + z * height + x * (radius * Cos(angle)) + y * (radius * Sin(angle));
    point.CopyDerivatives(results);
  };
  if (const auto* laws = std::get_if<HelixByLaws>(&form)) {
    if (!laws->radius || !laws->height || !laws->angle) throw GeometryError("helix without its laws");
    at(laws->start, laws->z, laws->x, laws->counter_clockwise, (*laws->radius)(t), (*laws->height)(t),
       (*laws->angle)(t));
  } else {
    const SteadyHelix& s = std::get<SteadyHelix>(form);
    const Vec3 z = Normalized(s.axis_direction);
    const double height = Dot(s.start - s.axis_origin, z);
    const Vec3 radial = s.start - s.axis_origin - z * height;
    at(s.axis_origin, z, Normalized(radial), s.counter_clockwise, t * s.growth + Length(radial), t * s.rise + height,
       t);
  }
}

std::vector<double> CurveHelix::DefinitionBreaks(Interval part) const {
  const auto* const laws = std::get_if<HelixByLaws>(&form);
  if (!laws) return QuarterTurns(1, part);
  if (!laws->radius || !laws->height || !laws->angle) throw GeometryError("helix without its laws");
  double speed = std::max({laws->radius->AngularSpeed(), laws->height->AngularSpeed(), laws->angle->AngularSpeed()});
  constexpr int kSamples = 64;
  for (int i = 0; i <= kSamples; ++i) {
    const Taylor angle = (*laws->angle)(Taylor::Variable(part.min + part.Length() * i / kSamples, 1));
    speed = std::max(speed, std::abs(angle.c[1]));
  }
  return QuarterTurns(speed, part);
}

bool CurveEquation::IsSound() const {
  return x && y && (z || is_2d) && std::isfinite(range.min) && std::isfinite(range.max) && !range.IsEmpty();
}
std::vector<double> CurveEquation::DefinitionBreaks(Interval part) const {
  return QuarterTurns(std::max({x->AngularSpeed(), y->AngularSpeed(), z ? z->AngularSpeed() : 0}), part);
}
void CurveEquation::EvaluateDefinition(double u, int order, Vec3* results) const {
  const Taylor t = Taylor::Variable(u, order);
  Taylor3{(*x)(t), (*y)(t), z ? (*z)(t) : Taylor{order}}.CopyDerivatives(results);
}

// --- curves made from another

bool CurveTransform::IsSound() const { return base && function; }
void CurveTransform::EvaluateDefinition(double u, int order, Vec3* results) const {
  (*function)(base->Expand(u, order)).CopyDerivatives(results);
}

bool CurveOffset::IsSound() const { return base && std::isfinite(distance) && IsFinite(direction); }
void CurveOffset::EvaluateDefinition(double u, int order, Vec3* results) const {
  const Taylor3 point = base->Expand(u, order + 1);
  const Taylor3 side = Cross(point.Derived(), Taylor3::Constant(direction, order));
  (point + Normalized(side) * Taylor::Constant(distance, order)).CopyDerivatives(results);
}

// --- transformed copies

namespace {

// The factor of a matrix that keeps shapes; negative when it mirrors, 0 when it distorts.
double SimilarityFactor(const Matrix4x4& matrix) {
  const Vec3 x = matrix.TransformVector({1, 0, 0}), y = matrix.TransformVector({0, 1, 0}),
             z = matrix.TransformVector({0, 0, 1});
  const double squared = Dot(x, x), slack = squared * 1e-9;
  const bool keeps_shapes = squared > 0 && std::abs(Dot(y, y) - squared) <= slack &&
                            std::abs(Dot(z, z) - squared) <= slack && std::abs(Dot(x, y)) <= slack &&
                            std::abs(Dot(y, z)) <= slack && std::abs(Dot(z, x)) <= slack;
  return keeps_shapes ? std::copysign(std::sqrt(squared), matrix.Determinant()) : 0;
}

Ref<Curve> Distorted(const Curve& curve, const Matrix4x4& matrix) {
  auto function = Make<Function3DLinear>();
  const Vec3 x = matrix.TransformVector({1, 0, 0}), y = matrix.TransformVector({0, 1, 0}),
             z = matrix.TransformVector({0, 0, 1});
  function->rows[0] = {x.x, y.x, z.x};
  function->rows[1] = {x.y, y.y, z.y};
  function->rows[2] = {x.z, y.z, z.z};
  function->vector = matrix.TransformPoint({});
  auto result = Make<CurveTransform>();
  result->base = curve.Clone();
  result->function = std::move(function);
  result->is_2d = curve.is_2d;
  result->Trim(curve.interval());
  return result;
}

}  // namespace

Ref<Curve> Transformed(const Curve& curve, const Matrix4x4& matrix) {
  const double factor = SimilarityFactor(matrix);
  const double size = std::abs(factor);
  if (const auto* nurbs = As<CurveNurbs>(&curve)) {
    auto result = Make<CurveNurbs>(*nurbs);
    for (Vec3& point : result->control_points) point = matrix.TransformPoint(point);
    return result;
  }
  if (factor == 0) return Distorted(curve, matrix);
  if (const auto* offset = As<CurveOffset>(&curve)) {
    auto result = Make<CurveOffset>(*offset);
    result->base = Transformed(*offset->base, matrix);
    result->distance *= factor;  // mirroring turns the side over
    result->direction = matrix.TransformVector(offset->direction) * (1 / size);
    return result;
  }
  const Frame old = curve.frame();
  Frame frame;
  frame.placement = {matrix.TransformPoint(old.placement.origin), matrix.TransformVector(old.placement.x) * (1 / size),
                     matrix.TransformVector(old.placement.y) * (1 / size)};
  frame.scale = {old.scale.x * size, old.scale.y * size, old.scale.z * factor};
  Ref<Curve> result(curve.Clone());
  result->set_frame(frame);
  return result;
}

}  // namespace kvn::kernel

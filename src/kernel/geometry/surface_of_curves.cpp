// Surfaces swept by curves. In each of them one direction is the parameter of a curve, so that the derivatives are sums
// and products of those of curves.
#include <algorithm>
#include <cmath>

#include "base/angles.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {
namespace {

constexpr int kMaxCount = Surface::kMaxOrder + 1;

bool IsDirection(Vec3 v) {
  const double length = Length(v);
  return length > 0 && std::isfinite(length);
}

Interval Common(Interval a, Interval b) { return {std::max(a.min, b.min), std::min(a.max, b.max)}; }

std::vector<double> BreaksOfBoth(const Curve& a, const Curve& b, Interval part) {
  std::vector<double> breaks = a.Breaks(part);
  const std::vector<double> more = b.Breaks(part);
  breaks.insert(breaks.end(), more.begin(), more.end());
  return breaks;
}

// centre(v) + cos u * across(v) + sin u * (axis(v) x across(v)): circles about the centre curve.
void SweepCircles(const Taylor3& centre, const Taylor3& across, const Taylor3& axis, double u, int order,
                  Vec3* results) {
  Vec3 c[kMaxCount], x[kMaxCount], y[kMaxCount];
  centre.CopyDerivatives(c);
  across.CopyDerivatives(x);
  Cross(axis, across).CopyDerivatives(y);
  for (int i = 0; i <= order; ++i) {
    const double turned = u + i * kTurn / 4;
    for (int j = 0; j <= order; ++j) {
      Vec3& result = results[i * (order + 1) + j];
      result = x[j] * std::cos(turned) + y[j] * std::sin(turned);
      if (i == 0) result += c[j];
    }
  }
}

}  // namespace

bool SurfaceExtrusion::IsSound() const { return curve && IsDirection(direction); }

void SurfaceExtrusion::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const int n = order + 1;
  Vec3 c[kMaxCount];
  curve->Evaluate(uv.x, order, c);
  std::fill_n(results, n * n, Vec3());
  for (int i = 0; i < n; ++i) results[i * n] = c[i];
  results[0] += direction * uv.y;
  if (order > 0) results[1] = direction;
}

Surface::Extent SurfaceExtrusion::DefinitionExtent(Direction direction) const {
  if (direction == Direction::U) return ExtentOf(*curve);
  return {};
}

std::vector<double> SurfaceExtrusion::DefinitionBreaks(Direction direction, Interval part) const {
  return direction == Direction::U ? curve->Breaks(part) : std::vector<double>();
}

bool SurfaceRevolution::IsSound() const {
  return curve && IsDirection(axis_direction) && std::isfinite(Length(axis_origin));
}

void SurfaceRevolution::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const int n = order + 1;
  const Vec3 axis = Normalized(axis_direction);
  Vec3 c[kMaxCount];
  curve->Evaluate(uv.y, order, c);
  c[0] = c[0] - axis_origin;
  for (int j = 0; j < n; ++j) {
    const Vec3 along = axis * Dot(axis, c[j]), x = c[j] - along, y = Cross(axis, c[j]);
    for (int i = 0; i < n; ++i) {
      const double turned = uv.x + i * kTurn / 4;
      results[i * n + j] = x * std::cos(turned) + y * std::sin(turned);
      if (i == 0) results[j] += along;
    }
  }
  results[0] += axis_origin;
}

Surface::Extent SurfaceRevolution::DefinitionExtent(Direction direction) const {
  if (direction == Direction::V) return ExtentOf(*curve);
  return {.interval = {0, kTurn}, .period = kTurn};
}

std::vector<double> SurfaceRevolution::DefinitionBreaks(Direction direction, Interval part) const {
  return direction == Direction::V ? curve->Breaks(part) : std::vector<double>();
}

bool SurfaceRuled::IsSound() const { return curve1 && curve2; }

void SurfaceRuled::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const int n = order + 1;
  Vec3 c1[kMaxCount], c2[kMaxCount];
  curve1->Evaluate(uv.x, order, c1);
  curve2->Evaluate(uv.x, order, c2);
  std::fill_n(results, n * n, Vec3());
  for (int i = 0; i < n; ++i) {
    results[i * n] = c1[i] * (1 - uv.y) + c2[i] * uv.y;
    if (order > 0) results[i * n + 1] = c2[i] - c1[i];
  }
}

Surface::Extent SurfaceRuled::DefinitionExtent(Direction direction) const {
  if (direction == Direction::V) return {.interval = {0, 1}};
  Extent extent = ExtentOf(*curve1);
  const Extent other = ExtentOf(*curve2);
  extent.interval = Common(extent.interval, other.interval);
  extent.reach = Common(extent.reach, other.reach);
  if (extent.period != other.period) extent.period = 0;
  return extent;
}

std::vector<double> SurfaceRuled::DefinitionBreaks(Direction direction, Interval part) const {
  return direction == Direction::U ? BreaksOfBoth(*curve1, *curve2, part) : std::vector<double>();
}

bool SurfaceFromCurves::IsSound() const { return curve1 && curve2; }

void SurfaceFromCurves::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const int n = order + 1;
  Vec3 c1[kMaxCount], c2[kMaxCount];
  curve1->Evaluate(uv.x, order, c1);
  curve2->Evaluate(uv.y, order, c2);
  std::fill_n(results, n * n, Vec3());
  for (int i = 1; i < n; ++i) {
    results[i * n] = c1[i];
    results[i] = c2[i];
  }
  results[0] = c1[0] + c2[0] - origin;
}

Surface::Extent SurfaceFromCurves::DefinitionExtent(Direction direction) const {
  return ExtentOf(direction == Direction::U ? *curve1 : *curve2);
}

std::vector<double> SurfaceFromCurves::DefinitionBreaks(Direction direction, Interval part) const {
  return (direction == Direction::U ? curve1 : curve2)->Breaks(part);
}

bool SurfacePipe::IsSound() const { return centre && origin && radius > 0 && std::isfinite(radius); }

void SurfacePipe::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const Taylor3 c = centre->Expand(uv.y, order), axis = Normalized(centre->Expand(uv.y, order + 1).Derived());
  const Taylor3 to_origin = origin->Expand(uv.y, order) + c * Taylor::Constant(-1, order);
  const Taylor3 across = to_origin + axis * (Dot(axis, to_origin) * -1);
  SweepCircles(c, Normalized(across) * Taylor::Constant(radius, order), axis, uv.x, order, results);
}

Surface::Extent SurfacePipe::DefinitionExtent(Direction direction) const {
  if (direction == Direction::V) return ExtentOf(*centre);
  return {.interval = {0, kTurn}, .period = kTurn};
}

std::vector<double> SurfacePipe::DefinitionBreaks(Direction direction, Interval part) const {
  return direction == Direction::V ? BreaksOfBoth(*centre, *origin, part) : std::vector<double>();
}

bool SurfaceBlend01::IsSound() const { return centre && origin; }

void SurfaceBlend01::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const Taylor3 c = centre->Expand(uv.y, order), axis = Normalized(centre->Expand(uv.y, order + 1).Derived());
  const Taylor3 across = origin->Expand(uv.y, order) + c * Taylor::Constant(-1, order);
  SweepCircles(c, across, axis, uv.x, order, results);
}

Surface::Extent SurfaceBlend01::DefinitionExtent(Direction direction) const {
  if (direction == Direction::V) return ExtentOf(*centre);
  return {.interval = {0, kTurn}, .period = kTurn};
}

std::vector<double> SurfaceBlend01::DefinitionBreaks(Direction direction, Interval part) const {
  return direction == Direction::V ? BreaksOfBoth(*centre, *origin, part) : std::vector<double>();
}

}  // namespace kvn::kernel

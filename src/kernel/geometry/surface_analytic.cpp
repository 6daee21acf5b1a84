// Planes and the surfaces that turn a profile (r(v), h(v)) about the Z axis.
#include <cmath>

#include "base/angles.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {
namespace {

struct Angle {
  explicit Angle(double t) : c(std::cos(t)), s(std::sin(t)) {}
  double c, s;
  // Of derivative i.
  double Cos(int i) const { return i % 4 == 0 ? c : i % 4 == 1 ? -s : i % 4 == 2 ? -c : s; }
  double Sin(int i) const { return i % 4 == 0 ? s : i % 4 == 1 ? c : i % 4 == 2 ? -s : -c; }
};

// The profile's point and its derivatives are given by functions of their order.
template <class R, class H>
void Turn(double u, int order, Vec3* results, R&& r, H&& h) {
  const Angle angle(u);
  for (int j = 0; j <= order; ++j) {
    const double radius = r(j), height = h(j);
    for (int i = 0; i <= order; ++i)
      results[i * (order + 1) + j] = {radius * angle.Cos(i), radius * angle.Sin(i), i == 0 ? height : 0};
  }
}

double Linear(double a, double b, double t, int derivative) {
  return derivative == 0 ? a + b * t : derivative == 1 ? b : 0;
}

bool IsPositive(double value) { return value > 0 && std::isfinite(value); }

}  // namespace

void SurfacePlane::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  std::fill_n(results, (order + 1) * (order + 1), Vec3());
  results[0] = {uv.x, uv.y, 0};
  if (order > 0) results[order + 1] = {1, 0, 0}, results[1] = {0, 1, 0};
}

bool SurfaceCylinder::IsSound() const { return IsPositive(radius); }

void SurfaceCylinder::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  Turn(
      uv.x, order, results, [&](int j) { return Linear(radius, 0, uv.y, j); },
      [&](int j) { return Linear(0, 1, uv.y, j); });
}

Surface::Extent SurfaceCylinder::DefinitionExtent(Direction direction) const {
  if (direction == Direction::U) return {.interval = {0, kTurn}, .period = kTurn};
  return {};
}

bool SurfaceCone::IsSound() const {
  return radius >= 0 && std::isfinite(radius) && std::abs(semi_angle) < kTurn / 4 && (radius > 0 || semi_angle != 0);
}

void SurfaceCone::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const double slope = std::tan(semi_angle);
  Turn(
      uv.x, order, results, [&](int j) { return Linear(radius, slope, uv.y, j); },
      [&](int j) { return Linear(0, 1, uv.y, j); });
}

Surface::Extent SurfaceCone::DefinitionExtent(Direction direction) const {
  if (direction == Direction::U) return {.interval = {0, kTurn}, .period = kTurn};
  return {};
}

bool SurfaceSphere::IsSound() const { return IsPositive(radius); }

void SurfaceSphere::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const Angle v(uv.y);
  Turn(
      uv.x, order, results, [&](int j) { return radius * v.Cos(j); }, [&](int j) { return radius * v.Sin(j); });
}

Surface::Extent SurfaceSphere::DefinitionExtent(Direction direction) const {
  if (direction == Direction::U) return {.interval = {0, kTurn}, .period = kTurn};
  return {.interval = {-kTurn / 4, kTurn / 4}, .reach = {-kTurn / 4, kTurn / 4}};
}

bool SurfaceTorus::IsSound() const { return std::isfinite(major_radius) && IsPositive(minor_radius); }

void SurfaceTorus::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const Angle v(uv.y);
  Turn(
      uv.x, order, results, [&](int j) { return (j == 0 ? major_radius : 0) + minor_radius * v.Cos(j); },
      [&](int j) { return minor_radius * v.Sin(j); });
}

Surface::Extent SurfaceTorus::DefinitionExtent(Direction) const { return {.interval = {0, kTurn}, .period = kTurn}; }

}  // namespace kvn::kernel

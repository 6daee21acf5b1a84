// What a surface is like around one of its points.
#include "kernel/geometry/surface_query.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace kvn::kernel {
namespace {

double Inside(double t, Interval interval, double step) { return t + step <= interval.max ? t + step : t - step; }

// The normals all around the point. At a pole those are found along the parameter line that shrinks to it.
std::vector<Vec3> NormalsAround(const Surface& surface, Vec2 uv, bool u_shrinks, bool v_shrinks) {
  constexpr int kCount = 8;
  const auto [u, v] = surface.domain();
  const double du = 1e-5 * u.Length(), dv = 1e-5 * v.Length();
  std::vector<Vec3> normals;
  for (int i = 0; i < kCount; ++i) {
    const double part = (i + 0.5) / kCount;
    Vec2 around{Inside(uv.x, u, i % 2 ? du : -du), Inside(uv.y, v, i / 2 % 2 ? dv : -dv)};
    if (u_shrinks) around.x = u.min + part * u.Length();
    else if (v_shrinks) around.y = v.min + part * v.Length();
    normals.push_back(surface.Normal({std::clamp(around.x, u.min, u.max), std::clamp(around.y, v.min, v.max)}));
  }
  return normals;
}

double AngleBetween(Vec3 a, Vec3 b) { return std::atan2(Length(Cross(a, b)), Dot(a, b)); }

}  // namespace

Degeneracy DegeneracyAt(const Surface& surface, Vec2 uv, double tolerance) {
  Vec3 d[4];
  surface.Evaluate(uv, 1, d);
  // How far the point goes when a parameter runs through its domain, and how wide that makes the surface.
  const Vec3 along_u = d[2] * surface.domain().u.Length(), along_v = d[1] * surface.domain().v.Length();
  const double longest = std::max(Length(along_u), Length(along_v));
  tolerance = std::max(tolerance, 1e-12 * longest);
  if (longest > 0 && Length(Cross(along_u, along_v)) > tolerance * longest) return {false, true};
  const bool u_shrinks = Length(along_u) <= tolerance, v_shrinks = Length(along_v) <= tolerance;
  try {
    const std::vector<Vec3> normals = NormalsAround(surface, uv, u_shrinks, v_shrinks);
    return {true, std::all_of(normals.begin(), normals.end(),
                              [&](Vec3 normal) { return AngleBetween(normal, normals[0]) < 1e-3; })};
  } catch (const GeometryError&) {
    return {true, false};
  }
}

bool IsSmoothAt(const Surface& surface, Vec2 uv, Direction direction, double angle) {
  const Interval interval = Along(direction, surface.domain());
  double& t = direction == Direction::U ? uv.x : uv.y;
  const double at = t, step = 1e-5 * interval.Length();
  // The normal as it arrives at the point: what it does close by, continued.
  const auto arriving = [&](double step) {
    t = at + step;
    const Vec3 close = surface.Normal(uv);
    t = at + 2 * step;
    return close * 2 - surface.Normal(uv);
  };
  const bool has_both_sides =
      surface.IsPeriodic(direction) || (at - 2 * step >= interval.min && at + 2 * step <= interval.max);
  return !has_both_sides || AngleBetween(arriving(-step), arriving(step)) <= std::max(angle, 1e-9);
}

}  // namespace kvn::kernel

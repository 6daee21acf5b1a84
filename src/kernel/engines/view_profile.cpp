#include "kernel/engines/view_profile.h"

#include "kernel/geometry/surface.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {
namespace {

constexpr double kTolerance = 5e-9;

// The way along the line to where it meets the plane; nothing when it runs beside or within it.
std::optional<double> Meet(Vec3 from, Vec3 way, const Placement& plane) {
  const double slope = Dot(way, plane.Z());
  if (std::abs(slope) <= kTolerance * Length(way)) return std::nullopt;
  return Dot(plane.origin - from, plane.Z()) / slope;
}

Vec3 FootOn(Vec3 p, Vec3 from, Vec3 way) { return from + way * (Dot(p - from, way) / Dot(way, way)); }

// Along the line that the first plane has in common with the one that stands most upright on it.
Vec3 DirectionOf(std::span<const Placement> planes) {
  const Vec3 z = planes[0].Z();
  Vec3 direction = planes[0].y;
  double least = 1;
  for (const Placement& plane : planes.subspan(1))
    if (const double slope = std::abs(Dot(plane.Z(), z)); slope < least) least = slope, direction = Cross(z, plane.Z());
  return direction;
}

}  // namespace

std::optional<CutProfile> ProfileOf(std::span<const Placement> planes) {
  if (planes.empty()) return std::nullopt;
  const Placement &first = planes.front(), &last = planes.back();
  if (planes.size() == 1) return CutProfile{{first.origin, first.origin + first.x}, first.y, first.Z()};
  CutProfile profile{{}, DirectionOf(planes), first.Z()};
  std::vector<Vec3>& points = profile.points;
  Vec3 at = first.origin, first_side, last_side;
  for (size_t i = 0; i + 1 < planes.size(); ++i) {
    const Vec3 z = planes[i].Z(), way = Cross(z, profile.direction);
    if (const auto t = Meet(at, way, planes[i + 1])) {
      if (std::abs(*t) <= kTolerance && !points.empty()) continue;
      at = at + way * *t;
      last_side = Cross(*t > 0 ? way : -way, z);
      if (first_side == Vec3()) first_side = last_side;
      points.push_back(at);
    } else {
      const Vec3 foot = FootOn(planes[i + 1].origin, at, way);
      if (Distance(foot, planes[i + 1].origin) >= kTolerance) return std::nullopt;
      if (Distance(foot, at) > kTolerance) points.push_back(at = foot);
    }
  }
  if (points.empty()) {
    points = {first.origin, first.origin + first.x};
    return profile;
  }
  const Vec3 start = points[0] - Cross(first.Z(), first_side);
  Vec3 end = at + Cross(last.Z(), last_side);
  if (points.size() == 1) {
    // The last plane goes on towards its origin, if that doesn't lie in the corner.
    const Vec3 across = Cross(last.Z(), Cross(last.Z(), planes[planes.size() - 2].Z()));
    if (across == Vec3()) return std::nullopt;
    if (const Vec3 foot = FootOn(last.origin, points[0], across); Distance(foot, points[0]) > kTolerance) end = foot;
  }
  points.insert(points.begin(), start);
  points.push_back(end);
  return profile;
}

bool HasClippingPlanes(const View& view) {
  return view.scene_display_parameters && !view.scene_display_parameters->clipping_planes.empty();
}

std::optional<CutProfile> ProfileOf(const View& view) {
  std::vector<Placement> planes;
  if (HasClippingPlanes(view))
    for (const auto& plane : view.scene_display_parameters->clipping_planes) planes.push_back(plane->frame().placement);
  return ProfileOf(planes);
}

}  // namespace kvn::kernel

// What can be asked of a surface of any kind. All throw GeometryError where there is no answer.
#pragma once

#include <functional>
#include <vector>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

struct SurfacePoint {
  Vec2 uv;
  double distance = 0;  // to what was projected
};

// All places of the domain where the surface is perpendicular to the way to the point, and the nearest one of its
// border when that is nearer than them. The nearest comes first; there is always one.
std::vector<SurfacePoint> Project(const Surface& surface, Vec3 point);
// The nearest place that is reached from the start without going farther away.
SurfacePoint ProjectFrom(const Surface& surface, Vec3 point, Vec2 start);

struct Degeneracy {
  bool collapsed;   // a line of parameters shrinks to the point, or u and v run the same way
  bool has_normal;  // all the same, as at the pole of a sphere and not at the apex of a cone
};
Degeneracy DegeneracyAt(const Surface& surface, Vec2 uv, double tolerance);

// Whether the tangent plane turns by no more than the angle where the point is crossed in a direction.
bool IsSmoothAt(const Surface& surface, Vec2 uv, Direction direction, double angle);

// The surface over a domain as NURBS. Exact where the definition allows, else within the tolerance. With its parameters
// kept it passes each point at the same (u, v); otherwise on the border and somewhere near in between, and circles are
// exact.
Ref<SurfaceNurbs> ToNurbs(const Surface& surface, const Domain& domain, double tolerance, bool keep_parameters);

struct AnalyticSurfaces {
  bool plane = true, cylinder = true, sphere = true, cone = true, torus = true;
};
// The first of them that stays within the tolerance of the surface, with its normal on the same side and a domain that
// covers the place. Where the predicate says no, nothing has to fit. Null when there is none.
Ref<Surface> RecognizeAnalytic(const Surface& surface, double tolerance, AnalyticSurfaces admitted = {},
                               const std::function<bool(Vec2)>& counts = {});

}  // namespace kvn::kernel

// One surface of each kind that can be evaluated, and places on them.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

template <class T>
Ref<T> Whole(Ref<T> geometry) {
  EXPECT_TRUE(geometry->IsSound());
  geometry->TrimToDefinition();
  return geometry;
}

inline Ref<Curve> Arc(double radius, Vec3 centre, Interval interval) {
  auto circle = Make<CurveCircle>(radius);
  circle->set_frame({{centre, {1, 0, 0}, {0, 0, 1}}, {1, 1, 1}});
  circle->Trim(interval);
  return circle;
}

inline Ref<Curve> Spline(Vec3 a, Vec3 b, Vec3 c, double weight) {
  auto spline = Make<CurveNurbs>();
  spline->degree = 2;
  spline->control_points = {a, b, c};
  spline->weights = {1, weight, 1};
  spline->knots = {0, 0, 0, 1, 1, 1};
  return Whole(spline);
}

inline Ref<SurfaceNurbs> Patch() {
  auto nurbs = Make<SurfaceNurbs>();
  nurbs->u_degree = 2;
  nurbs->v_degree = 3;
  nurbs->u_knots = {0, 0, 0, 1, 3, 3, 3};
  nurbs->v_knots = {-1, -1, -1, -1, 1, 1, 1, 1};
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      nurbs->control_points.push_back({2.0 * i + 0.1 * j, 1.5 * j, std::sin(1.0 * i * j)});
      nurbs->weights.push_back(1 + 0.3 * ((i + 2 * j) % 3));
    }
  }
  return Whole(nurbs);
}

inline std::vector<Ref<Surface>> SampleSurfaces() {
  std::vector<Ref<Surface>> surfaces;
  const auto add = [&](auto surface, auto&& define) {
    define(*surface);
    surfaces.push_back(Whole(surface));
  };
  add(Make<SurfacePlane>(), [](auto&) {});
  add(Make<SurfaceCylinder>(), [](auto& s) { s.radius = 2; });
  add(Make<SurfaceCone>(), [](auto& s) { s.radius = 2, s.semi_angle = 0.3; });
  add(Make<SurfaceSphere>(), [](auto& s) { s.radius = 3; });
  add(Make<SurfaceTorus>(), [](auto& s) { s.major_radius = 5, s.minor_radius = 1; });
  surfaces.push_back(Patch());
  const Ref<Curve> arc = Arc(2, {6, 0, 0}, {0.2, 2}), spline = Spline({0, 0, 1}, {1, 2, 1}, {4, 1, 0}, 2);
  add(Make<SurfaceExtrusion>(), [&](auto& s) { s.curve = spline, s.direction = {0, 1, 3}; });
  add(Make<SurfaceRevolution>(), [&](auto& s) { s.curve = arc, s.axis_origin = {1, 0, 0}; });
  add(Make<SurfaceRuled>(), [&](auto& s) { s.curve1 = arc, s.curve2 = spline; });
  add(Make<SurfaceFromCurves>(), [&](auto& s) { s.curve1 = arc, s.curve2 = spline, s.origin = {1, 1, 1}; });
  const Ref<Curve> beside = Spline({0, 0, 2}, {1, 2, 2}, {4, 2, 1}, 2);
  add(Make<SurfacePipe>(), [&](auto& s) { s.centre = spline, s.origin = beside, s.radius = 0.5; });
  add(Make<SurfaceBlend01>(), [&](auto& s) { s.centre = spline, s.origin = beside; });
  add(Make<SurfaceOffset>(), [](auto& s) { s.base = Patch(), s.distance = 0.25; });
  add(Make<SurfaceCylindrical>(), [](auto& s) { s.base = Patch(); });
  add(Make<SurfaceTransform>(), [](auto& s) {
    s.base = Patch();
    auto function = Make<Function3DLinear>();
    function->rows[0] = {1, 2, 0};
    function->vector = {0, 0, 7};
    s.function = function;
  });
  return surfaces;
}

// Parameters inside the surface, n in each direction. Of what has no end, only the beginning.
inline std::vector<Vec2> Grid(const Surface& surface, int n) {
  const auto at = [n](Interval interval, int i) {
    if (interval == Curve::kUnlimited) interval = {-10, 10};
    return interval.min + interval.Length() * (i + 0.45) / n;
  };
  std::vector<Vec2> grid;
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) grid.push_back({at(surface.domain().u, i), at(surface.domain().v, j)});
  }
  return grid;
}

}  // namespace kvn::kernel

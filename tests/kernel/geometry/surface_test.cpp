#include "kernel/geometry/surface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numbers>

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

template <class T>
Ref<T> Whole(Ref<T> geometry) {
  EXPECT_TRUE(geometry->IsSound());
  geometry->TrimToDefinition();
  return geometry;
}

Ref<Curve> Arc(double radius, Vec3 centre, Interval interval) {
  auto circle = Make<CurveCircle>(radius);
  circle->set_frame({{centre, {1, 0, 0}, {0, 0, 1}}, {1, 1, 1}});
  circle->Trim(interval);
  return circle;
}

Ref<Curve> Spline(Vec3 a, Vec3 b, Vec3 c, double weight) {
  auto spline = Make<CurveNurbs>();
  spline->degree = 2;
  spline->control_points = {a, b, c};
  spline->weights = {1, weight, 1};
  spline->knots = {0, 0, 0, 1, 1, 1};
  return Whole(spline);
}

Ref<SurfaceNurbs> Patch() {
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

// One of each kind that can be evaluated.
std::vector<Ref<Surface>> Surfaces() {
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

// A point inside, whatever the domain.
Vec2 Inside(const Surface& surface) {
  const auto [u, v] = surface.domain();
  return {u.min + 0.3 * std::min(u.Length(), 10.0), v.min + 0.4 * std::min(v.Length(), 10.0)};
}

// Each derivative is the change of the one before it.
void ExpectConsistentDerivatives(const Surface& surface, Vec2 uv) {
  constexpr double kStep = 1e-5;
  Vec3 d[16], next_u[16], next_v[16], last_u[16], last_v[16];
  surface.Evaluate(uv, 3, d);
  surface.Evaluate({uv.x + kStep, uv.y}, 3, next_u);
  surface.Evaluate({uv.x - kStep, uv.y}, 3, last_u);
  surface.Evaluate({uv.x, uv.y + kStep}, 3, next_v);
  surface.Evaluate({uv.x, uv.y - kStep}, 3, last_v);
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      const int at = 4 * i + j;
      const double tolerance = 1e-6 * (10 + Length(d[at]));
      if (i < 3) {
        EXPECT_LT(Distance((next_u[at] - last_u[at]) * (0.5 / kStep), d[at + 4]), tolerance) << i << j << "u";
      }
      if (j < 3) {
        EXPECT_LT(Distance((next_v[at] - last_v[at]) * (0.5 / kStep), d[at + 1]), tolerance) << i << j << "v";
      }
    }
  }
}

TEST(Surface, DerivativesOfEveryKindAgreeWithItsPoints) {
  for (const Ref<Surface>& surface : Surfaces()) {
    SCOPED_TRACE(InfoOf(surface->kind()).name);
    const Vec2 uv = Inside(*surface);
    ExpectConsistentDerivatives(*surface, uv);
    if (surface->kind() == Kind::SurfaceNurbs) continue;

    // Placed, scaled, swapped and reversed, it passes the same points under other parameters.
    const Ref<Surface> moved(surface->Clone());
    const Frame frame{{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}}, {2, 3, -1}};
    const UvMap map{{-2, 0.5}, {0.25, 1}, true};
    moved->set_frame(frame);
    moved->SetParameterization(map, map.Inverse()(surface->domain()));
    const Vec2 shown = map.Inverse()(uv);
    EXPECT_LT(Distance(moved->Point(shown), frame.TransformPoint(surface->Point(uv))), 1e-9);
    ExpectConsistentDerivatives(*moved, shown);
  }
}

TEST(Surface, PointsOfTheFormulas) {
  const auto surfaces = Surfaces();
  const auto point = [&](Kind kind, Vec2 uv) {
    for (const auto& surface : surfaces) {
      if (surface->kind() == kind) return surface->Point(uv);
    }
    return Vec3();
  };
  const auto expect = [](Vec3 a, Vec3 b) { EXPECT_LT(Distance(a, b), 1e-12) << a.x << " " << a.y << " " << a.z; };
  expect(point(Kind::SurfacePlane, {3, 4}), {3, 4, 0});
  expect(point(Kind::SurfaceCylinder, {kPi / 2, 4}), {0, 2, 4});
  expect(point(Kind::SurfaceCone, {kPi, 10}), {-2 - 10 * std::tan(0.3), 0, 10});
  expect(point(Kind::SurfaceSphere, {0, kPi / 6}), {3 * std::cos(kPi / 6), 0, 1.5});
  expect(point(Kind::SurfaceTorus, {kPi / 2, kPi / 2}), {0, 5, 1});
  expect(point(Kind::SurfaceExtrusion, {1, 2}), {4, 3, 6});
  expect(point(Kind::SurfaceRevolution, {kPi / 2, kPi / 2}), {1, 5, 2});
  expect(point(Kind::SurfaceRuled, {0.2, 0}), {6 + 2 * std::cos(0.2), 0, 2 * std::sin(0.2)});
  expect(point(Kind::SurfaceRuled, {1, 1}), {4, 1, 0});
}

TEST(Surface, HasANormalAtAPole) {
  auto sphere = Make<SurfaceSphere>();
  sphere->radius = 2;
  sphere->TrimToDefinition();
  EXPECT_LT(Distance(sphere->Normal({1, kPi / 2}), {0, 0, 1}), 1e-7);
  EXPECT_LT(Distance(sphere->Normal({5, -kPi / 2}), {0, 0, -1}), 1e-7);
  EXPECT_LT(Distance(sphere->Normal({0, 0}), {1, 0, 0}), 1e-12);
  sphere->SetParameterization({{}, {}, true}, {sphere->domain().v, sphere->domain().u});
  EXPECT_LT(Distance(sphere->Normal({kPi / 2, 1}), {0, 0, -1}), 1e-7);  // swapped parameters turn it over
}

TEST(Surface, RefusesParametersThatItDoesNotHave) {
  auto patch = Patch();
  const Domain domain = patch->domain();
  EXPECT_THROW(patch->SetParameterization({{0, 0}, {}}, domain), GeometryError);
  EXPECT_THROW(patch->Trim({{1, 0}, domain.v}), GeometryError);
  EXPECT_THROW(patch->Trim({{0, 3.1}, domain.v}), GeometryError);
  EXPECT_THROW(patch->Trim({{0, NAN}, domain.v}), GeometryError);
  EXPECT_EQ(patch->domain(), domain);
  patch->Trim({{0.5, 2}, {0, 1}});
  EXPECT_THAT(patch->Breaks(Direction::U), testing::ElementsAre(0.5, 1, 2));

  auto cylinder = Make<SurfaceCylinder>();
  cylinder->radius = 1;
  cylinder->Trim({{-kPi, kPi}, {0, 1e6}});  // angles repeat, heights have no end
  EXPECT_TRUE(cylinder->IsPeriodic(Direction::U));
  EXPECT_FALSE(cylinder->IsPeriodic(Direction::V));
  cylinder->Trim({{0, kPi}, {0, 1}});
  EXPECT_FALSE(cylinder->IsPeriodic(Direction::U));
}

}  // namespace
}  // namespace kvn::kernel

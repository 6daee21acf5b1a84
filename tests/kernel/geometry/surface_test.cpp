/*
 * Compares surfaces with results found independently: difference quotients, points worked out by
 * hand, and a torus that two kinds of blend must reproduce. Evaluate fills a square table of
 * partial derivatives, and the helpers at the top check such a table for consistency at one point
 * of the domain. The tests then move, trim and reparameterize surfaces and look at normals, breaks
 * and periodicity. A surface gets its defining values first and its domain after them.
 */
#include "kernel/geometry/surface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numbers>

#include "kernel/geometry/surface_samples.h"

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

// A point inside, whatever the domain.
Vec2 Inside(const Surface& surface) {
  // Long domains count as 10, so a height range of 0 to 1e6 gives 4 and not 400000, where rounding
  // would spoil the difference quotients.
  const auto [u, v] = surface.domain();
  return {u.min + 0.3 * std::min(u.Length(), 10.0), v.min + 0.4 * std::min(v.Length(), 10.0)};
}

// Each derivative is the change of the one before it.
void ExpectConsistentDerivatives(const Surface& surface, Vec2 uv) {
  constexpr double kStep = 1e-5;
  // Entry 4 * i + j holds the derivative taken i times along u and j times along v, so order 3
  // needs 16 entries. With order 2, as used further down, there are 9, and d[3] and d[6] are the u
  // derivatives.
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
        // Central difference over 2 * kStep, compared with the entry one u derivative higher, four
        // places on: entry 6 (i = 1, j = 2) is checked by entry 10. The last row has no successor,
        // hence i < 3.
        EXPECT_LT(Distance((next_u[at] - last_u[at]) * (0.5 / kStep), d[at + 4]), tolerance) << i << j << "u";
      }
      if (j < 3) {
        EXPECT_LT(Distance((next_v[at] - last_v[at]) * (0.5 / kStep), d[at + 1]), tolerance) << i << j << "v";
      }
    }
  }
}

TEST(Surface, DerivativesOfEveryKindAgreeWithItsPoints) {
  for (const Ref<Surface>& surface : SampleSurfaces()) {
    SCOPED_TRACE(InfoOf(surface->kind()).name);
    const Vec2 uv = Inside(*surface);
    ExpectConsistentDerivatives(*surface, uv);
    if (surface->kind() == Kind::SurfaceNurbs) continue;

    // Placed, scaled, swapped and reversed, it passes the same points under other parameters.
    const Ref<Surface> moved(surface->Clone());
    const Frame frame{{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}}, {2, 3, -1}};
    const UvMap map{{-2, 0.5}, {0.25, 1}, true};
    moved->set_frame(frame);
    // The map leads from new parameters to old ones, so the old domain and the old point both go
    // through its inverse. Passing the domain unchanged would trim another part of the surface.
    moved->SetParameterization(map, map.Inverse()(surface->domain()));
    const Vec2 shown = map.Inverse()(uv);
    EXPECT_LT(Distance(moved->Point(shown), frame.TransformPoint(surface->Point(uv))), 1e-9);
    ExpectConsistentDerivatives(*moved, shown);
  }
}

// Where a ball rolls around a cylinder that stands on a plane, it leaves a part of a torus.
TEST(Surface, FilletsAreWhereTheBallTouches) {
  // The ball has radius 1, so its centre runs at height 1 on a circle of radius 5 + 1 = 6. It
  // touches the plane at radius 6 and the cylinder at height 1.
  auto plane = Make<SurfacePlane>();
  plane->Trim({{-20, 20}, {-20, 20}});
  auto cylinder = Make<SurfaceCylinder>();
  cylinder->radius = 5;
  cylinder->Trim({{0, 2 * kPi}, {0, 10}});
  auto centre = Make<CurveCircle>();
  centre->radius = 6;
  centre->set_frame({{{0, 0, 1}}, {1, 1, 1}});
  centre->TrimToDefinition();
  auto ball = Make<SurfaceBlend02>();
  ball->parts = {plane, nullptr, cylinder, nullptr, centre, nullptr, nullptr};
  ball->radius1 = 1, ball->radius2 = -1;
  ball->Trim({{0, 2 * kPi}, {0, 1}});

  auto torus = Make<SurfaceTorus>();
  torus->major_radius = 6, torus->minor_radius = 1;
  torus->set_frame({{{0, 0, 1}}, {1, 1, 1}});
  // Maps v to the tube angle -kPi / 2 * v - kPi / 2: v = 0 is the bottom of the tube, on the
  // plane, and v = 1 is the side towards the axis, on the cylinder.
  torus->SetParameterization({{1, 0}, {-kPi / 2, -kPi / 2}, false}, {{0, 2 * kPi}, {0, 1}});

  auto sections = Make<SurfaceBlend03>();
  for (int i = 0; i <= 16; ++i) {
    const double u = i * kPi / 8;
    sections->parameters.push_back(u), sections->multiplicities.push_back(1);
    // The torus is visited twice, once per rail. Three points are stored per section, so the count
    // modulo 3 is 0 for the first rail (v = 0) and 1 for the second (v = 1); the centre must
    // follow last to keep that cycle.
    for (const Surface* line : {static_cast<Surface*>(torus.get()), static_cast<Surface*>(torus.get())}) {
      Vec3 d[9];
      line->Evaluate({u, sections->points.size() % 3 ? 1.0 : 0.0}, 2, d);
      sections->points.push_back(d[0]), sections->tangents.push_back(d[3]),
          sections->second_derivatives.push_back(d[6]);
    }
    Vec3 d[3];
    centre->Evaluate(u, 2, d);
    sections->points.push_back(d[0]), sections->tangents.push_back(d[1]), sections->second_derivatives.push_back(d[2]);
  }
  sections->angles = sections->angle_derivatives = sections->angle_second_derivatives = std::vector<double>(17);
  sections->rail2_parameter = 1;
  ASSERT_TRUE(sections->IsSound());
  sections->Trim({{0, 2 * kPi}, {0, 1}});

  for (const Ref<Surface>& fillet : {Ref<Surface>(ball), Ref<Surface>(sections)}) {
    SCOPED_TRACE(InfoOf(fillet->kind()).name);
    // u = 1 falls between the sections at 0.785 and 1.178, so there the second fillet has to
    // interpolate.
    for (const Vec2 uv : {Vec2{0, 0}, Vec2{1, 0.3}, Vec2{3, 1}, Vec2{6.28, 0.5}}) {
      Vec3 got[9], expected[9];
      fillet->Evaluate(uv, 2, got);
      torus->Evaluate(uv, 2, expected);
      for (int i = 0; i < 9; ++i) EXPECT_LT(Distance(got[i], expected[i]), i ? 1e-3 : 1e-5) << uv.x << " " << i;
    }
  }
}

TEST(Surface, PointsOfTheFormulas) {
  const auto surfaces = SampleSurfaces();
  const auto point = [&](Kind kind, Vec2 uv) {
    for (const auto& surface : surfaces) {
      if (surface->kind() == kind) return surface->Point(uv);
    }
    return Vec3();
  };
  const auto expect = [](Vec3 a, Vec3 b) { EXPECT_LT(Distance(a, b), 1e-12) << a.x << " " << a.y << " " << a.z; };
  expect(point(Kind::SurfacePlane, {3, 4}), {3, 4, 0});
  expect(point(Kind::SurfaceCylinder, {kPi / 2, 4}), {0, 2, 4});
  // A radius of 2 at height 0 widens by tan(0.3) per unit of height, and the angle kPi puts the
  // point on the negative x side.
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
  // At the pole the u derivative vanishes, so the cross product of the two derivatives gives no
  // direction there.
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
  // NaN fails every ordered comparison, so a check for min > max alone would let it pass.
  EXPECT_THROW(patch->Trim({{0, NAN}, domain.v}), GeometryError);
  // A refused call must leave the domain as it was.
  EXPECT_EQ(patch->domain(), domain);
  patch->Trim({{0.5, 2}, {0, 1}});
  EXPECT_THAT(patch->Breaks(Direction::U), testing::ElementsAre(0.5, 1, 2));

  auto cylinder = Make<SurfaceCylinder>();
  cylinder->radius = 1;
  cylinder->Trim({{-kPi, kPi}, {0, 1e6}});  // angles repeat, heights have no end
  EXPECT_TRUE(cylinder->IsPeriodic(Direction::U));
  EXPECT_FALSE(cylinder->IsPeriodic(Direction::V));
  // Half a turn does not close, although the angles of the cylinder itself repeat.
  cylinder->Trim({{0, kPi}, {0, 1}});
  EXPECT_FALSE(cylinder->IsPeriodic(Direction::U));
}

}  // namespace
}  // namespace kvn::kernel

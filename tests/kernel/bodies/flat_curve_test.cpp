/*
 * Checks how points and edges in space are brought into the parameters of a spline surface. Foot
 * gets points of the surface and has to find parameters that lead back to them; Flatten turns an
 * edge into a curve in the plane of parameters, which is compared with known corners or put back
 * on the surface. The surfaces and curves run unevenly, so equal steps in parameters are very
 * different distances.
 */
#include "kernel/bodies/flat_curve.h"

#include <gtest/gtest.h>
#include <cmath>
#include <numbers>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {
namespace {

// The band of a spring whose first turn takes a hundredth of the parameters, as systems write springs with flat ends.
TEST(FlatSurfaceTest, PlacesAreFoundHoweverFastTheSurfaceRuns) {
  constexpr int kTurns = 5, kPerTurn = 24, kPoles = kTurns * kPerTurn + 3;
  std::vector<gp_Pnt> poles;
  for (const double edge : {-0.4, 0.4})
    for (int i = 0; i < kPoles; ++i) {
      const double turns = double(i) / kPerTurn, angle = 2 * std::numbers::pi * turns;
      poles.emplace_back(10 * std::cos(angle), 10 * std::sin(angle), turns + edge);
    }
  Knots across{{0, 1}, {2, 2}}, along;
  for (int i = 0; i <= kTurns * kPerTurn; ++i) {
    // Steps of 0.01 up to 0.23, then 24 - 23.76 = 0.24 and steps of 1 from there, so the knots go
    // on without a jump.
    along.values.push_back(i < kPerTurn ? i * 0.01 : i - kPerTurn * 0.99);
    along.multiplicities.push_back(i == 0 || i == kTurns * kPerTurn ? 4 : 1);
  }
  FlatSurface surface(MakeSurface({1, 3}, poles, {}, 2, across, along));
  for (double v = 0.001; v < kPerTurn * 0.01; v += 0.01) {
    const gp_Pnt point = surface.surface->Value(0.3, v);
    const gp_Pnt2d foot = surface.Foot(point, nullptr);
    EXPECT_LT(surface.surface->Value(foot.X(), foot.Y()).Distance(point), 1e-6) << v;
  }
}

// Some systems let surfaces begin without speed: near that border, many parameters lead to about the same place.
TEST(FlatCurveTest, SurfacesMayBeginWithoutSpeed) {
  // Along u the first three poles are the same, so x = 9u³: at u = 0.1 the surface is still only
  // 0.009 from its border.
  const std::vector<gp_Pnt> poles{{0, 0, 0}, {0, 9, 1}, {0, 0, 0}, {0, 9, 1},
                                  {0, 0, 0}, {0, 9, 1}, {9, 0, 0}, {9, 9, 1}};
  FlatSurface surface(MakeSurface({3, 1}, poles, {}, 4, {{0, 1}, {4, 4}}, {{0, 1}, {2, 2}}));
  const gp_Pnt2d corners[] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
  const std::pair<int, int> sides[] = {{0, 1}, {2, 3}, {0, 2}, {1, 3}};
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    const auto& [from, to] = sides[i];
    // The first two sides run along u at v = 0 and 1, the others along v at u = 0 and 1, in the
    // order of the table.
    const TopoDS_Edge edge = MakeWholeEdge(i < 2 ? surface.surface->VIso(i) : surface.surface->UIso(i - 2));
    const FlatCurve flat = Flatten(surface, edge, 0.01, nullptr);
    EXPECT_LT(flat.start.Distance(corners[from]), 1e-6);
    EXPECT_LT(flat.end.Distance(corners[to]), 1e-6);
    EXPECT_LT(flat.tolerance, 1e-4);
  }
}

// Helices come in pieces that run at speeds of their own.
TEST(FlatCurveTest, EdgesMayChangeTheirSpeedAtOnce) {
  const std::vector<gp_Pnt> corners{{0, 0, 0}, {0, 9, 0}, {20000, 0, 0}, {20000, 9, 0}};
  FlatSurface surface(MakeSurface({1, 1}, corners, {}, 2, {{0, 20000}, {2, 2}}, {{0, 9}, {2, 2}}));
  // About 11 per unit of parameter up to 0.9, then more than 13,000. The values checked below
  // include one just before the change and one just after it.
  const Handle(Geom_Curve) curve = MakeCurve(1, {{0, 3, 0}, {10, 3, 0}, {15000, 3, 0}}, {}, {{0, 0.9, 2}, {2, 1, 2}});
  const TopoDS_Edge edge = MakeEdge(curve, MakeVertex({0, 3, 0}), MakeVertex({15000, 3, 0}));
  const FlatCurve flat = Flatten(surface, edge, 0.01, nullptr);
  for (const double t : {0.5, 0.8999, 0.9001, 1.9}) {
    const gp_Pnt2d at = flat.curve->Value(t);
    EXPECT_LT(surface.surface->Value(at.X(), at.Y()).Distance(curve->Value(t)), 0.01) << t;
  }
}

}  // namespace
}  // namespace kvn::kernel

/*
 * Checks the slopes found for a closed ring of points, and the curve made from points with two
 * derivatives, against shapes whose values are known exactly.
 */
#include "kernel/bodies/cubics.h"

#include <gmock/gmock.h>
#include <cmath>
#include <numbers>

namespace kvn::kernel {
namespace {

TEST(CubicsTest, RingsOfPointsCloseSmoothly) {
  constexpr double kStep = std::numbers::pi / 6;
  std::vector<double> parameters;
  std::vector<gp_XYZ> points;
  for (int i = 0; i <= 12; ++i)
    parameters.push_back(i * kStep), points.emplace_back(std::cos(i * kStep), std::sin(i * kStep), 0);
  const std::vector<gp_XYZ> slopes = RingSlopesOf(parameters, points);
  std::vector<double> speeds;
  // On a unit circle passed at speed 1 this is -1 everywhere: at angle 0, (0, 1, 0) x (1, 0, 0) =
  // (0, 0, -1).
  for (size_t i = 0; i < slopes.size(); ++i) speeds.push_back(slopes[i].Crossed(points[i]).Z());
  EXPECT_THAT(speeds, testing::Each(testing::DoubleNear(-1, 1e-3)));
}

TEST(CubicsTest, PointsWithTwoDerivativesTellWhatLiesBetween) {
  const std::vector<double> parameters{0, 0.5, 2, 3};
  std::vector<BentPoint> points;
  for (const double t : parameters) points.push_back({{t, t * t, t * t * t}, {1, 2 * t, 3 * t * t}, {0, 2, 6 * t}});
  const Handle(Geom_BSplineCurve) curve = MakeQuintics(parameters, points);
  // A cubic is within reach of a quintic, so only rounding may remain.
  for (const double t : {0.2, 0.7, 1.9, 2.9}) EXPECT_LT(curve->Value(t).Distance({t, t * t, t * t * t}), 1e-12) << t;
}

}  // namespace
}  // namespace kvn::kernel

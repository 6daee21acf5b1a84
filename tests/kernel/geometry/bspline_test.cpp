#include "kernel/geometry/bspline.h"

#include <gtest/gtest.h>

namespace kvn::kernel {
namespace {

double Value(std::span<const double> knots, int degree, const std::vector<double>& points, double t, int derivative) {
  const Basis basis(knots, degree, t, derivative);
  double sum = 0;
  for (int i = 0; i <= degree; ++i) sum += basis(derivative, i) * points[basis.first() + i];
  return sum;
}

// A Bezier with these ordinates is t^3; inserting a knot must not change it.
TEST(Bspline, ReproducesACubicWithItsDerivatives) {
  struct Case {
    std::vector<double> knots, points;
  };
  const Case cases[] = {{{0, 0, 0, 0, 1, 1, 1, 1}, {0, 0, 0, 1}}, {{0, 0, 0, 0, 0.5, 1, 1, 1, 1}, {0, 0, 0, 0.5, 1}}};
  for (const auto& [knots, points] : cases) {
    ASSERT_TRUE(AreKnotsSound(knots, 3, points.size()));
    for (double t : {-0.25, 0.0, 0.3, 0.5, 0.9, 1.0, 1.5}) {
      EXPECT_NEAR(Value(knots, 3, points, t, 0), t * t * t, 1e-14) << t;
      EXPECT_NEAR(Value(knots, 3, points, t, 1), 3 * t * t, 1e-13) << t;
      EXPECT_NEAR(Value(knots, 3, points, t, 2), 6 * t, 1e-13) << t;
      EXPECT_NEAR(Value(knots, 3, points, t, 3), 6, 1e-13) << t;
      EXPECT_EQ(Value(knots, 3, points, t, 4), 0) << t;
    }
  }
}

TEST(Bspline, RefusesKnotsThatMakeNoSpline) {
  const auto sound = [](std::vector<double> knots, int degree, size_t points) {
    return AreKnotsSound(knots, degree, points);
  };
  EXPECT_TRUE(sound({0, 0, 0.5, 1, 1}, 1, 3));
  EXPECT_FALSE(sound({0, 0, 1, 1}, 1, 3));            // too few
  EXPECT_FALSE(sound({0, 0, 1, 0.5, 1}, 1, 3));       // descending
  EXPECT_FALSE(sound({0, 0, 0.5, 0.5, 1, 1}, 1, 4));  // torn
  EXPECT_FALSE(sound({0, 0, 0, 0}, 1, 2));            // empty
  EXPECT_FALSE(sound({0, 0, NAN, 1, 1}, 1, 3));
  EXPECT_FALSE(sound({0, 1}, 0, 1));
}

}  // namespace
}  // namespace kvn::kernel

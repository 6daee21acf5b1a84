#include <gtest/gtest.h>

#include <numbers>

#include "kernel/geometry/curve.h"
#include "kernel/tessellation/mesher.h"

namespace kvn::kernel {
namespace {

TEST(PolylineTest, CirclesAreFollowedAsCloselyAsAsked) {
  CurveCircle circle(10);
  circle.TrimToDefinition();
  MeshParameters parameters;
  size_t coarser = 0;
  for (double height : {0.1, 0.001}) {
    parameters.chord_height = height;
    const auto wire = PolylineOf(circle, circle.interval(), parameters);
    ASSERT_TRUE(wire);
    double farthest = 0;
    for (uint32_t i = 3; i < wire->coordinates.size(); i += 3)
      farthest = std::max(farthest, 10 - Length((wire->Point(i) + wire->Point(i - 3)) * 0.5));
    EXPECT_LE(farthest, height * 1.01);
    EXPECT_GT(farthest, height / 10) << "more points than needed";
    EXPECT_GT(wire->PointCount(), coarser);
    coarser = wire->PointCount();
    EXPECT_LT(Distance(wire->Point(0), wire->Point(uint32_t(wire->coordinates.size() - 3))), 1e-5);
  }
}

TEST(PolylineTest, LinesAndPolylinesKeepTheirPoints) {
  CurveLine line;
  line.TrimToDefinition();
  EXPECT_FALSE(PolylineOf(line, line.interval()));
  EXPECT_EQ(PolylineOf(line, {2, 7})->PointCount(), 2u);
  CurvePolyline corner;
  corner.points = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  corner.TrimToDefinition();
  EXPECT_EQ(PolylineOf(corner, corner.interval())->PointCount(), 4u);
}

}  // namespace
}  // namespace kvn::kernel

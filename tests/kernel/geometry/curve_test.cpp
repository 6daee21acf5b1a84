#include "kernel/geometry/curve.h"

#include <gtest/gtest.h>

#include "curve_samples.h"

namespace kvn::kernel {
namespace {

TEST(CurveTest, EveryKindPassesItsPointWithTheRightDerivatives) {
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    ASSERT_TRUE(sample.curve->IsSound());
    EXPECT_LT(Distance(sample.curve->Point(sample.t), sample.point), 1e-12);
    // Placed, scaled and seen through another parameter, each derivative still is the slope of the one before.
    Ref<Curve> curve(sample.curve->Clone());
    curve->set_frame({{{1, 2, 3}, {0, 0, 1}, {1, 0, 0}}, {2, 1, -3}});
    const ParameterMap map{-2, 1};
    const double t = map.Inverse()(sample.t) + 0.01, step = 1e-5;
    curve->SetParameterization(map, {t - 2 * step, t + 2 * step});
    Vec3 at[4], before[4], after[4];
    curve->Evaluate(t, 3, at);
    curve->Evaluate(t - step, 3, before);
    curve->Evaluate(t + step, 3, after);
    for (int k = 0; k < 3; ++k) {
      const Vec3 slope = (after[k] - before[k]) * (0.5 / step);
      EXPECT_LT(Distance(at[k + 1], slope), 1e-6 * (1 + Length(slope))) << "derivative " << k + 1;
    }
  }
}

TEST(CurveTest, RefusesParametersThatTheDefinitionDoesNotHave) {
  CurvePolyline polyline;
  polyline.points = {{}, {1, 0, 0}, {2, 0, 0}};
  EXPECT_NO_THROW(polyline.SetParameterization({2, 0}, {0, 1}));
  EXPECT_THROW(polyline.SetParameterization({2, 0}, {0, 1.1}), GeometryError);
  EXPECT_THROW(polyline.SetParameterization({0, 0}, {0, 1}), GeometryError);
  EXPECT_THROW(polyline.SetParameterization({}, {1, 0}), GeometryError);
  EXPECT_THROW(polyline.Point(std::nan("")), GeometryError);
}

TEST(CurveTest, TransformedCurvesPassTheTransformedPoints) {
  const Matrix4x4 kept(Frame{{{4, 5, 6}, {0, 1, 0}, {0, 0, 1}}, {2, 2, -2}});  // scaled and mirrored
  const Matrix4x4 distorted(Frame{{{4, 5, 6}, {0, 1, 0}, {0, 0, 1}}, {2, 3, 4}});
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    const Ref<Curve> same_kind = Transformed(*sample.curve, kept);
    EXPECT_EQ(same_kind->kind(), sample.curve->kind());
    EXPECT_LT(Distance(same_kind->Point(sample.t), kept.TransformPoint(sample.point)), 1e-12);
    EXPECT_LT(Distance(Transformed(*sample.curve, distorted)->Point(sample.t), distorted.TransformPoint(sample.point)),
              1e-12);
  }
}

}  // namespace
}  // namespace kvn::kernel

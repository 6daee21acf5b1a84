#include "kernel/geometry/curve.h"

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

Ref<Function1D> Polynomial(std::vector<double> coefficients) {
  auto function = Make<Function1DPolynomial>();
  function->coefficients = std::move(coefficients);
  return function;
}

template <class T>
Ref<Curve> Build(std::function<void(T&)> fill) {
  auto curve = Make<T>();
  fill(*curve);
  return curve;
}

// One curve of each kind, together with a point that it must pass through at parameter t.
struct Sample {
  const char* name;
  Ref<Curve> curve;
  double t;
  Vec3 point;
};

std::vector<Sample> Samples() {
  const Ref<Curve> circle = Make<CurveCircle>(2);
  circle->TrimToDefinition();
  const Ref<Curve> line = Make<CurveLine>();
  line->Trim({0, 4});
  const double diagonal = std::sqrt(0.5);
  return {
      {"line", line, 3, {3, 0, 0}},
      {"circle", circle, kPi / 2, {0, 2, 0}},
      {"ellipse", Build<CurveEllipse>([](auto& c) { c.radius1 = 2, c.radius2 = 3; }), kPi, {-2, 0, 0}},
      {"parabola", Build<CurveParabola>([](auto& c) { c.focal_length = 0.5; }), 2, {2, 2, 0}},
      {"parabola, other",
       Build<CurveParabola>([](auto& c) { c.focal_length = 0.5, c.other_parameterization = true; }),
       std::sqrt(12),
       {3, std::sqrt(6), 0}},
      {"hyperbola", Build<CurveHyperbola>([](auto& c) { c.semi_axis = 2, c.semi_imaginary_axis = 3; }), 0, {2, 0, 0}},
      {"hyperbola, other",
       Build<CurveHyperbola>(
           [](auto& c) { c.semi_axis = 2, c.semi_imaginary_axis = 3, c.other_parameterization = true; }),
       4,
       {10. / 3, 4, 0}},
      {"cubic",
       Build<CurveNurbs>([](auto& c) {
         c.degree = 3;
         c.control_points = {{0, 0, 0}, {1, 2, 0}, {3, 2, 1}, {4, 0, 3}, {6, 1, 1}};
         c.knots = {0, 0, 0, 0, 0.5, 1, 1, 1, 1};
       }),
       0.5,
       {2.75, 1.5, 1.25}},
      {"rational quarter circle",
       Build<CurveNurbs>([&](auto& c) {
         c.degree = 2;
         c.control_points = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
         c.weights = {1, diagonal, 1};
         c.knots = {0, 0, 0, 1, 1, 1};
       }),
       0.5,
       {diagonal, diagonal, 0}},
      {"polyline",
       Build<CurvePolyline>([](auto& c) {
         c.points = {{0, 0, 0}, {1, 0, 0}, {1, 3, 0}};
       }),
       1.5,
       {1, 1.5, 0}},
      {"composite",
       Build<CurveComposite>([&](auto& c) {
         c.curves = {line, line}, c.senses = {true, false};
       }),
       1.25,
       {3, 0, 0}},
      {"helix",
       Build<CurveHelix>([](auto& c) {
         SteadyHelix form;
         form.start = {1, 0, 5}, form.axis_direction = {0, 0, 2}, form.rise = 0.5, form.growth = 0.25;
         c.form = form;
       }),
       kPi / 2,
       {0, 1 + kPi / 8, 5 + kPi / 4}},
      {"helix by laws",
       Build<CurveHelix>([](auto& c) {
         HelixByLaws form;
         form.counter_clockwise = false, form.start = {1, 0, 0};
         form.radius = Polynomial({2}), form.height = Polynomial({0, 0, 1}), form.angle = Polynomial({0, kPi});
         c.form = form;
       }),
       0.5,
       {1, -2, 0.25}},
      {"equation",
       Build<CurveEquation>([](auto& c) {
         c.range = {0, 2};
         auto wave = Make<Function1DTrigonometric>();
         wave->amplitude = 3, wave->frequency = kPi, wave->offset = 1;
         auto bend = Make<Function1DArctanCos>();
         auto fraction = Make<Function1DFraction>();
         fraction->numerator = Polynomial({0, 1}), fraction->denominator = Polynomial({1, 1});
         auto sum = Make<Function1DCombination>();
         sum->functions = {fraction, wave}, sum->coefficients = {2, 1, 10};
         c.x = wave, c.y = bend, c.z = sum;
       }),
       1,
       {-2, std::atan(std::cos(1.)), 9}},
      {"transform",
       Build<CurveTransform>([&](auto& c) {
         auto function = Make<Function3DLinear>();
         function->rows[0] = {0, 3, 0}, function->vector = {0, 0, 7};
         c.base = circle, c.function = function;
       }),
       kPi / 2,
       {6, 2, 7}},
      {"offset", Build<CurveOffset>([&](auto& c) { c.base = circle, c.distance = 1; }), kPi, {-3, 0, 0}},
  };
}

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

#include <gtest/gtest.h>
#include <Geom2d_Circle.hxx>
#include <Geom2d_OffsetCurve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_TrimmedCurve.hxx>

#include "curve_samples.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel {
namespace {

double Distance(Vec3 a, const gp_Pnt& b) { return Length(a - Vec3{b.X(), b.Y(), b.Z()}); }
double Distance(Vec3 a, const gp_Pnt2d& b) { return Length(a - Vec3{b.X(), b.Y(), 0}); }

// Each of our curves and what Open CASCADE gets of it pass the same points in the same direction.
TEST(OcctCurveTest, GetsEveryKindOfCurve) {
  for (const Sample& sample : Samples()) {
    for (const bool changed : {false, true}) {
      SCOPED_TRACE(sample.name);
      Ref<Curve> curve(sample.curve->Clone());
      if (changed && !Is<CurveNurbs>(curve.get())) {
        const ParameterMap map{-2, 1};
        if (!Is<CurveOffset>(curve.get())) curve->set_frame({{{1, 2, 3}, {0, 0, 1}, {1, 0, 0}}, {-2, 3, 1}});
        curve->SetParameterization(map, map.Inverse()(curve->interval()));
      }
      const OcctCurve occt = ToOcct(*curve);
      EXPECT_GT(occt.parameter.a, 0);
      const Interval interval = curve->interval();
      for (int i = 0; i <= 20; ++i) {
        const double t = interval.min + interval.Length() * i / 20;
        ASSERT_LT(Distance(curve->Point(t), occt.curve->Value(occt.parameter(t))), 1e-6);
      }
    }
  }
}

TEST(OcctCurveTest, CurvesComeBackPointForPoint) {
  const gp_Ax2 axes({1, 2, 3}, {0, 1, 1}, {1, 0, 0});
  TColgp_Array1OfPnt poles(1, 4);
  poles(1) = {0, 0, 0}, poles(2) = {1, 3, 0}, poles(3) = {4, 3, 1}, poles(4) = {5, 0, 2};
  const Handle(Geom_Curve) circle = new Geom_Circle(axes, 4);
  const Handle(Geom_Curve) periodic = GeomConvert::CurveToBSplineCurve(circle);
  const struct {
    const char* name;
    Handle(Geom_Curve) curve;
    Interval range;
    Kind kind;
  } cases[] = {
      {"line", new Geom_Line(axes.Axis()), {-3, 20'000}, Kind::CurveLine},
      {"circle", circle, {5, 8}, Kind::CurveCircle},
      {"ellipse", new Geom_Ellipse(axes, 4, 2), {0, 6}, Kind::CurveEllipse},
      {"parabola", new Geom_Parabola(axes, 3), {-3, 7}, Kind::CurveParabola},
      {"hyperbola", new Geom_Hyperbola(axes, 2, 5), {-1, 2}, Kind::CurveHyperbola},
      {"bezier", new Geom_BezierCurve(poles), {0.25, 1}, Kind::CurveNurbs},
      {"spline", periodic, {0, 3}, Kind::CurveNurbs},
      {"spline over its seam", periodic, {5, 8}, Kind::CurveNurbs},
      {"reversed piece", new Geom_TrimmedCurve(circle, 1, 2, false), {4.5, 5}, Kind::CurveCircle},
      {"offset", new Geom_OffsetCurve(new Geom_Parabola(axes, 3), 0.5, {0, 1, 1}), {-3, 7}, Kind::CurveOffset},
  };
  for (const auto& [name, occt, range, kind] : cases) {
    SCOPED_TRACE(name);
    const Ref<Curve> curve = FromOcct(occt, range);
    EXPECT_EQ(curve->kind(), kind);
    EXPECT_EQ(curve->interval(), range);
    for (int i = 0; i <= 10; ++i) {
      const double t = range.min + range.Length() * i / 10;
      EXPECT_LT(Distance(curve->Point(t), occt->Value(t)), 1e-11);
    }
  }
}

// Integrals go wrong by what lies beyond.
TEST(OcctCurveTest, SplinesHaveNoKnotsBeyondTheirEnds) {
  CurveNurbs uniform;
  uniform.degree = 3;
  for (int i = 0; i < 8; ++i) uniform.control_points.push_back({1. * i, i % 2 ? 1. : 0., 0});
  for (int i = 0; i < 12; ++i) uniform.knots.push_back(i);
  uniform.TrimToDefinition();
  const OcctCurve out = ToOcct(uniform);
  EXPECT_EQ(Handle(Geom_BSplineCurve)::DownCast(out.curve)->Multiplicity(1), 4);
  for (double t : {3., 4.5, 8.}) EXPECT_LT(Distance(uniform.Point(t), out.curve->Value(t)), 1e-12);

  const auto periodic = GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp_Ax2(), 1));
  const Ref<Curve> in = FromOcct(periodic, {0, periodic->LastParameter()});
  const std::vector<double>& knots = As<CurveNurbs>(in.get())->knots;
  EXPECT_EQ(knots.front(), 0);
  EXPECT_EQ(knots.back(), periodic->LastParameter());
}

TEST(OcctCurveTest, FlatCurvesKeepTheirSide) {
  const Handle(Geom2d_Curve) clockwise = new Geom2d_Circle(gp_Ax2d({1, 2}, {0, 1}), 3, false);
  for (const Handle(Geom2d_Curve)& occt : {clockwise, Handle(Geom2d_Curve)(new Geom2d_OffsetCurve(clockwise, 1))}) {
    const Ref<Curve> curve = FromOcct(occt);
    EXPECT_TRUE(curve->is_2d);
    const OcctCurve2d back = ToOcct2d(*curve);
    for (double t : {0.0, 1.0, 4.0}) {
      EXPECT_LT(Distance(curve->Point(t), occt->Value(t)), 1e-12);
      EXPECT_LT(Distance(curve->Point(t), back.curve->Value(back.parameter(t))), 1e-12);
    }
  }
}

}  // namespace
}  // namespace kvn::kernel

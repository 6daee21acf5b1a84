// What becomes of bodies that files describe badly.
#include "kernel/bodies/complete_body.h"

#include <gmock/gmock.h>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <numbers>

#include "base/report.h"
#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {
namespace {

// Beyond its end a curve has no perpendicular to the point, but perhaps far away.
TEST(FootTest, MayBeAnEndOfTheCurve) {
  const Handle(Geom_Curve) hump = MakeCurve(3, {{0, 0, 0}, {3, 9, 0}, {7, 9, 0}, {10, 0, 0}}, {}, {{0, 1}, {4, 4}});
  EXPECT_EQ(FootOn(hump, {10.0001, -0.0003, 0}), 1);
  EXPECT_EQ(FootOn(hump, {-0.0001, -0.0003, 0}), 0);
  EXPECT_NEAR(FootOn(hump, hump->Value(0.3)), 0.3, 1e-9);
}

// A border with a thousand corners, far above a surface with thousands of poles.
TopoDS_Face HardFace() {
  constexpr int kCorners = 1000, kPoles = 60;
  std::vector<gp_Pnt> poles;
  for (int i = 0; i < kPoles * kPoles; ++i) poles.emplace_back(i / kPoles, i % kPoles, 0);
  const Knots knots = StandardKnots(KnotForm::kQuasiUniform, 1, kPoles);
  std::vector<TopoDS_Vertex> corners;
  for (int i = 0; i < kCorners; ++i) {
    const double angle = 2 * M_PI * i / kCorners;
    corners.push_back(MakeVertex({30 + 20 * std::cos(angle), 30 + 20 * std::sin(angle), 5}));
  }
  RawLoop loop;
  for (int i = 0; i < kCorners; ++i) {
    const TopoDS_Vertex &from = corners[i], &to = corners[(i + 1) % kCorners];
    loop.edges.push_back(MakeWholeEdge(MakePolyline({BRep_Tool::Pnt(from), BRep_Tool::Pnt(to)}), from, to));
  }
  return MakeFace(MakeSurface({1, 1}, poles, {}, kPoles, knots, knots), {loop});
}

// Of the circle of a bar, in metres: the other piece is nearly all of it.
TEST(EdgeTest, MayBeATinyPieceOfASmallCircle) {
  const Handle(Geom_Curve) circle = new Geom_Circle(gp::XOY(), 0.008);
  const double angle = 8e-6;
  const TopoDS_Vertex start = MakeVertex(circle->Value(0)), end = MakeVertex(circle->Value(angle));
  double from, to;
  BRep_Tool::Range(MakeEdge(circle, start, end), from, to);
  EXPECT_NEAR(to - from, angle, 1e-9);
  BRep_Tool::Range(MakeEdge(circle, end, start), from, to);
  EXPECT_NEAR(to - from, 2 * std::numbers::pi - angle, 1e-9);
}

// Some modellers let the ends miss each other by a hair.
TEST(EdgeTest, MayRunOverTheEndsOfItsCurve) {
  const Handle(Geom_Curve) round = MakeCurve(3, {{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {0, 1e-7, 0}}, {}, {{0, 1}, {4, 4}});
  double from, to;
  BRep_Tool::Range(MakeEdge(round, MakeVertex(round->Value(0.75)), MakeVertex(round->Value(0.25))), from, to);
  EXPECT_NEAR(to - from, 0.5, 1e-3);
}

TEST(CompleteBodyTest, HealingHasALimitThatIsTold) {
  static std::string told;
  SetReportSink([](Severity, const char*, const char* text) { told += text; });
  const TopoDS_Face face = HardFace();
  const CompleteBody body = Complete(face, 1e-5);
  SetReportSink(nullptr);
  EXPECT_THAT(told, testing::HasSubstr("Faces that would take too long to heal stay as they are: 1"));
  EXPECT_TRUE(body.shape.IsSame(face));
}

}  // namespace
}  // namespace kvn::kernel

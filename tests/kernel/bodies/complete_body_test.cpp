// What becomes of bodies that files describe badly.
#include "kernel/bodies/complete_body.h"

#include <gmock/gmock.h>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <numbers>

#include "base/report.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/healing.h"

namespace kvn::kernel {
namespace {

// Beyond its end a curve has no perpendicular to the point, but perhaps far away.
TEST(FootTest, MayBeAnEndOfTheCurve) {
  const Handle(Geom_Curve) hump = MakeCurve(3, {{0, 0, 0}, {3, 9, 0}, {7, 9, 0}, {10, 0, 0}}, {}, {{0, 1}, {4, 4}});
  EXPECT_EQ(FootOn(hump, {10.0001, -0.0003, 0}), 1);
  EXPECT_EQ(FootOn(hump, {-0.0001, -0.0003, 0}), 0);
  EXPECT_NEAR(FootOn(hump, hump->Value(0.3)), 0.3, 1e-9);
}

// A border far above its surface, which has that many poles along each side.
TopoDS_Face MisfitFace(int corner_count, int pole_count) {
  std::vector<gp_Pnt> poles;
  for (int i = 0; i < pole_count * pole_count; ++i) poles.emplace_back(i / pole_count, i % pole_count, 0);
  const Knots knots = StandardKnots(KnotForm::kQuasiUniform, 1, pole_count);
  std::vector<TopoDS_Vertex> corners;
  for (int i = 0; i < corner_count; ++i) {
    const double angle = 2 * M_PI * i / corner_count;
    corners.push_back(MakeVertex({30 + 20 * std::cos(angle), 30 + 20 * std::sin(angle), 5}));
  }
  RawLoop loop;
  for (int i = 0; i < corner_count; ++i) {
    const TopoDS_Vertex &from = corners[i], &to = corners[(i + 1) % corner_count];
    loop.edges.push_back(MakeWholeEdge(MakePolyline({BRep_Tool::Pnt(from), BRep_Tool::Pnt(to)}), from, to));
  }
  return MakeFace(MakeSurface({1, 1}, poles, {}, pole_count, knots, knots), {loop});
}

double AreaOfTriangles(const TopoDS_Shape& face) {
  TopLoc_Location place;
  const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(TopoDS::Face(face), place);
  double area = 0;
  for (int i = 1; !mesh.IsNull() && i <= mesh->NbTriangles(); ++i) {
    int a, b, c;
    mesh->Triangle(i).Get(a, b, c);
    area += gp_Vec(mesh->Node(a), mesh->Node(b)).Crossed(gp_Vec(mesh->Node(a), mesh->Node(c))).Z() / 2;
  }
  return area;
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

class HealingTest : public testing::Test {
 protected:
  HealingTest() {
    told_.clear();
    SetReportSink([](Severity, const char*, const char* text) { told_.push_back(text); });
  }
  ~HealingTest() override { SetReportSink(nullptr); }
  static inline std::vector<std::string> told_;
};

TEST_F(HealingTest, LeavesTrianglesWhereItWouldTakeTooLong) {
  const CompleteBody body = Complete(MisfitFace(1000, 60), 1e-5);
  EXPECT_THAT(told_, testing::Contains("Faces that would take too long to heal are built of triangles only: 1"));
  EXPECT_NEAR(AreaOfTriangles(body.shape), M_PI * 20 * 20, 0.1);
}

// A small file can hold thousands of them.
TEST_F(HealingTest, HasOneLimitForAllBodiesOfALoad) {
  constexpr int kBodies = 300;
  const SharedHealing healing;
  int meshed = 0;
  for (int i = 0; i < kBodies; ++i) meshed += AreaOfTriangles(Complete(MisfitFace(4, 4), 1e-5).shape) > 0;
  EXPECT_GT(meshed, 0);
  EXPECT_LT(meshed, kBodies);
  told_.clear();
  healing.ReportRest();
  EXPECT_THAT(told_, testing::ElementsAre(testing::EndsWith("triangles only: " + std::to_string(meshed))));
}

}  // namespace
}  // namespace kvn::kernel

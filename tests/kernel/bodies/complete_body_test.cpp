// What becomes of bodies that files describe badly.
#include "kernel/bodies/complete_body.h"

#include <gmock/gmock.h>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Plane.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <ctime>
#include <numbers>

#include "base/report.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/healing.h"
#include "kernel/bodies/loop_maker.h"

namespace kvn::kernel {
namespace {

// Splines joined by others: the knot there has one pole too many, and the next piece begins where the last one ended.
TEST(SplineTest, PolesMayBeThereTwice) {
  // At degree 1 the inner knot of multiplicity 2 cuts the spline in two: 6 knots in all less 2
  // make 4 poles, of which the middle two are the same place.
  const Knots joined{{0, 1, 3}, {2, 2, 2}}, plain{{0, 1}, {2, 2}};
  const std::vector<gp_Pnt> bent{{0, 0, 0}, {0, 2, 0}, {0, 2, 1e-5}, {0, 2, 4},
                                 {9, 0, 0}, {9, 2, 0}, {9, 2, 0},    {9, 2, 4}};
  // Poles are listed with v running fastest: 2 rows, each with 4 poles along v. In the first row
  // the doubled poles are 1e-5 apart, which still has to pass for one place.
  const Handle(Geom_Surface) surface = MakeSurface({1, 1}, bent, {}, 2, plain, joined);
  EXPECT_LT(surface->Value(0.5, 0.5).Distance({4.5, 1, 0}), 1e-4);
  EXPECT_LT(surface->Value(0.5, 2).Distance({4.5, 2, 2}), 1e-4);
  // Here the two middle poles are 1 apart, a real gap that can't be closed by dropping one of
  // them.
  EXPECT_THROW(MakeCurve(1, {{0, 0, 0}, {0, 2, 0}, {0, 3, 0}, {0, 3, 4}}, {}, joined), Unreadable);
}

TEST(LoopTest, CornersAreBetweenEdges) {
  // Five points, since the first is repeated to close the square; the single curve has to be cut
  // at its corners into four edges.
  const Handle(Geom_Curve) square = MakePolyline({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}});
  EXPECT_EQ(LoopOf({square}).edges.size(), 4u);
}

// Beyond its end a curve has no perpendicular to the point, but perhaps far away.
TEST(FootTest, MayBeAnEndOfTheCurve) {
  const Handle(Geom_Curve) hump = MakeCurve(3, {{0, 0, 0}, {3, 9, 0}, {7, 9, 0}, {10, 0, 0}}, {}, {{0, 1}, {4, 4}});
  // The curve leaves its end in the direction (3, -9), and the point lies just that way beyond it.
  // The answer must be exactly the end of the range, hence no tolerance.
  EXPECT_EQ(FootOn(hump, {10.0001, -0.0003, 0}), 1);
  EXPECT_EQ(FootOn(hump, {-0.0001, -0.0003, 0}), 0);
  EXPECT_NEAR(FootOn(hump, hump->Value(0.3)), 0.3, 1e-9);
}

// Where a nearly parallel plane cuts a cylinder.
TEST(FootTest, LiesBesideThePointOnASlimEllipse) {
  const Handle(Geom_Curve) ellipse = new Geom_Ellipse(gp_Ax2({}, {0, 0, 1}), 5800, 3.3);
  const gp_Pnt on_curve = ellipse->Value(2.1062);
  // Here the ellipse moves about 4990 along x but only 1.7 along y per unit of parameter, so a
  // shift of 0.001 in y hardly moves the foot.
  EXPECT_NEAR(FootOn(ellipse, on_curve.Translated({0, 0.001, 0})), 2.1062, 1e-8);
}

// Each of them has the colour of the face.
TEST(HealedFaceTest, MayBeSeveral) {
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer face(BRepPrimAPI_MakeBox(1, 1, 1).Shape(), TopAbs_FACE); face.More(); face.Next())
    faces.push_back(TopoDS::Face(face.Current()));
  TopoDS_Shell pieces;
  BRep_Builder().MakeShell(pieces);
  BRep_Builder().Add(pieces, faces[1]), BRep_Builder().Add(pieces, faces[2]);
  CompleteBody body{.shape = pieces, .replaced = new ShapeBuild_ReShape, .cuts = {}};
  // One face gives way to a shell of two. FacesFor has to open the shell and return its faces in
  // their order.
  body.replaced->Replace(faces[0], pieces);
  const std::vector<TopoDS_Face> now = body.FacesFor(faces[0]);
  ASSERT_EQ(now.size(), 2);
  EXPECT_TRUE(now[0].IsSame(faces[1]) && now[1].IsSame(faces[2]));
}

// A border far above its surface, which has that many poles along each side.
TopoDS_Face MisfitFace(int corner_count, int pole_count) {
  std::vector<gp_Pnt> poles;
  // A flat grid with spacing 1 at height 0: with 60 poles a side it reaches from 0 to 59, with 4
  // only from 0 to 3.
  for (int i = 0; i < pole_count * pole_count; ++i) poles.emplace_back(i / pole_count, i % pole_count, 0);
  const Knots knots = StandardKnots(KnotForm::kQuasiUniform, 1, pole_count);
  std::vector<TopoDS_Vertex> corners;
  for (int i = 0; i < corner_count; ++i) {
    const double angle = 2 * M_PI * i / corner_count;
    // Corners lie on a circle of radius 20 around (30, 30), 5 above the grid. Seen from above they
    // are inside the grid of 60 poles, but completely outside that of 4.
    corners.push_back(MakeVertex({30 + 20 * std::cos(angle), 30 + 20 * std::sin(angle), 5}));
  }
  RawLoop loop;
  for (int i = 0; i < corner_count; ++i) {
    // Neighbouring edges share the same vertex, and the remainder leads the last edge back to the
    // first corner.
    const TopoDS_Vertex &from = corners[i], &to = corners[(i + 1) % corner_count];
    loop.edges.push_back(MakeWholeEdge(MakePolyline({BRep_Tool::Pnt(from), BRep_Tool::Pnt(to)}), from, to));
  }
  return MakeFace(MakeSurface({1, 1}, poles, {}, pole_count, knots, knots), {loop});
}

// Adds up half the cross product of two sides of each triangle, of which z counts, so triangles
// that face down are subtracted. A face without triangles has area 0. The shape must be a face, as
// the cast refuses other kinds.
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
  // An arc of 8e-6 * 0.008 = 6.4e-8, shorter than the 1e-7 within which Open CASCADE usually takes
  // two points for one. The ends must not be mistaken for a full circle.
  const double angle = 8e-6;
  const TopoDS_Vertex start = MakeVertex(circle->Value(0)), end = MakeVertex(circle->Value(angle));
  double from, to;
  BRep_Tool::Range(MakeEdge(circle, start, end), from, to);
  EXPECT_NEAR(to - from, angle, 1e-9);
  // With the ends swapped the edge goes the other way round, from 8e-6 on over the seam to 2 pi.
  BRep_Tool::Range(MakeEdge(circle, end, start), from, to);
  EXPECT_NEAR(to - from, 2 * std::numbers::pi - angle, 1e-9);
}

// Some modellers let the ends miss each other by a hair.
TEST(EdgeTest, MayRunOverTheEndsOfItsCurve) {
  const Handle(Geom_Curve) round = MakeCurve(3, {{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {0, 1e-7, 0}}, {}, {{0, 1}, {4, 4}});
  double from, to;
  // Starts at 0.75 and ends at 0.25, so it crosses the place where the curve closes to within
  // 1e-7: 0.25 up to the end and 0.25 from the beginning.
  BRep_Tool::Range(MakeEdge(round, MakeVertex(round->Value(0.75)), MakeVertex(round->Value(0.25))), from, to);
  EXPECT_NEAR(to - from, 0.5, 1e-3);
}

// The sink captures nothing, so the texts are kept in a static member. That outlives each test,
// which is why the constructor empties it.
class ReportTest : public testing::Test {
 protected:
  ReportTest() {
    told_.clear();
    SetReportSink([](Severity, const char*, const char* text) { told_.push_back(text); });
  }
  ~ReportTest() override { SetReportSink(nullptr); }
  static inline std::vector<std::string> told_;
};

using HealingTest = ReportTest;

TEST_F(HealingTest, LeavesTrianglesWhereItWouldTakeTooLong) {
  const CompleteBody body = Complete(MisfitFace(1000, 60), 1e-5);
  EXPECT_THAT(told_, testing::Contains("Faces that would take too long to heal are built of triangles only: 1"));
  // The polygon with 1000 corners is only about 0.008 smaller than the circle, far less than the
  // 0.1 allowed.
  EXPECT_NEAR(AreaOfTriangles(body.shape), M_PI * 20 * 20, 0.1);
}

TEST_F(HealingTest, KeepsAFaceForThoseThatShowNothing) {
  const TopoDS_Face face = MisfitFace(12'000, 4);
  const CompleteBody body = Complete(face, 1e-5);
  EXPECT_THAT(told_, testing::Contains("Faces that would take too long to heal are left out: 1"));
  // Although the face is left out, whoever asks for its replacement must still be given a face,
  // not nothing.
  EXPECT_EQ(body.replaced->Apply(face).ShapeType(), TopAbs_FACE);
}

// A damaged spline led so far away that healing followed it for minutes.
TEST_F(HealingTest, DoesNotFollowEdgesThatLeadFarAway) {
  const TopoDS_Face face = MisfitFace(4, 4);
  // The edge shares its data with the one in the face, so the tolerance of 1e9 reaches the face
  // too. With 4 corners and 4 poles a side, size can't be the reason for giving up.
  BRep_Builder().UpdateEdge(TopoDS::Edge(TopExp_Explorer(face, TopAbs_EDGE).Current()), 1e9);
  Complete(face, 1e-5);
  EXPECT_THAT(told_, testing::Contains("Faces that would take too long to heal are left out: 1"));
}

// A small file can hold thousands of them.
TEST_F(HealingTest, HasOneLimitForAllBodiesOfALoad) {
  constexpr int kBodies = 300;
  // Has to live through the whole loop, for it is what makes the bodies share one limit.
  const SharedHealing healing;
  int meshed = 0;
  // Counts the bodies that have triangles. Some must have them and some not, so the limit is
  // reached neither at once nor never.
  for (int i = 0; i < kBodies; ++i) meshed += AreaOfTriangles(Complete(MisfitFace(4, 4), 1e-5).shape) > 0;
  EXPECT_GT(meshed, 0);
  EXPECT_LT(meshed, kBodies);
  // Drops what was told during the loop; exactly one message with the full count may follow.
  told_.clear();
  healing.ReportRest();
  EXPECT_THAT(told_, testing::ElementsAre(testing::EndsWith("triangles only: " + std::to_string(meshed))));
}

// Borders with thousands of edges, which may take no more than a moment.
class LongBorderTest : public ReportTest {
 protected:
  // Sets where the next edge begins without adding one.
  TopoDS_Vertex To(const gp_Pnt& point) { return last_ = MakeVertex(point); }
  void Go(const TopoDS_Vertex& to) {
    const gp_Pnt from = BRep_Tool::Pnt(last_);
    const TopoDS_Vertex start = last_;
    border_.edges.push_back(MakeWholeEdge(MakePolyline({from, BRep_Tool::Pnt(to)}), start, to));
    last_ = to;
  }
  // Runs counterclockwise about the axis, on a radius of 10, from the last vertex to the given
  // one.
  void Arc(const gp_Ax2& axis, const TopoDS_Vertex& to) {
    border_.edges.push_back(MakeEdge(new Geom_Circle(axis, 10), last_, to));
    last_ = to;
  }
  void ExpectSoonDone(const Handle(Geom_Surface)& surface) {
    // Processor time, not time on the wall, so a busy machine matters less. The check for reports
    // makes sure that the speed doesn't come from giving up.
    const std::clock_t start = std::clock();
    Complete(MakeFace(surface, {border_}), 1e-5);
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC);
    EXPECT_THAT(told_, testing::IsEmpty());
  }

  TopoDS_Vertex last_;
  RawLoop border_;
};

TEST_F(LongBorderTest, ComesBackToOneCornerAgainAndAgain) {
  constexpr int kHoles = 4000;
  const TopoDS_Vertex corner = To({0, 0, 0});
  for (const gp_Pnt& p : {gp_Pnt(10, 0, 0), gp_Pnt(10, 10, 0), gp_Pnt(0, 10, 0)}) Go(MakeVertex(p));
  Go(corner);
  for (int i = 0; i < kHoles; ++i) {
    // Slits start 1/4000 apart and are half as wide, so they don't touch each other. Angles from
    // 0.1 to 1.1 keep them inside the square.
    const double angle = 0.1 + i / double(kHoles), width = 0.5 / kHoles;
    // The far corner comes first, so each slit runs clockwise, against the square, and is a hole.
    // All return to the same vertex.
    Go(MakeVertex({5 * std::cos(angle + width), 5 * std::sin(angle + width), 0}));
    Go(MakeVertex({5 * std::cos(angle), 5 * std::sin(angle), 0}));
    Go(corner);
  }
  ExpectSoonDone(new Geom_Plane(gp::XOY()));
}

TEST_F(LongBorderTest, GoesThereAndBack) {
  constexpr int kPieces = 3000;
  const gp_Ax2 low = gp::XOY(), high(gp_Pnt(0, 0, kPieces + 1), gp::DZ(), gp::DX());
  const TopoDS_Vertex start = To({10, 0, 0});
  Arc(low, MakeVertex({0, 10, 0}));
  for (int i = 1; i <= kPieces; ++i) Go(MakeVertex({0, 10, double(i)}));
  // Walks back down the 3000 straight edges, the last one first, and stops before edge 0, the arc.
  // The start index is fixed before the vector grows.
  for (size_t i = border_.edges.size() - 1; i > 0; --i)
    border_.edges.push_back(TopoDS::Edge(border_.edges[i].Reversed()));
  last_ = TopExp::LastVertex(border_.edges[0]);
  Arc(low, MakeVertex({-10, 0, 0}));
  Go(MakeVertex({-10, 0, kPieces + 1}));
  const TopoDS_Vertex top = last_;
  // An arc can only be made counterclockwise, but the border has to come back the other way. So it
  // is built from this end to the top vertex and then reversed.
  To({10, 0, kPieces + 1});
  const TopoDS_Vertex back = last_;
  Arc(high, top);
  border_.edges.back().Reverse();
  last_ = back;
  Go(start);
  ExpectSoonDone(new Geom_CylindricalSurface(gp::XOY(), 10));
}

}  // namespace
}  // namespace kvn::kernel

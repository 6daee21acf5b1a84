// Shapes become graphs and shapes again without loss.
#include "kernel/topology/shape.h"

#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>

#include <functional>
#include <numbers>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/geometry/error.h"
#include "kernel/geometry/surface_query.h"
#include "kernel/thread_face.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/surface_between.h"

namespace kvn::kernel {
namespace {

TopoDS_Shape FilletedBox() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(30, 20, 10).Shape();
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) rounding.Add(2, TopoDS::Edge(edge.Current()));
  return rounding.Shape();
}

TopoDS_Shape DrilledBox() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(30, 20, 10).Shape();
  const gp_Ax2 axis(gp_Pnt(12, 10, -5), gp::DZ());
  return BRepAlgoAPI_Cut(box, BRepPrimAPI_MakeCylinder(axis, 4, 30).Shape()).Shape();
}

TopoDS_Shape HollowSphere() {
  return BRepAlgoAPI_Cut(BRepPrimAPI_MakeSphere(10).Shape(), BRepPrimAPI_MakeSphere(7).Shape()).Shape();
}

TopoDS_Shape OpenBox() {
  TopoDS_Shell shell;
  BRep_Builder builder;
  builder.MakeShell(shell);
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(30, 20, 10).Shape();
  TopExp_Explorer face(box, TopAbs_FACE);
  for (face.Next(); face.More(); face.Next()) builder.Add(shell, face.Current());
  return shell;
}

// Tubes that are splines round the axis, or made from such.
Handle(Geom_Surface) SplineTube(double radius) {
  const Handle(Geom_Surface) tube =
      new Geom_RectangularTrimmedSurface(new Geom_CylindricalSurface(gp::XOY(), radius), 0.0, 5.0, false);
  return GeomConvert::SurfaceToBSplineSurface(tube);
}
Handle(Geom_Surface) OffsetTube(double radius) { return new Geom_OffsetSurface(SplineTube(radius - 1), 1); }
Handle(Geom_Surface) ExtrudedTube(double radius) {
  return new Geom_SurfaceOfLinearExtrusion(GeomConvert::CurveToBSplineCurve(new Geom_Circle(gp::XOY(), radius)),
                                           gp::DZ());
}

// With a line across it that bounds nothing.
TopoDS_Shape ScoredFace() {
  const TopoDS_Face bottom = BRepBuilderAPI_MakeFace(gp_Pln(gp::Origin(), gp::DZ()), 0, 30, 0, 20).Face();
  const TopoDS_Edge score = BRepBuilderAPI_MakeEdge(gp_Pnt(5, 5, 0), gp_Pnt(25, 5, 0)).Edge();
  const TopoDS_Wire wire = BRepBuilderAPI_MakeWire(score);
  TopoDS_Face scored = TopoDS::Face(bottom.EmptyCopied());
  BRep_Builder builder;
  for (TopoDS_Iterator loop(bottom); loop.More(); loop.Next()) builder.Add(scored, loop.Value());
  builder.Add(scored, wire.Oriented(TopAbs_INTERNAL));
  return scored;
}

// The same drilled box twice, once turned, and a single face.
TopoDS_Shape PlacedParts() {
  TopoDS_Compound parts;
  BRep_Builder builder;
  builder.MakeCompound(parts);
  gp_Trsf placement;
  placement.SetRotation(gp_Ax1(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 1)), 0.7);
  const TopoDS_Shape part = DrilledBox();
  builder.Add(parts, part);
  builder.Add(parts, part.Located(placement));
  builder.Add(parts, TopExp_Explorer(BRepPrimAPI_MakeCylinder(3, 4).Shape(), TopAbs_FACE).Current());
  return parts;
}

struct Measures {
  double volume, area, length;
  int solids = 0, shells = 0, faces = 0, edges = 0, vertices = 0;

  explicit Measures(const TopoDS_Shape& shape) {
    GProp_GProps properties;
    BRepGProp::VolumeProperties(shape, properties);
    volume = properties.Mass();
    BRepGProp::SurfaceProperties(shape, properties);
    area = properties.Mass();
    BRepGProp::LinearProperties(shape, properties);
    length = properties.Mass();
    for (TopExp_Explorer item(shape, TopAbs_SOLID); item.More(); item.Next()) ++solids;
    for (TopExp_Explorer item(shape, TopAbs_SHELL); item.More(); item.Next()) ++shells;
    for (TopExp_Explorer item(shape, TopAbs_FACE); item.More(); item.Next()) ++faces;
    for (TopExp_Explorer item(shape, TopAbs_EDGE); item.More(); item.Next()) ++edges;
    for (TopExp_Explorer item(shape, TopAbs_VERTEX); item.More(); item.Next()) ++vertices;
  }
};

void ExpectSame(const TopoDS_Shape& a, const TopoDS_Shape& b) {
  const Measures expected(a), found(b);
  EXPECT_NEAR(found.volume, expected.volume, 1e-6 * std::abs(expected.volume) + 1e-9);
  EXPECT_NEAR(found.area, expected.area, 1e-6 * expected.area);
  EXPECT_NEAR(found.length, expected.length, 1e-6 * expected.length);
  EXPECT_EQ(found.solids, expected.solids);
  EXPECT_EQ(found.shells, expected.shells);
  EXPECT_EQ(found.faces, expected.faces);
  EXPECT_EQ(found.edges, expected.edges);
  EXPECT_EQ(found.vertices, expected.vertices);
}

struct Sample {
  const char* name;
  std::function<TopoDS_Shape()> make;
};
class RoundTripTest : public testing::TestWithParam<Sample> {};

TEST_P(RoundTripTest, IsTheSameStretchedAndBack) {
  const TopoDS_Shape shape = GetParam().make();
  const Matrix4x4 stretching({1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, 1});
  const Matrix4x4 shearing({-1, 0, 0, 0, 0.5, 1, 0, 0, 0, 0.3, 2, 0, 0, 0, 0, 1});
  for (const Matrix4x4& matrix : {stretching, shearing}) {
    const TopoDS_Shape placed = Placed(shape, matrix);
    EXPECT_EQ(BRepCheck_Analyzer(placed).IsValid(), BRepCheck_Analyzer(shape).IsValid());
    const double volume = Measures(shape).volume * std::abs(matrix.Determinant());
    EXPECT_NEAR(Measures(placed).volume, volume, 1e-5 * std::abs(volume));
    ExpectSame(shape, Placed(placed, matrix.Inverse()));
  }
}

TEST_P(RoundTripTest, KeepsTheShape) {
  const TopoDS_Shape shape = GetParam().make();
  const Ref<BrepData> body = FromShape(shape);
  EXPECT_TRUE(ShapeOf(*body).IsSame(shape)) << "nothing has asked for the graph yet";
  const size_t faces = MapOf(*body)->faces.Extent(), edges = MapOf(*body)->edges.Extent();
  std::vector<double> areas;
  for (const TopoDS_Face& face : FacesOf(*body)) areas.push_back(Measures(face).area);

  EXPECT_EQ(body->Faces().size(), faces);
  EXPECT_EQ(body->Edges().size(), edges);
  const TopoDS_Shape again = ShapeOf(*body);
  EXPECT_FALSE(again.IsSame(shape));
  ExpectSame(shape, again);
  EXPECT_TRUE(BRepCheck_Analyzer(again).IsValid());
  const std::vector<TopoDS_Face> made = FacesOf(*body);
  ASSERT_EQ(made.size(), areas.size());
  for (size_t i = 0; i < made.size(); ++i) EXPECT_NEAR(Measures(made[i]).area, areas[i], 1e-6 * areas[i]) << i;

  BRepMesh_IncrementalMesh(again, 0.05);
  TopLoc_Location location;
  for (const TopoDS_Face& face : made) EXPECT_FALSE(BRep_Tool::Triangulation(face, location).IsNull());

  ExpectSame(shape, ShapeOf(*Copied(*body)));
}

INSTANTIATE_TEST_SUITE_P(Samples, RoundTripTest,
                         testing::Values(Sample{"Box", [] { return BRepPrimAPI_MakeBox(1, 2, 3).Shape(); }},
                                         Sample{"Cylinder", [] { return BRepPrimAPI_MakeCylinder(2, 5).Shape(); }},
                                         Sample{"Cone", [] { return BRepPrimAPI_MakeCone(2, 0, 5).Shape(); }},
                                         Sample{"Sphere", [] { return BRepPrimAPI_MakeSphere(2).Shape(); }},
                                         Sample{"Torus", [] { return BRepPrimAPI_MakeTorus(5, 1).Shape(); }},
                                         Sample{"FilletedBox", FilletedBox}, Sample{"DrilledBox", DrilledBox},
                                         Sample{"HollowSphere", HollowSphere}, Sample{"ScoredFace", ScoredFace},
                                         Sample{"OpenBox", OpenBox}, Sample{"PlacedParts", PlacedParts}),
                         [](const auto& info) { return std::string(info.param.name); });

// Faces go the whole way round, and begin somewhere on the spline.
TEST(ShapeTest, StretchedThreadsGoRoundAsOften) {
  const TopoDS_Shape thread = ThreadFace(), longer = Placed(thread, Matrix4x4(Placement(), {1, 1, 3}));
  EXPECT_TRUE(BRepCheck_Analyzer(longer).IsValid());
  EXPECT_NEAR(Measures(longer).area, 3 * Measures(thread).area, 1e-4);
}

// Faces of damaged bodies may have nothing else. Scaling them was a crash.
TEST(ShapeTest, TrianglesAreScaledToo) {
  const std::vector<gp_Vec3f> normals(3, gp_Vec3f(0, 0, 1));
  const TopoDS_Face face = MakeMeshFace({{0, 0, 1}, {1, 0, 1}, {0, 1, 1}}, {Poly_Triangle(1, 2, 3)}, normals);
  for (const Vec3 scale : {Vec3{2, 2, 2}, {1, 2, 3}, {-1, 1, 1}, {1, 1, -2}}) {
    const TopoDS_Face scaled = TopoDS::Face(Placed(face, Matrix4x4(Placement(), scale)));
    TopLoc_Location place;
    const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(scaled, place);
    ASSERT_FALSE(mesh.IsNull());
    int a, b, c;
    mesh->Triangle(1).Get(a, b, c);
    const gp_Vec side(mesh->Node(a), mesh->Node(b)), other(mesh->Node(a), mesh->Node(c));
    EXPECT_NEAR(side.Crossed(other).Z(), std::abs(scale.x * scale.y) * std::copysign(1, scale.z), 1e-12);
    EXPECT_EQ(mesh->Normal(1).Z(), std::copysign(1, scale.z));
    EXPECT_EQ(mesh->Node(1).Z(), scale.z);
  }
}

TEST(ShapeTest, PeriodicSplinesOpenBesideTheirFaces) {
  for (const auto tube : {SplineTube, OffsetTube, ExtrudedTube}) {
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(tube(3), 2 * M_PI / 3, 8 * M_PI / 3, 0, 5, 1e-7);
    const Ref<BrepData> body = FromShape(face);
    SCOPED_TRACE(BRep_Tool::Surface(face)->DynamicType()->Name());
    ASSERT_EQ(body->Faces().size(), 1u);
    const Measures measures(ShapeOf(*body));
    EXPECT_NEAR(measures.area, 30 * M_PI, 0.5);
    EXPECT_NEAR(measures.length, Measures(face).length, 0.1);
  }
}

// A fillet around a pin on a plate, once as a torus and once as the way of a ball.
TEST(ShapeTest, FilletsOfRollingBallsAreWhole) {
  const TopoDS_Shape sharp = BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(gp_Pnt(-10, -10, -5), 20, 20, 5).Shape(),
                                              BRepPrimAPI_MakeCylinder(5, 10).Shape())
                                 .Shape();
  BRepFilletAPI_MakeFillet rounding(sharp);
  for (TopExp_Explorer edges(sharp, TopAbs_EDGE); edges.More(); edges.Next()) {
    const BRepAdaptor_Curve curve(TopoDS::Edge(edges.Current()));
    if (curve.GetType() != GeomAbs_Circle || curve.Circle().Location().Z() > 1 || rounding.NbContours()) continue;
    rounding.Add(1, TopoDS::Edge(edges.Current()));
  }
  const Ref<BrepData> body = FromShape(rounding.Shape());
  const Measures expected(ShapeOf(*body));
  const auto faces = body->Faces();
  const auto face = std::ranges::find_if(faces, [](const Face* face) { return Is<SurfaceTorus>(face->surface()); });
  ASSERT_NE(face, faces.end());
  auto ball = Make<SurfaceBlend02>();
  auto plate = Make<SurfacePlane>();
  plate->Trim({{-10, 10}, {-10, 10}});
  auto pin = Make<SurfaceCylinder>();
  pin->radius = 5;
  pin->Trim({{0, 2 * M_PI}, {0, 10}});
  auto centre = Make<CurveCircle>();
  centre->radius = 6;
  centre->set_frame({{{0, 0, 1}}, {1, 1, 1}});
  centre->TrimToDefinition();
  ball->parts = {plate, nullptr, pin, nullptr, centre, nullptr, nullptr};
  ball->radius1 = ball->radius2 = 1;
  ball->Trim({{0, 2 * M_PI}, {0, 1}});
  (*face)->SetSurface(ball.get());
  const Measures found(ShapeOf(*body));
  EXPECT_NEAR(found.area, expected.area, 0.01);
  EXPECT_NEAR(found.volume, expected.volume, 0.01);
}

TEST(ShapeTest, BoxesAreExact) {
  gp_Trsf turn;
  turn.SetRotation(gp_Ax1(gp_Pnt(0, 0, 0), gp_Dir(1, 2, 3)), 1);
  const gp_Dir axis = gp_Dir(0, 0, 1).Transformed(turn);
  const double across = std::sqrt(1 - axis.X() * axis.X());
  const struct {
    const char* name;
    TopoDS_Shape shape;
    double x;  // half its width
  } cases[] = {{"sphere", BRepPrimAPI_MakeSphere(2).Shape(), 2},
               {"torus", BRepPrimAPI_MakeTorus(5, 1).Shape(), 5 * across + 1},
               {"cylinder", BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(0, 0, -4), gp::DZ()), 3, 8).Shape(),
                3 * across + 4 * std::abs(axis.X())}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const TopoDS_Shape turned = test.shape.Moved(turn);
    for (const TopoDS_Shape& shape : {turned, BRepBuilderAPI_NurbsConvert(turned, true).Shape()}) {
      const Box box = FromShape(shape)->BoundingBox().value();
      EXPECT_NEAR(box.max.x, test.x, 1e-7);
      EXPECT_NEAR(box.min.x, -test.x, 1e-7);
    }
  }
  // Of the sphere, only an eighth is there.
  const TopoDS_Shape eighth =
      BRepAlgoAPI_Common(BRepPrimAPI_MakeSphere(2).Shape(), BRepPrimAPI_MakeBox(3, 3, 3).Shape()).Shape();
  EXPECT_NEAR(FromShape(eighth)->BoundingBox()->min.x, 0, 1e-9);
}

TEST(ShapeTest, RoughBoxesDontFollowPolesFarOutside) {
  constexpr double kFar = 1000;
  TColgp_Array2OfPnt poles(1, 2, 1, 2);
  for (const int i : {1, 2})
    for (const int k : {1, 2}) poles(i, k) = gp_Pnt(i == 1 ? 0 : kFar, k == 1 ? 0 : kFar, 0);
  const TopoDS_Shape corner = BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 0, 0.01, 0, 0.01, 1e-7).Shape();
  EXPECT_LT(RoughBoxOf(*FromShape(corner))->Diagonal(), 1.2 * std::hypot(10, 10));
}

TEST(ShapeTest, LongBordersAreNotFilled) {
  const auto border = [](gp_Pnt from, gp_Pnt to) {  // all poles on a line
    constexpr int kPoles = 150;
    TColgp_Array1OfPnt poles(1, kPoles);
    TColStd_Array1OfReal knots(1, kPoles);
    TColStd_Array1OfInteger times(1, kPoles);
    times.Init(1), times(1) = times(kPoles) = 2;
    for (int i = 1; i <= kPoles; ++i)
      poles(i) = from.Translated(gp_Vec(from, to) * (double(i - 1) / (kPoles - 1))), knots(i) = i;
    return Handle(Geom_Curve)(new Geom_BSplineCurve(poles, knots, times, 1));
  };
  const gp_Pnt a(0, 0, 0), b(10, 0, 0), c(10, 10, 0);
  EXPECT_THROW(SurfaceBetween({border(a, b), border(b, c), border(c, a)}), GeometryError);
}

TEST(ShapeTest, BordersThatLeadFarAwayAreNotFilled) {
  const std::vector<gp_Pnt> corners{{0, 0, 0}, {10, 0, 0}, {14, 6, 0}, {5, 12, 0}, {-4, 6, 0}};
  for (const bool is_stray : {false, true}) {
    std::vector<Handle(Geom_Curve)> borders;
    for (size_t i = 0; i < corners.size(); ++i) {
      TColgp_Array1OfPnt poles(1, 3);
      poles(1) = corners[i], poles(3) = corners[(i + 1) % corners.size()];
      poles(2) = is_stray && i == 0 ? gp_Pnt(5, -1e7, 0) : gp_Pnt((poles(1).XYZ() + poles(3).XYZ()) / 2);
      borders.push_back(new Geom_BezierCurve(poles));
    }
    if (is_stray) EXPECT_THROW(SurfaceBetween(borders), GeometryError);
    else EXPECT_FALSE(SurfaceBetween(borders).IsNull());
  }
}

// Each side of a heptagon rises or sinks. Where they do so much, what is filled between them reaches three times as far.
TEST(ShapeTest, SurfacesStayNearTheirBorders) {
  constexpr int kCorners = 7;
  const auto corner = [](int i) {
    const double angle = 2 * std::numbers::pi * i / kCorners;
    return gp_XYZ(10 * std::cos(angle), 10 * std::sin(angle), 0);
  };
  for (const double height : {5., 10.}) {
    std::vector<Handle(Geom_Curve)> borders;
    for (int i = 0; i < kCorners; ++i) {
      const gp_XYZ from = corner(i), to = corner((i + 1) % kCorners), up(0, 0, i % 2 ? height : -height);
      TColgp_Array1OfPnt poles(1, 4);
      poles(1) = from, poles(2) = from * 0.67 + to * 0.33 + up, poles(3) = from * 0.33 + to * 0.67 + up, poles(4) = to;
      borders.push_back(new Geom_BezierCurve(poles));
    }
    if (height > 5) EXPECT_THROW(SurfaceBetween(borders), GeometryError);
    else EXPECT_FALSE(SurfaceBetween(borders).IsNull());
  }
}

// As a damaged file has them.
TEST(ShapeTest, BordersWithoutLengthDontCount) {
  const std::pair<gp_Pnt, gp_Pnt> ends[] = {{{13.8, 25, 9.5}, {5, 25, 9.5}},
                                            {{5, 25, 9.5}, {5, 5.15, 9.5}},
                                            {{5, 5.15, 9.5}, {5, -5.15, 9.5}},
                                            {{5, -5.15, 9.5}, {5, -25, 9.5}},
                                            {{13.8, -24.9977, 9.5}, {13.8, -24.9977, 9.5 + 2e-7}},
                                            {{13.8, -25, 9.5}, {13.8, 25, 9.5}}};
  std::vector<Handle(Geom_Curve)> borders;
  for (const auto& [from, to] : ends)
    borders.push_back(new Geom_TrimmedCurve(new Geom_Line(from, gp_Vec(from, to)), 0, from.Distance(to)));
  EXPECT_FALSE(SurfaceBetween(borders).IsNull());
}

TEST(ShapeTest, HundredsOfBordersAreNotFilled) {
  constexpr int kBorders = 360;
  const auto corner = [](int i) {
    const double angle = 2 * std::numbers::pi * (i % kBorders) / kBorders;
    return gp_Pnt(10 * std::cos(angle), 10 * std::sin(angle), i % 2);
  };
  std::vector<Handle(Geom_Curve)> borders;
  for (int i = 0; i < kBorders; ++i) {
    TColgp_Array1OfPnt poles(1, 2);
    poles(1) = corner(i), poles(2) = corner(i + 1);
    borders.push_back(new Geom_BezierCurve(poles));
  }
  EXPECT_THROW(SurfaceBetween(borders), GeometryError);
}

TEST(ShapeTest, SurfacesReachAsFarAsTheirFaces) {
  const auto body = FromShape(DrilledBox());
  for (const Face* face : body->Faces()) {
    const Domain& domain = face->surface()->domain();
    EXPECT_LT(domain.u.Length(), 31) << "box of 30 by 20 by 10";
    EXPECT_LT(domain.v.Length(), 31);
    for (const auto& coedge : face->loops()[face->outer_loop]->coedges())
      EXPECT_LT(Project(*face->surface(), coedge->Start()->Point()).front().distance, 1e-6);
  }
}

TEST(ShapeTest, TheOuterLoopIsFound) {
  // A thin ring, whose loops are nearly of one size.
  const TopoDS_Shape ring =
      BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(10, 1).Shape(), BRepPrimAPI_MakeCylinder(9.99, 1).Shape()).Shape();
  int flat = 0;
  const auto body = FromShape(ring);
  for (const Face* face : body->Faces()) {
    if (!Is<SurfacePlane>(face->surface())) continue;
    ++flat;
    const Vec3 start = face->loops()[face->outer_loop]->coedges()[0]->Start()->Point();
    EXPECT_NEAR(std::hypot(start.x, start.y), 10, 1e-6);
  }
  EXPECT_EQ(flat, 2);
}

TEST(ShapeTest, EdgesEndAtTheirVertices) {
  const auto curve = MakePolyline({{0, 0, 0}, {1, 0, 0}});
  const struct {
    gp_Pnt end;
    double length;
  } cases[] = {{{0.96, 0, 0}, 0.96}, {{1.001, 0, 0}, 1}, {{1, 0.001, 0}, 1}};
  for (const auto& [end, length] : cases) {
    double first, last;
    const TopoDS_Edge edge = MakeEdge(curve, MakeVertex({0, 0, 0}), MakeVertex(end));
    BRep_Tool::Range(edge, first, last);
    EXPECT_NEAR(curve->Value(first).Distance(curve->Value(last)), length, 1e-9);
  }
}

// A lens that ends in a point on both sides. Its parameters are so narrow that the way round such a point is no way.
TEST(ShapeTest, PolesOfNarrowParametersAreNoLoops) {
  constexpr double kWidth = 5e-8;
  const std::vector<gp_Pnt> low = {{0, 0, 0}, {1, -1, 0}, {2, 0, 0}}, high = {{0, 0, 0}, {1, 1, 0}, {2, 0, 0}};
  const Knots along{{0, 1}, {3, 3}}, across{{0, kWidth}, {2, 2}};
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < 3; ++i) poles.push_back(low[i]), poles.push_back(high[i]);
  const TopoDS_Vertex left = MakeVertex(low.front()), right = MakeVertex(low.back());
  const TopoDS_Edge there = MakeEdge(MakeCurve(2, low, {}, along), left, right),
                    back = MakeEdge(MakeCurve(2, high, {}, along), left, right);
  const TopoDS_Face face =
      MakeFace(MakeSurface({2, 1}, poles, {}, 3, along, across), {{{there, TopoDS::Edge(back.Reversed())}, {}}});
  GProp_GProps area;
  BRepGProp::SurfaceProperties(Complete(face, 0.01).shape, area);
  EXPECT_NEAR(area.Mass(), 4 / 3., 1e-6);
}

TEST(ShapeTest, LooseEdgesAreBodiesOfTheirOwn) {
  TopoDS_Compound mixed;
  BRep_Builder builder;
  builder.MakeCompound(mixed);
  builder.Add(mixed, BRepBuilderAPI_MakeEdge(gp_Pnt(1, 0, 0), gp_Pnt(1, 0, 7)).Shape());
  const auto wires = WiresFromShape(mixed);
  EXPECT_FALSE(FromShape(mixed));
  builder.Add(mixed, BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  EXPECT_EQ(WiresFromShape(mixed).size(), 1u);
  EXPECT_EQ(Measures(ShapeOf(*FromShape(mixed))).edges, 24);

  ASSERT_EQ(wires.size(), 1u);
  EXPECT_NEAR(Measures(ShapeOf(*wires[0])).length, 7, 1e-9);
}

}  // namespace
}  // namespace kvn::kernel

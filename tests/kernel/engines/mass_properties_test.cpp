/*
 * Measures shapes whose area, volume, centre and inertia can be worked out by hand, and compares
 * the figures. Shapes are built with Open CASCADE, turned into bodies by FromShape, in some tests
 * meshed by MeshOf as well, and handed to PropertiesOf, with or without a placement. Two helpers
 * compare points and inertia tensors. The tests share no state, only the box of 2 x 4 x 6 and the
 * constant with its moments, which have to be changed together.
 */
#include "kernel/engines/mass_properties.h"

#include <gmock/gmock.h>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRep_Builder.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Elips.hxx>

#include <numbers>

#include "kernel/tessellation/mesher.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

void ExpectNear(Vec3 found, Vec3 expected, double tolerance) {
  EXPECT_LT(Distance(found, expected), tolerance) << found.x << ' ' << found.y << ' ' << found.z;
}

// Expected values come in the order xx, yy, zz, xy, xz, yz, picked from the nine of the matrix.
// The last three checks want it symmetric without any tolerance.
void ExpectTensor(const Moments& moments, std::array<double, 6> expected, double tolerance) {
  const auto i = moments.Inertia();
  EXPECT_THAT((std::array{i[0], i[4], i[8], i[1], i[2], i[5]}),
              testing::Pointwise(testing::DoubleNear(tolerance), expected));
  EXPECT_EQ(i[1], i[3]);
  EXPECT_EQ(i[2], i[6]);
  EXPECT_EQ(i[5], i[7]);
}

// A box of 2 x 4 x 6 with one corner at (10, 20, 30).
TopoDS_Shape Box246() { return BRepPrimAPI_MakeBox(gp_Pnt(10, 20, 30), 2, 4, 6).Shape(); }
// About the centre, at density 1: the mass 48 times the squares of the two other sides over 12,
// where 52 = 16 + 36, 40 = 4 + 36 and 20 = 4 + 16.
constexpr std::array<double, 6> kInertia246{48 * 52. / 12, 48 * 40. / 12, 48 * 20. / 12, 0, 0, 0};

TEST(MassProperties, OfABoxAreThoseOfItsMesh) {
  const auto body = FromShape(Box246());
  const auto mesh = MeshOf(*body, {});
  // Flat faces lose nothing when meshed, so the mesh has to meet the same tight tolerances as the
  // exact body.
  for (const MassProperties& properties : {PropertiesOf(*body), PropertiesOf(*body, {}, 0.5), PropertiesOf(*mesh)}) {
    EXPECT_TRUE(properties.closed);
    EXPECT_NEAR(properties.surface.mass, 88, 1e-9);
    EXPECT_NEAR(properties.volume.mass, 48, 1e-9);
    ExpectNear(properties.volume.center, {11, 22, 33}, 1e-9);
    ExpectNear(properties.surface.center, {11, 22, 33}, 1e-9);
    ExpectTensor(properties.volume, kInertia246, 1e-8);
    // The area by pairs of faces: each face's own moments, and those of its distance from the centre.
    const double xx = (24 * 2 * 1) + (12 + 8) * 2 * 4 / 12., yy = 12 * 2 * 4 + (24 + 8) * 2 * 16 / 12.,
                 zz = 8 * 2 * 9 + (24 + 12) * 2 * 36 / 12.;
    // xx, yy and zz are the squared distances along one axis, summed over the area. The moment
    // about an axis adds the two others: about X it is 181.33 + 360 = 541.33.
    ExpectTensor(properties.surface, {yy + zz, xx + zz, xx + yy, 0, 0, 0}, 1e-8);
  }
}

TEST(MassProperties, OfCurvedSolids) {
  // Far from the origin, so that moments not taken about the sphere's own centre would be off by
  // about a million times its mass. With a radius of 3, area and volume are both 36 pi.
  const MassProperties sphere = PropertiesOf(*FromShape(BRepPrimAPI_MakeSphere(gp_Pnt(1000, 0, 0), 3).Shape()));
  EXPECT_NEAR(sphere.surface.mass, 36 * kPi, 1e-9);
  EXPECT_NEAR(sphere.volume.mass, 36 * kPi, 1e-9);
  // Two fifths of the mass times the squared radius.
  const double inertia = 0.4 * 36 * kPi * 9;
  ExpectTensor(sphere.volume, {inertia, inertia, inertia, 0, 0, 0}, 1e-6);
  const MassProperties cylinder = PropertiesOf(*FromShape(BRepPrimAPI_MakeCylinder(2, 10).Shape()));
  EXPECT_NEAR(cylinder.surface.mass, 48 * kPi, 1e-9);
  EXPECT_NEAR(cylinder.volume.mass, 40 * kPi, 1e-9);
  ExpectNear(cylinder.volume.center, {0, 0, 5}, 1e-12);
}

TEST(MassProperties, OfPlanarFacesWithCurvedBorders) {
  const gp_Elips outline(gp_Ax2(gp_Pnt(100, 0, 0), gp::DZ()), 3, 2);
  const TopoDS_Face disc =
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(outline).Edge()).Wire()).Face();
  const MassProperties flat = PropertiesOf(*FromShape(disc));
  EXPECT_NEAR(flat.surface.mass, 6 * kPi, 1e-10);
  // For half axes of 3 and 2 the moment about X is the area times 4 / 4, about Y the area times 9
  // / 4, and about Z the sum of both, 13 / 4.
  ExpectTensor(flat.surface, {6 * kPi, 6 * kPi * 9 / 4, 6 * kPi * 13 / 4, 0, 0, 0}, 1e-8);
  const MassProperties solid = PropertiesOf(*FromShape(BRepPrimAPI_MakePrism(disc, gp_Vec(0, 0, 5)).Shape()));
  EXPECT_NEAR(solid.volume.mass, 30 * kPi, 1e-5);
  ExpectNear(solid.volume.center, {100, 0, 2.5}, 1e-6);
}

// An edge may end beside the next one, as far as their vertex is wide.
TEST(MassProperties, OfFacesWithRoughBorders) {
  constexpr double kGap = 0.1;
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  const BRep_Builder builder;
  TopoDS_Vertex vertices[4];
  for (int i = 0; i < 4; ++i) builder.MakeVertex(vertices[i], corners[i], kGap);
  TopoDS_Wire border;
  builder.MakeWire(border);
  for (int i = 0; i < 4; ++i) {
    const int next = (i + 1) % 4;
    TopoDS_Edge edge;
    builder.MakeEdge(edge, new Geom_Line(corners[i], gp_Vec(corners[i], corners[next])), 1e-7);
    builder.Add(edge, vertices[i].Oriented(TopAbs_FORWARD));
    builder.Add(edge, vertices[next].Oriented(TopAbs_REVERSED));
    // Each line starts at its corner and stops at 9.9, short of the next by 0.1, which the width
    // of the vertex just spans. With the ends joined straight, the border still encloses the full
    // 10 x 10.
    builder.Range(edge, 0, 10 - kGap);
    builder.Add(border, edge);
  }
  TopoDS_Face face;
  builder.MakeFace(face, new Geom_Plane(gp::XOY()), 1e-7);
  builder.Add(face, border);
  EXPECT_NEAR(PropertiesOf(*FromShape(face)).surface.mass, 100, 1e-9);
}

TEST(MassProperties, OfAnExtrudedSpline) {
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 5);
  const double radii[] = {3, 5, 2, 4, 3};
  for (int i = 0; i < 5; ++i) (*points)(i + 1) = {radii[i] * std::cos(i * 1.2), radii[i] * std::sin(i * 1.2), 0};
  // Periodic: the curve closes by itself, so the first point is not repeated at the end.
  GeomAPI_Interpolate profile(points, true, 1e-6);
  profile.Perform();
  const TopoDS_Face base =
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(profile.Curve())).Wire());
  const auto area = PropertiesOf(*FromShape(base)).surface.mass;
  const MassProperties prism = PropertiesOf(*FromShape(BRepPrimAPI_MakePrism(base, gp_Vec(1, -2, 7))));
  // A slanted prism holds as much as an upright one of the same height, 7. Its centre moves by
  // half the slant, 0.5 in x, while second[2] has to stay the same, as points only slide sideways.
  EXPECT_NEAR(prism.volume.mass, 7 * area, 1e-6 * area);
  const MassProperties upright = PropertiesOf(*FromShape(BRepPrimAPI_MakePrism(base, gp_Vec(0, 0, 7))));
  EXPECT_NEAR(prism.volume.center.x - upright.volume.center.x, 0.5, 1e-6);
  EXPECT_NEAR(prism.volume.second[2], upright.volume.second[2], 1e-5 * upright.volume.second[2]);
}

TEST(MassProperties, OfASplineWithoutBorders) {
  const Handle(Geom_Surface) ball = GeomConvert::SurfaceToBSplineSurface(new Geom_SphericalSurface(gp::XOY(), 2));
  TopoDS_Face whole;
  // A face without any wire: the bounds of the surface are its only border.
  BRep_Builder().MakeFace(whole, ball, 1e-7);
  EXPECT_NEAR(PropertiesOf(*FromShape(whole)).surface.mass, 16 * kPi, 1e-3);
}

TEST(MassProperties, OfAnOpenShellAreAnArea) {
  TopoDS_Compound open;
  BRep_Builder().MakeCompound(open);
  TopExp_Explorer faces(Box246(), TopAbs_FACE);
  // The sixth face, left out, is one of 2 x 4, so the area lacks 8.
  for (int i = 0; i < 5; ++i, faces.Next()) BRep_Builder().Add(open, faces.Current());
  const MassProperties properties = PropertiesOf(*FromShape(open));
  EXPECT_FALSE(properties.closed);
  EXPECT_EQ(properties.volume.mass, 0);
  EXPECT_NEAR(properties.surface.mass, 88 - 8, 1e-9);
}

// Turned, mirrored, enlarged, stretched: always the same as measuring what stands there.
TEST(MassProperties, FollowThePlacement) {
  const auto body = FromShape(Box246());
  const auto mesh = MeshOf(*body, {});
  struct Case {
    const char* name;
    Matrix4x4 placement;
    double area, volume;
    Vec3 center;
    std::array<double, 6> inertia;
  };
  const auto& i = kInertia246;
  // An eighth turn mixes the moments about X and Y: (208 + 160) / 2 = 184 on the diagonal and (208
  // - 160) / 2 = 24 beside it.
  const double tilted = (i[0] + i[1]) / 2, mixed = (i[0] - i[1]) / 2, half = std::sqrt(0.5);
  // Matrices are written column by column with the shift last: mirrored takes x = 11 to -11 + 5 =
  // -6. Its volume has to stay positive although a mirror reverses orientation. Doubling
  // multiplies the moments by 32: 8 for the mass and 4 for the squared distances.
  const Case cases[] = {
      {"mirrored", Matrix4x4({-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 0, 0, 1}), 88, 48, {-6, 22, 33}, i},
      {"quarter turn",
       Matrix4x4({0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}),
       88,
       48,
       {-22, 11, 33},
       {i[1], i[0], i[2], 0, 0, 0}},
      {"eighth turn",
       Matrix4x4({half, half, 0, 0, -half, half, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}),
       88,
       48,
       {-11 * half, 33 * half, 33},
       {tilted, tilted, i[2], mixed, 0, 0}},
      {"doubled",
       Matrix4x4(Placement(), {2, 2, 2}),
       352,
       384,
       {22, 44, 66},
       {i[0] * 32, i[1] * 32, i[2] * 32, 0, 0, 0}},
      // 6 x 4 x 6
      {"stretched", Matrix4x4(Placement(), {3, 1, 1}), 168, 144, {33, 22, 33}, {12 * 52., 12 * 72., 12 * 52., 0, 0, 0}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    for (const MassProperties& properties :
         {PropertiesOf(*body, test.placement), PropertiesOf(*mesh, test.placement)}) {
      EXPECT_NEAR(properties.surface.mass, test.area, 1e-6);
      EXPECT_NEAR(properties.volume.mass, test.volume, 1e-6);
      ExpectNear(properties.volume.center, test.center, 1e-6);
      ExpectTensor(properties.volume, test.inertia, 1e-5);
    }
  }
}

TEST(MassProperties, AddUp) {
  const auto box = [](double x, double length) {
    return PropertiesOf(*FromShape(BRepPrimAPI_MakeBox(gp_Pnt(x, 0, 0), length, 4, 6).Shape()));
  };
  MassProperties sum = box(0, 2);
  // Centres weigh by mass: (48 * 1 + 72 * 3.5) / 120 = 2.5. The inertia of both has to be moved to
  // this common centre for the sum to be right.
  sum += box(2, 3);
  const MassProperties whole = box(0, 5);
  EXPECT_NEAR(sum.volume.mass, whole.volume.mass, 1e-9);
  ExpectNear(sum.volume.center, whole.volume.center, 1e-9);
  const auto i = whole.volume.Inertia();
  ExpectTensor(sum.volume, {i[0], i[4], i[8], i[1], i[2], i[5]}, 1e-7);
}

}  // namespace
}  // namespace kvn::kernel

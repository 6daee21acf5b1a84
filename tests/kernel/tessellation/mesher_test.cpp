/*
 * Checks triangle meshes of CAD shapes against facts known from geometry: exact areas and volumes,
 * distance to the true surface, limits on triangle counts, and closed borders. Most tests build an
 * Open CASCADE shape, send it through Mesh, and add up the result with Measure; others run
 * BodyMesher on the shape itself and read the triangulation it leaves on the faces. The shapes
 * range from plain solids to borders that touch, cross or miss each other by a hair, and to edges
 * and surfaces that are damaged or wild. Some tests set process-wide state (report sink, progress
 * sink, plain triangles) and must put it back before they end, or later tests would run under it.
 */
#include "kernel/tessellation/mesher.h"

#include <gmock/gmock.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Poly_Triangulation.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <gp_Pln.hxx>

#include <algorithm>
#include <ctime>
#include <functional>
#include <map>
#include <numbers>
#include <span>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/geometry/surface.h"
#include "kernel/tessellation/body_mesher.h"
#include "kernel/tessellation/edge_line.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/tessellation/wires.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

// Wraps the shape as a kernel body with FromShape and hands that to MeshOf. The result can be
// null, for instance when the host breaks, so tests that may get that check it before they read
// the mesh.
Ref<Tessellation3D> Mesh(const TopoDS_Shape& shape, const MeshParameters& parameters = {}) {
  return MeshOf(*FromShape(shape), parameters);
}

// Passes f the triangles of face after face, and records a test failure if ForEachTriangle reports
// false for one, without stopping at it.
template <class F>
void ForAllTriangles(const Tessellation3D& mesh, F&& f) {
  for (const TessellationFace& face : mesh.faces) EXPECT_TRUE(ForEachTriangle(mesh, face, f));
}

// Sums and extremes over a whole mesh, gathered by Measure. The extremes start at values that the
// first triangle can only tighten: 0 for the longest edge, 1 for the cosine.
struct Measured {
  double area = 0, volume = 0, longest_edge = 0;
  double worst_normal = 1;  // cosine between a corner's normal and its triangle's
  int open_edges = 0;       // not used once in each direction
};

// Edges are keyed by point index, not by position, so two faces count as joined only if they share
// the same points. Corners are taken in their stored order, which makes the volume and the edge
// balance depend on the winding.
Measured Measure(const Tessellation3D& mesh) {
  Measured m;
  std::map<std::pair<uint32_t, uint32_t>, int> edges;
  ForAllTriangles(mesh, [&](const Triangle& triangle) {
    const Vec3 p[] = {mesh.Point(triangle.corners[0].point), mesh.Point(triangle.corners[1].point),
                      mesh.Point(triangle.corners[2].point)};
    // The cross product's length is twice the triangle's area, whichever way it winds, so folded
    // triangles add to the area instead of cancelling.
    m.area += Length(Cross(p[1] - p[0], p[2] - p[0])) / 2;
    // Signed volume of the tetrahedron from the origin to the triangle. Over a closed mesh wound
    // outwards these add up to the solid's volume wherever the origin lies; wound inwards, the sum
    // is negative.
    m.volume += Dot(p[0], Cross(p[1], p[2])) / 6;
    for (int i = 0; i < 3; ++i) {
      const uint32_t a = triangle.corners[i].point, b = triangle.corners[(i + 1) % 3].point;
      // Two triangles that run along an edge in opposite directions bring both entries back to 0.
      // An edge used once leaves +1 and -1, so it counts twice in open_edges: a lone triangle
      // gives 6.
      ++edges[{a, b}], --edges[{b, a}];
      m.longest_edge = std::max(m.longest_edge, Distance(p[i], p[(i + 1) % 3]));
      m.worst_normal =
          std::min(m.worst_normal, Dot(FacetNormal(mesh, triangle), mesh.Normal(triangle.corners[i].normal)));
    }
  });
  for (const auto& [edge, balance] : edges) m.open_edges += balance != 0;
  return m;
}

// A shape with its exact area and volume, worked out by formula rather than by the modelling
// library.
struct Solid {
  const char* name;
  TopoDS_Shape shape;
  double area, volume;
};

// The drilled box must stay last: other tests fetch it with Solids().back() and rely on its six
// sides and one hole.
std::vector<Solid> Solids() {
  const gp_Ax2 apart(gp_Pnt(50, 20, 10), gp_Dir(1, 2, 3));
  gp_Trsf mirror, move;
  // A mirror swaps left and right, which turns triangles inside out unless the mesher allows for
  // it. The rotation is then put on as a location, so both ways of placing a shape are met.
  // Neither changes area or volume.
  mirror.SetMirror(gp_Ax2(gp_Pnt(7, 0, 0), gp_Dir(1, 1, 0)));
  move.SetRotation(gp_Ax1(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 1)), 1);
  TopoDS_Shape moved = BRepBuilderAPI_Transform(BRepPrimAPI_MakeCylinder(2, 10).Shape(), mirror).Shape();
  moved.Move(move);
  // Cylinder of radius 2 and height 10: 40π of wall plus two ends of 4π make 48π. Cone of radius 3
  // and height 4: its slant is 5, so 15π plus a base of 9π make 24π. Drilling takes two discs of
  // 4π from the box's 600 and adds a wall of 40π.
  return {
      {"box", BRepPrimAPI_MakeBox(1, 2, 3).Shape(), 22, 6},
      {"cylinder", BRepPrimAPI_MakeCylinder(apart, 2, 10).Shape(), 48 * kPi, 40 * kPi},
      {"mirrored and moved", moved, 48 * kPi, 40 * kPi},
      {"sphere", BRepPrimAPI_MakeSphere(apart, 5).Shape(), 100 * kPi, 500 * kPi / 3},
      {"cone", BRepPrimAPI_MakeCone(3, 0, 4).Shape(), 24 * kPi, 12 * kPi},
      {"torus", BRepPrimAPI_MakeTorus(10, 2).Shape(), 80 * kPi * kPi, 80 * kPi * kPi},
      {"drilled",
       BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(10, 10, 10).Shape(),
                       BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(5, 5, 0), gp_Dir(0, 0, 1)), 2, 10).Shape()),
       600 - 8 * kPi + 40 * kPi, 1000 - 40 * kPi},
  };
}

TEST(MesherTest, SolidsAreClosedAndFaceOutwards) {
  for (const Solid& solid : Solids()) {
    SCOPED_TRACE(solid.name);
    const auto mesh = Mesh(solid.shape, MeshParameters::OfLevel(3));
    ASSERT_TRUE(mesh);
    const Measured measured = Measure(*mesh);
    EXPECT_EQ(measured.open_edges, 0);
    EXPECT_NEAR(measured.area / solid.area, 1, 0.01);
    // The ratio keeps its sign, so a mesh that faces inwards gives about -1 and fails here, though
    // its area would pass.
    EXPECT_NEAR(measured.volume / solid.volume, 1, 0.01);
    // A cosine of 0.9 lets a corner's normal lean about 26 degrees from its triangle's; a normal
    // that points inwards would be negative.
    EXPECT_GT(measured.worst_normal, 0.9);
  }
}

// The explorer meets an edge once for each face that has it, so the 12 edges of the box come up 24
// times.
TopoDS_Shape RoundedBox(double size, double radius) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(size, size, size).Shape();
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next())
    rounding.Add(radius, TopoDS::Edge(edge.Current()));
  return rounding.Shape();
}

TEST(MesherTest, ChordHeightAndAngleAreHeld) {
  // Signed distance to a torus around the z axis: first the distance to the circle in the middle
  // of the tube, then less the tube's radius. With 10 and 2, the point (12, 0, 0) gives hypot(2,
  // 0) - 2 = 0.
  const auto torus = [](double radius, double tube) {
    return [=](Vec3 p) { return std::hypot(std::hypot(p.x, p.y) - radius, p.z) - tube; };
  };
  // A rounded box is all that lies within the radius of a smaller inner box. Clamping finds the
  // nearest point of that inner box: with size 10 and radius 3, (10, 5, 5) goes to (7, 5, 5), 3
  // away, so the distance is 0.
  const auto rounded = [](double size, double radius) {
    return [=](Vec3 p) {
      const auto inner = [&](double x) { return std::clamp(x, radius, size - radius); };
      return Distance(p, {inner(p.x), inner(p.y), inner(p.z)}) - radius;
    };
  };
  const struct {
    const char* name;
    TopoDS_Shape shape;
    std::function<double(Vec3)> distance;
  } cases[] = {
      {"torus", BRepPrimAPI_MakeTorus(10, 2).Shape(), torus(10, 2)},
      {"ring", BRepPrimAPI_MakeTorus(100, 1).Shape(), torus(100, 1)},
      {"large fillets", RoundedBox(10, 3), rounded(10, 3)},
      {"small fillets", RoundedBox(100, 0.1), rounded(100, 0.1)},
  };
  for (const auto& [name, shape, distance] : cases)
    for (const double ratio : {200., 5000.}) {
      SCOPED_TRACE(name);
      MeshParameters parameters;
      // Gives heights of 0.1 and 0.004, so that in one case the angle and in another the height
      // may be what decides the size of triangles.
      parameters.chord_height = 20 / ratio;
      parameters.angle_tolerance = 40;
      const auto mesh = Mesh(shape, parameters);
      double farthest = 0, sharpest = 1;
      std::map<std::pair<uint32_t, uint32_t>, Vec3> normals;
      for (const TessellationFace& face : mesh->faces) {
        // Cleared for each face, so that the angle is measured only between neighbours within a
        // face. Where two faces meet, a sharp edge would be right.
        normals.clear();
        ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
          const Vec3 normal = FacetNormal(*mesh, triangle);
          Vec3 middle;
          for (int i = 0; i < 3; ++i) {
            const uint32_t a = triangle.corners[i].point, b = triangle.corners[(i + 1) % 3].point;
            middle = middle + mesh->Point(a) * (1 / 3.);
            // Edge midpoints and, below, triangle centres are the samples: the corners lie on the
            // surface, and the gap between it and a flat triangle shows away from them.
            farthest = std::max(farthest, std::abs(distance((mesh->Point(a) + mesh->Point(b)) * 0.5)));
            // A neighbour runs along the shared edge the other way, so its normal is stored under
            // {b, a}. Whichever triangle of the pair comes second makes the comparison.
            if (const auto other = normals.find({b, a}); other != normals.end())
              sharpest = std::min(sharpest, Dot(normal, other->second));
            normals[{a, b}] = normal;
          }
          farthest = std::max(farthest, std::abs(distance(middle)));
        });
      }
      EXPECT_LE(farthest, parameters.chord_height);
      // One degree of slack on the angle, while the chord height above is held with none.
      EXPECT_LE(std::acos(sharpest) * 180 / kPi, parameters.angle_tolerance + 1);
    }
}

TEST(MesherTest, CylindersHaveNoPointsBetweenTheirEnds) {
  for (const double ratio : {100., 1000., 10000.}) {
    MeshParameters parameters;
    parameters.chord_height = 20 / ratio;
    parameters.angle_tolerance = 40;
    const auto mesh = Mesh(BRepPrimAPI_MakeCylinder(10, 4).Shape(), parameters);
    // A cylinder is straight along its axis, so rows between the ends would add triangles without
    // bringing the mesh closer. The heights are compared exactly, not within a tolerance.
    ForAllTriangles(*mesh, [&](const Triangle& triangle) {
      for (const auto& corner : triangle.corners) EXPECT_THAT(mesh->Point(corner.point).z, testing::AnyOf(0, 4));
    });
  }
}

TEST(MesherTest, OwnMesherLeavesNoFaceOut) {
  for (const Solid& solid : Solids()) {
    SCOPED_TRACE(solid.name);
    // The nodes are read below without applying a location, so the shape's own placement is taken
    // off first. That leaves the volume as it was.
    const TopoDS_Shape shape = solid.shape.Located(TopLoc_Location());
    ASSERT_TRUE(BodyMesher(0.001, 0.2).Mesh(shape));
    double volume = 0;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
      TopLoc_Location location;
      const auto triangles = BRep_Tool::Triangulation(TopoDS::Face(face.Current()), location);
      ASSERT_FALSE(triangles.IsNull());
      for (int i = 1; i <= triangles->NbTriangles(); ++i) {
        int a, b, c;
        triangles->Triangle(i).Get(a, b, c);
        // The same sum of signed tetrahedra as in Measure, here over nodes and triangles that
        // count from 1.
        const double part = triangles->Node(a).XYZ().Dot(triangles->Node(b).XYZ() ^ triangles->Node(c).XYZ()) / 6;
        // The triangulation is wound to suit the surface, not the face, so a reversed face must
        // have its part subtracted for the sum to be that of an outward-facing solid.
        volume += face.Current().Orientation() == TopAbs_REVERSED ? -part : part;
      }
    }
    EXPECT_NEAR(volume / solid.volume, 1, 0.01);
  }
}

// A turned bolt as one face, whose neck has small fillets: they are a small part of the profile's parameter.
TEST(MesherTest, SmallFilletsInSplinesAreFollowed) {
  // Five pieces of three poles each, which share their end poles: neck, fillet, flat shoulder,
  // fillet, shank. The fillets take 9.5 to 10.3 and 11.3 to 12.1, each 0.8 of a range of 61.6, or
  // about 1.3 percent.
  const gp_Pnt points[] = {{8, 0, 0},    {8, 0, 4.7}, {8, 0, 9.5},   {8, 0, 10},  {8.5, 0, 10}, {9, 0, 10},
                           {9.5, 0, 10}, {10, 0, 10}, {10, 0, 10.5}, {10, 0, 30}, {10, 0, 60}};
  const double knots[] = {0, 9.5, 10.3, 11.3, 12.1, 61.6};
  // Inner knots that are as many-fold as the degree, 2, make the pieces independent of each other.
  // The sum, 14, must equal the 11 poles plus the degree plus 1, or the curve can't be built.
  const int repeated[] = {3, 2, 2, 2, 2, 3};
  const Handle(Geom_Curve) profile =
      new Geom_BSplineCurve(TColgp_Array1OfPnt(points[0], 1, 11), TColStd_Array1OfReal(knots[0], 1, 6),
                            TColStd_Array1OfInteger(repeated[0], 1, 6), 2);
  // The expected area comes from the profile alone: 10000 thin cone frustums, each π times the sum
  // of its radii times its slant length.
  double area = 0;
  for (int i = 0; i < 10000; ++i) {
    const gp_Pnt from = profile->Value(61.6 * i / 10000), to = profile->Value(61.6 * (i + 1) / 10000);
    area += kPi * (from.X() + to.X()) * from.Distance(to);
  }
  const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(profile);
  const TopoDS_Shape face = BRepPrimAPI_MakeRevol(edge, gp_Ax1(gp_Pnt(), gp_Dir(0, 0, 1))).Shape();
  EXPECT_NEAR(Measure(*Mesh(face)).area / area, 1, 0.01);
}

// As real files have them: at each corner the long sides run a little past each other.
TEST(MesherTest, BordersMayCrossByAHair) {
  BRepBuilderAPI_MakePolygon border;
  // At the upper left the top side runs on to x = -2.96, while the left side stands at x = -2.92,
  // so they cross at (-2.92, 2.12) and leave a tiny loop outside. Between the crossings lies a
  // rectangle of 5.84 by 4.24.
  for (const auto& [x, y] : {std::pair(2.96, 2.12),
                             {-2.96, 2.12},
                             {-2.92, 2.16},
                             {-2.92, -2.16},
                             {-2.96, -2.12},
                             {2.96, -2.12},
                             {2.92, -2.16},
                             {2.92, 2.16}})
    border.Add(gp_Pnt(x, y, 3));
  border.Close();
  const auto mesh = Mesh(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(0, 0, 3), gp_Dir(0, 0, 1)), border.Wire()).Shape());
  ASSERT_TRUE(mesh);
  // At height 3 a pyramid's volume equals its base, 24.76 here. Volume is used because it is
  // signed: triangles folded over each other would cancel instead of adding up. The sign itself
  // depends on the face's direction, hence the abs.
  EXPECT_NEAR(std::abs(Measure(*mesh).volume), 5.84 * 4.24, 0.1);  // a pyramid of height 3
}

// Needle bearings have such faces. Here four holes leave a square between them that touches the rest at its corners.
TEST(MesherTest, HolesMayPartAFace) {
  // The corners run clockwise seen from above, as a hole must in an upward face. The outer border
  // is the same square reversed.
  const auto square = [](double x, double y, double size) {
    const gp_Pnt corners[] = {{x, y, 0}, {x, y + size, 0}, {x + size, y + size, 0}, {x + size, y, 0}};
    return BRepBuilderAPI_MakePolygon(corners[0], corners[1], corners[2], corners[3], true).Wire();
  };
  // A face without a mesh counts as area 0, which fails the comparison instead of reading a null
  // mesh. In the case of the ribs the holes take 4 + 1 + 1 + 2.25 = 8.25 from 100.
  const auto area_without = [&](const std::vector<TopoDS_Wire>& holes) {
    BRepBuilderAPI_MakeFace face(gp_Pln(), TopoDS::Wire(square(-5, -5, 10).Reversed()));
    for (const TopoDS_Wire& hole : holes) face.Add(hole);
    const auto mesh = Mesh(face.Shape());
    return mesh ? Measure(*mesh).area : 0;
  };
  // The holes cover 4 of 100. The unit square they enclose, from (0, 1) to (1, 2), still belongs
  // to the face; losing it would give 95.
  EXPECT_NEAR(area_without({square(0, 0, 1), square(1, 1, 1), square(0, 2, 1), square(-1, 1, 1)}), 96, 1e-9);
  // Ribs on a plate stand side by side, and not all are as long.
  EXPECT_NEAR(area_without({square(0, 0, 2), square(2, 0, 1), square(-1, 0.5, 1), square(0, 2, 1.5)}), 91.75, 1e-9);
  // A row of triangles touches at corners that are the same but for their last digits.
  const auto triangle = [](double y, double off) {
    // Each triangle is 1 high and 1 wide, so three of them take 1.5 from 100. The first ends at x
    // = -7e-15 and the second begins at x = -4e-15, both at y = 1: nearly one corner, but not
    // equal.
    const gp_Pnt corners[] = {{off, y, 0}, {-1, y + 0.5, 0}, {-off, y + 1, 0}};
    return BRepBuilderAPI_MakePolygon(corners[0], corners[1], corners[2], true).Wire();
  };
  EXPECT_NEAR(area_without({triangle(0, 7e-15), triangle(1, -4e-15), triangle(2, 2e-15)}), 98.5, 1e-9);
}

// Their corners differ in the last digits of the parameters, and rough files have them a bit outside.
TEST(MesherTest, HolesMayTouchOrCrossTheBorderOfARoundFace) {
  using Corners = std::vector<std::pair<double, double>>;  // unrolled
  // Corners are given as lengths along the unrolled wall; dividing by the radius makes them
  // angles. The border's 90 becomes 3 radians, less than half a turn.
  constexpr double kRadius = 30;
  const Handle(Geom_Surface) cylinder = new Geom_CylindricalSurface(gp_Ax3(), kRadius);
  const auto area_of = [&](const std::vector<Corners>& loops) {
    BRep_Builder builder;
    TopoDS_Face face;
    builder.MakeFace(face, cylinder, 1e-7);
    for (const Corners& corners : loops) {
      BRepBuilderAPI_MakeWire wire;
      for (size_t i = 0; i < corners.size(); ++i) {
        const auto &from = corners[i], &to = corners[(i + 1) % corners.size()];
        const gp_Pnt2d start(from.first / kRadius, from.second), end(to.first / kRadius, to.second);
        // The vector is made a unit direction, so the line's parameter is the distance travelled
        // and the edge runs from 0 to the length between its corners.
        const Handle(Geom2d_Curve) line = new Geom2d_Line(start, gp_Vec2d(start, end));
        wire.Add(BRepBuilderAPI_MakeEdge(line, cylinder, 0, start.Distance(end)).Edge());
      }
      builder.Add(face, wire.Wire());
    }
    // The edges were made from lines in the parameters only; this gives them their curves in
    // space.
    BRepLib::BuildCurves3d(face);
    const auto mesh = Mesh(face);
    return mesh ? Measure(*mesh).area : 0;
  };
  const Corners border{{0, 0}, {90, 0}, {90, 30}, {0, 30}};
  for (const double width : {2., 0.02, 2e-4}) {
    SCOPED_TRACE(width);
    // The area of a triangle of this width and a height of 20. The other holes are stated as
    // multiples of it.
    const double hole = 10 * width;
    // The tip lies on the border, a rounding error to either side of it, or clearly outside. For
    // the narrowest holes the tolerance of 2 exceeds the hole itself, so what is checked there is
    // that the rest of the face survives.
    for (const double off : {0., 1e-16, -1e-16, -0.1, -1.})
      EXPECT_NEAR(area_of({border, {{45, off}, {45 - width / 2, 20}, {45 + width / 2, 20}}}), 2700 - hole, 2) << off;
    EXPECT_NEAR(area_of({border, {{0, 0}, {30, 20 + width}, {30, 20}}}), 2700 - 1.5 * hole, 2);
    EXPECT_NEAR(area_of({border, {{45, 0}, {45 - width / 2, 15}, {45, 30}, {45 + width / 2, 15}}}), 2700 - 1.5 * hole,
                2);
    // The slot runs from 30 to 91, one past the border at 90, so only 60 of its length counts: 60
    // * width is 6 * hole.
    EXPECT_NEAR(area_of({border, {{30, 10}, {30, 10 + width}, {91, 10 + width}, {91, 10}}}), 2700 - 6 * hole, 2);
  }
}

// Blades on a hub have such a border: it comes back to a vertex, and misses it by a hair.
TEST(MesherTest, BordersMayPassAVertexTwice) {
  // A flat patch whose parameters equal x and y, so a line in the parameters and its line in space
  // have the same coordinates and the same length.
  TColgp_Array2OfPnt corners(1, 2, 1, 2);
  for (const int i : {0, 1})
    for (const int k : {0, 1}) corners(i + 1, k + 1) = gp_Pnt(10 * i, 10 * k, 0);
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = 0, knots(2) = 10;
  TColStd_Array1OfInteger twice(1, 2);
  twice.Init(2);
  const Handle(Geom_Surface) surface = new Geom_BSplineSurface(corners, knots, knots, twice, twice, 1, 1);
  // From (5.001, 0) the border cuts out a triangle with its base between (4, 5) and (6, 5), an
  // area of 5, and comes back to the same point. That leaves 95 of 100.
  const gp_Pnt2d border[] = {{0, 0},     {5, 0}, {5.001, 0}, {4, 5},   {6, 5},
                             {5.001, 0}, {5, 0}, {10, 0},    {10, 10}, {0, 10}};
  std::map<int, TopoDS_Vertex> vertices;
  BRep_Builder builder;
  TopoDS_Wire wire;
  builder.MakeWire(wire);
  constexpr int kCount = std::size(border);
  for (int i = 0; i < kCount; ++i) {
    const gp_Pnt2d &from = border[i], &to = border[(i + 1) % kCount];
    if (from.Distance(to) < 0.01) continue;  // it passes the vertex
    const auto vertex = [&](const gp_Pnt2d& at) -> TopoDS_Vertex& {
      // The key drops the fraction, so (5, 0) and (5.001, 0) both give 5 and share a vertex; (4,
      // 5) gives 104. As x stays below 20, other corners can't collide. The first use sets the
      // position, and the tolerance of 0.01 covers the gap of 0.001.
      TopoDS_Vertex& known = vertices[static_cast<int>(at.X() + 20 * at.Y())];
      if (known.IsNull()) builder.MakeVertex(known, gp_Pnt(at.X(), at.Y(), 0), 0.01);
      return known;
    };
    const gp_Dir2d way(gp_Vec2d(from, to));
    TopoDS_Edge edge;
    builder.MakeEdge(edge, new Geom_Line(gp_Pnt(from.X(), from.Y(), 0), gp_Dir(way.X(), way.Y(), 0)), 0.01);
    // The line in the parameters keeps its own start, so the edges end a hair apart there although
    // they share a vertex.
    builder.UpdateEdge(edge, new Geom2d_Line(from, way), surface, TopLoc_Location(), 0.01);
    builder.Range(edge, 0, from.Distance(to));
    builder.Add(edge, vertex(from).Oriented(TopAbs_FORWARD));
    builder.Add(edge, vertex(to).Oriented(TopAbs_REVERSED));
    builder.Add(wire, edge);
  }
  TopoDS_Face face;
  builder.MakeFace(face, surface, 0.01);
  builder.Add(face, wire);
  const auto mesh = Mesh(face);
  ASSERT_TRUE(mesh);
  EXPECT_NEAR(Measure(*mesh).area, 95, 0.01);
}

// A star's border crosses itself: nobody can say what is inside.
TEST(MesherTest, AFaceThatCantBeMeshedIsToldOf) {
  BRepBuilderAPI_MakePolygon star;
  // Steps of 144 degrees, so the five corners are joined in two turns around the centre.
  for (int i = 0; i < 5; ++i) star.Add(gp_Pnt(std::cos(i * 0.8 * kPi), std::sin(i * 0.8 * kPi), 0));
  star.Close();
  TopoDS_Compound both;
  BRep_Builder().MakeCompound(both);
  BRep_Builder().Add(both, BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  BRep_Builder().Add(both, BRepBuilderAPI_MakeFace(gp_Pln(), star.Wire()).Shape());
  // The sink is a lambda without captures, so it can only reach a static. That is why the count is
  // set to 0 separately: a repeated run in the same process would otherwise go on from the old
  // one.
  static int warnings;
  warnings = 0;
  SetReportSink([](Severity, const char*, const char*) { ++warnings; });
  const auto mesh = Mesh(both);
  // Taken off before the assertions, since a failing ASSERT leaves the test at once and would
  // leave the sink in place.
  SetReportSink(nullptr);
  ASSERT_TRUE(mesh);
  // The star keeps its entry among the faces, so the six sides of the box and the star make 7.
  EXPECT_EQ(mesh->faces.size(), 7u);
  EXPECT_EQ(mesh->faces[0].triangulated_sizes[0], 2);
  EXPECT_EQ(warnings, 1);
}

// With many corners, looking for the crossings would take minutes.
TEST(MesherTest, EndlessCrossingsEnd) {
  constexpr int kCorners = 1001;
  BRepBuilderAPI_MakePolygon star;
  for (int i = 0; i < kCorners; ++i) {
    // Each side goes 500/1001 of a turn, almost straight through the centre, so it crosses nearly
    // all others: 1001 * 499, about half a million crossings.
    const double angle = i * 500. / kCorners * 2 * kPi;
    star.Add(gp_Pnt(std::cos(angle), std::sin(angle), 0));
  }
  star.Close();
  // Processor time, so a busy machine doesn't fail the test. The mesh itself isn't looked at; only
  // that the attempt ends soon.
  const std::clock_t start = std::clock();
  Mesh(BRepBuilderAPI_MakeFace(gp_Pln(), star.Wire()).Shape());
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

// Two faces share the edge, whose range runs backwards.
TEST(MesherTest, ADamagedEdgeCostsNoMoreThanItsFaces) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(1, 2, 3).Shape();
  // The edge shares its data with the box, so the change reaches the box although that is const.
  // Only the range in space is set, not those on the faces.
  BRep_Builder().Range(TopoDS::Edge(TopExp_Explorer(box, TopAbs_EDGE).Current()), 1, 0, true);
  // False tells that some face failed, yet the others keep their triangles: 6 less the 2 at the
  // edge.
  EXPECT_FALSE(BodyMesher(0.1, 0.5).Mesh(box));
  int meshed = 0;
  TopLoc_Location place;
  for (TopExp_Explorer face(box, TopAbs_FACE); face.More(); face.Next())
    meshed += !BRep_Tool::Triangulation(TopoDS::Face(face.Current()), place).IsNull();
  EXPECT_EQ(meshed, 4);
}

// The border is a square, but the surface within it rises and falls by kilometres.
TEST(MesherTest, AWildSurfaceGetsNoMoreTrianglesThanItsBorderTells) {
  // 30 poles of degree 3 need 28 distinct knots: the two ends fourfold and 26 single ones make 34
  // = 30 + 3 + 1.
  constexpr int kPoles = 30, kDegree = 3, kKnots = kPoles - kDegree + 1;
  TColgp_Array2OfPnt poles(1, kPoles, 1, kPoles);
  // The outermost ring of poles stays at height 0, which keeps the border flat. Inside, the
  // heights alternate between 0 and 1e6 like a chessboard.
  const auto is_inner = [](int i) { return i > 1 && i < kPoles; };
  for (int i = 1; i <= kPoles; ++i)
    for (int k = 1; k <= kPoles; ++k)
      poles(i, k) = {i * 1., k * 1., is_inner(i) && is_inner(k) ? (i + k) % 2 * 1e6 : 0};
  TColStd_Array1OfReal knots(1, kKnots);
  TColStd_Array1OfInteger times(1, kKnots);
  for (int i = 1; i <= kKnots; ++i) knots(i) = i, times(i) = i == 1 || i == kKnots ? kDegree + 1 : 1;
  const Handle(Geom_Surface) surface = new Geom_BSplineSurface(poles, knots, knots, times, times, kDegree, kDegree);
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, 1e-7);
  // Whether this succeeds is left open: a face without triangles counts as 0 below, and only a
  // flood of them fails.
  BodyMesher(0.001, 0.2).Mesh(face);
  TopLoc_Location place;
  const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(face, place);
  EXPECT_LT(mesh.IsNull() ? 0 : mesh->NbTriangles(), 150'000);
}

// Between straight lines in the parameters of a cylinder; the triangles that it gets.
int TrianglesOnCylinder(std::span<const gp_Pnt2d> border, double height, double angle) {
  const Handle(Geom_Surface) surface = new Geom_CylindricalSurface(gp_Ax3(), 1);
  BRepBuilderAPI_MakeWire wire;
  for (size_t i = 0; i < border.size(); ++i) {
    const gp_Pnt2d &from = border[i], &to = border[(i + 1) % border.size()];
    const Handle(Geom2d_Curve) line = new Geom2d_Line(from, gp_Dir2d(gp_Vec2d(from, to)));
    const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(line, surface, 0, from.Distance(to));
    // The curve in space is approximated. The limit of 500 segments leaves room for borders that
    // wind around the cylinder many times.
    BRepLib::BuildCurve3d(edge, 1e-5, GeomAbs_C1, 14, 500);
    wire.Add(edge);
  }
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, wire.Wire());
  BodyMesher(height, angle).Mesh(face);
  TopLoc_Location place;
  const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(face, place);
  return mesh.IsNull() ? 0 : mesh->NbTriangles();
}

// Between the corners of a band whose sides change places, halving goes on without end.
TEST(MesherTest, ACylinderGetsNoMoreTrianglesThanItsBorderTells) {
  const gp_Pnt2d border[] = {{3, 0}, {0, 0.1}, {3, 0.2}, {3, 0.3}, {0, 0.3}, {0, 0.2}, {3, 0.1}, {0, 0}};
  EXPECT_LT(TrianglesOnCylinder(border, 0.001, 0.2), 150'000);
}

TEST(MesherTest, TheLandBetweenManyTurnsOfAGrooveIsMeshedAlongThem) {
  // Sixty turns. The land is 5 radians wide and climbs 20 over its whole length, a third per turn,
  // so its turns don't overlap.
  const double end = 2 * kPi * 60;
  const gp_Pnt2d border[] = {{0, 0}, {5, 0}, {5 + end, 20}, {end, 20}};
  const int count = TrianglesOnCylinder(border, 0.01, 0.5);
  // The lower limit also catches a face that got no mesh, for which the helper returns 0.
  EXPECT_GT(count, 3000);
  EXPECT_LT(count, 10'000);
}

// The last bit of the torus has next to no room in the parameters, as the ends of coils may have.
TEST(MesherTest, UnevenParametersCostNoTriangles) {
  const Handle(Geom_BSplineSurface) torus = GeomConvert::SurfaceToBSplineSurface(
      new Geom_RectangularTrimmedSurface(new Geom_ToroidalSurface(gp_Ax3(), 10, 1), 0, 1.9 * kPi, 0, 1.9 * kPi));
  const double end = torus->UKnot(torus->NbUKnots());
  // A knot as many-fold as the degree splits off the last 2 percent as a piece of its own without
  // changing the shape.
  torus->InsertUKnot(0.98 * end, torus->UDegree(), 1e-9);
  // Must be read after the insertion, which adds a knot and moves the index of the last one.
  const int last = torus->NbUKnots();
  // Builds the face anew at each call from the torus as it is then, so the second call sees the
  // moved knot.
  const auto triangles = [&] {
    const Handle(Geom2d_Curve) circle = new Geom2d_Circle(gp_Ax2d({1, 1}, {1, 0}), 0.5, false);
    const TopoDS_Edge hole = BRepBuilderAPI_MakeEdge(circle, torus);
    BRepLib::BuildCurve3d(hole);
    const TopoDS_Face whole = BRepBuilderAPI_MakeFace(torus, 1e-7);
    const TopoDS_Face face = BRepBuilderAPI_MakeFace(whole, BRepBuilderAPI_MakeWire(hole));
    EXPECT_TRUE(BodyMesher(0.01, 0.5).Mesh(face));
    TopLoc_Location place;
    return BRep_Tool::Triangulation(face, place)->NbTriangles();
  };
  const int even = triangles();
  // Squeezes the range of the last piece to 0.0001. The poles stay, so the shape is the same and
  // only its parameters become uneven; the count should therefore stay of the same order.
  torus->SetUKnot(last, torus->UKnot(last - 1) + 0.0001);
  EXPECT_LT(triangles(), 2 * even);
}

// Its edges are chords: however small the triangles beside them, they don't lie on the surface.
TEST(MesherTest, ASphereIsNoFinerThanItsBorder) {
  const Handle(Geom_Surface) surface = new Geom_SphericalSurface(gp_Ax3(), 1);
  const gp_Pnt2d border[] = {{0, 0}, {2, 0.1}, {1.5, 1.2}, {0, 1}};
  BRepBuilderAPI_MakePolygon chords;
  // The first chord spans about 2 radians of the unit sphere, so its middle lies about 0.46 below
  // the surface, thousands of times the height of 0.0001 asked for.
  for (const gp_Pnt2d& p : border) chords.Add(surface->Value(p.X(), p.Y()));
  chords.Close();
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, chords.Wire(), false);
  size_t i = 0;
  // Pairs edges with corners by counting, which relies on the explorer giving the edges in the
  // order of the border.
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next(), ++i) {
    TColgp_Array1OfPnt2d ends(1, 2);
    ends(1) = border[i], ends(2) = border[(i + 1) % std::size(border)];
    TColStd_Array1OfReal range(1, 2);
    // The line in the parameters takes over the edge's own range, so that both run from end to end
    // in step.
    BRep_Tool::Range(TopoDS::Edge(edge.Current()), range(1), range(2));
    TColStd_Array1OfInteger times(1, 2);
    times.Init(2);
    // The tolerance of 1 covers the gap between chord and sphere.
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), new Geom2d_BSplineCurve(ends, range, times, 1), face, 1);
  }
  ASSERT_TRUE(BodyMesher(0.0001, 0.2).Mesh(face));
  TopLoc_Location place;
  EXPECT_LT(BRep_Tool::Triangulation(face, place)->NbTriangles(), 10'000);
}

TEST(MesherTest, FinerLevelsFollowTheSurfaceMoreClosely) {
  const TopoDS_Shape sphere = BRepPrimAPI_MakeSphere(5).Shape();
  // The first level must get below 1, so an empty mesh with area 0 fails too. The sphere of radius
  // 5 has an area of 100π.
  double last = 1;
  for (uint32_t level : {0, 1, 2, 3, 4}) {
    const double error = 1 - Measure(*Mesh(sphere, MeshParameters::OfLevel(level))).area / (100 * kPi);
    EXPECT_LT(error, last) << level;
    last = error;
  }
}

TEST(MesherTest, WiresFollowTheLoops) {
  const auto mesh = Mesh(Solids().back().shape);
  size_t loops = 0;
  for (const TessellationFace& face : mesh->faces) {
    // No real loop equals kNoIndex, so the first edge starts a loop, and the check for closing the
    // one before passes as 0 equals 0.
    uint32_t first = 0, last = 0, loop = kNoIndex;
    EXPECT_TRUE(ForEachEdge(*mesh, face, [&](const EdgeWire& edge) {
      ASSERT_GE(edge.points.size(), 2u);
      if (edge.loop != loop) {
        EXPECT_EQ(last, first) << "the loop isn't closed";
        loop = edge.loop, first = edge.points.front(), ++loops;
      } else {
        EXPECT_EQ(edge.points.front(), last) << "the next edge begins elsewhere";
      }
      last = edge.points.back();
    }));
    // The callback checks a loop only when the next one begins, so the last loop of a face is
    // checked here.
    EXPECT_EQ(last, first);
    EXPECT_EQ(face.wire_sizes.back(), kEndOfLoop);
  }
  EXPECT_EQ(loops, 6u + 2 + 1) << "six sides, two with a hole, and the hole's own";
}

TEST(MesherTest, NoEdgeIsLongerThanAsked) {
  MeshParameters parameters;
  parameters.max_edge_length = 1.5;
  const auto mesh = Mesh(Solids().back().shape, parameters);
  const Measured measured = Measure(*mesh);
  EXPECT_LE(measured.longest_edge, 1.5);
  // Splitting long edges must treat both faces at an edge alike, or gaps would open between them.
  EXPECT_EQ(measured.open_edges, 0);
  for (const TessellationFace& face : mesh->faces)
    EXPECT_TRUE(ForEachEdge(*mesh, face, [&](const EdgeWire& edge) {
      for (size_t i = 1; i < edge.points.size(); ++i)
        EXPECT_LE(Distance(mesh->Point(edge.points[i - 1]), mesh->Point(edge.points[i])), 1.5);
    }));
}

TEST(MesherTest, TheHostCanBreak) {
  int32_t flag = 1;
  // The sink keeps a pointer to a local variable, so it has to be reset before the test returns.
  // The checks in between are EXPECT, not ASSERT, so that the reset is reached.
  SetProgressSink({.break_flag = &flag});
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(1, 2, 3).Shape();
  EXPECT_FALSE(Mesh(box));
  flag = 0;
  EXPECT_TRUE(Mesh(box));
  SetProgressSink({});
}

TEST(MesherTest, FacesBringTheirLooks) {
  const auto body = FromShape(BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  Graphics red;
  red.style = 5;
  body->SetFaceGraphics(2, red);
  const auto mesh = MeshOf(*body);
  // The comparison turns into 1 for face 2 and 0 for the others: the style shows up at the same
  // index and nowhere else.
  for (size_t i = 0; i < 6; ++i) EXPECT_EQ(mesh->faces[i].styles.size(), i == 2);
  EXPECT_EQ(mesh->faces[2].styles[0], 5);
}

TEST(MesherTest, TexturePointsAreTheParametersThatASurfaceShows) {
  auto cylinder = Make<SurfaceCylinder>();
  cylinder->radius = 2;
  cylinder->SetParameterization({{0.5, 0.1}, {-1, 4}, true}, {{0, 3}, {0, 2}});
  auto shell = Make<Shell>();
  shell->Add(Make<Face>(cylinder.get()).get());
  auto connex = Make<Connex>();
  connex->shells.push_back(shell);
  auto body = Make<BrepData>();
  body->Add(connex.get());
  MeshParameters parameters;
  parameters.keep_uv = true;
  const auto mesh = MeshOf(*body, parameters);
  ASSERT_TRUE(mesh);
  size_t corners = 0;
  ForAllTriangles(*mesh, [&](const Triangle& triangle) {
    for (const Corner& corner : triangle.corners) {
      const Vec2 uv = mesh->TexturePoint(corner.texture);
      // Putting the texture point back into the surface must lead to the corner itself, so the
      // test holds for whatever parameterization was set above.
      EXPECT_LT(Distance(mesh->Point(corner.point), cylinder->Point(uv)), 1e-5);
      ++corners;
    }
  });
  // At least two triangles, so that the loop above can't pass by having nothing to check.
  EXPECT_GT(corners, 5u);
}

// Modellers let an edge begin where the curve begins anew.
TEST(MesherTest, PointsOfEdgesKeepToTheirPeriod) {
  // Eight points on the unit circle, 45 degrees apart, joined to a periodic curve.
  const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, 8);
  for (int i = 0; i < 8; ++i) points->SetValue(i + 1, {std::cos(i * kPi / 4), std::sin(i * kPi / 4), 0});
  GeomAPI_Interpolate through(points, true, 1e-6);
  through.Perform();
  const double period = through.Curve()->Period();
  // The same third of the curve, begun at its start, one period later and two periods earlier. The
  // parameters must stay between first and last and not be brought back into the base period.
  for (const double turns : {0, 1, -2}) {
    const double first = turns * period, last = first + period / 3;
    const EdgeLine line = CutCurve(GeomAdaptor_Curve(through.Curve(), first, last), 0.001, 0.1);
    EXPECT_TRUE(std::ranges::is_sorted(line.parameters));
    EXPECT_NEAR(line.parameters.front(), first, 1e-9);
    EXPECT_NEAR(line.parameters.back(), last, 1e-9);
  }
}

TEST(MesherTest, SurfaceParametersAndNormalsAreAMatterOfChoice) {
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(2, 10).Shape();
  MeshParameters parameters;
  parameters.keep_uv = true;
  auto mesh = Mesh(cylinder, parameters);
  EXPECT_EQ(mesh->faces[0].triangle_kinds, 0x0200);
  ForEachTriangle(*mesh, mesh->faces[0], [&](const Triangle& triangle) {
    for (const Corner& corner : triangle.corners) {
      const Vec3 p = mesh->Point(corner.point);
      const Vec2 uv = mesh->TexturePoint(corner.texture);
      // On this cylinder u is the angle and v the height, so the point can be worked out from the
      // texture point by hand.
      EXPECT_LT(Distance(p, {2 * std::cos(uv.x), 2 * std::sin(uv.x), uv.y}), 1e-5);
    }
  });
  parameters = {};
  parameters.compute_normals = false;
  mesh = Mesh(cylinder, parameters);
  // Without normals the mesh carries a flag that asks for them to be worked out later.
  EXPECT_TRUE(mesh->recompute_normals);
  EXPECT_TRUE(mesh->normals.empty());

  // A process-wide switch, on for this one call and off again before the checks.
  SetPlainTrianglesOnly(true);
  mesh = Mesh(cylinder);
  SetPlainTrianglesOnly(false);
  for (const TessellationFace& face : mesh->faces) EXPECT_EQ(face.triangle_kinds, 0x0002);
  EXPECT_EQ(Measure(*mesh).open_edges, 0);
}

}  // namespace
}  // namespace kvn::kernel

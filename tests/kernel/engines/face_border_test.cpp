#include "kernel/engines/face_border.h"

#include <gtest/gtest.h>
#include <BRep_Builder.hxx>
#include <Geom2d_Circle.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>

namespace kvn::kernel {
namespace {

// On a cylinder, by its corners in the parameters.
TopoDS_Face FaceBetween(const std::vector<gp_Pnt2d>& corners) {
  const BRep_Builder builder;
  TopoDS_Face face;
  TopoDS_Wire loop;
  builder.MakeFace(face, new Geom_CylindricalSurface(gp_Ax3(), 1), 1e-7);
  builder.MakeWire(loop);
  for (size_t i = 0; i < corners.size(); ++i) {
    const gp_Vec2d way(corners[i], corners[(i + 1) % corners.size()]);
    TopoDS_Edge edge;
    builder.MakeEdge(edge);
    builder.UpdateEdge(edge, new Geom2d_Line(corners[i], way), face, 1e-7);
    builder.Range(edge, 0, way.Magnitude());
    builder.Add(loop, edge);
  }
  builder.Add(face, loop);
  return face;
}

// Threads wind round a cylinder several times, but damaged files may do so without end.
TEST(FaceBorderTest, FacesGoRoundMoreThanOnce) {
  for (const double end : {50., 1e17}) {
    const FaceBorder border(
        FaceBetween({{0, 0}, {end, 0}, {end, 0.1}, {42, 0.1}, {42, 1}, {41, 1}, {41, 0.1}, {0, 0.1}}));
    EXPECT_TRUE(border.Contains({5, 0.05}));
    EXPECT_FALSE(border.Contains({5, 0.5}));
    EXPECT_EQ(border.Contains({3.5, 0.5}), end == 50) << "in the seventh turn";
  }
}

// A ray must not slip through where two curves meet, though their ends are computed in two ways.
TEST(FaceBorderTest, CurvesMeetWithoutAGap) {
  for (int i = 1; i < 500; ++i) {
    const gp_Pnt2d centre(i / 3., i / 11.);
    const double radius = i / 7., corner = 0.3;
    const BRep_Builder builder;
    TopoDS_Face face;
    TopoDS_Wire loop;
    builder.MakeFace(face, new Geom_Plane(gp_Ax3()), 1e-7);
    builder.MakeWire(loop);
    const Handle(Geom2d_Curve) circle = new Geom2d_Circle(gp_Ax2d(centre, gp::DX2d()), radius);
    for (const double from : {corner, corner + M_PI}) {
      TopoDS_Edge edge;
      builder.MakeEdge(edge);
      builder.UpdateEdge(edge, circle, face, 1e-7);
      builder.Range(edge, from, from + M_PI);
      builder.Add(loop, edge);
    }
    builder.Add(face, loop);
    const FaceBorder border(face);
    for (const double t : {corner, corner + M_PI}) {
      const double level = circle->Value(t).Y();
      EXPECT_FALSE(border.Contains({centre.X() - 2 * radius, level})) << i;
      EXPECT_TRUE(border.Contains({centre.X(), level})) << i;
    }
  }
}

}  // namespace
}  // namespace kvn::kernel

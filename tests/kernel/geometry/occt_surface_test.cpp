#include "kernel/geometry/occt_surface.h"

#include <gtest/gtest.h>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>

#include <numbers>

#include "kernel/geometry/surface_samples.h"

namespace kvn::kernel {
namespace {

gp_Ax3 Axes(bool left_handed = false) {
  gp_Ax3 axes(gp_Pnt(1, 2, 3), gp_Dir(1, 1, 2), gp_Dir(1, -1, 0));
  if (left_handed) axes.YReverse();
  return axes;
}

Vec3 PointOf(const Geom_Surface& surface, Vec2 uv) {
  const gp_Pnt point = surface.Value(uv.x, uv.y);
  return {point.X(), point.Y(), point.Z()};
}

void ExpectSamePoints(const Surface& ours, const Geom_Surface& theirs, const UvMap& map, double tolerance) {
  for (const Vec2 uv : Grid(ours, 5)) {
    const Vec3 a = ours.Point(uv), b = PointOf(theirs, map(uv));
    EXPECT_LT(Distance(a, b), tolerance) << "at " << uv.x << ", " << uv.y;
  }
}

TEST(OcctSurface, ComesInWithItsParametersAndGoesOutAsItWas) {
  const Handle(Geom_Curve) circle = new Geom_Circle(gp_Ax2(gp_Pnt(5, 0, 0), gp_Dir(0, 1, 0)), 2);
  const Handle(Geom_Curve) line = new Geom_Line(gp_Pnt(3, 1, 0), gp_Dir(0.2, 0, 1));
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (int i = 1; i <= 3; ++i) {
    for (int j = 1; j <= 3; ++j) poles(i, j) = gp_Pnt(i, j, i * j % 4);
  }
  const Handle(Geom_Surface) bezier = new Geom_BezierSurface(poles);
  const Handle(Geom_Surface) torus = new Geom_ToroidalSurface(Axes(), 5, 1);
  const Handle(Geom_Surface) surfaces[] = {
      new Geom_Plane(Axes()),
      new Geom_Plane(Axes(true)),
      new Geom_CylindricalSurface(Axes(), 2),
      new Geom_CylindricalSurface(Axes(true), 2),
      new Geom_ConicalSurface(Axes(), 0.4, 2),
      new Geom_ConicalSurface(Axes(true), -0.4, 2),
      new Geom_SphericalSurface(Axes(), 2),
      torus,
      bezier,
      GeomConvert::SurfaceToBSplineSurface(bezier),
      new Geom_SurfaceOfLinearExtrusion(circle, gp_Dir(0, 1, 1)),
      new Geom_SurfaceOfRevolution(circle, gp_Ax1(gp_Pnt(1, 0, 0), gp_Dir(0, 0, 1))),
      new Geom_SurfaceOfRevolution(line, gp_Ax1(gp_Pnt(1, 0, 0), gp_Dir(0, 0, 1))),
      new Geom_OffsetSurface(bezier, 0.25),
      new Geom_RectangularTrimmedSurface(torus, 1.0, 2.0, 0.0, 3.0),
  };
  for (const auto& surface : surfaces) {
    SCOPED_TRACE(surface->DynamicType()->Name());
    const Ref<Surface> ours = FromOcct(surface);
    ExpectSamePoints(*ours, *surface, {}, 1e-9);
    const OcctSurface back = ToOcct(*ours);
    ExpectSamePoints(*ours, *back.surface, back.parameters, 1e-9);
    const bool is_wrapper = surface->IsKind(STANDARD_TYPE(Geom_BezierSurface)) ||
                            surface->IsKind(STANDARD_TYPE(Geom_RectangularTrimmedSurface));
    EXPECT_TRUE(is_wrapper || back.surface->DynamicType() == surface->DynamicType());
  }
}

TEST(OcctSurface, OpensPeriodicSplinesWhereTheFaceIs) {
  const Handle(Geom_Surface) torus = new Geom_ToroidalSurface(Axes(), 5, 1);
  const Handle(Geom_BSplineSurface) spline = GeomConvert::SurfaceToBSplineSurface(torus);
  ASSERT_TRUE(spline->IsUPeriodic() && spline->IsVPeriodic());
  for (const Domain& domain : {Domain{{1, 2}, {3, 4}}, Domain{{5, 7}, {-1, 1}}, Domain{{-3, 3}, {0, 6}}}) {
    const Ref<Surface> ours = FromOcct(spline, domain);
    EXPECT_EQ(ours->domain(), domain);
    ExpectSamePoints(*ours, *spline, {}, 1e-9);
  }
}

// Far out, the knots of a thin strip can't be told apart.
TEST(OcctSurface, WhatOpenCascadeRefusesIsAnError) {
  SurfaceCylinder flattened;
  flattened.radius = 1;
  flattened.set_frame({{}, {1, 2, 1}});
  flattened.Trim({{0, 1}, {0, 1}});
  EXPECT_TRUE(ToOcct(flattened).surface);
  flattened.Trim({{1e9, 1e9 + 2e-7}, {0, 1}});
  EXPECT_THROW(ToOcct(flattened), GeometryError);
}

TEST(OcctSurface, EveryKindGoesOut) {
  for (const Ref<Surface>& surface : SampleSurfaces()) {
    SCOPED_TRACE(InfoOf(surface->kind()).name);
    const Domain domain = surface->domain();
    const UvMap map{{-2, 0.5}, {0.25, 1}, true};
    for (const Frame& frame : {Frame{}, Frame{{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}}, {2, 2, -2}},
                               Frame{{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}}, {2, 3, 1}}}) {
      if (surface->kind() != Kind::SurfaceNurbs) {
        surface->set_frame(frame);
        surface->SetParameterization(map, map.Inverse()(domain));
      }
      const OcctSurface occt = ToOcct(*surface, 1e-5);
      ExpectSamePoints(*surface, *occt.surface, occt.parameters, 1e-5);
    }
  }
}

}  // namespace
}  // namespace kvn::kernel

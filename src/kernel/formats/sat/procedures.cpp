#include "kernel/formats/sat/procedures.h"

#include <GeomConvert.hxx>
#include <GeomFill.hxx>
#include <GeomFill_Pipe.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::sat {
namespace {

Handle(Geom_Curve) Basis(const Handle(Geom_Curve)& curve) {
  const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve);
  return trimmed.IsNull() ? curve : trimmed->BasisCurve();
}

Handle(Geom_BSplineCurve) SplineOf(const Handle(Geom_Curve)& curve) {
  const Handle(Geom_BSplineCurve) spline = GeomConvert::CurveToBSplineCurve(curve);
  if (spline->IsPeriodic()) spline->SetNotPeriodic();
  return spline;
}

Knots KnotsOf(const Handle(Geom_BSplineCurve)& curve) {
  Knots knots;
  for (int i = 1; i <= curve->NbKnots(); ++i)
    knots.values.push_back(curve->Knot(i)), knots.multiplicities.push_back(curve->Multiplicity(i));
  return knots;
}

Handle(Geom_Surface) Made(GeomFill_Pipe&& pipe) {
  constexpr double kFit = 1e-5;
  pipe.Perform(kFit, false);
  if (!pipe.IsDone() || pipe.Surface().IsNull()) throw Unreadable{"sweep"};
  return Periodic(pipe.Surface());
}

}  // namespace

Handle(Geom_Surface) EllipticCone(const Handle(Geom_Surface)& surface, const gp_XYZ& direction, double ratio,
                                  double reach) {
  const auto cone = Handle(Geom_ConicalSurface)::DownCast(surface);
  const double tip = -cone->RefRadius() / std::sin(cone->SemiAngle());
  const double end = 4 * reach / std::cos(cone->SemiAngle()) + std::abs(tip);
  const Handle(Geom_BSplineSurface) spline =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(cone, 0, 2 * M_PI, tip, end));
  const gp_XYZ across = gp_Dir(direction).XYZ(), center = cone->Location().XYZ();
  for (int u = 1; u <= spline->NbUPoles(); ++u)
    for (int v = 1; v <= spline->NbVPoles(); ++v) {
      const gp_XYZ pole = spline->Pole(u, v).XYZ();
      spline->SetPole(u, v, pole + across * ((pole - center).Dot(across) * (ratio - 1)));
    }
  return Handle(Geom_Surface)(spline);
}

Handle(Geom_Surface) SumOf(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second, const gp_XYZ& offset) {
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(second)); !line.IsNull()) {
    const auto moved =
        Handle(Geom_Curve)::DownCast(first->Translated(gp_Vec(line->Position().Location().XYZ() - offset)));
    return new Geom_SurfaceOfLinearExtrusion(Periodic(moved), line->Position().Direction());
  }
  const Handle(Geom_BSplineCurve) u = SplineOf(first), v = SplineOf(second);
  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  for (int i = 1; i <= u->NbPoles(); ++i)
    for (int k = 1; k <= v->NbPoles(); ++k) {
      poles.emplace_back(u->Pole(i).XYZ() + v->Pole(k).XYZ() - offset);
      weights.push_back(u->Weight(i) * v->Weight(k));
    }
  return MakeSurface({u->Degree(), v->Degree()}, poles, weights, u->NbPoles(), KnotsOf(u), KnotsOf(v));
}

Handle(Geom_Surface) RuledBetween(const Handle(Geom_Curve)& first, const Handle(Geom_Curve)& second) {
  return Periodic(GeomFill::Surface(first, second));
}

Handle(Geom_Surface) PipeAround(const Handle(Geom_Curve)& curve, double radius) {
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(curve)); !line.IsNull())
    return new Geom_CylindricalSurface(gp_Ax3(line->Position().Location(), line->Position().Direction()), radius);
  if (const auto circle = Handle(Geom_Circle)::DownCast(Basis(curve)); !circle.IsNull())
    return new Geom_ToroidalSurface(gp_Ax3(circle->Position()), circle->Radius(), radius);
  return Made(GeomFill_Pipe(curve, radius));
}

Handle(Geom_Surface) SweptAlong(const Handle(Geom_Curve)& path, const Handle(Geom_Curve)& profile) {
  if (const auto line = Handle(Geom_Line)::DownCast(Basis(path)); !line.IsNull())
    return new Geom_SurfaceOfLinearExtrusion(Periodic(profile), line->Position().Direction());
  return Made(GeomFill_Pipe(path, profile));
}

}  // namespace kvn::kernel::sat

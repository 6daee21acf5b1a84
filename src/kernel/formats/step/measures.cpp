#include "kernel/formats/step/measures.h"

#include <Geom_Axis2Placement.hxx>
#include <STEPConstruct_UnitContext.hxx>
#include <StepBasic_NamedUnit.hxx>
#include <StepRepr_MeasureRepresentationItem.hxx>
#include <StepRepr_ReprItemAndMeasureWithUnit.hxx>
#include <StepToGeom.hxx>
#include <gp_Ax2.hxx>
#include <numbers>

namespace kvn::kernel {

Handle(StepBasic_MeasureWithUnit) MeasureOf(const Handle(StepRepr_RepresentationItem)& item) {
  if (const auto measure = Handle(StepRepr_MeasureRepresentationItem)::DownCast(item); !measure.IsNull())
    return measure->Measure();
  const auto measure = Handle(StepRepr_ReprItemAndMeasureWithUnit)::DownCast(item);
  return measure.IsNull() ? Handle(StepBasic_MeasureWithUnit)() : measure->GetMeasureWithUnit();
}

double ModelValueOf(const Handle(StepBasic_MeasureWithUnit)& measure) {
  if (measure.IsNull()) return 0;
  const auto unit = Handle(StepBasic_NamedUnit)::DownCast(measure->UnitComponent().Value());
  STEPConstruct_UnitContext units;
  if (unit.IsNull() || units.ComputeFactors(unit) != 0) return measure->ValueComponent();
  if (units.LengthDone()) return measure->ValueComponent() * units.LengthFactor();
  if (units.PlaneAngleDone()) return measure->ValueComponent() * units.PlaneAngleFactor() * 180 / std::numbers::pi;
  return measure->ValueComponent();
}

std::optional<Placement> PlacementOf(const Handle(StepGeom_Axis2Placement3d)& axes) {
  const Handle(Geom_Axis2Placement) placement = StepToGeom::MakeAxis2Placement(axes);
  if (placement.IsNull()) return {};
  const auto vector = [](const gp_XYZ& v) { return Vec3{v.X(), v.Y(), v.Z()}; };
  const gp_Ax2 frame = placement->Ax2();
  return Placement{vector(frame.Location().XYZ()), vector(frame.XDirection().XYZ()), vector(frame.YDirection().XYZ())};
}

}  // namespace kvn::kernel

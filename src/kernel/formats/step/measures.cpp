#include "kernel/formats/step/measures.h"

#include <STEPConstruct_UnitContext.hxx>
#include <StepBasic_NamedUnit.hxx>
#include <StepRepr_MeasureRepresentationItem.hxx>
#include <StepRepr_ReprItemAndMeasureWithUnit.hxx>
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

}  // namespace kvn::kernel

// Values with their units, as the entities of a STEP file state them.
#pragma once

#include <StepBasic_MeasureWithUnit.hxx>
#include <StepRepr_RepresentationItem.hxx>

namespace kvn::kernel {

// Null for an item that isn't a measure.
Handle(StepBasic_MeasureWithUnit) MeasureOf(const Handle(StepRepr_RepresentationItem)& item);

// Lengths in the unit of the model, angles in degrees, anything else as it is.
double ModelValueOf(const Handle(StepBasic_MeasureWithUnit)& measure);

}  // namespace kvn::kernel

// Values with their units, as the entities of a STEP file state them, and placements.
#pragma once

#include <StepBasic_MeasureWithUnit.hxx>
#include <StepGeom_Axis2Placement3d.hxx>
#include <StepRepr_RepresentationItem.hxx>
#include <optional>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// Null for an item that isn't a measure.
Handle(StepBasic_MeasureWithUnit) MeasureOf(const Handle(StepRepr_RepresentationItem)& item);

// Lengths in the unit of the model, angles in degrees, anything else as it is.
double ModelValueOf(const Handle(StepBasic_MeasureWithUnit)& measure);

// In the unit of the model, while the units of the file are in use. Nothing for a damaged one.
std::optional<Placement> PlacementOf(const Handle(StepGeom_Axis2Placement3d)& axes);

}  // namespace kvn::kernel

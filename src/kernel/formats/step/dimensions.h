// Sizes, distances and angles of a STEP file with their tolerances.
#pragma once

#include <StepRepr_ShapeAspect.hxx>
#include <functional>
#include <vector>

#include "kernel/formats/step/step_file.h"
#include "kernel/markup/dimension.h"

namespace kvn::kernel {

// Calls the function for each, with the entity that states it and what it measures: one aspect of a shape or two.
using StepDimension = std::function<void(const Standard_Transient* entity, const Ref<DimensionMarkup>& dimension,
                                         const std::vector<Handle(StepRepr_ShapeAspect)>& measured)>;
void ForEachDimension(const StepFile& file, const StepDimension& function);

}  // namespace kvn::kernel

// Reads the text of a STEP file (ISO 10303-21) into entities, in half the time that Open CASCADE's own parser takes.
#pragma once

#include <StepData_Protocol.hxx>
#include <StepData_StepModel.hxx>
#include <string>

#include "base/progress.h"

namespace kvn::kernel {

// Null for text beyond the common: then Open CASCADE has to see what it makes of it. The text is used up.
Handle(StepData_StepModel) ParseStep(std::string text, const Handle(StepData_Protocol)& protocol,
                                     ProgressScope& progress, int32_t progress_units);

}  // namespace kvn::kernel

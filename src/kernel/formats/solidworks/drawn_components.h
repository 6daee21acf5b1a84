// The components of an assembly as SolidWorks drew them when it was saved.
#pragma once

#include <string_view>

#include "kernel/formats/solidworks/assembly.h"

namespace kvn::kernel::solidworks {

// The description of an assembly may be missing, or older than its drawing: which components are suppressed, the drawing
// tells.
void CorrectAsDrawn(std::string_view lists, Description& description);

}  // namespace kvn::kernel::solidworks

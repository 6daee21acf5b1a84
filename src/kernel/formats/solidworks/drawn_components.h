// The components of an assembly as SolidWorks drew them when it was saved.
#pragma once

#include <string_view>

#include "kernel/formats/solidworks/assembly.h"

namespace kvn::kernel::solidworks {

// Of an assembly that lacks its own description. Empty where nothing was drawn.
Description DescribeAsDrawn(std::string_view lists);

}  // namespace kvn::kernel::solidworks

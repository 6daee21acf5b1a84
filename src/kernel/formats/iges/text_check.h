// Looks through the text of an IGES file for what Open CASCADE breaks down over while it reads.
#pragma once

#include <string_view>

namespace kvn::kernel {

// Whether the file is complete, the loops of its faces refer to edges and vertices, and its splines have their numbers.
bool IsSoundIges(std::string_view content);

}  // namespace kvn::kernel

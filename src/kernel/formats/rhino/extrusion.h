// Profiles that are moved along a line.
#pragma once

#include "kernel/formats/rhino/brep.h"

namespace kvn::kernel::rhino {

inline constexpr Id kExtrusion = "36F53175-72B8-4d47-BF1F-B4E6FC24F4B9"_id;

Brep ReadExtrusion(Chunk& from);

}  // namespace kvn::kernel::rhino

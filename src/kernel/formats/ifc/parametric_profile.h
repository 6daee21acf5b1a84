// Profiles that IFC tells by a few sizes: rectangles, steel sections and the like.
#pragma once

#include "kernel/formats/ifc/file.h"
#include "kernel/formats/ifc/path.h"

namespace kvn::kernel {

// The outline in the profile's own axes, then its holes. The angle unit is in radians. Throws Unreadable or
// Standard_Failure.
std::vector<IfcPath> ParametricProfile(const IfcEntity& profile, double angle_unit);

}  // namespace kvn::kernel

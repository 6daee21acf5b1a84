// A quick look at which way a solid faces.
#pragma once

#include <TopoDS_Shape.hxx>

namespace kvn::kernel {

// Whether the faces of a solid look outwards, for sure: one of them lies in a plane that has all of the solid behind
// it. False says nothing, as for those without planes.
bool LooksOutwards(const TopoDS_Shape& solid);

}  // namespace kvn::kernel

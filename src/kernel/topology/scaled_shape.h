// Shapes whose geometry has to change, since no location can hold a scale.
#pragma once

#include <TopoDS_Shape.hxx>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// Stretched or sheared, all but planes become splines: nothing else has such a form. Throws GeometryError, or a failure
// of Open CASCADE.
TopoDS_Shape Scaled(const TopoDS_Shape& shape, const Matrix4x4& matrix);

}  // namespace kvn::kernel

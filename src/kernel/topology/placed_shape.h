// Shapes of Open CASCADE at their places in a model.
#pragma once

#include <TopoDS_Shape.hxx>
#include <gp_Trsf.hxx>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// It neither scales nor mirrors nor shears.
bool IsRigid(const Matrix4x4& matrix);

// For those that keep angles; they may scale and mirror.
gp_Trsf TrsfOf(const Matrix4x4& matrix);

// Scales, mirrors and shears go into the geometry: the location of a shape can't have them.
TopoDS_Shape Placed(const TopoDS_Shape& shape, const Matrix4x4& matrix);

}  // namespace kvn::kernel

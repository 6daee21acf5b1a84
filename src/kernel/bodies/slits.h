// Edges within faces, which Open CASCADE's unions leave where bodies touched.
#pragma once

#include <TopoDS_Shape.hxx>

namespace kvn::kernel {

// Makes them slits, which their faces go round: no format has edges that bound nothing.
void MakeSlits(const TopoDS_Shape& shape);

}  // namespace kvn::kernel

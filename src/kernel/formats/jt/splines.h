// The splines that the exact geometry of older files consists of.
#pragma once

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>

#include "kernel/formats/jt/packets.h"

namespace kvn::kernel::jt {

// Null where one is no spline.
std::vector<Handle(Geom_BSplineCurve)> ReadCurves(Bytes& in);
std::vector<Handle(Geom_BSplineSurface)> ReadSurfaces(Bytes& in);
// Curves in the parameters of surfaces, which follow from those in space.
void PassFlatCurves(Bytes& in);

}  // namespace kvn::kernel::jt

// Splines of parts through a grid of points.
#pragma once

#include <Geom_Surface.hxx>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

Handle(Geom_Surface) GridSurface(const Field& surface);

}  // namespace kvn::kernel::creo

// Curves and surfaces of neutral files, in their unit. What can't be built throws Unreadable or a Standard_Failure.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>

#include "kernel/formats/creo/neutral_text.h"

namespace kvn::kernel::creo {

// Of a structure that has a field for the curve, or for the surface, and one for its type.
Handle(Geom_Curve) CurveOf(const Text& text, size_t line);
Handle(Geom_Surface) SurfaceOf(const Text& text, size_t line);

}  // namespace kvn::kernel::creo

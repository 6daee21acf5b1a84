// The curves and surfaces among the modeller's objects.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>

#include "kernel/formats/catia/exact_objects.h"

namespace kvn::kernel::catia {

// Throw Unreadable for those that aren't understood.
Handle(Geom_Curve) StoredCurve(const ExactObjects& objects, const ExactObject& object);
// Null for what is no surface.
Handle(Geom_Surface) StoredSurface(const ExactObjects& objects, const ExactObject& object);

}  // namespace kvn::kernel::catia

// Surfaces that a curve leaves which is moved straight on, or turned round an axis.
#pragma once

#include <Geom_Surface.hxx>

#include "kernel/formats/catia/exact_objects.h"

namespace kvn::kernel::catia {

// Throws Unreadable where the curve isn't one that we know.
Handle(Geom_Surface) SweptSurface(const ExactObjects& objects, const ExactObject& surface);

// What surfaces and curves have in common: a list of knots. Those of surfaces that are longer than what is used of them
// tell where that begins.
std::vector<double> ReadKnots(ObjectReader& in, uint32_t count);

}  // namespace kvn::kernel::catia

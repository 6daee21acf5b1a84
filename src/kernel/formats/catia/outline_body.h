// Puts an exact body together from its surfaces, its curves, and the triangles that show what they bound.
#pragma once

#include "kernel/formats/catia/finished_body.h"
#include "kernel/formats/catia/outline_geometry.h"

namespace kvn::kernel::catia {

// Its faces are those of the outline. Throws Unreadable where a single one isn't known, or doesn't fit its edges.
ExactBody BodyAlong(const Outline& outline, const ExactGeometry& geometry);

}  // namespace kvn::kernel::catia

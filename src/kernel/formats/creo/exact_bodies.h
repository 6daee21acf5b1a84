// The exact bodies of a part.
#pragma once

#include "kernel/formats/creo/part_bodies.h"
#include "kernel/formats/creo/sections.h"

namespace kvn::kernel::creo {

// In the unit of the part, which is given in millimetres. What can't be built is reported.
PartBodies ReadBodies(const Sections& sections, double unit);

}  // namespace kvn::kernel::creo

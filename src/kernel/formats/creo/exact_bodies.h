// The exact bodies of a part.
#pragma once

#include <unordered_set>

#include "kernel/formats/creo/part_bodies.h"
#include "kernel/formats/creo/sections.h"

namespace kvn::kernel::creo {

// In the unit of the part, which is given in millimetres. What can't be built is reported. Annotations point at edges.
PartBodies ReadBodies(const Sections& sections, double unit, const std::unordered_set<int>& marked_edges = {});

}  // namespace kvn::kernel::creo

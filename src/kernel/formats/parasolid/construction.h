// What modellers keep beside their bodies: curves, surfaces and points that belong to no edge, face or vertex.
#pragma once

#include "kernel/formats/parasolid/geometry.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/model/items.h"

namespace kvn::kernel::parasolid {

// As one set of items; null where a part has none. Lines and round surfaces without an end can't be shown.
Ref<ItemSet> ConstructionOf(const Transmission& file, const Node& part, TransmittedGeometry& geometry, Losses& losses);

}  // namespace kvn::kernel::parasolid

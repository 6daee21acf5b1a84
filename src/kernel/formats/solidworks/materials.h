// What parts are made of.
#pragma once

#include "kernel/formats/solidworks/streams.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::solidworks {

// Of the configuration with this number; without a name where the designer didn't say.
PhysicalMaterialValues ReadMaterial(Streams& streams, uint32_t configuration);

}  // namespace kvn::kernel::solidworks

// Surfaces that come from a coarse net by subdivision.
#pragma once

#include "kernel/formats/rhino/chunk.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::rhino {

inline constexpr Id kSubdivisionSurface = "F09BA4D9-455B-42C3-BA3B-E6CCACEF853B"_id;

// Points of the surface itself, not of the net.
SceneMesh ReadSubdivisionSurface(Chunk& data);

}  // namespace kvn::kernel::rhino

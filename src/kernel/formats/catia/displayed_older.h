// Bodies as the scenes of release 11 have them.
#pragma once

#include "kernel/formats/catia/displayed.h"
#include "kernel/formats/catia/scene.h"

namespace kvn::kernel::catia {

// Throws Unreadable.
DisplayedBody ReadOlderBody(const DisplayedNode& node, LoadBudget& budget);

}  // namespace kvn::kernel::catia

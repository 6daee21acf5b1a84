// Filled areas.
#pragma once

#include "kernel/formats/dwg/entry.h"
#include "kernel/formats/dwg/output.h"

namespace kvn::kernel::dwg {

// Reads on from where entry.data stands, and moves it forward.
void WriteHatch(Entry& entry, Release release, Output& output);

}  // namespace kvn::kernel::dwg

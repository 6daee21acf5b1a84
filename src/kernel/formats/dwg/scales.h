// Notes that are made for certain scales.
#pragma once

#include <set>

#include "kernel/formats/dwg/entry.h"

namespace kvn::kernel::dwg {

// Those for scales that neither the model nor a window of a paper has, if the drawing hides them.
std::set<Handle> NotesForOtherScales(const Directory& directory);

}  // namespace kvn::kernel::dwg

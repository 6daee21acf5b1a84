// Notes can be made for certain scales, each with a look for every one of them.
#pragma once

#include <unordered_set>

#include "kernel/formats/dxf/file.h"

namespace kvn::kernel::dxf {

// Handles of those that neither the model nor any window of a paper shows at its scale.
std::unordered_set<uint64_t> NotesForOtherScales(std::span<const Record> objects);

}  // namespace kvn::kernel::dxf

// Colours of parts, of their faces, and of components.
#pragma once

#include <optional>

#include "kernel/formats/inventor/segments.h"
#include "kernel/formats/sat/stored_bodies.h"

namespace kvn::kernel::inventor {

// Nothing where no colour is.
std::optional<Look> LookAt(const Block& block, size_t position);

// They lie with what was shown last: groups of faces, each with the number that its face has in the body.
void AddLooks(const Segment& shown, SatData& data);

}  // namespace kvn::kernel::inventor

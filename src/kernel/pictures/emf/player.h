// Pictures that are records of drawing commands.
#pragma once

#include <optional>
#include <span>

#include "kernel/pictures/picture.h"

namespace kvn::kernel {

// Drawn as finely as print, on nothing. Records of the newer kind that stand beside the plain ones are passed over.
// Nothing when this is no such file; a damaged one shows what can be read of it.
std::optional<Pixels> PlayEmf(std::span<const uint8_t> file);

}  // namespace kvn::kernel

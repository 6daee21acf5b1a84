// How Solid Edge draws bodies that have no colour of their own.
#pragma once

#include <optional>

#include "base/allowance.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::solid_edge {

// Nothing where the file doesn't say.
struct DefaultColors {
  DefaultColors(const CompoundFile& file, Allowance& allowance);

  std::optional<Color> solid, surface;
};

}  // namespace kvn::kernel::solid_edge

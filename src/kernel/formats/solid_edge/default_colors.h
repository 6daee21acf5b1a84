// How Solid Edge draws bodies that have no colour of their own.
#pragma once

#include <optional>

#include "kernel/formats/shared/compound_file.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::solid_edge {

// Nothing where the file doesn't say.
struct DefaultColors {
  explicit DefaultColors(const CompoundFile& file);

  std::optional<Color> solid, surface;
};

}  // namespace kvn::kernel::solid_edge

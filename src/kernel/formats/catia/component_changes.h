// What an assembly makes of its components, and of what lies within them.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kernel/formats/shared/shape_items.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {
class ProductOccurrence;
}

namespace kvn::kernel::catia {

struct ComponentChange {
  uint32_t number = 0;
  uint32_t component = 0, inside = 0;  // where it is, and how it is called there: 0 for the component itself
  std::optional<bool> is_shown = {};
  Look look = {};
  std::optional<Matrix4x4> place = {};
};

// Once the files of the components are there.
void ApplyChanges(const std::vector<ComponentChange>& changes, ProductOccurrence& assembly);

}  // namespace kvn::kernel::catia

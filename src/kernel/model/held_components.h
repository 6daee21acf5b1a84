// Which components of an assembly are fixed or flexible.
//
// Constraints stand where the assembly is defined and name occurrences there; whoever uses the assembly wants to know
// its own.
#pragma once

#include <optional>
#include <vector>

#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

using Components = std::vector<ProductOccurrence*>;

// Each is nothing when a component that the definition names isn't found below the occurrence.

std::optional<Components> FixedComponents(const ProductOccurrence& occurrence);
std::optional<Components> FlexibleComponents(const ProductOccurrence& occurrence);

struct ComponentGroups {
  std::vector<uint32_t> sizes;
  Components components;  // one group after the other
};
std::optional<ComponentGroups> ComponentsFixedTogether(const ProductOccurrence& occurrence);

}  // namespace kvn::kernel

// How Solid Edge draws bodies and faces that have a style instead of a colour.
#pragma once

#include <optional>
#include <unordered_map>

#include "base/allowance.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::solid_edge {

class Styles {
 public:
  Styles(const CompoundFile& file, Allowance& allowance);

  std::optional<Look> Find(uint32_t number) const;
  uint32_t of_solids = 0, of_surfaces = 0;  // which have none of their own; 0 where the file doesn't say

 private:
  std::unordered_map<uint32_t, Look> looks_;  // by number
};

}  // namespace kvn::kernel::solid_edge

// What SolidWorks writes as text of a file: its configurations, and of an assembly all components down to the parts, as
// they stood when it was saved.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::solidworks {

struct Configuration {
  uint32_t id = 0;  // its streams are named after it
  std::string name;
  bool is_active = false;     // it was shown last
  bool needs_update = false;  // its features changed since its bodies were built
  size_t product = 0;         // of an assembly
};

struct Description {
  std::vector<Configuration> configurations;
  ProductStructure structure;  // a product for each configuration of a part or assembly
};

// Throws ReadFailure.
Description ReadDescription(std::string_view xml, LoadBudget& budget);

// What only SolidWorks knows of an occurrence.
std::shared_ptr<const ModellerInformation> InformationOf(uint32_t configuration, std::string name);

}  // namespace kvn::kernel::solidworks

// What SolidWorks writes as text of a file: its configurations, and of an assembly all components down to the parts, as
// they stood when it was saved.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::solidworks {

struct Configuration {
  uint32_t id = 0;  // its streams are named after it
  std::string name;
  bool is_active = false;  // it was shown last
  std::string product;
};

// A component where it is used.
struct Use {
  std::string name, product;
  Matrix4x4 place;  // in metres
  bool is_suppressed = false, is_hidden = false;
};

// One configuration of a part or assembly.
struct Product {
  std::string name, file;
  bool is_part = true;
  uint32_t configuration = 0;
  std::string configuration_name;
  std::vector<Use> uses;
};

struct Description {
  std::vector<Configuration> configurations;
  std::unordered_map<std::string, Product> products;  // by id
};

// Throws ReadFailure.
Description ReadDescription(std::string_view xml);

}  // namespace kvn::kernel::solidworks

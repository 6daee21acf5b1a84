// The features of a configuration, as they follow each other in its stream.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kernel/formats/load_budget.h"

namespace kvn::kernel::solidworks {

struct FeatureRecord {
  std::string name;
  std::string class_name;     // only the first of a class has it;
  uint32_t class_number = 0;  // the others have its number instead
  uint32_t number = 0, kind = 0;
  uint32_t parts_before = 0, parts_behind = 0;  // how many other records are parts of it
  uint32_t highest_part = 0;                    // of the numbers of those before
  bool is_suppressed = false;
  std::vector<std::pair<std::string, double>> values;  // in metres and radians, older ones first
};

std::vector<FeatureRecord> ReadFeatureRecords(std::string_view stream, Quota& nodes);

}  // namespace kvn::kernel::solidworks

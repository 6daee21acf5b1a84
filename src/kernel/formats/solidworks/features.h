// The design history of a configuration, as its designer sees it.
#pragma once

#include <string>
#include <unordered_map>

#include "kernel/features/feature.h"
#include "kernel/formats/load_budget.h"
#include "kernel/formats/solidworks/streams.h"

namespace kvn::kernel::solidworks {

struct Design {
  Ref<FeatureTree> tree;                                // null where the file has none
  std::unordered_map<uint32_t, Ref<Feature>> features;  // by the numbers that their faces have of them
};

// The unit is that of the model, in millimetres.
Design ReadDesign(Streams& streams, const std::string& configuration, double unit, Quota& nodes);

}  // namespace kvn::kernel::solidworks

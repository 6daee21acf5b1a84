// Two revisions side by side, ready to be looked at: what matches is white and transparent, what was there before
// magenta, what is new blue.
#pragma once

#include <array>

#include "kernel/engines/placed_mesh.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel {

struct ComparisonModel {
  struct ComparedFace {
    Ref<BrepModel> item;  // with a copy of the face alone
    bool matches;
  };
  std::array<std::vector<ComparedFace>, 2> faces;  // before and after
  Ref<ItemSet> set;
  Ref<ModelFile> model;
};

// B-rep models with geometry only. Throws GeometryError when one can't be compared as a whole.
ComparisonModel CompareFaces(const std::vector<PlacedBody>& before, const std::vector<PlacedBody>& after,
                             double tolerance, ProgressScope& progress);

}  // namespace kvn::kernel

// Dimensions, tolerances, datums and notes as SolidWorks drew them when the file was saved, and the views that show them.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "kernel/formats/load_budget.h"
#include "kernel/markup/pmi_options.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::solidworks {

struct Annotations {
  std::vector<Ref<AnnotationEntity>> items;
  std::vector<Ref<View>> views;
  std::vector<std::pair<Ref<Markup>, std::vector<uint32_t>>> faces;  // that they are about, by their identifiers
};

bool HasAnnotations(std::string_view lists);

// The unit is that of the model, in millimetres. What can't be read is reported.
Annotations ReadAnnotations(std::string_view lists, double unit, const PmiOptions& options, Quota& nodes);

}  // namespace kvn::kernel::solidworks

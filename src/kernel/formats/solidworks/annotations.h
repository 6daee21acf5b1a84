// Dimensions, tolerances, datums and notes as SolidWorks drew them when the part was saved, and the views that show them.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "kernel/formats/load_budget.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::solidworks {

struct Annotations {
  std::vector<Ref<AnnotationEntity>> items;
  std::vector<Ref<View>> views;
  std::vector<std::pair<Ref<Markup>, std::vector<uint32_t>>> faces;  // that they are about, by their identifiers
};

// Whether there are any. Only the configuration that was shown last has its own.
bool HasAnnotations(std::string_view lists);

// The box is that of the bodies; the unit that of the model, in millimetres. What can't be read is reported.
Annotations ReadAnnotations(std::string_view lists, const Box& bodies, double unit, Quota& nodes);

}  // namespace kvn::kernel::solidworks

#include "kernel/model/part_definition.h"

#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

PartDefinition::PartDefinition() = default;
PartDefinition::PartDefinition(const PartDefinition&) = default;
PartDefinition::~PartDefinition() = default;

const Box& PartDefinition::BoundingBox() {
  if (std::exchange(needs_box, false))
    for (const auto& item : items) box.Extend(BoxOf(*item));
  return box;
}

}  // namespace kvn::kernel

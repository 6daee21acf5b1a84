#include "kernel/model/part_definition.h"

#include "kernel/drawing/drawing.h"
#include "kernel/features/feature.h"
#include "kernel/geometry/error.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

PartDefinition::PartDefinition() = default;
PartDefinition::PartDefinition(const PartDefinition&) = default;
PartDefinition::~PartDefinition() = default;

const Box& PartDefinition::BoundingBox() {
  if (!std::exchange(needs_box, false)) return box;
  for (const auto& item : items) {
    try {
      box.Extend(BoxOf(*item));
    } catch (const GeometryError&) {  // the others have theirs
    }
  }
  return box;
}

}  // namespace kvn::kernel

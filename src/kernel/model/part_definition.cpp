#include "kernel/model/part_definition.h"

#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

PartDefinition::PartDefinition() = default;
PartDefinition::PartDefinition(const PartDefinition&) = default;
PartDefinition::~PartDefinition() = default;

}  // namespace kvn::kernel

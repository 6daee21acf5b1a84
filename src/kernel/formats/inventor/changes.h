#pragma once

#include "kernel/formats/inventor/components.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel {
class ProductOccurrence;
}

namespace kvn::kernel::inventor {

// The changes further down than the components of the assembly, whose files are loaded. What is hidden may stay or not.
void ChangeWithin(ProductOccurrence& assembly, const Changes& changes, bool keeps_hidden);

void MoveWithin(ProductOccurrence& assembly, const Moves& moves);

// Parts that the assembly cut, by the numbers that lead to their components, in its unit.
using CutParts = std::map<std::vector<uint32_t>, Ref<PartDefinition>>;
void ShowCutWithin(ProductOccurrence& assembly, const CutParts& parts, double unit);

}  // namespace kvn::kernel::inventor

// The components of an NX assembly.
#pragma once

#include <string_view>

#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::nx {

// In which the part is measured, in millimetres.
double UnitOf(std::string_view structure);

// Nothing for a part. The first stream has the places and names, the second the files that both refer to. Throws
// ReadFailure where a place can't be told.
ProductStructure ReadComponents(std::string_view structure, std::string_view references, LoadBudget& budget);

}  // namespace kvn::kernel::nx

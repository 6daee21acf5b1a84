// The components of an NX assembly from before its places stood in a stream of their own.
#pragma once

#include <string_view>

#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::nx {

// The first stream is the model, the second has the files that it refers to. The unit is that of the model, in
// millimetres. Throws ReadFailure where a component can't be told.
ProductStructure ReadOldComponents(std::string_view model, std::string_view references, double unit,
                                   LoadBudget& budget);

}  // namespace kvn::kernel::nx

#pragma once

#include "kernel/formats/inventor/components.h"

namespace kvn::kernel {
class ProductOccurrence;
}

namespace kvn::kernel::inventor {

// The changes further down than the components of the assembly, whose files are loaded. What is hidden may stay or not.
void ChangeWithin(ProductOccurrence& assembly, const Changes& changes, bool keeps_hidden);

}  // namespace kvn::kernel::inventor

// What saved views show of the components below the node that has them.
#pragma once

#include "kernel/formats/jt/pmi.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {

class ProductOccurrence;

}  // namespace kvn::kernel

namespace kvn::kernel::jt {

void HideComponents(const Pmi& pmi, const SavedView& saved, const ProductOccurrence& occurrence, View& view);

}  // namespace kvn::kernel::jt

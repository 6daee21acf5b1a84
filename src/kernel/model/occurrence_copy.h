#pragma once

#include "kernel/object/object.h"

namespace kvn::kernel {

class ProductOccurrence;

// The same content at another place of the scene: every node has an occurrence of its own, the parts are shared.
Ref<ProductOccurrence> AnotherUseOf(ProductOccurrence& occurrence);

}  // namespace kvn::kernel

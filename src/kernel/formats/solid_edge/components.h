// The components of a Solid Edge assembly: files, each at its places. What stands in sub-assemblies, their files tell.
#pragma once

#include <string_view>

#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::solid_edge {

// Of the stream that names them. Throws ReadFailure.
ProductStructure ReadComponents(std::string_view attachments);

}  // namespace kvn::kernel::solid_edge

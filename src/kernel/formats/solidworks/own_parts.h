// Parts that an assembly has within its own file.
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/formats/solidworks/streams.h"

namespace kvn::kernel::solidworks {

// Loads those of the assembly and of all that it uses. What can't be read stays without content: it is missing like any
// other file. The streams are those of the file that has the assembly.
void ReadOwnParts(std::vector<ProductStructure::Product>& products, size_t assembly, const Source& source,
                  const LoadOptions& options, Streams& streams);

}  // namespace kvn::kernel::solidworks

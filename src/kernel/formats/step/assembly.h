// Makes the tree of a model from the products of a STEP file.
//
// Every node of the scene has an occurrence of its own. The product that a node uses is its prototype: it has the
// product's name, attributes and part, and all nodes that use it share it. A product that none uses is a root.
#pragma once

#include "kernel/formats/step/products.h"

namespace kvn::kernel {

void BuildAssembly(const StepFile& file, const StepProducts& products, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel

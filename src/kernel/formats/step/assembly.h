// Makes the tree of a model from the products of a STEP file.
//
// Every node of the scene has an occurrence of its own. The product that a node uses is its prototype: it has the
// product's name, attributes and part, and all nodes that use it share it. A product that none uses is a root.
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/load_budget.h"
#include "kernel/formats/step/step_assembly.h"
#include "kernel/formats/step/step_bodies.h"

namespace kvn::kernel {

// The bodies of the products are made already.
void BuildAssembly(const StepText& text, const StepAssembly& assembly, StepBodies& bodies, const LoadOptions& options,
                   LoadBudget& budget, ModelFile& model);

}  // namespace kvn::kernel

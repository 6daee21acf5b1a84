// The annotations of an NX part and the saved views that show them.
#pragma once

#include "kernel/formats/load_options.h"
#include "kernel/formats/nx/object_store.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel::nx {

// The unit is that of all lengths, in millimetres. What can't be read is reported.
void AddAnnotations(const ObjectStore& store, const LoadOptions& options, double unit, PartDefinition& part);

}  // namespace kvn::kernel::nx

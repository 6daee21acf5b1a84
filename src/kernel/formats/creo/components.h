// The components of an assembly: parts and assemblies in files of their own.
#pragma once

#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::creo {

// Features are more than members where some are suppressed.
ProductStructure ReadComponents(const Field& members, const Field& features, const Field& colors);

}  // namespace kvn::kernel::creo

// The components of an assembly: parts and assemblies in files of their own.
#pragma once

#include "kernel/formats/creo/sections.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::creo {

ProductStructure ReadComponents(const Sections& sections, double unit);

}  // namespace kvn::kernel::creo

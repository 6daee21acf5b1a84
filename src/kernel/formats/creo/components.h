// The components of an assembly: parts and assemblies in files of their own.
#pragma once

#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/looks.h"
#include "kernel/formats/creo/sections.h"
#include "kernel/formats/shared/product_structure.h"

namespace kvn::kernel::creo {

// The summary tells what is shown, and the features of the assembly what is suppressed.
ProductStructure ReadComponents(const Sections& sections, const Field& summary, const Looks& looks,
                                const Source& source, const LoadOptions& options);

// What the assembly paints further down, in files that are loaded by now.
void PaintWithin(ProductOccurrence& assembly, const Looks& looks);

}  // namespace kvn::kernel::creo

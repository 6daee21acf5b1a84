// Attributes of products in STEP files, as user-defined properties.
#pragma once

#include <STEPControl_Writer.hxx>
#include <vector>

#include "kernel/formats/xcaf_document.h"

namespace kvn::kernel {

// To be called when the products have been transferred to the writer.
void AddAttributes(const std::vector<XcafDocument::Product>& products, STEPControl_Writer& writer);

}  // namespace kvn::kernel

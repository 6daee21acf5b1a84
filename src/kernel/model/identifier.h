// The text by which an occurrence is told from all others of its source system.
#pragma once

#include <string>

namespace kvn::kernel {

class ProductOccurrence;

// Empty when the source gave nothing to tell it by.
std::string IdentifierOf(const ProductOccurrence& occurrence);

}  // namespace kvn::kernel

// Attributes as the product data that viewers show beside a node.
#pragma once

#include <string>
#include <vector>

#include "kernel/object/attribute.h"

namespace kvn::kernel::u3d {

std::string ProductDataOf(const std::vector<Ref<Attribute>>& attributes);  // empty when none is to be seen
std::vector<Ref<Attribute>> AttributesOf(const std::string& product_data);

}  // namespace kvn::kernel::u3d

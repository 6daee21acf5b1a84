// What users define for a product or a part by themselves.
#pragma once

#include <unordered_set>
#include <vector>

#include "kernel/formats/catia/objects.h"
#include "kernel/object/attribute.h"

namespace kvn::kernel::catia {

// Each parameter is of one owner only: the numbers of those that have been used are kept.
std::vector<Ref<Attribute>> ParametersOf(const Object& owner, const std::vector<Object>& objects,
                                         std::unordered_set<uint32_t>& used);

}  // namespace kvn::kernel::catia

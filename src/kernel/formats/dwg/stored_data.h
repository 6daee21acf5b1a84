// What other programs keep in a drawing for its objects: since 2013, the solids.
#pragma once

#include <unordered_map>

#include "base/allowance.h"
#include "kernel/formats/dwg/bits.h"

namespace kvn::kernel::dwg {

// By the objects that it belongs to. Damaged pieces are left out.
std::unordered_map<Handle, std::string> StoredData(std::string_view section, Allowance& allowance);

}  // namespace kvn::kernel::dwg

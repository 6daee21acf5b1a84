// Lists of integers, packed as their version of the format wants it and as small as that allows.
#pragma once

#include <span>
#include <vector>

#include "kernel/formats/jt/output.h"

namespace kvn::kernel::jt {

void PackIntegers(Output& out, std::span<const int32_t> values);
// Each as what it differs by from the one before: for lists in which neighbours are alike.
void PackDifferences(Output& out, std::span<const int32_t> values);

// Where strips begin, for version 8.
void PackStarts(Output& out, std::span<const int32_t> starts);

}  // namespace kvn::kernel::jt

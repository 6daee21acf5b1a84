// Memory for the host: everything that leaves in a data structure comes from here, so that the host's own functions
// fit.
#pragma once

#include <cstddef>

namespace kvn {

void* AllocateZeroed(size_t bytes);  // null for 0 bytes and when memory is short
void FreeAllocated(void* block);

}  // namespace kvn

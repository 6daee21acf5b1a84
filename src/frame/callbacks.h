// The functions that the host gives the library.
#pragma once

#include <cstddef>

namespace kvn {

// Memory that leaves in a data structure comes from here, so that the host's own functions fit. Null for 0 bytes and
// when memory is short.
void* AllocateZeroed(size_t bytes);
void FreeAllocated(void* block);

// Reports and progress go to the host from now on.
void InstallCallbacks();

// Back to the library's own memory functions; the other callbacks outlive the last termination.
void ForgetMemoryCallbacks();

}  // namespace kvn

// The functions that the host gives the library.
#pragma once

namespace kvn {

// Reports and progress go to the host from now on.
void InstallCallbacks();

// Back to the library's own memory functions; the other callbacks outlive the last termination.
void ForgetMemoryCallbacks();

}  // namespace kvn

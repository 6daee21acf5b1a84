// Where an export writes to, and what its result means to the host.
#pragma once

#include <string_view>

#include <kvnlibs/load.h>

#include "kernel/formats/write.h"

namespace kvn {

// Refuses a file that couldn't be written; an existing one stays as it is.
void CheckTarget(const char* file);

KVNResultCode CodeOf(kernel::WriteStatus status);

// The bytes as the host gets them from exports to memory.
KVNChainedBuffer* ToChainedBuffer(std::string_view bytes);

}  // namespace kvn

// Where an export writes to, and what its result means to the host.
#pragma once

#include <cerrno>
#include <string_view>

#include <kvnlibs/load.h>

#include "base/progress.h"
#include "base/text_output.h"
#include "frame/entry.h"
#include "kernel/formats/write.h"

namespace kvn {

// Refuses a file that couldn't be written; an existing one stays as it is.
void CheckTarget(const char* file);

KVNResultCode CodeOf(kernel::WriteStatus status);

// The code for what has just failed: all exports answer a full disk alike, and a stop like any other failure.
KVNResultCode CodeOfFailure();

// What the function makes for a file.
template <class Function>
auto Made(Function&& function) {
  errno = 0;
  try {
    return function();
  } catch (const WriteFailure&) {
  } catch (const Interrupted&) {
  }
  throw Refused{CodeOfFailure()};
}

// Writes the whole file, or refuses and leaves the old one as it was, also when the host stops the call at its very
// end.
void WriteTarget(const char* file, std::string_view bytes);

// The bytes as the host gets them from exports to memory.
KVNChainedBuffer* ToChainedBuffer(std::string_view bytes);

}  // namespace kvn

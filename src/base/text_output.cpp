#include "base/text_output.h"

#include "base/progress.h"

namespace kvn {

void TextOutput::Flush() {
  if (IsBreakRequested() || !file_.Write(buffer_)) throw WriteFailure{};
  buffer_.clear();
}

}  // namespace kvn

// Texts that a file has once, but each of many nodes has for itself.
#pragma once

#include <string>

#include "kernel/formats/formats.h"
#include "kernel/formats/load_budget.h"

namespace kvn::kernel {

// Throws ReadFailure where they would take far more than the file does.
inline void TakeCopy(const std::string& text, LoadBudget& budget) {
  if (!budget.unpacked.Take(text.size())) throw ReadFailure{ReadStatus::TooBig};
}

}  // namespace kvn::kernel

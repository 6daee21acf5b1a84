// The files that an assembly uses: the stream UFRxDoc.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel::inventor {

struct Reference {
  uint32_t number = 0;  // the system's own for this use
  std::string name, file;
};

struct References {
  std::vector<Reference> uses;
  bool is_whole = true;  // else some are missing
};

// Throws ReadFailure for a document that names more than there could be.
References ReadReferences(std::string_view document, Allowance& allowance);

}  // namespace kvn::kernel::inventor

// What others may do with a document whose passwords stay as they are.
#pragma once

#include <cstdint>

#include "pdflib/document.h"

namespace kvn::pdflib {

// The bits of Protection::permissions, from the next save on.
void SetPermissions(Document document, uint32_t permissions);

}  // namespace kvn::pdflib

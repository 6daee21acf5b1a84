// What a file says of itself a second time, as XMP. Viewers that find it there don't look at the document's
// information.
#pragma once

#include <string>
#include <string_view>

#include "pdflib/document.h"

namespace kvn::pdf {

// Files without XMP, or without that entry in it, stay as they are. The keys are those of the information.
void SetMetadata(const pdflib::Document& document, std::string_view key, const std::string& text);

}  // namespace kvn::pdf

// What a document says of itself.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "pdflib/document.h"

namespace kvn::pdflib {

// All entries that are texts, those of others than this library included.
std::vector<std::pair<std::string, std::string>> InformationOf(const Document& document);

}  // namespace kvn::pdflib

// The scripts of a template on their way into a document that has others.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "pdflib/page.h"

namespace kvn::pdf {

// What the page does, its annotations, their fields and what is above these; each once.
std::vector<pdflib::Object> ActionsOn(const pdflib::Page& page);

// Those of the page and those that run when its document is opened, but what the library itself has put there.
void ChangeScripts(const pdflib::Page& page, const std::function<std::string(std::string_view script)>& change);

// Functions and variables get other names where the document has its own of these names.
void KeepApart(const pdflib::Page& page, const pdflib::Document& document);

}  // namespace kvn::pdf

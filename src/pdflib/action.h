// Actions of links, fields, pages and the document.
#pragma once

#include <string>
#include <string_view>

#include "pdflib/document.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

Object ScriptAction(const Document& document, std::string_view script);
Object UriAction(std::string_view uri);

// The script of an action, empty when it has none.
std::string ScriptOf(const Object& action);

// Scripts that run when the document is opened, in the order of their names. They stand in the name tree
// "JavaScript".
void SetDocumentScript(const Document& document, std::string_view name, std::string_view script);
std::string DocumentScript(const Document& document, std::string_view name);

}  // namespace kvn::pdflib

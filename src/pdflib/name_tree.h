// The trees of named things in a document: "JavaScript", "EmbeddedFiles", "AP" (icons).
//
// Keys are bytes: TextStringBytes(name) for most trees, UTF-8 as it is for icons.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "pdflib/document.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

// The whole tree, read on first use and written when the document is saved: change it freely.
std::map<std::string, Object>& NameTree(const Document& document, std::string_view tree);

// Attaches a file to the document. Several may have one name.
struct Attachment {
  std::string name{}, description{}, mime_type{};  // UTF-8; the last two may be empty
  std::string created{}, modified{};               // PDF dates, may be empty
};
Object AddFileSpecification(const Document& document, const Attachment& attachment, std::string_view data);
void Attach(const Document& document, const Attachment& attachment, std::string_view data);

// "D:20240229130500Z"
std::string PdfDate(std::int64_t seconds_since_1970);

}  // namespace kvn::pdflib

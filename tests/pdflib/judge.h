// What others say of the files that this layer writes.
#pragma once

#include <cstdint>
#include <string>

#include "base/files.h"
#include "pdflib/document.h"

namespace kvn::pdflib {

// Everything that qpdf's check has to say; empty for a sound file.
std::string FaultsOf(const std::string& path, const std::string& password = {});
// The permission bits of an encrypted file.
uint32_t PermissionsOf(const std::string& path, const std::string& password);
// What a reader copies from the file; with boxes, as markup that tells each word's place.
std::string CopiedText(const std::string& path, bool with_boxes = false);

// Saves the document, expects it to be sound, and gives the path.
std::string Saved(const Document& document, const SaveOptions& options = {});
// The document as it comes back from a file.
inline Document Reopened(const Document& document) { return Document::Open(Saved(document)); }

}  // namespace kvn::pdflib

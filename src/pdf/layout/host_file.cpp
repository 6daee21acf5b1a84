#include "pdf/layout/host_file.h"

#include "base/files.h"

namespace kvn::pdf {

pugi::xml_document ReadHostFile(const std::string& path) {
  const std::optional<std::string> bytes = ReadFile(WithSlashes(path));
  pugi::xml_document file;
  Require(bytes && file.load_buffer(bytes->data(), bytes->size()), KVNPDF_CANNOT_READ_DATA_FILE);
  return file;
}

pugi::xml_node Needed(const pugi::xml_node& parent, const char* element) {
  const pugi::xml_node found = parent.child(element);
  Require(found, KVNPDF_INVALID_DATA_FILE);
  return found;
}

}  // namespace kvn::pdf

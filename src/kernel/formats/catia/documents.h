// The files that a document refers to.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/load_options.h"

namespace kvn::kernel::catia {

struct Document {
  uint32_t number = 0;      // by which objects refer to it; 0 for the document itself
  Identifier identifier{};  // zeros where it has none
  std::string path;         // when this one was saved, mostly on another machine
};

// The first is the document itself.
std::vector<Document> ReadDocuments(const File& file);

// The products and parts in the folders, by their identifiers. Renamed files keep theirs, and copies have the same.
std::map<Identifier, std::string> DocumentsIn(const std::vector<SearchFolder>& folders);

}  // namespace kvn::kernel::catia

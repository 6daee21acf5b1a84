// The files that a document refers to.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/catia/file.h"

namespace kvn::kernel::catia {

// The container that makes a file a product or a part, and the number that the product has there.
inline constexpr std::string_view kProduct = "CATProdCont";
inline constexpr uint32_t kItself = 2;

struct Document {
  uint32_t number = 0;      // by which objects refer to it; 0 for the document itself
  Identifier identifier{};  // zeros where it has none
  std::string path;         // when this one was saved, mostly on another machine
};

// The first is the document itself.
std::vector<Document> ReadDocuments(const File& file);

}  // namespace kvn::kernel::catia

// A model as XML text: its tree with names, looks, placements and attributes, down to the representation items.
//
// Occurrences stand side by side, each behind those that it refers to, and refer to each other by number. What an
// occurrence needs to be written is known only when all below it is written; parts are written then, so that no more
// than the path to the current occurrence is held in memory.
#pragma once

#include <unordered_map>

#include "base/xml.h"
#include "kernel/model/model_file.h"

namespace kvn::xml {

struct DumpOptions {
  bool attributes = false;
  bool transformations = false;
  bool looks = false;                // with the tables of colours, materials and styles
  bool product_information = false;  // what only the source system knows
};

// The number of each occurrence in the text, from 1.
using Ids = std::unordered_map<const kernel::ProductOccurrence*, uint32_t>;

// Throws WriteFailure.
Ids WriteModel(kernel::ModelFile& model, const DumpOptions& options, XmlWriter& xml);

}  // namespace kvn::xml

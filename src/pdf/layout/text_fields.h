// Text fields that show what a model, its file or a file of the host says:
//
//   <Fields><Field key="Author" value="M. Miller"/></Fields>
//
// A field asks by a text like "[$Author$]". Once it has its answer, users can't change it any more.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "kernel/walk/node_attributes.h"
#include "pdf/document.h"
#include "pdf/layout/layout.h"

namespace kvn::pdf {

using FieldValues = std::map<std::string, std::string>;  // by key

// Throws a Refused for what is no such file. No path, no values.
FieldValues ReadFieldValues(const std::string& path);

// What fields can ask of a model.
struct ModelTexts {
  FieldValues attributes;  // of the root, and of all configurations
  std::string file;
};
ModelTexts TextsOf(const std::vector<kernel::NodeAttributes>& nodes);

// Fills a field as an entry UpdateField of the layout says.
void FillField(const Document& document, const pugi::xml_node& update_field, const ModelTexts& model,
               const FieldValues& values);
// All visible text fields that ask for one of the values. Those that the layout has for them ask again.
void FillFields(const Document& document, const Layout& layout, const FieldValues& values);

}  // namespace kvn::pdf

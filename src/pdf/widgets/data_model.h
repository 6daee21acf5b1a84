// The data model of a document: data tables, relationships between their rows, and the widgets that show them. The
// library doesn't evaluate it: scripts that the document gets when it is saved do.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace kvn::pdf {

class DataTable;
class Document;
class Widget;

struct Relationship {
  const DataTable *source, *target;
  std::vector<std::pair<int32_t, int32_t>> rows;
};

// Its tables and widgets are parts of the document.
struct DataModel {
  std::vector<const DataTable*> tables;
  std::vector<Relationship> relationships;
  std::vector<const Widget*> widgets;  // each once, in the order of their first binding
  std::string section;                 // of the script that makes them; none until it is written
};

// Without widgets there is nothing to write.
void WriteDataModel(Document& document);
// For other viewers: just the function that makes everything.
std::string DataModelScript(const Document& document);

}  // namespace kvn::pdf

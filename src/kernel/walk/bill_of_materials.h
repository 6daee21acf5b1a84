// What a model consists of, as rows of a table that know their nodes in the scene.
#pragma once

#include <string>
#include <vector>

#include "kernel/model/model_file.h"
#include "kernel/model/node_names.h"

namespace kvn::kernel {

struct BomRow {
  const ProductOccurrence* definition = nullptr;
  std::string name;
  std::vector<std::string> nodes;  // that show it: their number is the quantity
  int32_t level = -1;              // in the assembly, whose root has 0; -1 in lists of parts
};

// What a table of levels shows of a row besides its quantity.
struct ComputedCells {
  std::string number, name;  // "1.2", behind spaces
};
std::vector<ComputedCells> ComputedCellsOf(const std::vector<BomRow>& bill);

// Without names of scene nodes, entities are called by their own. Occurrences that stand for a configuration are no
// rows and no levels.

// One row for each part that shows anything.
std::vector<BomRow> ListParts(ModelFile& model, const NodeNames* names);
// Parts and assemblies, each once on its level. What stands below an assembly that has a row counts with it.
std::vector<BomRow> ListAssembly(ModelFile& model, const NodeNames* names);
// The rows of ListAssembly without the root, as people want to read them; but a part alone stays.
std::vector<BomRow> ListComponents(ModelFile& model, const NodeNames* names);
// One row for every occurrence.
std::vector<BomRow> ListOccurrences(ModelFile& model, const NodeNames* names);

}  // namespace kvn::kernel

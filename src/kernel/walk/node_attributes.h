// The attributes of a model's scene nodes as texts: what a document shows of the node that a reader picks.
#pragma once

#include "kernel/walk/bill_of_materials.h"

namespace kvn::kernel {

struct NodeAttributes {
  enum Kind { Occurrence, Item, Markup };
  struct Row {
    std::string title, value;
    bool is_computed = false;  // by the library; else the model says so
  };

  Kind kind = Occurrence;
  const Entity* entity = nullptr;
  const ProductOccurrence* father = nullptr;  // of an item: the occurrence that shows it
  std::string node, name;
  std::string file, original_file;  // of the occurrence
  bool in_configuration = false;    // the occurrence stands for a configuration
  std::vector<Row> rows;
};

// The nodes of the model in the order of the tree. Markups are among them only where there are names of scene nodes.
std::vector<NodeAttributes> AttributesOf(ModelFile& model, const NodeNames* names, bool with_markups);

// Tells the nodes of each row its number, quantity and name, and once more as they are in a table of levels.
void AddComputedRows(const std::vector<BomRow>& bill, std::vector<NodeAttributes>& nodes);
// The nodes without markups, but with the rows of both bills of materials.
std::vector<NodeAttributes> AttributesWithBills(ModelFile& model, const NodeNames* names);

}  // namespace kvn::kernel

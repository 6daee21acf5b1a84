// The tree of a model as a graph for GraphViz: each occurrence a box in the box of its father, with its part, markups
// and views, and what they refer to.
#pragma once

#include "dump/graphviz/entity_rows.h"
#include "kernel/model/model_file.h"

namespace kvn::graphviz {

struct Graph {
  std::string name;  // of its file, without extension
  std::string text;
};

// What stands below one root, prototype or referenced file, each as a graph of its own, and the graph of all.
struct Graphs {
  std::string whole;
  std::vector<Graph> parts;  // only on request
};

Graphs DrawModel(kernel::ModelFile& model, const GraphOptions& options);

}  // namespace kvn::graphviz

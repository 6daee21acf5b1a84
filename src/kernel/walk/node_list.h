// The scene of a model as 3D viewers list it: its nodes, each with its place below another.
//
// The markups and the views of an occurrence stand below groups that no entity of the model stands for, and every view
// has a camera below the root. Markups follow the views that show them, so that one may be listed several times.
#pragma once

#include <string>
#include <vector>

#include "kernel/model/node_names.h"

namespace kvn::kernel {

struct ListedNode {
  // An annotation view with annotations counts as markup, every other view as group.
  enum Kind : uint32_t { OccurrenceOrGroup, Item, Markup, ItemSet, Camera };

  std::string name;
  Entity* entity = nullptr;    // null for the root, for groups, and for the camera of a view without one
  uint32_t parent = kNoIndex;  // its first place in the list
  uint32_t child_index = 0;    // among the nodes below the parent
  Kind kind = OccurrenceOrGroup;
  std::string file, original_file;  // that its occurrence comes from
  bool is_visible = true;
  bool has_tessellation = true;
  bool has_material = false;
  uint32_t style = kNoIndex;  // the number of a material, or of a colour
};

// The root is the first. Without names nodes are called like their entities, and there are no markups and views.
std::vector<ListedNode> ListNodes(ModelFile& model, const NodeNames* names, bool with_cameras_of_occurrences);

}  // namespace kvn::kernel

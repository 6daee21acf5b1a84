// The text of a VRML file, 1.0 or 97, as nodes with fields. Which ones have a meaning is no matter here.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel {

struct VrmlNode;
using VrmlNodes = std::vector<std::shared_ptr<const VrmlNode>>;

struct VrmlField {
  std::string name;
  std::vector<double> numbers;
  std::vector<std::string> texts;  // words too: TRUE, PER_FACE
  VrmlNodes nodes;
};

struct VrmlNode {
  const VrmlField* Find(std::string_view field) const;

  std::string type, name;
  std::vector<VrmlField> fields;
  VrmlNodes children;           // those that stand in no field, as in 1.0
  size_t node_count = 1;        // with all below
  bool follows_viewer = false;  // as menus on the screen do
};

// Throws ReadFailure for malformed text, and for a node that has more than so many below. A node may stand at several
// places; none stands in itself.
VrmlNodes ParseVrml(std::string_view text, size_t most_nodes);

}  // namespace kvn::kernel

// What the properties of a node say: names, layers, and what users gave.
#pragma once

#include "kernel/formats/jt/graph.h"
#include "kernel/object/entity.h"

namespace kvn::kernel::jt {

// What a node is called; empty for many.
std::string NameOf(const std::vector<Property>& properties);
inline std::string NameOf(const Node& node) { return NameOf(node.properties); }
inline bool Has(const Node& node, std::string_view key) {
  return std::ranges::count(node.properties, key, &Property::key) > 0;
}
// Gives it the layer that they tell, if any.
void ApplyLayer(const std::vector<Property>& properties, GraphicEntity& entity);
// What users said of a piece of a part.
std::vector<Ref<Attribute>> ItemAttributes(const Node& node);
// Whether the node says more of an item than where it stands and how it looks.
bool TellsOfItem(const Node& node);

}  // namespace kvn::kernel::jt

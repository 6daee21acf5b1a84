// What the nodes of a 3D scene say: the attributes of the model, and those that hosts gave them in files.
//
//   <attributes>
//     <NAME key="Bolt"><any name="Supplier" value="Miller" hyperlink="https://..." attachment="drawing.pdf"/></NAME>
//     <ATTRIBUTE key="Material" attribute_value="Steel"><any name="IsSelectable" value="false"/></ATTRIBUTE>
//   </attributes>
#pragma once

#include <map>
#include <pugixml.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/walk/node_attributes.h"

namespace kvn::pdf {

struct SceneAttribute {
  std::string value, hyperlink{}, attachment{};
  bool is_given = false;  // by the host
};

struct SceneNode {
  std::string name, file, original_file;
  std::map<std::string, SceneAttribute> attributes{};

  // Empty when it has none of this name.
  std::string_view Value(const std::string& attribute) const;
};

using AttributeTable = std::map<std::string, SceneNode>;  // by the names of nodes

AttributeTable TableOf(const std::vector<kernel::NodeAttributes>& nodes);
// Whether an attribute is one of bills of materials.
bool IsComputed(std::string_view attribute);

// --- attributes that hosts give

// Throws a Refused, and changes nothing, when the file is no such file.
void ApplyAttributeFile(const std::string& path, AttributeTable& table);
// The given attributes as layouts keep them for a 3D annotation.
pugi::xml_document GivenAttributes(const AttributeTable& table, const std::string& annotation_uid);
void ApplyGivenAttributes(const pugi::xml_node& annotation, AttributeTable& table);

}  // namespace kvn::pdf

#include "pdf/layout/attribute_table.h"

#include <algorithm>
#include <functional>

#include "pdf/call.h"
#include "pdf/layout/host_file.h"

namespace kvn::pdf {
namespace {

// The attributes of a markup by which tables know it.
void AddMeaning(const kernel::NodeAttributes& markup, SceneNode& node) {
  const auto has_value = [&](std::string_view value) {
    return std::ranges::any_of(markup.rows, [&](const auto& row) { return row.value == value; });
  };
  for (const auto& [title, value, is_computed] : markup.rows) {
    if (title == "Dimension type" || (title == "Text" && has_value("GD&T")))
      node.attributes["#Computed Subtype"] = {value};
    if (title == "Value" || (title == "Text" && has_value("DATUM FEATURE")))
      node.attributes["#Computed Value"] = {value};
  }
}

using Selector = std::function<bool(const SceneNode&)>;

// Which nodes a category of a file means; null for an unknown one.
Selector SelectorOf(const pugi::xml_node& category) {
  const std::string_view kind = category.name();
  const std::string key = category.attribute("key").value(), value = category.attribute("attribute_value").value();
  if (kind == "FILE_PATH") return [key](const SceneNode& node) { return node.file == key; };
  if (kind == "ORIGINAL_FILE_PATH") return [key](const SceneNode& node) { return node.original_file == key; };
  if (kind == "NAME") return [key](const SceneNode& node) { return node.name == key; };
  if (kind == "ATTRIBUTE" && category.attribute("attribute_value"))
    return [key, value](const SceneNode& node) { return node.attributes.contains(key) && node.Value(key) == value; };
  return nullptr;
}

SceneAttribute AttributeOf(const pugi::xml_node& entry) {
  return {entry.attribute("value").value(), entry.attribute("hyperlink").value(), entry.attribute("attachment").value(),
          true};
}

}  // namespace

std::string_view SceneNode::Value(const std::string& attribute) const {
  const auto found = attributes.find(attribute);
  return found == attributes.end() ? std::string_view() : found->second.value;
}

bool IsComputed(std::string_view attribute) {
  return attribute.starts_with("#Computed ") || attribute.starts_with("#ZB7NBOMHierarchic#Computed ");
}

AttributeTable TableOf(const std::vector<kernel::NodeAttributes>& nodes) {
  AttributeTable table;
  for (const kernel::NodeAttributes& source : nodes) {
    SceneNode node{source.name, source.file, source.original_file};
    for (const auto& row : source.rows) node.attributes[row.title] = {row.value};
    if (source.kind == kernel::NodeAttributes::Markup) AddMeaning(source, node);
    table.insert_or_assign(source.node, std::move(node));
  }
  return table;
}

void ApplyAttributeFile(const std::string& path, AttributeTable& table) {
  const pugi::xml_document file = ReadHostFile(path);
  const pugi::xml_node categories = Needed(file, "attributes");
  std::vector<std::pair<Selector, pugi::xml_node>> selectors;
  for (const pugi::xml_node& category : categories.children()) {
    const Selector& selector = selectors.emplace_back(SelectorOf(category), category).first;
    Require(selector && category.attribute("key"), KVNPDF_INVALID_DATA_FILE);
    for (const pugi::xml_node& entry : category.children())
      Require(entry.attribute("name") && entry.attribute("value"), KVNPDF_INVALID_DATA_FILE);
  }
  for (const auto& [selects, category] : selectors)
    for (auto& [id, node] : table)
      if (selects(node))
        for (const pugi::xml_node& entry : category.children())
          node.attributes[entry.attribute("name").value()] = AttributeOf(entry);
}

pugi::xml_document GivenAttributes(const AttributeTable& table, const std::string& annotation_uid) {
  pugi::xml_document document;
  pugi::xml_node annotation = document.append_child("annot3D");
  annotation.append_attribute("component-unique-id") = annotation_uid.c_str();
  for (const auto& [id, node] : table) {
    pugi::xml_node element;
    for (const auto& [name, attribute] : node.attributes) {
      if (!attribute.is_given) continue;
      if (!element) (element = annotation.append_child("node")).append_attribute("id") = id.c_str();
      pugi::xml_node entry = element.append_child("attribute");
      entry.append_attribute("name") = name.c_str();
      entry.append_attribute("value") = attribute.value.c_str();
      entry.append_attribute("hyperlink") = attribute.hyperlink.c_str();
      entry.append_attribute("attachment") = attribute.attachment.c_str();
    }
  }
  return document;
}

void ApplyGivenAttributes(const pugi::xml_node& annotation, AttributeTable& table) {
  for (const pugi::xml_node& node : annotation.children("node"))
    for (const pugi::xml_node& entry : node.children("attribute"))
      if (*entry.attribute("value").value())
        table[node.attribute("id").value()].attributes[entry.attribute("name").value()] = AttributeOf(entry);
}

}  // namespace kvn::pdf

/*
 * Reads what the properties of a node say of its item: a name without version and ending, a layer,
 * and attributes from the keys of users. Name and layer come from the first text under their key;
 * without one the name is empty and the entity keeps its layer.
 */
#include "kernel/formats/jt/node_properties.h"

#include <charconv>

#include "kernel/formats/jt/names.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::jt {
namespace {

const std::string* TextAt(const std::vector<Property>& properties, std::string_view key) {
  for (const Property& property : properties)
    if (const auto* const text = std::get_if<std::string>(&property.value); text && property.key == key) return text;
  return nullptr;
}

}  // namespace

std::string NameOf(const std::vector<Property>& properties) {
  const std::string* const stated = TextAt(properties, kNameKey);
  if (!stated) return {};
  // "bolt.part;2;17:" is the seventeenth bolt, in its second version.
  std::string name = *stated;
  // In "bolt.part;2;17:" the semicolons stand at 11 and 9, so nine characters stay, and the loop
  // below leaves "bolt". One at 0 is passed over, as instance - 1 would wrap round and find it
  // again.
  if (const size_t instance = name.rfind(';'); name.ends_with(':') && instance != std::string::npos && instance > 0)
    if (const size_t version = name.rfind(';', instance - 1); version != std::string::npos) name.resize(version);
  for (const std::string_view ending : {".part", ".asm"})
    if (name.ends_with(ending)) name.resize(name.size() - ending.size());
  return name;
}

void ApplyLayer(const std::vector<Property>& properties, GraphicEntity& entity) {
  const std::string* const text = TextAt(properties, kLayerKey);
  if (!text) return;
  uint16_t layer = 0;
  const char* const end = text->data() + text->size();
  // The number must fill the text: "12a" stops before the end. Empty text is at its end without
  // any number, so it needs its own test.
  if (std::from_chars(text->data(), end, layer).ptr == end && !text->empty()) SetLayer(entity, layer);
}

std::vector<Ref<Attribute>> ItemAttributes(const Node& node) {
  std::vector<Ref<Attribute>> attributes;
  for (const Property& property : node.properties) {
    // The key of the layer ends like those of users, but ApplyLayer reads it.
    if (!property.key.ends_with(kUserKeyEnd) || property.key == kLayerKey) continue;
    attributes.push_back(Make<Attribute>(property.key.substr(0, property.key.size() - kUserKeyEnd.size())));
    attributes.back()->values.push_back({{}, property.value});
  }
  return attributes;
}

bool TellsOfItem(const Node& node) {
  return !NameOf(node).empty() || std::ranges::any_of(node.properties, [](const Property& property) {
    return property.key.ends_with(kUserKeyEnd);
  });
}

}  // namespace kvn::kernel::jt

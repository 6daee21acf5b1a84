#include "pdf/layout/translations.h"

#include <map>
#include <sstream>

#include "pdf/layout/host_file.h"

namespace kvn::pdf {
namespace {

using pugi::xml_node;
using Texts = std::map<std::string, std::string>;  // by name

// However it is spaced.
std::string Words(std::string_view text) {
  std::istringstream stream{std::string(text)};
  std::string words;
  for (std::string word; stream >> word;) words += word + ' ';
  return words;
}

std::string AllText(const xml_node& element) {
  std::string text;
  for (const xml_node& child : element.children()) text += *child.value() ? child.value() : child.text().get();
  return text;
}

Texts AttributesOf(const xml_node& component) {
  Texts texts;
  for (const xml_node& attribute : component.children("ATTRIBUTE"))
    if (const pugi::xml_text text = attribute.child("TRANSLATION").text(); attribute.attribute("name") && text)
      texts[attribute.attribute("name").value()] = text.get();
  return texts;
}

xml_node ChildWith(const xml_node& parent, const char* element, const char* attribute, const std::string& value) {
  return parent.find_child_by_attribute(element, attribute, value.c_str());
}

xml_node MakeChild(xml_node parent, const char* element, const char* attribute, const std::string& value) {
  xml_node child = ChildWith(parent, element, attribute, value);
  if (!child) (child = parent.append_child(element)).append_attribute(attribute) = value.c_str();
  return child;
}

// Hosts may have named translations by the file that they are in.
void RenameLanguage(const xml_node& of, const std::string& path, const std::string& language) {
  for (const xml_node& translations : of.children("translations"))
    if (pugi::xml_attribute code = translations.attribute("language_code"); code.value() == path)
      code = language.c_str();
}

void Append(xml_node parent, const char* element, const std::string& name, const std::string& value) {
  xml_node added = parent.append_child(element);
  added.append_attribute("name") = name.c_str();
  added.append_attribute("value") = value.c_str();
}

}  // namespace

TranslatedNodes AddTranslations(const std::string& path, const std::string& language, const AttributeTable& nodes,
                                const std::string& annotation_uid, Layout& layout) {
  const pugi::xml_document file = ReadHostFile(path);
  const xml_node components = Needed(Needed(file, "LANGUAGES"), "LANGUAGE").child("COMPONENTS");
  for (const xml_node& annotation : layout.Section(section::kTranslations).children("annot3D"))
    RenameLanguage(annotation, path, language);
  // The texts for all nodes that have a value, by attribute and value; names stand below the key "part-name".
  std::map<std::pair<std::string, std::string>, Texts> by_value;
  std::set<std::string> keys;
  for (const xml_node& component : components.children("COMPONENT")) {
    const pugi::xml_attribute key = component.attribute("key"), value = component.attribute("attribute_value");
    if (!key || !value) continue;
    keys.insert(key.value());
    for (auto& [name, text] : AttributesOf(component)) by_value[{key.value(), Words(value.value())}][name] = text;
  }

  TranslatedNodes translated;
  pugi::xml_document made;
  xml_node translations = made.append_child("translations");
  translations.append_attribute("language_code") = language.c_str();
  for (const auto& [id, node] : nodes) {
    Texts texts;
    for (const std::string& key : keys) {
      if (key != "part-name" && !node.attributes.contains(key)) continue;
      const auto found = by_value.find({key, Words(key == "part-name" ? node.name : node.Value(key))});
      if (found != by_value.end())
        for (const auto& [name, text] : found->second)
          if (node.attributes.contains(name)) texts[name] = text;
    }
    if (texts.empty()) continue;
    xml_node element = translations.append_child("node");
    element.append_attribute("name") = id.c_str();
    for (const auto& [name, text] : texts) {
      Append(element, "attribute", name, text);
      translated.attributes.insert(name);
    }
    ++translated.node_count;
    translated.attribute_count += texts.size();
  }
  if (translated.node_count == 0) return translated;

  xml_node annotation =
      MakeChild(layout.MakeSection(section::kTranslations), "annot3D", "component-unique-id", annotation_uid);
  annotation.remove_child(ChildWith(annotation, "translations", "language_code", language));
  annotation.append_copy(translations);
  return translated;
}

size_t AddLabelTranslations(const std::string& path, const std::string& language, Layout& layout) {
  const pugi::xml_document file = ReadHostFile(path);
  RenameLanguage(layout.Section(section::kTranslations).child("labels"), path, language);
  Texts texts;
  for (const xml_node& label : file.child("LANGUAGES").child("LANGUAGE").child("LABELS").children("LABEL")) {
    std::string& text = texts[label.attribute("name").value()];
    text.clear();
    for (const xml_node& translation : label.children("TRANSLATION")) text += AllText(translation);
  }
  if (texts.empty()) return 0;
  xml_node section = layout.MakeSection(section::kTranslations), labels = section.child("labels");
  if (!labels) labels = section.append_child("labels");
  xml_node translations = MakeChild(labels, "translations", "language_code", language);
  std::map<std::string_view, xml_node> known;
  for (const xml_node& label : translations.children("label"))
    known.try_emplace(label.attribute("name").value(), label);
  for (const auto& [name, text] : texts)
    if (const auto label = known.find(name); label == known.end()) Append(translations, "label", name, text);
    else {
      label->second.remove_attribute("value");
      label->second.append_attribute("value") = text.c_str();
    }
  return texts.size();
}

}  // namespace kvn::pdf

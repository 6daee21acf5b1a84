#include "web/element.h"

#include <map>

#include "base/xml.h"

namespace kvn::web {
namespace {

// The end of a section that holds text as it is must not stand in the text; in JSON it can only be part of a string.
std::string Section(std::string json) {
  constexpr std::string_view kEnd = "]]>";
  for (size_t at = json.find(kEnd); at != json.npos; at = json.find(kEnd, at)) json.replace(at + 2, 1, "\\u003e");
  return "<![CDATA[" + json + "]]>";
}

}  // namespace

Element Element::List(std::string_view name) {
  Element list(name);
  list.is_list_ = true;
  return list;
}

std::string Element::Xml() const {
  std::string xml;
  WriteXml(xml);
  return xml;
}

void Element::WriteXml(std::string& xml) const {
  const auto attribute = [&](std::string_view name, std::string_view text) {
    xml.append(" ").append(name).append("=\"").append(XmlText(text)) += '"';
  };
  xml.append("<").append(name_);
  if (is_list_) attribute("count", std::to_string(children_.size()));
  for (const auto& [name, value] : values_) attribute(name, value.text);
  if (children_.empty() && content_.empty()) {
    xml += "/>";
    return;
  }
  xml += '>';
  if (!content_.empty()) xml += Section(content_);
  for (const Element& child : children_) child.WriteXml(xml);
  xml.append("</").append(name_) += '>';
}

std::string Element::Json() const {
  std::string json;
  const auto separate = [&] { json += json.empty() ? "" : ","; };
  if (is_list_) {
    for (const Element& child : children_) separate(), json += child.Json();
    return '[' + json + ']';
  }
  std::map<std::string_view, std::string> members;
  for (const auto& [name, value] : values_) members[name] = value.is_text ? JsonText(value.text) : value.text;
  for (const Element& child : children_) members[child.name_] = child.Json();
  if (!content_.empty()) members["_content"] = content_;
  for (const auto& [name, text] : members) separate(), json += JsonText(name) + ':' + text;
  return '{' + json + '}';
}

}  // namespace kvn::web

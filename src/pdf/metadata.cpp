#include "pdf/metadata.h"

#include <algorithm>
#include <cstring>
#include <sstream>

#include <pugixml.hpp>

namespace kvn::pdf {

void SetMetadata(const pdflib::Document& document, std::string_view key, const std::string& text) {
  constexpr std::pair<std::string_view, const char*> kNames[] = {
      {"Title", "dc:title"}, {"Author", "dc:creator"}, {"Subject", "dc:description"}, {"Creator", "xmp:CreatorTool"}};
  const pdflib::Object stream = document.catalog()["Metadata"];
  const auto* const known = std::ranges::find(kNames, key, &std::pair<std::string_view, const char*>::first);
  if (!stream.IsStream() || known == std::end(kNames)) return;
  const char* const name = known->second;

  pugi::xml_document xmp;
  if (!xmp.load_string(stream.Bytes().c_str(), pugi::parse_default | pugi::parse_pi)) return;
  pugi::xml_node entry = xmp.find_node(
      [&](const pugi::xml_node& node) { return node.attribute(name) || std::strcmp(node.name(), name) == 0; });
  if (!entry) return;
  if (pugi::xml_attribute attribute = entry.attribute(name)) {
    attribute.set_value(text.c_str());
  } else {
    // A list holds the text in other languages, or more authors.
    pugi::xml_node list =
        entry.find_child([](const pugi::xml_node& node) { return node.type() == pugi::node_element; });
    while (list.first_child() != list.last_child()) list.remove_child(list.last_child());
    (list.first_child() ? list.first_child() : entry).text().set(text.c_str());
  }
  std::ostringstream bytes;
  xmp.save(bytes, "", pugi::format_raw | pugi::format_no_declaration);
  document.catalog().Set(
      "Metadata",
      document.AddStream(bytes.str(), {{"Type", pdflib::Name("Metadata")}, {"Subtype", pdflib::Name("XML")}}, false));
}

}  // namespace kvn::pdf

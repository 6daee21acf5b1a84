#include "pdf/widgets/xml_look.h"

#include <cctype>
#include <charconv>
#include <pugixml.hpp>

namespace kvn::pdf {
namespace {

std::string Capitalised(std::string_view word) {
  std::string text(word);
  if (!text.empty()) text[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(text[0])));
  return text;
}

}  // namespace

pdflib::Color ColorFromXml(std::string_view text) {
  uint32_t rgb = 0;
  if (text.starts_with('#')) std::from_chars(text.data() + 1, text.data() + text.size(), rgb, 16);
  const auto channel = [&](int shift) { return (rgb >> shift & 255) / 255.0; };
  return {channel(16), channel(8), channel(0)};
}

uint32_t AlignmentFromXml(std::string_view text) {
  return text.empty() || text == "left" ? 0 : text == "right" ? 2 : 1;
}

bool FlagFromXml(std::string_view text) {
  return !text.empty() && std::string_view("1tTyY").find(text[0]) != text.npos;
}

std::string FontNameFromXml(const pugi::xml_node& element) {
  return FontNameFromXml(element.attribute("font-family").value(), element.attribute("font-style").value(),
                         element.attribute("font-weight").value());
}

std::string FontNameFromXml(std::string_view family, std::string_view style, std::string_view weight) {
  constexpr std::string_view kStandard[][5] = {{"Helvetica", "Helv", "HeBo", "HeOb", "HeBO"},
                                               {"Courier", "Cour", "CoBo", "CoOb", "CoBO"},
                                               {"Times New Roman", "TiRo", "TiBo", "TiOb", "TiBO"}};
  if (family.empty()) return "Helv";
  for (const auto& names : kStandard)
    if (family == names[0]) return std::string(names[1 + (weight == "bold") + 2 * (style == "italic")]);
  if (family == "Arial Black") return "Arial-Black";
  std::string name(family);
  std::erase(name, ' ');
  return weight.empty() && style.empty() ? name : name + "," + Capitalised(weight) + Capitalised(style);
}

}  // namespace kvn::pdf

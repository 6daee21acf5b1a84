#include "pdf/style_sheet.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/lower_case.h"
#include "base/text.h"
#include "pdf/fonts.h"

namespace kvn::pdf {
namespace {

constexpr std::string_view kBlanks = " \t\r\n\f";

// Pieces between the separators; blanks within brackets separate nothing.
std::vector<std::string_view> Split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> pieces;
  size_t begin = 0;
  int depth = 0;
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i < text.size() && text[i] == '(') ++depth;
    if (i < text.size() && text[i] == ')') --depth;
    if (i < text.size() && (depth > 0 || separators.find(text[i]) == separators.npos)) continue;
    if (const std::string_view piece = Trimmed(text.substr(begin, i - begin)); !piece.empty()) pieces.push_back(piece);
    begin = i + 1;
  }
  return pieces;
}

void AddBorder(std::string_view value, Properties& properties) {
  for (const std::string_view part : Split(value, kBlanks)) {
    constexpr std::string_view kStyles[] = {"none", "hidden", "solid", "dashed", "dotted", "double"};
    const bool is_width = (part[0] >= '0' && part[0] <= '9') || part[0] == '.';
    const bool is_style = std::ranges::find(kStyles, part) != std::end(kStyles);
    properties[is_width ? "border-width" : is_style ? "border-style" : "border-color"] = part;
  }
}

// One to four lengths: top, right, bottom, left; what is missing is as on the other side.
void AddPadding(std::string_view value, Properties& properties) {
  const std::vector<std::string_view> parts = Split(value, kBlanks);
  if (parts.empty()) return;
  const auto part = [&](size_t i, size_t otherwise) { return parts[i < parts.size() ? i : otherwise]; };
  properties["padding-top"] = parts[0];
  properties["padding-right"] = part(1, 0);
  properties["padding-bottom"] = part(2, 0);
  properties["padding-left"] = part(3, parts.size() > 1 ? 1 : 0);
}

// Empty for selectors of other sorts, which select nothing here.
std::vector<Element> ParseSelector(std::string_view text) {
  std::vector<Element> selector;
  for (const std::string_view part : Split(text, kBlanks)) {
    if (part.find_first_of(">+~:[") != part.npos) return {};
    Element& element = selector.emplace_back();
    for (size_t begin = 0; begin < part.size();) {
      const size_t end = std::min(part.find_first_of(".#", begin + 1), part.size());
      const std::string_view name = part.substr(begin, end - begin);
      if (name[0] == '.') element.classes.emplace_back(name.substr(1));
      else if (name[0] == '#') element.id = name.substr(1);
      else if (name != "*") element.tag = Lower(name);
      begin = end;
    }
  }
  return selector;
}

size_t WeightOf(const std::vector<Element>& selector) {
  size_t weight = 0;
  for (const Element& element : selector)
    weight += (element.id.empty() ? 0 : 10000) + 100 * element.classes.size() + (element.tag.empty() ? 0 : 1);
  return weight;
}

bool Fits(const Element& wanted, const Element& element) {
  return (wanted.tag.empty() || wanted.tag == element.tag) && (wanted.id.empty() || wanted.id == element.id) &&
         std::ranges::all_of(wanted.classes, [&](const std::string& name) {
           return std::ranges::find(element.classes, name) != element.classes.end();
         });
}

bool Selects(const std::vector<Element>& selector, const std::vector<Element>& path) {
  if (!Fits(selector.back(), path.back())) return false;
  size_t left = selector.size() - 1;
  for (size_t i = path.size() - 1; left > 0 && i-- > 0;)
    if (Fits(selector[left - 1], path[i])) --left;
  return left == 0;
}

void Erase(std::string& text, std::string_view begin, std::string_view end) {
  for (size_t at = 0; (at = text.find(begin, at)) != text.npos;) {
    const size_t last = text.find(end, at + begin.size());
    text.replace(at, last == text.npos ? text.npos : last + end.size() - at, " ");
  }
}

}  // namespace

void AddDeclarations(std::string_view css, Properties& properties) {
  for (const std::string_view declaration : Split(css, ";")) {
    const size_t colon = declaration.find(':');
    if (colon == declaration.npos) continue;
    const std::string name = Lower(Trimmed(declaration.substr(0, colon)));
    std::string value = Lower(declaration.substr(colon + 1));
    Erase(value, "!important", "");
    const std::string_view trimmed = Trimmed(value);
    if (name == "border") AddBorder(trimmed, properties);
    else if (name == "padding") AddPadding(trimmed, properties);
    else properties[name == "background" ? "background-color" : name] = trimmed;
  }
}

StyleSheet::StyleSheet(std::string_view css) {
  std::string text(css);
  Erase(text, "/*", "*/");
  Erase(text, "<", ">");
  for (size_t at = 0, open; (open = text.find('{', at)) != text.npos;) {
    const size_t close = std::min(text.find('}', open), text.size());
    Properties properties;
    AddDeclarations(std::string_view(text).substr(open + 1, close - open - 1), properties);
    for (const std::string_view part : Split(std::string_view(text).substr(at, open - at), ","))
      if (std::vector<Element> selector = ParseSelector(part); !selector.empty()) {
        const size_t weight = WeightOf(selector);
        rules_.push_back({std::move(selector), weight, properties});
      }
    at = std::min(close + 1, text.size());
  }
  std::ranges::stable_sort(rules_, {}, &Rule::weight);
}

void StyleSheet::Apply(const std::vector<Element>& path, Properties& properties) const {
  for (const Rule& rule : rules_)
    if (Selects(rule.selector, path))
      for (const auto& [name, value] : rule.properties) properties[name] = value;
}

namespace css {

std::optional<double> NumberOf(std::string_view text) {
  double number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() ? std::optional(number) : std::nullopt;
}

std::optional<int> LengthOf(std::string_view text) {
  constexpr std::pair<std::string_view, double> kUnits[] = {{"pt", 1},  {"mm", 72 / 25.4}, {"cm", 72 / 2.54},
                                                            {"in", 72}, {"em", 12},        {"%", -1}};
  const std::optional<double> number = NumberOf(text);
  double unit = 0.75;  // a pixel
  for (const auto& [name, factor] : kUnits)
    if (text.ends_with(name)) unit = factor;
  constexpr double kMost = 14400;  // no page is longer
  if (!number || unit < 0 || *number < 0) return {};
  return static_cast<int>(std::lround(std::min(*number * unit, kMost)));
}

std::optional<pdflib::Color> ColorOf(std::string_view text) {
  constexpr std::pair<std::string_view, uint32_t> kNames[] = {
      {"black", 0x000000},   {"silver", 0xc0c0c0}, {"gray", 0x808080},      {"grey", 0x808080},
      {"white", 0xffffff},   {"maroon", 0x800000}, {"red", 0xff0000},       {"purple", 0x800080},
      {"fuchsia", 0xff00ff}, {"green", 0x008000},  {"lime", 0x00ff00},      {"olive", 0x808000},
      {"yellow", 0xffff00},  {"navy", 0x000080},   {"blue", 0x0000ff},      {"teal", 0x008080},
      {"aqua", 0x00ffff},    {"orange", 0xffa500}, {"lightgray", 0xd3d3d3}, {"lightgrey", 0xd3d3d3}};
  const auto color = [](uint32_t rgb) {
    return pdflib::Color{(rgb >> 16 & 255) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0};
  };
  for (const auto& [name, rgb] : kNames)
    if (text == name) return color(rgb);
  if (text.starts_with("#")) {
    uint32_t rgb = 0;
    const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), rgb, 16);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    if (text.size() == 4) return color((rgb >> 8 & 15) * 0x110000 + (rgb >> 4 & 15) * 0x1100 + (rgb & 15) * 0x11);
    if (text.size() == 7) return color(rgb);
  }
  if (text.starts_with("rgb(")) {
    double channels[3];
    text.remove_prefix(4);
    for (double& channel : channels) {
      text.remove_prefix(std::min(text.find_first_not_of(" ,"), text.size()));
      const std::optional<double> number = NumberOf(text);
      if (!number) return {};
      channel = std::clamp(*number / 255, 0.0, 1.0);
      text.remove_prefix(std::min(text.find_first_of(" ,)"), text.size()));
    }
    return pdflib::Color{channels[0], channels[1], channels[2]};
  }
  return {};
}

std::string FontOf(std::string_view families, bool is_bold, bool is_italic) {
  constexpr std::string_view kStyles[] = {"", "-Bold", "-Oblique", "-BoldOblique"};
  constexpr std::string_view kTimes[] = {"Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"};
  const size_t style = (is_bold ? 1u : 0u) + (is_italic ? 2u : 0u);
  while (!families.empty()) {
    const size_t comma = std::min(families.find(','), families.size());
    std::string family(families.substr(0, comma));
    std::erase_if(family, [](char c) { return c == '"' || c == '\''; });
    family.erase(0, std::min(family.find_first_not_of(' '), family.size()));
    families.remove_prefix(std::min(comma + 1, families.size()));
    if (family == "serif" || family.starts_with("times")) return std::string(kTimes[style]);
    if (family == "monospace" || family.starts_with("courier")) return std::string("Courier").append(kStyles[style]);
    if (family == "sans-serif" || family == "helvetica" || family == "arial") break;
    family += is_bold ? " Bold" : "";
    family += is_italic ? " Italic" : "";
    if (FindSystemFont(family)) return family;
  }
  return std::string("Helvetica").append(kStyles[style]);
}

}  // namespace css

}  // namespace kvn::pdf

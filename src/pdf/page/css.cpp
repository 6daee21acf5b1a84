#include "pdf/page/css.h"

#include <algorithm>
#include <charconv>

#include "base/lower_case.h"
#include "base/text.h"
#include "pdf/page/fonts.h"

namespace kvn::pdf::css {
namespace {

constexpr double kMostPoints = 14400;  // no page is longer

constexpr std::pair<std::string_view, uint32_t> kColors[] = {
#include "pdf/page/css_colors.inc"
};

}  // namespace

std::optional<Number> NumberOf(std::string_view text) {
  double value = 0;
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed);
  if (error != std::errc()) return {};
  return Number{std::clamp(value, -kMostPoints, kMostPoints), text.substr(static_cast<size_t>(end - text.data()))};
}

Length LengthOf(std::string_view text, double font_size) {
  const auto number = NumberOf(text);
  if (!number) return {};
  if (number->unit == "%") return {Length::kPart, number->value / 100};
  const std::pair<std::string_view, double> units[] = {
      {"pt", 1},  {"px", 0.75}, {"", 0.75},        {"mm", 72 / 25.4},     {"cm", 72 / 2.54},
      {"in", 72}, {"pc", 12},   {"em", font_size}, {"ex", font_size / 2}, {"rem", 12}};
  const auto* const unit = std::ranges::find(units, number->unit, &std::pair<std::string_view, double>::first);
  if (unit == std::end(units)) return {};
  return {Length::kPoints, std::clamp(number->value * unit->second, -kMostPoints, kMostPoints)};
}

std::optional<pdflib::Color> ColorOf(std::string_view text) {
  const auto color = [](uint32_t rgb) {
    return pdflib::Color{(rgb >> 16 & 255) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0};
  };
  const auto* const named = std::ranges::lower_bound(kColors, text, {}, &std::pair<std::string_view, uint32_t>::first);
  if (named != std::end(kColors) && named->first == text) return color(named->second);
  if (text.starts_with("#")) {
    uint32_t rgb = 0;
    const auto [end, error] = std::from_chars(text.data() + 1, text.data() + text.size(), rgb, 16);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    if (text.size() == 4) return color((rgb >> 8 & 15) * 0x110000 + (rgb >> 4 & 15) * 0x1100 + (rgb & 15) * 0x11);
    if (text.size() == 7) return color(rgb);
  }
  if (text.starts_with("rgb") && text.ends_with(')')) {
    const std::vector<std::string_view> parts =
        Split(text.substr(text.find('(') + 1, text.size() - text.find('(') - 2), ", /\t\n");
    double channels[3];
    for (size_t i = 0; i < 3; ++i) {
      const auto number = i < parts.size() ? NumberOf(parts[i]) : std::nullopt;
      if (!number) return {};
      channels[i] = std::clamp(number->value / (number->unit == "%" ? 100 : 255), 0.0, 1.0);
    }
    return pdflib::Color{channels[0], channels[1], channels[2]};
  }
  return {};
}

std::string FontOf(std::string_view families, bool is_bold, bool is_italic) {
  constexpr std::string_view kStyles[] = {"", "-Bold", "-Oblique", "-BoldOblique"};
  constexpr std::string_view kTimes[] = {"Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"};
  const size_t style = (is_bold ? 1u : 0u) + (is_italic ? 2u : 0u);
  for (const std::string_view quoted : Split(families, ",")) {
    std::string family(quoted);
    std::erase_if(family, [](char c) { return c == '"' || c == '\''; });
    if (family == "serif" || family.starts_with("times")) return std::string(kTimes[style]);
    if (family == "monospace" || family.starts_with("courier")) return std::string("Courier").append(kStyles[style]);
    if (family == "sans-serif" || family == "helvetica" || family == "arial") break;
    // Styles come in lower case: families are found by that, PostScript names aren't.
    const auto font = kernel::fonts::FindFont(family, is_bold, is_italic);
    if (font && FindSystemFont(font->postscript_name)) return font->postscript_name;
  }
  return std::string("Helvetica").append(kStyles[style]);
}

std::vector<std::string_view> Split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> pieces;
  size_t begin = 0;
  int depth = 0;
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i < text.size()) depth += text[i] == '(' ? 1 : text[i] == ')' ? -1 : 0;
    if (i < text.size() && (depth > 0 || separators.find(text[i]) == separators.npos)) continue;
    if (const std::string_view piece = Trimmed(text.substr(begin, i - begin)); !piece.empty()) pieces.push_back(piece);
    begin = i + 1;
  }
  return pieces;
}

size_t FindSign(std::string_view css, std::string_view signs, size_t at) {
  while (at < css.size() && signs.find(css[at]) == signs.npos) {
    const size_t end = css[at] == '"' || css[at] == '\'' ? css.find(css[at], at + 1) : at;
    at = std::min(end, css.size() - 1) + 1;
  }
  return std::min(at, css.size());
}

std::string WithoutComments(std::string_view css) {
  constexpr std::pair<std::string_view, std::string_view> kComments[] = {
      {"/*", "*/"}, {"<!--", ""}, {"-->", ""}, {"<", ">"}};
  std::string plain;
  for (size_t at = 0; at < css.size();) {
    size_t end = std::min(FindSign(css, "/<-", at), css.size());
    plain += css.substr(at, end - at);
    at = end;
    const auto* const comment =
        std::ranges::find_if(kComments, [&](const auto& one) { return css.substr(at).starts_with(one.first); });
    if (comment != std::end(kComments)) {
      end = css.find(comment->second, at + comment->first.size());
      at = end == css.npos ? css.size() : end + comment->second.size();
      plain += ' ';
    } else if (at < css.size()) {
      plain += css[at++];
    }
  }
  return plain;
}

std::vector<std::pair<std::string, std::string>> DeclarationsOf(std::string_view css) {
  std::vector<std::pair<std::string, std::string>> declarations;
  for (size_t at = 0, end; at < css.size(); at = end + 1) {
    end = FindSign(css, ";", at);
    const std::string_view declaration = css.substr(at, end - at);
    if (const size_t colon = declaration.find(':'); colon != declaration.npos)
      declarations.emplace_back(Lower(Trimmed(declaration.substr(0, colon))),
                                Lower(Trimmed(declaration.substr(colon + 1))));
  }
  return declarations;
}

}  // namespace kvn::pdf::css

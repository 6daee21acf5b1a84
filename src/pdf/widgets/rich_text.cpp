#include "pdf/widgets/rich_text.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <sstream>

#include <pugixml.hpp>

#include "base/lower_case.h"
#include "base/text.h"
#include "pdf/page/css.h"
#include "pdf/widgets/form_field.h"
#include "pdflib/form.h"

namespace kvn::pdf {
namespace {

using pdflib::Paragraph;

// Blanks between paragraphs are layout of the source, those within them are text.
void DropLayout(pugi::xml_node body) {
  for (pugi::xml_node node = body.first_child(); node;) {
    const pugi::xml_node next = node.next_sibling();
    if (node.type() == pugi::node_pcdata && Trimmed(node.value()).empty()) body.remove_child(node);
    node = next;
  }
}

// Null when the text is no XHTML.
pugi::xml_node ReadBody(std::string_view xhtml, pugi::xml_document& document) {
  constexpr unsigned kOptions = pugi::parse_default | pugi::parse_ws_pcdata;
  if (!document.load_buffer(xhtml.data(), xhtml.size(), kOptions, pugi::encoding_utf8)) return {};
  const pugi::xml_node body = document.child("body");
  DropLayout(body);
  return body;
}

std::string Printed(const pugi::xml_node& node) {
  std::ostringstream text;
  node.print(text, "", pugi::format_raw, pugi::encoding_utf8);
  return text.str();
}

std::string PlainText(pugi::xml_node body) {
  struct Reader : pugi::xml_tree_walker {
    std::string text;
    bool for_each(pugi::xml_node& node) override { return text += node.value(), true; }
  };
  Reader reader;
  body.traverse(reader);
  return std::move(reader.text);
}

// Viewers show several blanks as one unless they are marked. What stands between < and > stays as it is.
std::string WithSpaceRuns(std::string_view xhtml) {
  std::string marked;
  bool is_tag = false;
  for (size_t i = 0; i < xhtml.size();) {
    const size_t end = is_tag || xhtml[i] != ' ' ? i : std::min(xhtml.find_first_not_of(' ', i), xhtml.size());
    if (end - i < 2) {
      if (xhtml[i] == '<') is_tag = true;
      if (xhtml[i] == '>') is_tag = false;
      marked += xhtml[i++];
      continue;
    }
    marked += "<span style=\"xfa-spacerun:yes\">";
    for (; i + 1 < end; ++i) marked += "&#160;";
    marked += " </span>";
    i = end;
  }
  return marked;
}

// The text after the comma of "Arial,BoldItalic".
struct FontName {
  std::string family;
  bool is_bold = false, is_italic = false;

  explicit FontName(std::string_view name) : family(name.substr(0, name.find(','))) {
    std::erase(family, '\'');
    const std::string_view style = name.substr(std::min(name.find(','), name.size()));
    is_bold = style.find("Bold") != style.npos || style.find("bold") != style.npos;
    is_italic = style.find("Italic") != style.npos || style.find("italic") != style.npos;
  }
};

// A paragraph for each line.
std::string MakeXhtml(std::string_view text, const TextLook& look) {
  constexpr const char* kAlignments[] = {"left", "center", "right"};
  const auto byte = [](double channel) { return static_cast<int>(channel * 255); };
  const FontName font(look.font);
  char color[8];
  std::snprintf(color, sizeof color, "#%02x%02x%02x", byte(look.color.red) & 255, byte(look.color.green) & 255,
                byte(look.color.blue) & 255);
  const std::string style = "font-size:" + std::to_string(look.size) +
                            ".0pt;text-align:" + kAlignments[look.alignment < 3 ? look.alignment : 0] +
                            ";color:" + color + ";font-weight:" + (font.is_bold ? "bold" : "normal") +
                            ";font-style:" + (font.is_italic ? "italic" : "normal") + ";font-family:'" + font.family +
                            "';font-stretch:normal";
  pugi::xml_document document;
  pugi::xml_node body = document.append_child("body");
  const auto set = [&](const char* name, const char* value) { body.append_attribute(name) = value; };
  set("xmlns", "http://www.w3.org/1999/xhtml");
  set("xmlns:xfa", "http://www.xfa.org/schema/xfa-data/1.0/");
  set("xfa:APIVersion", "Acrobat:19.10.0");
  set("xfa:spec", "2.0.2");
  set("style", style.c_str());
  for (size_t at = 0; at <= text.size();) {
    const size_t end = std::min(text.find_first_of("\r\n", at), text.size());
    body.append_child("p").text() = std::string(text.substr(at, end - at)).c_str();
    at = end + (text.substr(end, 2) == "\r\n" ? 2 : 1);
  }
  return "<?xml version=\"1.0\"?>" + WithSpaceRuns(Printed(document));
}

// --- looks

// What a style attribute says of fonts, in the letters it has there.
std::string_view PropertyOf(std::string_view style, std::string_view name) {
  size_t begin = style.find(name);
  if (begin == style.npos || (begin = style.find(':', begin)) == style.npos) return {};
  const std::string_view value = style.substr(begin + 1);
  return Trimmed(value.substr(0, value.find(';')));
}

struct Style {
  std::string family{};
  bool is_bold = false, is_italic = false;
  std::optional<double> size{};
  std::optional<pdflib::Color> color{};
  int alignment = 0;

  void Read(const pugi::xml_node& element) {
    const std::string_view name = element.name(), text = element.attribute("style").value();
    if (name == "b") is_bold = true;
    if (name == "i") is_italic = true;
    std::map<std::string, std::string, std::less<>> properties;
    for (const auto& [key, value] : css::DeclarationsOf(text)) properties[key] = value;
    const auto value = [&](std::string_view key) {
      const auto found = properties.find(key);
      return found == properties.end() ? std::string_view() : std::string_view(found->second);
    };
    if (const auto weight = value("font-weight"); !weight.empty()) is_bold = weight == "bold";
    if (const auto slope = value("font-style"); !slope.empty()) is_italic = slope == "italic";
    if (const std::string_view families = PropertyOf(text, "font-family"); !families.empty()) {
      const FontName font(families);
      family = font.family;
      is_bold |= font.is_bold;
      is_italic |= font.is_italic;
    }
    if (const auto length = css::LengthOf(value("font-size"), 12).points(); length && *length > 0) size = *length;
    if (const auto ink = css::ColorOf(value("color"))) color = ink;
    if (const auto align = value("text-align"); !align.empty())
      alignment = align == "center" ? 1 : align == "right" ? 2 : 0;
  }
};

class Reader : private pugi::xml_tree_walker {
 public:
  explicit Reader(const Document& document) : document_(document) {}

  std::vector<Paragraph> Read(pugi::xml_node body) {
    styles_.emplace_back().Read(body);
    body.traverse(*this);
    return std::move(paragraphs_);
  }

  pdflib::Object fonts = pdflib::Dictionary();  // used, by resource name

 private:
  bool for_each(pugi::xml_node& node) override {
    const std::string_view name = node.name();
    styles_.resize(static_cast<size_t>(depth()) + 1);
    Style style = styles_.back();
    style.Read(node);
    if (name == "p" || name == "br" || paragraphs_.empty()) paragraphs_.push_back({{}, style.alignment});
    if (*node.value()) AddText(node.value(), style);
    styles_.push_back(std::move(style));
    return true;
  }

  void AddText(const char* text, const Style& style) {
    Paragraph::Part part{text, {}, style.size.value_or(0), style.color};
    if (!style.family.empty() || style.is_bold || style.is_italic) {
      const std::string name =
          FormFontName(document_, css::FontOf(Lower(style.family), style.is_bold, style.is_italic));
      part.font = pdflib::FormFont(document_.file, name);
      fonts.Set(name, part.font->dictionary());
    }
    paragraphs_.back().parts.push_back(std::move(part));
  }

  const Document& document_;
  std::vector<Style> styles_;  // of the body and of what is open within it
  std::vector<Paragraph> paragraphs_;
};

}  // namespace

RichText ReadRichText(std::string_view source, const TextLook* look) {
  RichText text{std::string(source), {}};
  pugi::xml_document document;
  if (const pugi::xml_node body = ReadBody(source, document)) {
    text.plain = PlainText(body);
    text.xhtml = WithSpaceRuns(Printed(document));
  } else if (look) {
    text.xhtml = MakeXhtml(source, *look);
  }
  return text;
}

bool IsRichText(const pdflib::Object& widget) {
  return pdflib::KindOf(widget) == pdflib::FieldKind::Text &&
         (pdflib::Inherited(widget, "Ff").Integer() & pdflib::kRichText) != 0;
}

void DrawFieldText(const Document& document, pdflib::Object widget) {
  pugi::xml_document xhtml;
  const pugi::xml_node body =
      IsRichText(widget) ? ReadBody(pdflib::Inherited(widget, "RV").Text(), xhtml) : pugi::xml_node();
  if (!body) return pdflib::DrawAppearance(document.file, widget);
  Reader reader(document);
  pdflib::DrawAppearance(document.file, widget, reader.Read(body));
  widget.Set("DRRich", pdflib::Dictionary({{"Font", reader.fonts}}));
}

}  // namespace kvn::pdf

#include "pdf/html_table.h"

#include <algorithm>
#include <charconv>

#include "base/lower_case.h"
#include "base/text.h"
#include "pdf/style_sheet.h"

namespace kvn::pdf {
namespace {

using namespace css;

// --- the text

struct Tag {
  std::string name;  // with a slash before it at the end of an element
  Properties attributes;
};

std::string Character(uint32_t code) {
  std::u16string units;
  if (code < 0x10000) units += static_cast<char16_t>(code);
  else units = {static_cast<char16_t>(0xd7c0 + (code >> 10)), static_cast<char16_t>(0xdc00 + (code & 0x3ff))};
  return Utf16ToUtf8(units).value_or("");
}

std::string Decoded(std::string_view text) {
  constexpr std::pair<std::string_view, std::string_view> kEntities[] = {
      {"amp", "&"}, {"lt", "<"}, {"gt", ">"}, {"quot", "\""}, {"apos", "'"}, {"nbsp", "\u00a0"}};
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    constexpr size_t kLongest = 10;  // entity
    std::string_view name = text[i] == '&' ? text.substr(i + 1, kLongest) : std::string_view();
    name = name.substr(0, name.find(';') == name.npos ? 0 : name.find(';'));
    const auto* const entity =
        std::ranges::find(kEntities, name, &std::pair<std::string_view, std::string_view>::first);
    uint32_t code = 0;
    if (name.starts_with("#")) {
      const bool is_hex = name.size() > 1 && (name[1] == 'x' || name[1] == 'X');
      std::from_chars(name.data() + (is_hex ? 2 : 1), name.data() + name.size(), code, is_hex ? 16 : 10);
    }
    if (entity != std::end(kEntities)) decoded += entity->second;
    else if (code > 0 && code < 0x110000) decoded += Character(code);
    else {
      decoded += text[i];
      continue;
    }
    i += name.size() + 1;
  }
  return decoded;
}

Tag ParseTag(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  const auto skip = [&](size_t count) { text.remove_prefix(std::min(count, text.size())); };
  Tag tag;
  const size_t name_end = std::min(text.find_first_of(" \t\r\n", 1), text.size());
  tag.name = Lower(text.substr(0, name_end));
  if (tag.name.size() > 1 && tag.name.ends_with('/')) tag.name.pop_back();
  for (skip(name_end); !text.empty();) {
    skip(text.find_first_not_of(" \t\r\n/"));
    const size_t end = std::min(text.find_first_of(" \t\r\n="), text.size());
    std::string& value = tag.attributes[Lower(text.substr(0, end))];
    skip(end);
    skip(text.find_first_not_of(kBlanks));
    if (!text.starts_with('=')) continue;
    skip(1);
    skip(text.find_first_not_of(kBlanks));
    const bool is_quoted = text.starts_with('"') || text.starts_with('\'');
    const size_t value_end = is_quoted ? text.find(text[0], 1) : text.find_first_of(kBlanks);
    value = Decoded(text.substr(is_quoted, value_end == text.npos ? text.npos : value_end - is_quoted));
    skip(value_end == text.npos ? text.size() : value_end + is_quoted);
  }
  return tag;
}

class Reader {
 public:
  explicit Reader(std::string_view css) : sheet_(css) {}

  std::vector<Ref<TableRow>> Read(std::string_view html) {
    while (!html.empty()) {
      if (html.starts_with("<!--")) {
        html.remove_prefix(std::min(html.find("-->"), html.size() - 3) + 3);
      } else if (html[0] == '<') {
        const size_t end = std::min(html.find('>'), html.size());
        Add(ParseTag(html.substr(1, end - 1)));
        html.remove_prefix(std::min(end + 1, html.size()));
      } else {
        const size_t end = std::min(html.find('<'), html.size());
        AddText(Decoded(html.substr(0, end)));
        html.remove_prefix(end);
      }
    }
    CloseTo(0);
    std::erase_if(rows_, [](const Ref<TableRow>& row) { return row->cells.empty(); });
    return std::move(rows_);
  }

 private:
  void Add(const Tag& tag) {
    const bool is_cell = tag.name == "td" || tag.name == "th", is_row = tag.name == "tr",
               is_table = tag.name == "table";
    if (tag.name == "br") return void(text_ += '\n');
    if (cell_ && (tag.name == "b" || tag.name == "strong")) return void(open_.back()["font-weight"] = "bold");
    if (cell_ && (tag.name == "i" || tag.name == "em")) return void(open_.back()["font-style"] = "italic");
    // Each ends where the next of its sort begins.
    if (is_table || tag.name == "/table") CloseTo(0);
    if (is_row || tag.name == "/tr") CloseTo(1);
    if (is_cell || tag.name == "/td" || tag.name == "/th") CloseTo(2);
    if (!is_table && !is_row && !is_cell) return;
    // What is missing around a cell is understood.
    if (is_row && path_.empty()) Add({"table", {}});
    if (is_cell && path_.size() < 2) Add({"tr", {}});
    if (is_row) rows_.push_back(kernel::Make<TableRow>());
    OpenElement(tag);
    if (!is_cell) return;
    cell_ = kernel::Make<TableCell>();
    const auto span = [&](std::string_view name) {
      constexpr double kMost = 1000;
      const auto attribute = tag.attributes.find(name);
      const double number = attribute == tag.attributes.end() ? 1 : NumberOf(attribute->second).value_or(1);
      return static_cast<size_t>(std::clamp(number, 1.0, kMost));
    };
    cell_->row_span = span("rowspan");
    cell_->column_span = span("colspan");
  }

  void OpenElement(const Tag& tag) {
    constexpr std::string_view kInherited[] = {"color",      "font-family", "font-size",      "font-weight",
                                               "font-style", "text-align",  "vertical-align", "background-color"};
    constexpr std::pair<std::string_view, std::string_view> kHints[] = {{"bgcolor", "background-color"},
                                                                        {"align", "text-align"},
                                                                        {"valign", "vertical-align"},
                                                                        {"width", "width"},
                                                                        {"height", "height"}};
    const auto attribute = [&](std::string_view name) {
      const auto found = tag.attributes.find(name);
      return found == tag.attributes.end() ? std::string() : found->second;
    };
    Element element{tag.name, attribute("id"), {}};
    const std::string classes = attribute("class");
    for (size_t begin = 0; (begin = classes.find_first_not_of(' ', begin)) != classes.npos;) {
      const size_t end = std::min(classes.find(' ', begin), classes.size());
      element.classes.push_back(classes.substr(begin, end - begin));
      begin = end;
    }
    path_.push_back(element);

    Properties properties;
    if (!open_.empty())
      for (const std::string_view name : kInherited)
        if (const auto found = open_.back().find(name); found != open_.back().end()) properties.insert(*found);
    if (tag.name == "table") {
      cell_looks_.clear();
      if (NumberOf(attribute("border")).value_or(0) > 0) AddDeclarations("border: 1px solid black", cell_looks_);
      if (const std::string padding = attribute("cellpadding"); !padding.empty())
        AddDeclarations("padding: " + padding, cell_looks_);
    } else if (tag.name != "tr") {
      properties.insert(cell_looks_.begin(), cell_looks_.end());
    }
    if (tag.name == "th") AddDeclarations("font-weight: bold; text-align: center", properties);
    for (const auto& [name, property] : kHints)
      if (const std::string value = attribute(name); !value.empty())
        AddDeclarations(std::string(property).append(":").append(value), properties);
    sheet_.Apply(path_, properties);
    AddDeclarations(attribute("style"), properties);
    open_.push_back(std::move(properties));
  }

  // Blanks run together, as in browsers.
  void AddText(std::string_view text) {
    if (!cell_) return;
    for (const char c : text) {
      const bool is_blank = c == ' ' || c == '\t' || c == '\r' || c == '\n';
      if (!is_blank) text_ += c;
      else if (!text_.empty() && text_.back() != ' ' && text_.back() != '\n') text_ += ' ';
    }
  }

  void CloseTo(size_t depth) {
    if (cell_ && path_.size() > depth) {
      while (!text_.empty() && (text_.back() == ' ' || text_.back() == '\n')) text_.pop_back();
      cell_->text = std::exchange(text_, {});
      cell_->style = StyleOf(open_.back());
      rows_.back()->cells.push_back(std::exchange(cell_, {}));
    }
    if (path_.size() > depth) path_.resize(depth);
    if (open_.size() > depth) open_.resize(depth);
  }

  CellStyle StyleOf(const Properties& properties) {
    const auto value = [&](std::string_view name) {
      const auto found = properties.find(name);
      return found == properties.end() ? std::string_view() : std::string_view(found->second);
    };
    const auto align = [&](std::string_view name, std::string_view begin, std::string_view end,
                           CellStyle::Align other) {
      return value(name) == begin ? CellStyle::Align::Begin : value(name) == end ? CellStyle::Align::End : other;
    };
    const std::string_view weight = value("font-weight"), border = value("border-style");
    const bool is_bold = weight.starts_with("bold") || NumberOf(weight).value_or(400) >= 600;
    const bool is_italic = value("font-style") == "italic" || value("font-style") == "oblique";
    std::string& font = fonts_[std::string(value("font-family")) + (is_bold ? "/b" : "/") + (is_italic ? "i" : "")];
    if (font.empty()) font = FontOf(value("font-family"), is_bold, is_italic);

    CellStyle style;
    style.font = font;
    style.font_size = std::max(LengthOf(value("font-size")).value_or(12), 1);
    style.text_color = ColorOf(value("color"));
    style.background = ColorOf(value("background-color"));
    style.border_color = ColorOf(value("border-color"));
    const bool has_border = !border.empty() && border != "none" && border != "hidden";
    style.border_width = has_border ? LengthOf(value("border-width")).value_or(1) : CellStyle::kNoBorder;
    style.width = LengthOf(value("width"));
    style.height = LengthOf(value("height"));
    style.top_padding = LengthOf(value("padding-top")).value_or(1);
    style.right_padding = LengthOf(value("padding-right")).value_or(1);
    style.bottom_padding = LengthOf(value("padding-bottom")).value_or(1);
    style.left_padding = LengthOf(value("padding-left")).value_or(1);
    const bool is_centered = value("text-align") == "center";
    style.horizontal =
        is_centered ? CellStyle::Align::Middle : align("text-align", "left", "right", CellStyle::Align::Begin);
    style.vertical = align("vertical-align", "top", "bottom", CellStyle::Align::Middle);
    return style;
  }

  const StyleSheet sheet_;
  std::vector<Element> path_;
  std::vector<Properties> open_;  // of each element of the path
  Properties cell_looks_;         // that the table gives its cells
  std::vector<Ref<TableRow>> rows_;
  Ref<TableCell> cell_;  // that is being read
  std::string text_;
  std::map<std::string, std::string> fonts_;  // found for families and styles
};

}  // namespace

std::vector<Ref<TableRow>> ReadHtmlTable(std::string_view html, std::string_view css) { return Reader(css).Read(html); }

}  // namespace kvn::pdf

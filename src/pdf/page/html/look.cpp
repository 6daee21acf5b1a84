/*
 * Translates CSS properties and the older HTML attributes into changes of a Look. SetterOf finds
 * the function for a property name in a sorted table, and TakeAttributes sends attributes such as
 * align through the same functions. A setter gets the look to change, the value, and the look of
 * the text around it, which relative values refer to. Keywords are compared as they stand, so
 * values have to come in lower case and trimmed. Lengths are read against look.size as it is at
 * that moment, so a font size has to be set before whatever depends on it.
 */
#include "pdf/page/html/look.h"

#include <algorithm>

#include "base/lower_case.h"
#include "base/text.h"

namespace kvn::pdf::html {

using namespace css;

namespace {

void SetLength(Length& length, std::string_view value, double font_size) {
  const Length read = LengthOf(value, font_size);
  // What is negative or can't be read leaves the earlier length in place. "auto" and "none" pass
  // even when they read as open, so that they can take back an earlier length.
  if (value == "auto" || value == "none" || (read.unit != Length::kOpen && read.value >= 0)) length = read;
}

void SetPoints(double& points, std::string_view value, double font_size) {
  // Takes only what comes to points by itself; a value without points, or below 0, changes
  // nothing. Negative margins are therefore ignored.
  if (const auto read = LengthOf(value, font_size).points(); read && *read >= 0) points = *read;
}

// One to four values: top, right, bottom, left; what is missing is as on the other side.
template <class Set>
void ForSides(std::string_view value, Set&& set) {
  // With two values, "1pt 2pt", the row {0, 1, 0, 1} gives 1 to top and bottom and 2 to right and
  // left. With three, the left side repeats the right one. The column index is passed on as the
  // side, so Look::Side has to count in the same order. None or more than four values set nothing.
  const std::vector<std::string_view> parts = Split(value, kBlanks);
  if (parts.empty() || parts.size() > 4) return;
  constexpr size_t kPart[4][4] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 2, 1}, {0, 1, 2, 3}};
  for (size_t side = 0; side < 4; ++side) set(side, parts[kPart[parts.size() - 1][side]]);
}

// Tells whether the value names a style, which lets LineOf try the next meaning. The styles with
// relief and the double one are drawn as solid lines.
bool SetLineStyle(Line& line, std::string_view value) {
  constexpr std::pair<std::string_view, Line::Style> kStyles[] = {
      {"none", Line::kNone},     {"hidden", Line::kNone},  {"solid", Line::kSolid}, {"dashed", Line::kDashed},
      {"dotted", Line::kDotted}, {"double", Line::kSolid}, {"inset", Line::kSolid}, {"outset", Line::kSolid},
      {"groove", Line::kSolid},  {"ridge", Line::kSolid}};
  const auto* const style = std::ranges::find(kStyles, value, &std::pair<std::string_view, Line::Style>::first);
  if (style != std::end(kStyles)) line.style = style->second;
  return style != std::end(kStyles);
}

bool SetLineSize(Line& line, std::string_view value, double font_size) {
  // The names stand for 1, 3 and 5 pixels at 0.75 points each; -1 marks a value that is none of
  // them.
  const double size = value == "thin" ? 0.75 : value == "medium" ? 2.25 : value == "thick" ? 3.75 : -1;
  const auto length = size < 0 ? LengthOf(value, font_size).points() : size;
  if (length && *length >= 0) line.size = *length;
  // A negative length isn't stored but still counts as recognized, so that LineOf doesn't try it
  // as a colour.
  return length.has_value();
}

// The parts may come in any order: each is tried as a style, then as a size, and what is neither
// is read as a colour. It starts from a new Line, so what the value leaves out falls back to the
// defaults and doesn't keep what was set before.
Line LineOf(std::string_view value, double font_size) {
  Line line;
  for (const std::string_view part : Split(value, kBlanks))
    if (!SetLineStyle(line, part) && !SetLineSize(line, part, font_size)) line.color = ColorOf(part);
  return line;
}

// The side is a template argument and not a parameter, so that each instance has the signature of
// a Setter and fits into the table of properties.
template <size_t side>
void SetBorder(Look& look, std::string_view value, const TextLook&) {
  look.border[side] = LineOf(value, look.size);
}
template <size_t side>
void SetBorderSize(Look& look, std::string_view value, const TextLook&) {
  SetLineSize(look.border[side], value, look.size);
}
template <size_t side>
void SetBorderStyle(Look& look, std::string_view value, const TextLook&) {
  SetLineStyle(look.border[side], value);
}
template <size_t side>
void SetBorderColor(Look& look, std::string_view value, const TextLook&) {
  // A colour that can't be read keeps the one before. A line without any is drawn in the text
  // colour of its box.
  if (const auto color = ColorOf(value)) look.border[side].color = color;
}
template <size_t side>
void SetPadding(Look& look, std::string_view value, const TextLook&) {
  SetPoints(look.padding[side], value, look.size);
}
template <size_t side>
void SetMargin(Look& look, std::string_view value, const TextLook&) {
  SetPoints(look.margin[side], value, look.size);
}

void SetBackground(Look& look, std::string_view value, const TextLook&) {
  // Of the background only the colour is used; other parts, such as "no-repeat", are passed over.
  // When several parts fit, the last one counts.
  for (const std::string_view part : Split(value, kBlanks)) {
    if (part == "transparent" || part == "none") look.background.reset();
    else if (const auto color = ColorOf(part)) look.background = color;
  }
}

void SetFontSize(Look& look, std::string_view value, const TextLook& around) {
  // In points, at 0.75 for a pixel: "medium" is 16 pixels, so 12.
  constexpr std::pair<std::string_view, double> kSizes[] = {{"xx-small", 6.75}, {"x-small", 7.5}, {"small", 9.75},
                                                            {"medium", 12},     {"large", 13.5},  {"x-large", 18},
                                                            {"xx-large", 24}};
  const auto* const size = std::ranges::find(kSizes, value, &std::pair<std::string_view, double>::first);
  constexpr double kLeast = 0.5, kMost = 1000;
  if (size != std::end(kSizes)) look.size = size->second;
  else if (value == "smaller") look.size = around.size / 1.2;
  else if (value == "larger") look.size = around.size * 1.2;
  else look.size = LengthOf(value, around.size).In(around.size).value_or(look.size);
  // The lower limit also keeps the size above 0, as SetLineHeight divides by it.
  look.size = std::clamp(look.size, kLeast, kMost);
}

void SetWeight(Look& look, std::string_view value, const TextLook&) {
  const auto number = NumberOf(value);
  // Both "bold" and "bolder" fit the prefix, and numbers count from 600 on. Any other value,
  // "normal" among them, makes the text regular.
  look.is_bold = value.starts_with("bold") || (number && number->value >= 600);
}

void SetItalic(Look& look, std::string_view value, const TextLook&) {
  // The prefix lets an angle follow, as in "oblique 10deg".
  look.is_italic = value == "italic" || value.starts_with("oblique");
}

void SetLineHeight(Look& look, std::string_view value, const TextLook&) {
  const auto number = NumberOf(value);
  // The height is kept as a multiple of the font size. A plain number is one already; "18pt" at
  // size 12 becomes 1.5. "normal", like anything unreadable or negative, clears it.
  if (number && number->unit.empty()) look.line_height = number->value;
  else if (const auto height = LengthOf(value, look.size).In(look.size)) look.line_height = *height / look.size;
  else look.line_height.reset();
  if (look.line_height && *look.line_height < 0) look.line_height.reset();
}

void SetFamily(Look& look, std::string_view value, const TextLook&) { look.font = value; }

// Style and weight, size and line height, families.
void SetFont(Look& look, std::string_view value, const TextLook& around) {
  // The shorthand sets these anew, so an earlier bold or italic doesn't survive it.
  look.is_bold = look.is_italic = false;
  // Takes words from the front until one is the size; all behind it is the list of families. "bold
  // 12pt/1.5 arial, serif" first sets bold, then size 12 with line height 1.5, and leaves "arial,
  // serif" as the font.
  for (bool has_size = false; !value.empty() && !has_size;) {
    const size_t end = std::min(value.find_first_of(kBlanks), value.size());
    const std::string_view part = value.substr(0, end);
    value = Trimmed(value.substr(end));
    const size_t slash = part.find('/');
    // A size must have a unit, or a weight such as 700 would be taken for it.
    has_size = LengthOf(part.substr(0, slash), 1).unit != Length::kOpen && NumberOf(part.substr(0, slash))->unit != "";
    // The size has to come first, since a line height with a unit is divided by it.
    if (has_size) SetFontSize(look, part.substr(0, slash), around);
    if (has_size && slash != part.npos) SetLineHeight(look, part.substr(slash + 1), around);
    look.is_bold |= part.starts_with("bold");
    look.is_italic |= part == "italic" || part == "oblique";
  }
  look.font = value;
}

void SetAlign(Look& look, std::string_view value, const TextLook&) {
  using Align = TextLook::Align;
  // Justified text is only set to the beginning side, not stretched. Unknown names leave the
  // alignment as it was.
  constexpr std::pair<std::string_view, Align> kSides[] = {{"left", Align::Left},   {"center", Align::Middle},
                                                           {"right", Align::Right}, {"justify", Align::Begin},
                                                           {"start", Align::Begin}, {"middle", Align::Middle}};
  const auto* const side = std::ranges::find(kSides, value, &std::pair<std::string_view, Align>::first);
  if (side != std::end(kSides)) look.align = side->second;
}

void SetVerticalAlign(Look& look, std::string_view value, const TextLook& around) {
  using Place = TextLook::Place;
  // Shifts start from the line around, so a superscript within a superscript rises further. Within
  // size 12, "super" lifts by 3.96 and "sub" lowers by 1.92. The other values set the vertical
  // place instead, and whatever is neither middle nor bottom means top.
  if (value == "super") look.rise = around.rise + 0.33 * around.size;
  else if (value == "sub") look.rise = around.rise - 0.16 * around.size;
  else look.place = value == "middle" ? Place::Middle : value == "bottom" ? Place::Bottom : Place::Top;
}

void SetDecoration(Look& look, std::string_view value, const TextLook&) {
  const auto has = [&](std::string_view part) { return value.find(part) != value.npos; };
  // Decorations add up: a line-through within underlined text keeps the underline. Only "none"
  // ends what was there, and what the value itself names wins over that. Searching within the
  // value leaves room for more parts, as in "underline dotted".
  look.is_underlined = has("underline") || (look.is_underlined && !has("none"));
  look.is_struck = has("line-through") || (look.is_struck && !has("none"));
}

void SetWhiteSpace(Look& look, std::string_view value, const TextLook&) {
  // Keeping blanks and keeping lines whole are separate: "pre" does both, "pre-wrap" only the
  // first, "nowrap" only the second. Any other value ends both.
  look.keeps_blanks = value.starts_with("pre") && value != "pre-line";
  look.keeps_lines = value == "pre" || value == "nowrap";
}

void SetMarker(Look& look, std::string_view value, const TextLook&) {
  using Marker = TextLook::Marker;
  constexpr std::pair<std::string_view, Marker> kMarkers[] = {{"none", Marker::None},
                                                              {"disc", Marker::Disc},
                                                              {"circle", Marker::Circle},
                                                              {"square", Marker::Square},
                                                              {"lower-alpha", Marker::SmallLetter},
                                                              {"lower-latin", Marker::SmallLetter},
                                                              {"upper-alpha", Marker::Letter},
                                                              {"upper-latin", Marker::Letter}};
  // Only the first word counts, so "disc inside" is a disc. Names that aren't in the list, such as
  // "decimal", give numbers.
  const std::string_view name = value.substr(0, value.find(' '));
  const auto* const marker = std::ranges::find(kMarkers, name, &std::pair<std::string_view, Marker>::first);
  look.marker = marker == std::end(kMarkers) ? Marker::Number : marker->second;
}

// Makes a Setter out of a function for a single side. It is a template argument because a Setter
// has no place to carry it along.
template <auto side_setter>
void SetAll(Look& look, std::string_view value, const TextLook&) {
  ForSides(value, [&](size_t side, std::string_view part) { side_setter(look, side, part); });
}

// In the order of the names.
constexpr std::pair<std::string_view, Setter> kProperties[] = {
    {"background", &SetBackground},
    {"background-color", &SetBackground},
    {"border", [](Look& look, std::string_view value, const TextLook&) { look.border.fill(LineOf(value, look.size)); }},
    {"border-bottom", &SetBorder<Look::kBottom>},
    {"border-bottom-color", &SetBorderColor<Look::kBottom>},
    {"border-bottom-style", &SetBorderStyle<Look::kBottom>},
    {"border-bottom-width", &SetBorderSize<Look::kBottom>},
    {"border-collapse",
     [](Look& look, std::string_view value, const TextLook&) { look.has_single_lines = value != "separate"; }},
    {"border-color",
     &SetAll<[](Look& look, size_t side, std::string_view part) { look.border[side].color = ColorOf(part); }>},
    {"border-left", &SetBorder<Look::kLeft>},
    {"border-left-color", &SetBorderColor<Look::kLeft>},
    {"border-left-style", &SetBorderStyle<Look::kLeft>},
    {"border-left-width", &SetBorderSize<Look::kLeft>},
    {"border-right", &SetBorder<Look::kRight>},
    {"border-right-color", &SetBorderColor<Look::kRight>},
    {"border-right-style", &SetBorderStyle<Look::kRight>},
    {"border-right-width", &SetBorderSize<Look::kRight>},
    {"border-spacing", [](Look& look, std::string_view value,
                          const TextLook&) { SetPoints(look.gap, value.substr(0, value.find(' ')), look.size); }},
    {"border-style",
     &SetAll<[](Look& look, size_t side, std::string_view part) { SetLineStyle(look.border[side], part); }>},
    {"border-top", &SetBorder<Look::kTop>},
    {"border-top-color", &SetBorderColor<Look::kTop>},
    {"border-top-style", &SetBorderStyle<Look::kTop>},
    {"border-top-width", &SetBorderSize<Look::kTop>},
    {"border-width",
     &SetAll<[](Look& look, size_t side, std::string_view part) { SetLineSize(look.border[side], part, look.size); }>},
    {"box-sizing",
     [](Look& look, std::string_view value, const TextLook&) { look.has_outer_sizes = value == "border-box"; }},
    {"color",
     [](Look& look, std::string_view value, const TextLook&) { look.color = ColorOf(value).value_or(look.color); }},
    {"direction", [](Look& look, std::string_view value, const TextLook&) { look.is_right_to_left = value == "rtl"; }},
    {"display", [](Look& look, std::string_view value, const TextLook&) { look.is_hidden = value == "none"; }},
    {"font", &SetFont},
    {"font-family", &SetFamily},
    {"font-size", &SetFontSize},
    {"font-style", &SetItalic},
    {"font-weight", &SetWeight},
    {"height", [](Look& look, std::string_view value, const TextLook&) { SetLength(look.height, value, look.size); }},
    {"line-height", &SetLineHeight},
    {"list-style", &SetMarker},
    {"list-style-type", &SetMarker},
    {"margin",
     &SetAll<[](Look& look, size_t side, std::string_view part) { SetPoints(look.margin[side], part, look.size); }>},
    {"margin-bottom", &SetMargin<Look::kBottom>},
    {"margin-left", &SetMargin<Look::kLeft>},
    {"margin-right", &SetMargin<Look::kRight>},
    {"margin-top", &SetMargin<Look::kTop>},
    {"max-width",
     [](Look& look, std::string_view value, const TextLook&) { SetLength(look.most_width, value, look.size); }},
    {"min-height",
     [](Look& look, std::string_view value, const TextLook&) { SetLength(look.height, value, look.size); }},
    {"min-width",
     [](Look& look, std::string_view value, const TextLook&) { SetLength(look.least_width, value, look.size); }},
    {"padding",
     &SetAll<[](Look& look, size_t side, std::string_view part) { SetPoints(look.padding[side], part, look.size); }>},
    {"padding-bottom", &SetPadding<Look::kBottom>},
    {"padding-left", &SetPadding<Look::kLeft>},
    {"padding-right", &SetPadding<Look::kRight>},
    {"padding-top", &SetPadding<Look::kTop>},
    {"table-layout",
     [](Look& look, std::string_view value, const TextLook&) { look.has_fixed_columns = value == "fixed"; }},
    {"text-align", &SetAlign},
    {"text-decoration", &SetDecoration},
    {"text-decoration-line", &SetDecoration},
    {"vertical-align", &SetVerticalAlign},
    {"white-space", &SetWhiteSpace},
    {"width", [](Look& look, std::string_view value, const TextLook&) { SetLength(look.width, value, look.size); }},
};
// SetterOf searches by halves and would miss an entry in the wrong place, so a wrong order doesn't
// compile.
static_assert(std::ranges::is_sorted(kProperties, {}, &std::pair<std::string_view, Setter>::first));

}  // namespace

// Gives a null pointer for a property that isn't in the table; the caller has to ask before
// calling it, unless the name is known to be there.
Setter SetterOf(std::string_view name) {
  const auto* const found =
      std::ranges::lower_bound(kProperties, name, {}, &std::pair<std::string_view, Setter>::first);
  return found != std::end(kProperties) && found->first == name ? found->second : nullptr;
}

// Applies what HTML attributes say about looks. Border and padding for cells are written on the
// table, so they are stored in its look and travel down in it until a td or th takes them up. A
// cell's own attributes are read after that and win.
void TakeAttributes(const Node& element, Look& look, const TextLook& around) {
  // The property names on the right must all be in kProperties, as the setter found for them is
  // called without a check.
  constexpr std::pair<std::string_view, std::string_view> kSame[] = {
      {"align", "text-align"}, {"bgcolor", "background"}, {"color", "color"},           {"dir", "direction"},
      {"face", "font-family"}, {"height", "height"},      {"valign", "vertical-align"}, {"width", "width"}};
  const bool is_table = element.tag == "table";
  // Clears what an outer table has stored for its own cells, which would otherwise reach the cells
  // of this one too.
  if (is_table) {  // within a cell: as if it stood alone
    look.has_single_lines = true;
    look.gap = 0;
    look.has_cell_border = false;
    look.cell_padding.reset();
  } else if (element.IsOneOf({"td", "th"})) {
    // Heads are centred only while the alignment around them is still the initial one, so one set
    // on the row or table stays.
    if (element.tag == "th" && around.align == TextLook::Align::Begin) look.align = TextLook::Align::Middle;
    if (look.has_cell_border) look.border.fill(LineOf("thin solid", look.size));
    if (look.cell_padding) look.padding.fill(std::max(*look.cell_padding, 0.0));
  }
  for (const auto& [name, text] : element.attributes) {
    // The setters and the comparisons below know only lower case, while attribute values keep the
    // case they were written in.
    const std::string value = Lower(Trimmed(text));
    const auto* const same = std::ranges::find(kSame, name, &std::pair<std::string_view, std::string_view>::first);
    // On a table, "align" speaks of the table's own place and would wrongly align the text of its
    // cells.
    if (same != std::end(kSame) && !(is_table && name == "align")) SetterOf(same->second)(look, value, around);
    if (name == "nowrap") look.keeps_lines = true;
    // A border without a value counts as 1. Its width applies to the outer frame alone: border="3"
    // gives "3 solid" there, while the cells get thin lines.
    if (is_table && name == "border" && value != "0") {
      look.has_cell_border = true;
      look.border.fill(LineOf((value.empty() ? "1" : value) + " solid", look.size));
    }
    // Kept for the cells and not applied to the table itself. A value that can't be read leaves it
    // empty, and the cells keep their own padding.
    if (is_table && name == "cellpadding") look.cell_padding = LengthOf(value, look.size).points();
    if (is_table && name == "cellspacing") SetPoints(look.gap, value, look.size);
  }
  // Lines can't be shared across a gap. This waits until the loop is over, since the gap may come
  // from any of the attributes, in any order.
  if (is_table && look.gap > 0) look.has_single_lines = false;
}

}  // namespace kvn::pdf::html

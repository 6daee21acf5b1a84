// How elements of a text look.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "pdf/page/css.h"
#include "pdf/page/html/document.h"
#include "pdflib/shapes.h"

namespace kvn::pdf::html {

struct Line {
  enum Style { kNone, kSolid, kDashed, kDotted } style = kNone;
  double size = 2.25;                    // where a style is given alone
  std::optional<pdflib::Color> color{};  // else that of the text
  double width() const { return style == kNone ? 0 : size; }
};

// What passes on to the elements within.
struct TextLook {
  enum class Align { Begin, Left, Middle, Right };
  enum class Place { Top, Middle, Bottom };

  std::string font;  // families in order of preference
  double size = 12, rise = 0;
  bool is_bold = false, is_italic = false, is_underlined = false, is_struck = false;
  bool keeps_blanks = false, keeps_lines = false;  // as written; else lines break where they are full
  bool is_right_to_left = false;
  pdflib::Color color{};
  std::optional<double> line_height{};  // in font sizes
  Align align = Align::Begin;
  Place place = Place::Middle;                                                                          // in cells
  enum class Marker { None, Disc, Circle, Square, Number, SmallLetter, Letter } marker = Marker::Disc;  // of lists

  // Of tables, for the cells.
  bool has_single_lines = true;  // between cells
  double gap = 0;                // else
  bool has_cell_border = false;
  std::optional<double> cell_padding{};
};

struct Look : TextLook {
  enum Side { kTop, kRight, kBottom, kLeft };

  css::Length width{}, height{}, least_width{}, most_width{};
  std::array<double, 4> padding{}, margin{};
  std::array<Line, 4> border{};
  std::optional<pdflib::Color> background{};
  bool is_hidden = false;
  bool has_fixed_columns = false;  // as wide as the first row says
  bool has_outer_sizes = false;    // with borders and paddings
};

// What a property does to a look, in an element whose surroundings look so; null for properties that aren't known.
using Setter = void (*)(Look& look, std::string_view value, const TextLook& around);
Setter SetterOf(std::string_view property);

// What the element's attributes say that CSS could say too.
void TakeAttributes(const Node& element, Look& look, const TextLook& around);

}  // namespace kvn::pdf::html

// Texts as flat shapes: the outlines of their letters, filled.
#pragma once

#include <string_view>
#include <vector>

#include "kernel/fonts/font_key.h"
#include "kernel/geometry/polygon_fill.h"

namespace kvn::kernel::fonts {

// All lengths are in units of the model for a font as large as its size says. A text begins at the origin and stands on
// the x axis; only tails reach below.
struct TextShape {
  double width = 0, height = 0;  // the height is that of capitals
  std::vector<Triangle2> triangles;
};

// How far outlines may stray from the letters' own, as part of the font's size.
constexpr double kOutlineTolerance = 1 / 400.0;

TextShape ShapeOf(std::string_view text, const Font& font, double tolerance = kOutlineTolerance);

// The same where a drawing leaves room for it: as wide as that, and no higher. Without a width its height counts.
TextShape ShapeWithin(double width, double height, std::string_view text, const Font& font);

// The width of a text whose capitals are one unit high.
double WidthOf(std::string_view text, const Font& font);

// The size of the letters: 1 for fonts that give none.
double ScaleOf(const Font& font);

}  // namespace kvn::kernel::fonts

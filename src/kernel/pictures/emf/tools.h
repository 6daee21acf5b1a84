// For the player of drawing commands only: pens, brushes, fonts, and the texts and pictures within records.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "kernel/fonts/font_key.h"
#include "kernel/pictures/emf/record.h"
#include "kernel/pictures/painter.h"

namespace kvn::kernel::emf {

struct Pen {
  bool is_visible = true;
  Rgb color{};
  double width = 0;  // in logical units; 0 is one pixel of the device that the file was made for
  Stroke::Cap cap = Stroke::kRound;
  Stroke::Join join = Stroke::kRoundJoin;
  std::vector<double> dashes{};  // in widths
};

struct Brush {
  bool is_visible = true;
  Ink ink{{255, 255, 255}};
};

struct TextFont {
  fonts::Font font{"Arial", 0, 1, 0};
  double size = 16;  // in logical units
  double angle = 0;  // upwards, as it is seen
};

using Tool = std::variant<Pen, Brush, TextFont>;

constexpr uint32_t kStockTools = 0x80000000;  // numbers from here on name tools that nobody makes
Tool StockTool(uint32_t number);

Pen ReadPen(const Record& record);
Pen ReadExtendedPen(const Record& record);
Brush ReadBrush(const Record& record);
// With `dark`, the darker colour of a two-colour pattern is replaced by it.
Brush ReadPatternBrush(const Record& record, const Rgb* dark);
TextFont ReadFont(const Record& record);

struct Text {
  Vec2 place;
  std::string utf8;
  double width = 0;  // where the file says
};
Text ReadText(uint32_t kind, const Record& record, const fonts::Font& font);

Rgb ColorOf(uint32_t value);

// A header with its colours and the rows of pixels. Null when they are no picture.
std::shared_ptr<const Pixels> ReadDib(std::span<const uint8_t> header, std::span<const uint8_t> rows, bool has_alpha);

}  // namespace kvn::kernel::emf

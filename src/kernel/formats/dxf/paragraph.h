// Paragraphs with codes in them that change how the text looks from there on, broken into lines.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/fonts/font_key.h"
#include "kernel/formats/dxf/looks.h"

namespace kvn::kernel::dxf {

struct TextFormat {
  fonts::Font font;
  double height = 1;          // of capitals, as part of the paragraph's height
  uint32_t color = kNoIndex;  // in the global table; none for that of the paragraph
};

// Text that looks the same all along. Widths are in heights of the paragraph.
struct TextPiece {
  std::string text;
  std::shared_ptr<const TextFormat> format;
  double width = 0;
};

struct TextLine {
  std::vector<TextPiece> pieces;
  double width = 0;

  double Height() const;  // of the largest piece
  std::string Text() const;
  void Add(const TextPiece& piece);
};

TextPiece PieceOf(std::string text, std::shared_ptr<const TextFormat> format);

// The height is what absolute ones in the codes refer to.
std::vector<TextPiece> PiecesOf(std::string_view raw, const fonts::Font& font, double height);

// Lines are no wider than that; 0 for any width.
std::vector<TextLine> LinesOf(const std::vector<TextPiece>& pieces, double width);

}  // namespace kvn::kernel::dxf

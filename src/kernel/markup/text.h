// Markups that consist of text, and what all markups with texts say about them.
#pragma once

#include <array>
#include <string>

#include "kernel/markup/markup.h"

namespace kvn::kernel {

// Codes and values whose meaning is the source system's.
class TextProperties final : public Of<Object, Kind::TextProperties> {
 public:
  std::string font;
  double font_value = 0;
  bool font_flag = false;
  std::array<uint8_t, 2> font_codes{1, 1};
  uint16_t font_code = 0xffff;
  std::array<double, 3> values{-1, -1, -1};
  uint16_t values_code = 0;
  std::array<uint32_t, 3> codes{0, 0, 1};
};

class TextPosition final : public Of<Object, Kind::TextPosition> {
 public:
  TextPosition* Clone() const { return new TextPosition(*this); }

  std::array<Vec3, 3> vectors;
};

class TextMarkup final : public MarkupOf<Kind::TextMarkup, MarkupType::Text> {
 public:
  std::vector<std::string> texts, more_texts;
  double value = 0;
  uint32_t frame = 0, alignment = 0;
  Target attached_to;
  Owned<TextPosition> text_position;
};

class RichTextMarkup final : public MarkupOf<Kind::RichTextMarkup, MarkupType::Text> {
 public:
  std::string rtf;
  std::vector<std::string> texts;
  double value = 0;
  uint32_t frame = 0, alignment = 0;
  Owned<TextPosition> text_position;
};

class CoordinateMarkup final : public MarkupOf<Kind::CoordinateMarkup, MarkupType::Coordinate> {
 public:
  Vec3 coordinate;
  bool is_3d = false;  // else z is 0
  Owned<TextPosition> text_position;
};

}  // namespace kvn::kernel

// Texts of records as markups that draw them.
#pragma once

#include "kernel/fonts/font_key.h"
#include "kernel/formats/dxf/looks.h"
#include "kernel/markup/text.h"

namespace kvn::kernel::dxf {

class Texts {
 public:
  explicit Texts(const File& file);

  // Null for records without text. A box takes it in.
  Ref<TextMarkup> MarkupOf(const Record& record, const Look& look, Box* box = nullptr) const;

 private:
  struct Line {
    std::string text;
    double width = 0;  // of a text one unit high
  };
  struct Shape;
  Shape LineOf(const Record& record) const;
  Shape ParagraphOf(const Record& record) const;
  const fonts::Font& FontOf(const Record& record) const;
  std::vector<Line> Wrapped(const std::string& text, const fonts::Font& font, double width) const;

  const File& file_;
  std::unordered_map<std::string, fonts::Font> fonts_;  // by the name of the text style in upper case
};

}  // namespace kvn::kernel::dxf

// Texts of records as markups that draw them.
#pragma once

#include "kernel/fonts/font_key.h"
#include "kernel/formats/dxf/looks.h"
#include "kernel/formats/dxf/paragraph.h"
#include "kernel/markup/text.h"

namespace kvn::kernel::dxf {

class Texts {
 public:
  explicit Texts(const File& file);

  // Null for records without text. A box takes it in.
  Ref<TextMarkup> MarkupOf(const Record& record, const Look& look, Box* box = nullptr) const;

 private:
  struct Shape;
  struct Style {
    fonts::Font font;
    double stretch = 1;  // lines of text have their own
  };
  Shape ShapeOf(const Record& record) const;
  Shape LineOf(const Record& record) const;
  Shape ParagraphOf(const Record& record) const;
  const Style& StyleOf(const Record& record) const;

  const File& file_;
  std::unordered_map<std::string, Style> styles_;  // by name in upper case
};

}  // namespace kvn::kernel::dxf

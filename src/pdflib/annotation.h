// Annotations: dictionaries that a page shows above its content.
#pragma once

#include <cstdint>
#include <string_view>

#include "pdflib/document.h"
#include "pdflib/object.h"
#include "pdflib/shapes.h"

namespace kvn::pdflib {

// An annotation for Page::Append; Rect, Subtype and the flag Print are set.
Object MakeAnnotation(const Document& document, std::string_view subtype, const Rectangle& rectangle);

// Border and BS, which viewers read in turn.
void SetBorder(const Document& document, Object annotation, int width);

// Shows a form (see MakeForm) stretched over the annotation's rectangle.
void SetAppearance(Object annotation, const Object& form);

struct Link {
  Rectangle rectangle{};
  int border_width = 0;
  Color color{};
  char highlight = 'I';  // N none, I invert, O outline, P push
  Object action{};
};
Object MakeLink(const Document& document, const Link& link);

}  // namespace kvn::pdflib

// Annotations: dictionaries that a page shows above its content.
#pragma once

#include <cstdint>
#include <string_view>

#include "pdflib/document.h"
#include "pdflib/object.h"
#include "pdflib/shapes.h"

namespace kvn::pdflib {

// An annotation of this page for Page::Append; Rect, Subtype and the flag Print are set.
Object MakeAnnotation(const Page& page, std::string_view subtype, const Rectangle& rectangle);
// The place of an annotation on the sheet.
Rectangle PlaceOf(const Document& document, const Object& annotation);

// Border and BS, which viewers read in turn.
void SetBorder(const Document& document, Object annotation, int width);

// Shows a form of its own (see MakeForm) upright and stretched over the annotation's rectangle.
void SetAppearance(const Document& document, Object annotation, Object form);

struct Link {
  Rectangle rectangle{};
  int border_width = 0;
  Color color{};
  char highlight = 'I';  // N none, I invert, O outline, P push
  Object action{};
};
Object MakeLink(const Page& page, const Link& link);

}  // namespace kvn::pdflib

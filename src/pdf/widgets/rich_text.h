// Texts of fields whose parts look different: XHTML as PDF viewers keep it, with the plain text beside it.
#pragma once

#include <string>
#include <string_view>

#include "pdf/document.h"

namespace kvn::pdf {

struct RichText {
  std::string plain;
  std::string xhtml;  // empty when the text was no XHTML and nothing says how it is to look
};

// How a text looks that says nothing about it.
struct TextLook {
  std::string font;  // as "Arial" or "Arial,Bold"
  int size = 12;
  pdflib::Color color{};
  uint32_t alignment = 0;  // left, centred, right
};

// The source is XHTML when it has a body, else plain text.
RichText ReadRichText(std::string_view source, const TextLook* look = nullptr);

bool IsRichText(const pdflib::Object& widget);

// Draws a field, a text field as its rich text says when it has one.
void DrawFieldText(const Document& document, pdflib::Object widget);

}  // namespace kvn::pdf

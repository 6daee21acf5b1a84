// Fonts of a document, and how wide texts are in them.
//
// Any text can be shown in any font: characters that a font lacks are shown in another font of this machine. What was
// shown can be copied and searched.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "kernel/fonts/font_manager.h"
#include "pdflib/document.h"
#include "pdflib/object.h"
#include "pdflib/shapes.h"

namespace kvn::pdflib {

enum class Embedding {
  None,    // the viewer needs the font; characters beyond Western European ones are embedded all the same
  Subset,  // the characters used, known when the document is saved
  Whole    // for form fields, where others type
};

class Typeface;

class Font {
 public:
  // One of the 14 that every viewer has, by PostScript name; Helvetica for any other name.
  static Font Standard(const Document& document, std::string_view name);
  static bool IsStandard(std::string_view name);
  // Asked twice, a document gives the same font. A font whose maker forbids embedding isn't embedded.
  static Font System(const Document& document, const kernel::fonts::FontFile& file, Embedding embedding);

  // One that the document has, for texts in fields; nothing when it can't be known how to write with it.
  static std::optional<Font> OfFile(const Document& document, const Object& dictionary);

  const std::string& name() const;  // PostScript name
  // For texts that the viewer lays out itself, as in form fields.
  Object dictionary() const;

  struct Extent {
    double width = 0;
    Rectangle box;  // from descender to ascender, the baseline begins at 0, 0
  };
  Extent Measure(std::string_view utf8, double size) const;

  Typeface& typeface() const { return *typeface_; }  // for this layer

 private:
  explicit Font(Typeface& typeface) : typeface_(&typeface) {}
  Typeface* typeface_;  // the document's
};

}  // namespace kvn::pdflib

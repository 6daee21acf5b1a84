// For the sources of this layer only: what stands behind a Font, and texts laid out in it.
#pragma once

#include <array>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "pdflib/glyph_font.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

// A font with one byte for a character, those of Windows code page 1252.
struct SimpleFont {
  Object dictionary;
  std::array<uint16_t, 256> widths{};  // in thousandths of the font size; 0 where there is no character
  bool has_own_characters = false;     // of symbols, named by the codes themselves
};

// A piece of text in one font, from left to right.
struct TextRun {
  const SimpleFont* simple = nullptr;
  std::string bytes;  // shown in the simple font
  GlyphFont* glyph_font = nullptr;
  std::vector<PlacedGlyph> glyphs;  // shown in the other

  const Object& font() const { return simple ? simple->dictionary : glyph_font->dictionary(); }
  int Width() const;
  void Write(std::string& operators, double size) const;
};

class Typeface {
 public:
  Typeface(DocumentData& document, std::string name, int ascent, int descent, std::optional<SimpleFont> simple,
           GlyphFont* glyph_font)
      : name(std::move(name)),
        ascent(ascent),
        descent(descent),
        simple(std::move(simple)),
        glyph_font(glyph_font),
        document_(document) {}

  std::vector<TextRun> LayOut(std::string_view utf8) const;

  const std::string name;  // PostScript name
  const int ascent, descent;
  const std::optional<SimpleFont> simple;
  GlyphFont* const glyph_font;  // null when there is no file, or it may not be embedded

 private:
  DocumentData& document_;
  GlyphFont* FontFor(char32_t character) const;
  mutable std::vector<GlyphFont*> substitutes_;  // of fonts for what this one lacks
  mutable std::set<char32_t> lacking_;           // what none has
  mutable GlyphFont* sign_font_ = nullptr;       // whose sign stands for them when there is no font of its own
};

// Characters and codes of Windows code page 1252; 0 for none.
char32_t CharacterOf(uint8_t windows_code);
uint8_t WindowsCodeOf(char32_t character);

}  // namespace kvn::pdflib

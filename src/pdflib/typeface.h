// For the sources of this layer only: what stands behind a Font, and texts laid out in it.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pdflib/glyph_font.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

// A font that shows characters by codes of its own.
struct CodedFont {
  struct Character {
    uint16_t code;
    int width;  // in thousandths of the font size
  };
  Object dictionary{};
  size_t code_size = 1;  // bytes
  std::unordered_map<char32_t, Character> characters{};
};
// One that a file brings along; nothing when it can't be known what its codes stand for.
std::optional<CodedFont> ReadFont(const Object& dictionary);

// A piece of text in one font, from left to right.
struct TextRun {
  const CodedFont* coded = nullptr;
  std::string bytes{};  // shown in the coded font
  GlyphFont* glyph_font = nullptr;
  std::vector<PlacedGlyph> glyphs{};  // shown in the other
  int width = 0;

  const Object& font() const { return coded ? coded->dictionary : glyph_font->dictionary(); }
  void Write(std::string& operators, double size) const;
};

class Typeface {
 public:
  Typeface(DocumentData& document, std::string name, int ascent, int descent, std::optional<CodedFont> coded,
           GlyphFont* glyph_font)
      : name(std::move(name)),
        ascent(ascent),
        descent(descent),
        coded(std::move(coded)),
        glyph_font(glyph_font),
        document_(document) {}

  std::vector<TextRun> LayOut(std::string_view utf8) const;

  const std::string name;  // PostScript name
  const int ascent, descent;
  const std::optional<CodedFont> coded;
  GlyphFont* const glyph_font;  // null when there is no file, or it may not be embedded

 private:
  DocumentData& document_;
  GlyphFont* FontFor(char32_t character) const;
  mutable std::vector<GlyphFont*> substitutes_;  // of fonts for what this one lacks
  mutable std::set<char32_t> lacking_;           // what none has
  mutable GlyphFont* sign_font_ = nullptr;       // whose sign stands for them when there is no font of its own
};

// Of Windows code page 1252; 0 for none.
char32_t CharacterOf(uint8_t windows_code);

}  // namespace kvn::pdflib

#include "pdflib/typeface.h"

#include <algorithm>

#include "base/text.h"
#include "pdflib/internal.h"
#include "pdflib/reading_order.h"

namespace kvn::pdflib {
namespace {

// Common characters belong to the script before them.
std::vector<hb_script_t> ScriptsOf(std::u32string_view text) {
  std::vector<hb_script_t> scripts;
  hb_script_t last = HB_SCRIPT_COMMON;
  for (const char32_t character : text) {
    const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), character);
    if (script != HB_SCRIPT_COMMON && script != HB_SCRIPT_INHERITED && script != HB_SCRIPT_UNKNOWN) last = script;
    scripts.push_back(last);
  }
  return scripts;
}

uint8_t CodeIn(const SimpleFont& font, char32_t character) {
  const uint8_t code =
      font.has_own_characters ? (character < 256 ? static_cast<uint8_t>(character) : 0) : WindowsCodeOf(character);
  return font.widths[code] > 0 ? code : 0;
}

std::string BytesIn(const SimpleFont& font, std::u32string_view text, bool right_to_left) {
  std::string bytes;
  for (const char32_t character : text) {
    // Brackets open to the side that the text runs to.
    const uint8_t code =
        CodeIn(font, right_to_left ? hb_unicode_mirroring(hb_unicode_funcs_get_default(), character) : character);
    if (code != 0) bytes += static_cast<char>(code);
  }
  if (right_to_left) std::ranges::reverse(bytes);
  return bytes;
}

}  // namespace

char32_t CharacterOf(uint8_t windows_code) {
  static const auto kCharacters = [] {
    std::array<char32_t, 256> characters{};
    for (size_t code = 32; code < 256; ++code) {
      const auto text = FromCodePage(std::string(1, static_cast<char>(code)), 1252);  // nothing for unused codes
      if (text && !text->empty()) characters[code] = CharactersOf(*text)[0];
    }
    return characters;
  }();
  return kCharacters[windows_code];
}

uint8_t WindowsCodeOf(char32_t character) {
  if (character < 0x100)
    return CharacterOf(static_cast<uint8_t>(character)) == character ? static_cast<uint8_t>(character) : 0;
  for (uint8_t code = 0x80; code < 0xA0; ++code)  // the only ones beyond Latin-1
    if (CharacterOf(code) == character) return code;
  return 0;
}

std::u32string CharactersOf(std::string_view utf8) {
  const auto units = Utf8ToUtf16(utf8);
  const std::u16string text = units ? *units : Utf8ToUtf16(ToUtf8(utf8)).value_or(u"");
  std::u32string characters;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t character = text[i];
    if (character >= 0xD800 && character < 0xDC00 && i + 1 < text.size())
      character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00u);
    characters += character < 0x20 ? U' ' : character;  // a line has no breaks and tabs
  }
  return characters;
}

std::vector<TextRun> Typeface::LayOut(std::string_view utf8) const {
  const std::u32string text = CharactersOf(utf8);
  const std::vector<uint8_t> levels = LevelsOf(text);
  const std::vector<hb_script_t> scripts = ScriptsOf(text);
  std::vector<GlyphFont*> fonts(text.size());  // null for the simple font
  for (size_t i = 0; i < text.size(); ++i) {
    if (simple && CodeIn(*simple, text[i]) != 0) continue;
    GlyphFont* const before = i > 0 && IsMark(text[i]) ? fonts[i - 1] : nullptr;
    fonts[i] = before && before->Has(text[i]) ? before : FontFor(text[i]);
  }

  std::vector<TextPiece> pieces;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool goes_on =
        i > 0 && fonts[i] == fonts[i - 1] && levels[i] == levels[i - 1] && (!fonts[i] || scripts[i] == scripts[i - 1]);
    if (goes_on) pieces.back().end = i + 1;
    else pieces.push_back({i, i + 1, levels[i]});
  }
  PutInVisualOrder(pieces);

  std::vector<TextRun> runs;
  for (const TextPiece& piece : pieces) {
    const std::u32string_view characters = std::u32string_view(text).substr(piece.begin, piece.end - piece.begin);
    const bool right_to_left = piece.level % 2 != 0;
    if (GlyphFont* const font = fonts[piece.begin]) {
      runs.push_back({nullptr, {}, font, font->Shape(characters, right_to_left)});
    } else if (simple) {  // else no font at all has these
      runs.push_back({&*simple, BytesIn(*simple, characters, right_to_left), nullptr, {}});
    }
  }
  return runs;
}

GlyphFont* Typeface::FontFor(char32_t character) const {
  if (glyph_font && glyph_font->Has(character)) return glyph_font;
  for (GlyphFont* const font : substitutes_)
    if (font->Has(character)) return font;
  if (lacking_.contains(character)) return glyph_font;
  const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
  const std::string family = glyph_font ? glyph_font->Family() : name.substr(0, name.find('-'));
  if (const auto file = kernel::fonts::FindFontWith(character, family, has("Bold"), has("Italic") || has("Oblique"))) {
    if (GlyphFont& font = document_.OpenFont(*file); font.MayBeEmbedded() && font.Has(character))
      return substitutes_.emplace_back(&font);
  }
  lacking_.insert(character);
  return glyph_font;  // which shows its sign for it
}

int TextRun::Width() const {
  int width = 0;
  for (const char code : bytes) width += simple->widths[static_cast<uint8_t>(code)];
  for (const PlacedGlyph& glyph : glyphs) width += glyph.advance;
  return width;
}

void TextRun::Write(std::string& operators, double size) const {
  if (simple) {
    operators += Qpdf(Bytes(bytes)).unparse() + " Tj\n";
    return;
  }
  int shift = 0, rise = 0;  // of the next glyph, against where the font's widths put it
  bool is_open = false, is_told = false;
  const auto close = [&] {
    if (std::exchange(is_open, false)) operators += ">] TJ\n";
  };
  for (const PlacedGlyph& glyph : glyphs) {
    const bool tells_itself = glyph_font->Use(glyph.glyph, glyph.text) && glyph.together.empty();
    if (!tells_itself && !is_told) {
      close();
      operators += "/Span << /ActualText <FEFF";
      AppendUtf16Hex(operators, glyph.together.empty() ? glyph.text : glyph.together);
      operators += "> >> BDC\n";
      is_told = true;
    }
    if (rise != glyph.y_offset) {
      close();
      rise = glyph.y_offset;
      AppendNumber(operators, rise * size / 1000);
      operators += " Ts\n";
    }
    shift += glyph.x_offset;
    if (!is_open) operators += shift != 0 ? "[" + std::to_string(-shift) + "<" : "[<";
    else if (shift != 0) operators += ">" + std::to_string(-shift) + "<";
    is_open = true;
    AppendHex(operators, glyph_font->CodeOf(glyph.glyph), 4);
    shift = glyph.advance - glyph_font->WidthOfGlyph(glyph.glyph) - glyph.x_offset;
    if (is_told && !glyph.goes_on) {
      if (shift != 0) operators += ">" + std::to_string(-std::exchange(shift, 0)) + "<";
      close();
      operators += "EMC\n";
      is_told = false;
    }
  }
  if (shift != 0) operators += (is_open ? ">" : "[") + std::to_string(-shift) + (is_open ? "<" : "] TJ\n");
  close();
  if (rise != 0) operators += "0 Ts\n";
}

}  // namespace kvn::pdflib

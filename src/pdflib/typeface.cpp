#include "pdflib/typeface.h"

#include <algorithm>
#include <cstdio>

#include "base/report.h"
#include "base/text.h"
#include "kernel/fonts/reading_order.h"
#include "pdflib/internal.h"

namespace kvn::pdflib {

using kernel::fonts::CharactersOf;
using kernel::fonts::IsMark;
using kernel::fonts::PiecesOf;
using kernel::fonts::ScriptsOf;
using kernel::fonts::TextPiece;

namespace {

TextRun RunIn(const CodedFont& font, std::u32string_view text, bool right_to_left) {
  TextRun run{.coded = &font};
  const auto add = [&](char32_t character) {
    // Brackets open to the side that the text runs to.
    if (right_to_left) character = hb_unicode_mirroring(hb_unicode_funcs_get_default(), character);
    const auto known = font.characters.find(character);
    if (known == font.characters.end()) return;
    const auto [code, width] = known->second;
    if (font.code_size == 2) run.bytes += static_cast<char>(code >> 8);
    run.bytes += static_cast<char>(code);
    run.width += width;
  };
  if (right_to_left) std::for_each(text.rbegin(), text.rend(), add);
  else std::ranges::for_each(text, add);
  return run;
}

// Marks that only tell how the characters around them are written.
bool IsInvisible(char32_t character) {
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), character);
  const bool is_selector =
      (character >= 0xFE00 && character <= 0xFE0F) || (character >= 0xE0100 && character <= 0xE01EF);
  return category == HB_UNICODE_GENERAL_CATEGORY_CONTROL || category == HB_UNICODE_GENERAL_CATEGORY_FORMAT ||
         is_selector;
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

std::vector<TextRun> Typeface::LayOut(std::string_view utf8) const {
  const std::u32string text = CharactersOf(utf8);
  const std::vector<uint32_t> scripts = ScriptsOf(text);
  std::vector<GlyphFont*> fonts(text.size());  // null for the coded font
  for (size_t i = 0; i < text.size(); ++i) {
    if (coded && coded->characters.contains(text[i])) continue;
    GlyphFont* const before = i > 0 && IsMark(text[i]) ? fonts[i - 1] : nullptr;
    fonts[i] = before && before->Has(text[i]) ? before : FontFor(text[i]);
  }
  const auto goes_on = [&](size_t i) {
    return fonts[i] == fonts[i - 1] && (!fonts[i] || scripts[i] == scripts[i - 1]);
  };

  std::vector<TextRun> runs;
  for (const TextPiece& piece : PiecesOf(text, goes_on)) {
    const std::u32string_view characters = std::u32string_view(text).substr(piece.begin, piece.end - piece.begin);
    const bool right_to_left = piece.level % 2 != 0;
    if (GlyphFont* const font = fonts[piece.begin]) {
      TextRun& run = runs.emplace_back();
      run.glyph_font = font;
      run.glyphs = font->Shape(characters, right_to_left);
      for (const PlacedGlyph& glyph : run.glyphs) run.width += glyph.advance;
    } else if (coded) {  // else no font at all has these
      runs.push_back(RunIn(*coded, characters, right_to_left));
    }
  }
  return runs;
}

GlyphFont* Typeface::FontFor(char32_t character) const {
  if (glyph_font && glyph_font->Has(character)) return glyph_font;
  for (GlyphFont* const font : substitutes_)
    if (font->Has(character)) return font;
  if (lacking_.contains(character)) return glyph_font ? glyph_font : sign_font_;
  const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
  const std::string family = glyph_font ? glyph_font->Family() : name.substr(0, name.find('-'));
  if (const auto file = kernel::fonts::FindFontWith(character, family, has("Bold"), has("Italic") || has("Oblique"))) {
    if (GlyphFont& font = document_.OpenFont(*file); font.MayBeEmbedded() && font.Has(character))
      return substitutes_.emplace_back(&font);
  }
  lacking_.insert(character);
  if (IsInvisible(character)) return glyph_font;
  char code[16];
  std::snprintf(code, sizeof code, "U+%04X", static_cast<unsigned>(character));
  Report(Severity::Warning, std::string("No font here has the character ") + code + ": a box stands for it", "PDF");
  // Each font has a sign for what it lacks; the fonts that every viewer knows aren't there to show theirs.
  if (const auto file = glyph_font || sign_font_ ? std::nullopt : kernel::fonts::FindFontWith(U' ', family))
    if (GlyphFont& font = document_.OpenFont(*file); font.MayBeEmbedded()) sign_font_ = &font;
  return glyph_font ? glyph_font : sign_font_;
}

void TextRun::Write(std::string& operators, double size) const {
  if (coded) {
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

#include "pdflib/typeface.h"

#include <algorithm>

#include "base/text.h"
#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

// A character as laying out sees it: the font that shows it, and how it takes part in the order of reading.
struct Letter {
  GlyphFont* font = nullptr;  // null for the simple font
  hb_script_t script = HB_SCRIPT_COMMON;
  int level = 0;  // even from left to right, odd from right to left
};

bool IsMark(char32_t character) {
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), character);
  return category == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK ||
         category == HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK || category == HB_UNICODE_GENERAL_CATEGORY_FORMAT;
}

bool IsDigit(char32_t character) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), character) ==
         HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER;
}

// Common characters belong to the script before them.
void SetScripts(std::u32string_view text, std::vector<Letter>& letters) {
  hb_script_t last = HB_SCRIPT_COMMON;
  for (size_t i = 0; i < text.size(); ++i) {
    const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), text[i]);
    if (script != HB_SCRIPT_COMMON && script != HB_SCRIPT_INHERITED && script != HB_SCRIPT_UNKNOWN) last = script;
    letters[i].script = last;
  }
}

// Orders texts that mix directions by the rules of Unicode, without their marks for explicit embedding: the first
// letter gives the direction of the line, numbers run from left to right everywhere, and what stands between two
// letters of one direction goes with them.
void SetLevels(std::u32string_view text, std::vector<Letter>& letters) {
  enum Direction : char { kNone, kLeft, kRight, kNumber };
  std::vector<Direction> directions(text.size(), kNone);
  bool has_right = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), text[i]);
    if (IsDigit(text[i])) directions[i] = kNumber;
    else if (IsMark(text[i]) && i > 0) directions[i] = directions[i - 1];
    else if (script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED) continue;
    else directions[i] = hb_script_get_horizontal_direction(script) == HB_DIRECTION_RTL ? kRight : kLeft;
    has_right |= directions[i] == kRight;
  }
  if (!has_right) return;

  const auto first =
      std::find_if(directions.begin(), directions.end(), [](Direction d) { return d == kLeft || d == kRight; });
  const Direction line = *first;
  constexpr std::u32string_view kWithinNumbers = U".,:/", kBesideNumbers = U"%#$+-\u00B0\u20AC\u00A3\u00A5";
  for (size_t i = 0; i < text.size(); ++i) {
    const bool after = i > 0 && directions[i - 1] == kNumber, before = i + 1 < text.size() && IsDigit(text[i + 1]);
    if ((after && before && kWithinNumbers.find(text[i]) != text.npos) ||
        ((after || before) && kBesideNumbers.find(text[i]) != text.npos))
      directions[i] = kNumber;
  }
  Direction last = line;
  for (Direction& direction : directions) {
    if (direction == kNumber && last == kLeft) direction = kLeft;
    if (direction == kLeft || direction == kRight) last = direction;
  }
  const auto side = [&](size_t i) { return directions[i] == kNumber ? kRight : directions[i]; };
  for (size_t i = 0; i < text.size();) {
    size_t end = i;
    while (end < text.size() && directions[end] == kNone) ++end;
    const Direction before = i > 0 ? side(i - 1) : line, after = end < text.size() ? side(end) : line;
    std::fill(directions.begin() + static_cast<long>(i), directions.begin() + static_cast<long>(end),
              before == after ? before : line);
    i = std::max(end, i + 1);
  }
  for (size_t i = 0; i < text.size(); ++i)
    letters[i].level = line == kLeft ? (directions[i] == kLeft    ? 0
                                        : directions[i] == kRight ? 1
                                                                  : 2)
                                     : (directions[i] == kRight ? 1 : 2);
}

struct Item {
  size_t begin, end;
  int level;
};

// From the order of reading to that from left to right.
void PutInVisualOrder(std::vector<Item>& items) {
  for (int level = 2; level > 0; --level) {
    for (size_t i = 0; i < items.size(); ++i) {
      size_t end = i;
      while (end < items.size() && items[end].level >= level) ++end;
      std::reverse(items.begin() + static_cast<long>(i), items.begin() + static_cast<long>(std::max(i, end)));
      i = std::max(i, end);
    }
  }
}

uint8_t CodeIn(const SimpleFont& font, char32_t character) {
  const uint8_t code =
      font.has_own_characters ? (character < 256 ? static_cast<uint8_t>(character) : 0) : WindowsCodeOf(character);
  return font.widths[code] > 0 ? code : 0;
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
  std::vector<TextRun> runs;
  if (text.empty()) return runs;
  std::vector<Letter> letters(text.size());
  SetScripts(text, letters);
  SetLevels(text, letters);
  for (size_t i = 0; i < text.size(); ++i) {
    if (simple && CodeIn(*simple, text[i]) != 0) continue;
    // Marks stay with what they are put on.
    GlyphFont* const before = i > 0 ? letters[i - 1].font : nullptr;
    letters[i].font = before && IsMark(text[i]) && before->Has(text[i]) ? before : FontFor(text[i]);
  }

  std::vector<Item> items;
  for (size_t i = 0; i < text.size(); ++i) {
    const Letter& letter = letters[i];
    const bool goes_on = i > 0 && letter.font == letters[i - 1].font && letter.level == letters[i - 1].level &&
                         (!letter.font || letter.script == letters[i - 1].script);
    if (goes_on) items.back().end = i + 1;
    else items.push_back({i, i + 1, letter.level});
  }
  PutInVisualOrder(items);

  for (const Item& item : items) {
    TextRun& run = runs.emplace_back();
    const std::u32string_view piece = std::u32string_view(text).substr(item.begin, item.end - item.begin);
    run.glyph_font = letters[item.begin].font;
    if (run.glyph_font) {
      run.glyphs = run.glyph_font->Shape(piece, item.level % 2 != 0);
    } else if (simple) {
      run.simple = &*simple;
      for (const char32_t character : piece)
        if (const uint8_t code = CodeIn(*simple, character)) run.bytes += static_cast<char>(code);
      if (item.level % 2 != 0) std::reverse(run.bytes.begin(), run.bytes.end());
    } else {
      runs.pop_back();  // no font at all has these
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

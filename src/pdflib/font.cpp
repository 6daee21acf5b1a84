#include "pdflib/font.h"

#include <algorithm>

#include "pdflib/internal.h"
#include "pdflib/typeface.h"

namespace kvn::pdflib {
namespace {

struct StandardFont {
  const char* name;
  int ascent, descent;
  uint16_t widths[224];
};
constexpr StandardFont kStandardFonts[] = {
#include "pdflib/standard_fonts.inc"
};

// Slanted fonts are as wide as their upright ones, and all of Courier is.
const StandardFont* FindStandard(std::string_view name) {
  if (name == "Helvetica-Oblique") name = "Helvetica";
  if (name == "Helvetica-BoldOblique") name = "Helvetica-Bold";
  if (name == "Courier-Bold" || name == "Courier-Oblique" || name == "Courier-BoldOblique") name = "Courier";
  const auto* const font = std::find_if(std::begin(kStandardFonts), std::end(kStandardFonts),
                                        [&](const StandardFont& candidate) { return candidate.name == name; });
  return font == std::end(kStandardFonts) ? nullptr : font;
}

SimpleFont MakeStandard(const Document& document, std::string_view name, const StandardFont& font) {
  SimpleFont simple;
  simple.has_own_characters = name == "Symbol" || name == "ZapfDingbats";
  std::copy(std::begin(font.widths), std::end(font.widths), simple.widths.begin() + 32);
  simple.dictionary =
      document.Add(Dictionary({{"Type", Name("Font")},
                               {"Subtype", Name("Type1")},
                               {"BaseFont", Name(name)},
                               {"Encoding", simple.has_own_characters ? Object() : Name("WinAnsiEncoding")}}));
  return simple;
}

SimpleFont MakeSimple(const Document& document, const GlyphFont& font, bool embedded) {
  SimpleFont simple;
  std::vector<Object> widths;
  for (size_t code = 32; code < 256; ++code) {
    const char32_t character = CharacterOf(static_cast<uint8_t>(code));
    if (character && font.Has(character)) simple.widths[code] = static_cast<uint16_t>(font.WidthOf(character));
    widths.push_back(simple.widths[code]);
  }
  Object descriptor = document.Add(font.MakeDescriptor(font.name(), false));
  if (embedded) font.EmbedWhole(descriptor);
  simple.dictionary = document.Add(Dictionary({{"Type", Name("Font")},
                                               {"Subtype", Name(font.HasCubicOutlines() ? "Type1" : "TrueType")},
                                               {"BaseFont", Name(font.name())},
                                               {"Encoding", Name("WinAnsiEncoding")},
                                               {"FirstChar", 32},
                                               {"LastChar", 255},
                                               {"Widths", Array(std::move(widths))},
                                               {"FontDescriptor", descriptor}}));
  return simple;
}

}  // namespace

GlyphFont& DocumentData::OpenFont(const kernel::fonts::FontFile& file) {
  std::unique_ptr<GlyphFont>& font = glyph_fonts[file.path + "#" + std::to_string(file.index)];
  if (!font) font = std::make_unique<GlyphFont>(*this, file);
  return *font;
}

void DocumentData::CompleteFonts() {
  for (const auto& [file, font] : glyph_fonts)
    if (font) font->Complete();
}

bool Font::IsStandard(std::string_view name) { return FindStandard(name) != nullptr; }

Font Font::Standard(const Document& document, std::string_view name) {
  const StandardFont* font = FindStandard(name);
  if (!font) font = FindStandard(name = "Helvetica");
  std::unique_ptr<Typeface>& typeface = document.data().typefaces[std::string(name)];
  if (!typeface)
    typeface = std::make_unique<Typeface>(document.data(), std::string(name), font->ascent, font->descent,
                                          MakeStandard(document, name, *font), nullptr);
  return Font(*typeface);
}

Font Font::System(const Document& document, const kernel::fonts::FontFile& file, Embedding embedding) {
  GlyphFont& font = document.data().OpenFont(file);
  if (!font.MayBeEmbedded()) embedding = Embedding::None;
  const std::string key =
      file.path + "#" + std::to_string(file.index) + "#" + std::to_string(static_cast<int>(embedding));
  std::unique_ptr<Typeface>& typeface = document.data().typefaces[key];
  if (!typeface) {
    std::optional<SimpleFont> simple;
    if (embedding != Embedding::Subset) simple = MakeSimple(document, font, embedding == Embedding::Whole);
    typeface = std::make_unique<Typeface>(document.data(), font.name(), font.ascent(), font.descent(),
                                          std::move(simple), font.MayBeEmbedded() ? &font : nullptr);
  }
  return Font(*typeface);
}

const std::string& Font::name() const { return typeface_->name; }

Object Font::dictionary() const {
  return typeface_->simple ? typeface_->simple->dictionary : typeface_->glyph_font->dictionary();
}

Font::Extent Font::Measure(std::string_view utf8, double size) const {
  int width = 0;
  for (const TextRun& run : typeface_->LayOut(utf8)) width += run.Width();
  const double unit = size / 1000;
  if (width == 0) return {};
  return {width * unit, {0, typeface_->descent * unit, width * unit, typeface_->ascent * unit}};
}

}  // namespace kvn::pdflib

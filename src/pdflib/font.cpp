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

CodedFont MakeStandard(const Document& document, std::string_view name, const StandardFont& font) {
  const bool has_symbols = name == "Symbol" || name == "ZapfDingbats";  // which are named by their codes
  CodedFont coded{.dictionary =
                      document.Add(Dictionary({{"Type", Name("Font")},
                                               {"Subtype", Name("Type1")},
                                               {"BaseFont", Name(name)},
                                               {"Encoding", has_symbols ? Object() : Name("WinAnsiEncoding")}}))};
  for (uint16_t code = 32; code < 256; ++code) {
    const char32_t character = has_symbols ? code : CharacterOf(static_cast<uint8_t>(code));
    if (const int width = font.widths[code - 32]; character != 0 && width > 0)
      coded.characters.try_emplace(character, code, width);
  }
  return coded;
}

CodedFont MakeCoded(const Document& document, const GlyphFont& font, bool embedded) {
  CodedFont coded;
  std::vector<Object> widths;
  for (uint16_t code = 32; code < 256; ++code) {
    const char32_t character = CharacterOf(static_cast<uint8_t>(code));
    const int width = character && font.Has(character) ? font.WidthOf(character) : 0;
    if (width > 0) coded.characters.try_emplace(character, code, width);
    widths.push_back(width);
  }
  Object descriptor = document.Add(font.MakeDescriptor(font.name(), false));
  if (embedded) font.EmbedWhole(descriptor);
  coded.dictionary = document.Add(Dictionary({{"Type", Name("Font")},
                                              {"Subtype", Name(font.HasCubicOutlines() ? "Type1" : "TrueType")},
                                              {"BaseFont", Name(font.name())},
                                              {"Encoding", Name("WinAnsiEncoding")},
                                              {"FirstChar", 32},
                                              {"LastChar", 255},
                                              {"Widths", Array(std::move(widths))},
                                              {"FontDescriptor", descriptor}}));
  return coded;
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
    std::optional<CodedFont> coded;
    if (embedding != Embedding::Subset) coded = MakeCoded(document, font, embedding == Embedding::Whole);
    typeface = std::make_unique<Typeface>(document.data(), font.name(), font.ascent(), font.descent(), std::move(coded),
                                          font.MayBeEmbedded() ? &font : nullptr);
  }
  return Font(*typeface);
}

std::optional<Font> Font::OfFile(const Document& document, const Object& dictionary) {
  const Object font = document.Add(dictionary);
  std::unique_ptr<Typeface>& typeface = document.data().typefaces["#" + std::to_string(Document::IdOf(font).number)];
  if (!typeface) {
    std::optional<CodedFont> coded = ReadFont(font);
    if (!coded) return {};
    std::string name = font["BaseFont"].Name();
    if (const size_t tag = name.find('+'); tag != name.npos) name.erase(0, tag + 1);
    const Object parts = font["DescendantFonts"], descriptor = (parts ? parts[0] : font)["FontDescriptor"];
    typeface =
        std::make_unique<Typeface>(document.data(), std::move(name), static_cast<int>(descriptor["Ascent"].Number()),
                                   static_cast<int>(descriptor["Descent"].Number()), std::move(coded), nullptr);
  }
  return Font(*typeface);
}

const std::string& Font::name() const { return typeface_->name; }

Object Font::dictionary() const {
  return typeface_->coded ? typeface_->coded->dictionary : typeface_->glyph_font->dictionary();
}

Font::Extent Font::Measure(std::string_view utf8, double size) const {
  int width = 0;
  for (const TextRun& run : typeface_->LayOut(utf8)) width += run.width;
  const double unit = size / 1000;
  if (width == 0) return {};
  return {width * unit, {0, typeface_->descent * unit, width * unit, typeface_->ascent * unit}};
}

}  // namespace kvn::pdflib

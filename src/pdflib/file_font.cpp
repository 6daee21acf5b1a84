// Fonts that a file brings along, as far as texts can be written with them: what their codes stand for, and how wide
// the characters are.
#include <qpdf/BufferInputSource.hh>
#include <qpdf/QPDFTokenizer.hh>
#include <qpdf/QUtil.hh>

#include <algorithm>
#include <charconv>
#include <map>

#include "base/text.h"
#include "kernel/fonts/reading_order.h"
#include "pdflib/internal.h"

namespace kvn::pdflib {
namespace {

using Characters = std::map<uint32_t, char32_t>;  // by code

struct GlyphName {
  std::string_view name;
  char32_t character;
};
constexpr GlyphName kGlyphNames[] = {
#include "pdflib/glyph_names.inc"
};

// 0 for names that mean nothing outside of their font.
char32_t CharacterNamed(std::string_view name) {
  if (name.size() == 1) return static_cast<uint8_t>(name[0]);
  const auto* const known = std::ranges::lower_bound(kGlyphNames, name, {}, &GlyphName::name);
  if (known != std::end(kGlyphNames) && known->name == name) return known->character;
  uint32_t character = 0;
  if (name.starts_with("uni") && name.size() == 7)
    std::from_chars(name.data() + 3, name.data() + name.size(), character, 16);
  return character;
}

// The only character of a text; 0 for others, as ligatures have them.
char32_t OnlyCharacter(const std::string& utf8) {
  const std::u32string characters = kernel::fonts::CharactersOf(utf8);
  return characters.size() == 1 ? characters[0] : 0;
}

char32_t CharacterIn(std::string_view encoding, uint8_t code) {
  const std::string byte(1, static_cast<char>(code));
  if (encoding == "WinAnsiEncoding") return CharacterOf(code);
  if (encoding == "MacRomanEncoding") return OnlyCharacter(FromCodePage(byte, 10000).value_or(""));
  if (encoding == "PDFDocEncoding") return OnlyCharacter(QUtil::pdf_doc_to_utf8(byte));
  if (code == '\'') return U'\u2019';  // the standard one; what it has beyond ASCII is rare
  if (code == '`') return U'\u2018';
  return code < 127 ? code : 0;
}

void ReadEncoding(const Object& font, Characters& characters) {
  constexpr int64_t kSymbolic = 4;
  const Object encoding = font["Encoding"], differences = encoding["Differences"];
  const bool has_own = !encoding && font["FontDescriptor"]["Flags"].Integer() & kSymbolic;
  const std::string base = encoding.IsDictionary() ? encoding["BaseEncoding"].Name() : encoding.Name();
  for (uint32_t code = 32; code < 256 && !has_own; ++code)
    characters[code] = CharacterIn(base, static_cast<uint8_t>(code));
  uint32_t code = 0;
  for (size_t i = 0; i < differences.size(); ++i) {
    if (differences[i].type() == Object::Type::Name) characters[code++] = CharacterNamed(differences[i].Name());
    else code = static_cast<uint32_t>(differences[i].Integer());
  }
}

uint32_t CodeOf(std::string_view bytes) {
  uint32_t code = 0;
  for (const char byte : bytes) code = code << 8 | static_cast<uint8_t>(byte);
  return code;
}

// What a reader copies for each code: "<01> <0041>", "<20> <7E> <0020>", "<02> <03> [<00C4> <00D6>]".
void ReadToUnicode(const std::string& table, Characters& characters) {
  uint32_t codes_left = 0x10000;  // for ranges: no font has more, but a file may list the same ones for ever
  QPDFTokenizer tokenizer;
  tokenizer.allowEOF();
  const auto input = std::make_shared<BufferInputSource>("codes", table);
  std::vector<std::string> texts;
  size_t listed = 0;  // where the texts of a list begin
  const auto set = [&](uint32_t code, const std::string& utf16, uint32_t further) {
    if (const char32_t character = OnlyCharacter(QUtil::utf16_to_utf8("\xFE\xFF" + utf16)))
      characters[code] = character + further;
  };
  const auto set_range = [&](size_t at) {
    const uint32_t first = CodeOf(texts[at]), last = std::min(CodeOf(texts[at + 1]), 0xFFFFu);
    for (uint32_t code = first; code <= last && codes_left > 0; ++code, --codes_left)
      set(code, texts[at + 2], code - first);
  };
  for (QPDFTokenizer::Token token; token.getType() != QPDFTokenizer::tt_eof;) {
    token = tokenizer.readToken(input, "codes", true);
    if (token.getType() == QPDFTokenizer::tt_string) texts.push_back(token.getValue());
    if (token.getType() == QPDFTokenizer::tt_array_open) listed = texts.size();
    if (token.getType() == QPDFTokenizer::tt_array_close && listed >= 2) {
      const uint32_t first = CodeOf(texts[listed - 2]);
      for (size_t i = listed; i < texts.size(); ++i) set(first + static_cast<uint32_t>(i - listed), texts[i], 0);
      texts.resize(listed - 2);
    }
    if (token.getType() != QPDFTokenizer::tt_word) continue;
    if (token.getValue() == "endbfchar")
      for (size_t i = 0; i + 1 < texts.size(); i += 2) set(CodeOf(texts[i]), texts[i + 1], 0);
    if (token.getValue() == "endbfrange")
      for (size_t i = 0; i + 2 < texts.size(); i += 3) set_range(i);
    texts.clear();
  }
}

using Widths = std::map<uint32_t, int>;  // by code

// "first [w w w] first last w"
Widths WidthsOfComposite(const Object& font, const Characters& characters) {
  Widths widths;
  const Object usual = font["DW"], list = font["W"];
  for (const auto& [code, character] : characters) widths[code] = usual ? static_cast<int>(usual.Integer()) : 1000;
  size_t steps_left = 16 * widths.size();  // ranges seldom lie over each other
  for (size_t i = 0; i + 1 < list.size();) {
    const auto first = static_cast<uint32_t>(list[i].Integer());
    if (const Object own = list[i + 1]; own.IsArray()) {
      for (size_t j = 0; j < own.size(); ++j)
        widths[first + static_cast<uint32_t>(j)] = static_cast<int>(own[j].Number());
      i += 2;
    } else {
      const auto last = static_cast<uint32_t>(own.Integer());
      for (auto width = widths.lower_bound(first); width != widths.end() && width->first <= last && steps_left > 0;
           ++width, --steps_left)
        width->second = static_cast<int>(list[i + 2].Number());
      i += 3;
    }
  }
  return widths;
}

Widths WidthsOfSimple(const Object& font) {
  Widths widths;
  const Object list = font["Widths"];
  const auto first = static_cast<uint32_t>(font["FirstChar"].Integer());
  for (size_t i = 0; i < std::min<size_t>(list.size(), 256); ++i)
    widths[first + static_cast<uint32_t>(i)] = static_cast<int>(list[i].Number());
  return widths;
}

}  // namespace

std::optional<CodedFont> ReadFont(const Object& font) {
  const bool is_composite = font["Subtype"].IsName("Type0");
  const Object table = font["ToUnicode"];
  if (font["Subtype"].IsName("Type3") || (is_composite && !(font["Encoding"].IsName("Identity-H") && table)))
    return std::nullopt;
  Characters characters;
  if (!is_composite) ReadEncoding(font, characters);
  if (table.IsStream()) ReadToUnicode(table.Bytes(), characters);
  const Widths widths = is_composite ? WidthsOfComposite(font["DescendantFonts"][0], characters) : WidthsOfSimple(font);

  CodedFont result{.dictionary = font, .code_size = is_composite ? 2u : 1u};
  for (const auto& [code, character] : characters)
    if (const auto width = widths.find(code); character != 0 && width != widths.end() && width->second > 0)
      result.characters.try_emplace(character, static_cast<uint16_t>(code), width->second);
  return result.characters.empty() ? std::nullopt : std::optional(std::move(result));
}

}  // namespace kvn::pdflib

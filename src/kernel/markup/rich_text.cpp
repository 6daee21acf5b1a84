/*
 * Turns RTF into fields of text with one format each and hands them out in pieces. Reader goes
 * through the input once with a stack of groups: an opening brace copies the current state, a
 * closing one drops it. Bytes gather until Flush converts them with the code page in force, and
 * Add sends the text to the fields, the font table or the colour table, as the place of the group
 * says. Bytes must therefore be flushed before a format or group changes. RichText::Read later
 * splits fields in symbol fonts into signs and the letters between them.
 */
#include "kernel/markup/rich_text.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/fonts/font_key.h"

namespace kvn::kernel {
namespace {

// Where the text of a group goes. Inner groups inherit it until a control word changes it.
enum class Place { Text, Fonts, Colors, Ignored };

struct Group {
  Place place = Place::Text;
  TextFormat format;
  int code_page = 1252;
  int substitutes = 1;  // characters to leave out after one that is given by number
};

// Gives 0 for a character set that isn't listed, also for the -1 of a font that names none; Flush
// then takes the page of the group. 204, for one, gives 1251.
int CodePageOf(int character_set) {
  constexpr std::pair<int, int> kPages[] = {{128, 932},  {129, 949},  {134, 936},  {136, 950},  {161, 1253},
                                            {162, 1254}, {163, 1258}, {177, 1255}, {178, 1256}, {186, 1257},
                                            {204, 1251}, {222, 874},  {238, 1250}};
  const auto* const found = std::ranges::find(kPages, character_set, &std::pair<int, int>::first);
  return found == std::end(kPages) ? 0 : found->second;
}

struct Font {
  std::string name;
  int character_set = -1;
};

class Reader {
 public:
  explicit Reader(std::string_view rtf) : rest_(rtf) {}

  // Works once per Reader, as it uses up the input and moves the fields out.
  std::vector<RichTextField> Run() {
    while (!rest_.empty()) {
      const char c = rest_.front();
      rest_.remove_prefix(1);
      if (c == '{' || c == '}') {
        Flush();
        // Leaving out substitutes ends at a brace.
        left_out_ = 0;
        // A closing brace too many is passed over, so one group stays on the stack and group() is
        // valid throughout.
        if (c == '{') groups_.push_back(groups_.back());
        else if (groups_.size() > 1) groups_.pop_back();
      } else if (c == '\\') {
        ReadControl();
      } else if (c != '\r' && c != '\n') {
        // Raw line breaks don't get here: they only wrap the source, and control words make the
        // real ones.
        AddByte(c);
      }
    }
    Flush();
    // Takes off a single break, then the field too if nothing else was in it.
    if (!fields_.empty() && fields_.back().text.ends_with('\n')) fields_.back().text.pop_back();  // of the last line
    if (!fields_.empty() && fields_.back().text.empty()) fields_.pop_back();
    return std::move(fields_);
  }

 private:
  Group& group() { return groups_.back(); }

  void ReadControl() {
    if (rest_.empty()) return;
    const char first = rest_.front();
    if (!IsLetter(first)) {
      rest_.remove_prefix(1);
      // An escaped brace or backslash falls through to the last case and stands for itself, while
      // -, : and | are dropped.
      if (first == '\'') ReadByte();
      else if (first == '*') group().place = Place::Ignored;
      else if (first == '~') Add("\u00A0");
      else if (first == '_') Add("\u2011");
      else if (first == '\n' || first == '\r') Add("\n");
      else if (first != '-' && first != ':' && first != '|') AddByte(first);
      return;
    }
    const std::string_view word = rest_.substr(0, std::ranges::find_if_not(rest_, IsLetter) - rest_.begin());
    rest_.remove_prefix(word.size());
    // Holds 0 so that from_chars has a place to write. Without digits it is reset; a number too
    // large for an int stays 0, though its digits are passed over.
    std::optional<int> number = 0;
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), *number);
    if (error == std::errc::invalid_argument) number.reset();
    else rest_.remove_prefix(end - rest_.data());
    // One space ends a control word and belongs to it; a second one is text.
    if (rest_.starts_with(' ')) rest_.remove_prefix(1);
    Flush();
    Do(word, number);
  }

  void ReadByte() {
    int byte = 0;
    if (rest_.size() < 2) return;
    std::from_chars(rest_.data(), rest_.data() + 2, byte, 16);
    rest_.remove_prefix(2);
    AddByte(static_cast<char>(byte));
  }

  // For plain, the format is reset before SetFont fills in the default font. The count of uc lies
  // in the group and ends with it. Unknown words do nothing, but ReadControl has taken them and
  // their number from the input.
  void Do(std::string_view word, std::optional<int> number) {
    TextFormat& format = group().format;
    const auto set = [&](uint8_t attribute) {
      // Both \b and \b1 switch on and only \b0 switches off, since a missing number doesn't equal
      // 0.
      format.attributes = number == 0 ? format.attributes & ~attribute : format.attributes | attribute;
    };
    constexpr std::string_view kSigns[][2] = {{"par", "\n"},        {"line", "\n"},          {"tab", "\t"},
                                              {"emdash", "\u2014"}, {"endash", "\u2013"},    {"lquote", "\u2018"},
                                              {"rquote", "\u2019"}, {"ldblquote", "\u201C"}, {"rdblquote", "\u201D"},
                                              {"bullet", "\u2022"}};
    constexpr std::string_view kNoText[] = {"stylesheet", "info",    "pict",    "object",  "header",
                                            "footer",     "headerl", "headerr", "footerl", "footerr"};
    for (const auto& [name, sign] : kSigns)
      if (word == name) return Add(sign);
    if (std::ranges::find(kNoText, word) != std::end(kNoText)) group().place = Place::Ignored;
    else if (word == "fonttbl") group().place = Place::Fonts;
    else if (word == "colortbl") group().place = Place::Colors;
    else if (word == "b") set(fonts::Bold);
    else if (word == "i") set(fonts::Italic);
    else if (word == "ul") set(fonts::Underlined);
    else if (word == "ulnone") format.attributes &= ~fonts::Underlined;
    else if (word == "strike") set(fonts::StruckOut);
    else if (word == "super") format.shift = 1;
    else if (word == "sub") format.shift = 2;
    else if (word == "nosupersub") format.shift = -1;
    else if (word == "plain") SetFont(default_font_, format = {});
    else if (word == "uc") group().substitutes = std::clamp(number.value_or(1), 0, 9);
    else if (number) DoWithNumber(word, *number);
  }

  void DoWithNumber(std::string_view word, int number) {
    TextFormat& format = group().format;
    if (word == "u") {
      AddCharacter(number);
    } else if (word == "f") {
      // Within the font table the number chooses the entry to fill, elsewhere the font to write
      // with.
      if (group().place == Place::Fonts) font_ = number;
      else SetFont(number, format);
    } else if (word == "deff") {
      default_font_ = number;
    } else if (word == "fcharset") {
      fonts_[font_].character_set = number;
    } else if (word == "fs") {
      // Sizes come in half points: 24 means 12.
      format.size = static_cast<float>(number) / 2;
    } else if (word == "cf") {
      // A negative number turns into a huge place, so it gives -1 like one beyond the table.
      const auto place = static_cast<size_t>(number);
      format.color = place < colors_.size() ? colors_[place] : -1;
    } else if (word == "red" || word == "green" || word == "blue") {
      const int shift = word == "red" ? 16 : word == "green" ? 8 : 0;
      // Begins at 0 if no part was read yet and replaces only its own byte: red 255, green 128 and
      // blue 0 give 0xFF8000.
      color_ = (std::max(color_, 0) & ~(255 << shift)) | (number & 255) << shift;
    } else if (word == "ansicpg") {
      group().code_page = number;
    } else if (word == "bin") {
      // Binary data may contain braces and backslashes, so it is skipped by its length, at most to
      // the end of the input.
      rest_.remove_prefix(std::min<size_t>(rest_.size(), std::max(number, 0)));
    }
  }

  void SetFont(int number, TextFormat& format) {
    const auto found = fonts_.find(number);
    // An unknown font leaves the format as it was.
    if (found == fonts_.end()) return;
    format.font = found->second.name;
    format.character_set = found->second.character_set;
  }

  // Numbers are UTF-16 units with a sign. What old programs are to show in their place follows.
  void AddCharacter(int number) {
    // -10179 becomes 0xD83D, a first half that waits; -8704 then becomes 0xDE00, and the two
    // together are U+1F600.
    const auto unit = static_cast<char16_t>(number);
    if (unit >= 0xD800 && unit < 0xDC00) high_surrogate_ = unit;
    else Add(Utf16ToUtf8(high_surrogate_ ? std::u16string{high_surrogate_, unit} : std::u16string{unit}).value_or(""));
    if (unit < 0xD800 || unit >= 0xDC00) high_surrogate_ = 0;
    left_out_ = group().substitutes;
  }

  void AddByte(char byte) {
    if (left_out_ > 0) --left_out_;
    else bytes_ += byte;
  }

  // Bytes wait for each other: some code pages need two for a character.
  void Flush() {
    if (bytes_.empty()) return;
    // Emptied before Add is called, as Add calls Flush again and must find nothing left.
    const std::string bytes = std::exchange(bytes_, {});
    // The character set of the font goes before the code page of the group.
    const int own = CodePageOf(group().format.character_set);
    Add(FromCodePage(bytes, own ? own : group().code_page).value_or(ToUtf8(bytes)));
  }

  void Add(std::string_view text) {
    Flush();
    switch (group().place) {
      case Place::Text:
        // Once the limit is reached, text joins the last field in spite of its other format, so
        // that none is lost.
        if (fields_.empty() || (fields_.back().format != group().format && fields_.size() < kMostFields))
          fields_.push_back({group().format, {}});
        fields_.back().text += text;
        break;
      case Place::Fonts:
        // A name may arrive in several pieces, so each is appended.
        for (const char c : text)
          if (c != ';') fonts_[font_].name += c;
        // The second group on the stack is the document's own. Giving it the default font here, as
        // the name grows, lets text that chooses no font have one.
        SetFont(default_font_, groups_[std::min<size_t>(1, groups_.size() - 1)].format);
        break;
      case Place::Colors:
        // A semicolon ends an entry. One without parts is stored as -1, so that places still match
        // the numbers of cf.
        for (const char c : text)
          if (c == ';') colors_.push_back(std::exchange(color_, -1));
        break;
      case Place::Ignored:
        break;
    }
  }

  static bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

  static constexpr size_t kMostFields = 0xffff;  // hosts count them in 16 bits

  std::string_view rest_;
  std::vector<Group> groups_{Group()};
  std::map<int, Font> fonts_;
  std::vector<int32_t> colors_;
  int font_ = 0, default_font_ = 0;  // the font that the table is at
  // -1 until a part of the current colour has been read.
  int32_t color_ = -1;
  char16_t high_surrogate_ = 0;
  int left_out_ = 0;
  std::string bytes_;
  std::vector<RichTextField> fields_;
};

// Whether a font shows signs in place of letters.
bool IsSymbolFont(std::string_view name) {
  const std::string lower = Lower(name);
  return lower.find("symbol") != lower.npos || lower.find("gdt") != lower.npos || lower.find("dings") != lower.npos;
}

// All signs are single units.
uint32_t SymbolAt(std::u16string_view text, size_t place) {
  constexpr std::pair<char16_t, uint32_t> kSymbols[] = {
      {u'Ⓟ', 1},  {u'Ⓜ', 2},  {u'Ⓛ', 3},  {u'Ⓕ', 4},  {u'Ω', 5},  {u'Ω', 5},  {u'℄', 6},  {u'↧', 7},  {u'⌴', 8},
      {u'⌵', 9},  {u'↗', 10}, {u'⌓', 11}, {u'⌒', 12}, {u'⏥', 13}, {u'⏤', 14}, {u'⌰', 15}, {u'⌯', 16}, {u'⟂', 17},
      {u'⊥', 17}, {u'∥', 18}, {u'⌭', 19}, {u'◎', 20}, {u'○', 21}, {u'∠', 22}, {u'µ', 23}, {u'μ', 23}, {u'°', 24},
      {u'±', 25}, {u'⌖', 26}, {u'⌀', 27}, {u'∅', 27}, {u'Ø', 27}, {u'Ⓔ', 28}, {u'→', 29}, {u'Ⓣ', 31}, {u'≤', 32},
      {u'≥', 33}, {u'⌳', 35}, {u'⌲', 36}, {u'△', 37}, {u'□', 38}, {u'Ⓢ', 39}, {u'Ⓤ', 44}};
  // The place must lie within the text. 0 means no sign; several characters may share a number, as
  // ⌀, ∅ and Ø share 27.
  const auto* const found = std::ranges::find(kSymbols, text[place], &std::pair<char16_t, uint32_t>::first);
  return found == std::end(kSymbols) ? 0 : found->second;
}

}  // namespace

RichText::RichText(std::string_view rtf) {
  // Text that isn't RTF becomes one field in the default format, and empty text gives no field.
  if (rtf.starts_with("{\\rtf")) fields_ = Reader(rtf).Run();
  else if (!rtf.empty()) fields_.emplace_back().text = ToUtf8(rtf);
}

std::optional<RichText::Piece> RichText::Read(Position& position) const {
  if (position.field >= fields_.size()) return std::nullopt;
  const auto& [format, text] = fields_[position.field];
  // A field in another font goes out whole. The references still point to it after the position
  // has moved on.
  if (!IsSymbolFont(format.font)) return ++position.field, Piece{format, text};

  const std::u16string units = Utf8ToUtf16(text).value_or(u"");
  // Counts UTF-16 units within the field, so a caller must hand back the position as it got it.
  const size_t begin = position.offset;
  if (begin >= units.size()) return std::nullopt;
  // A sign is a piece of its own, and letters run on to the next sign: "⌀12±0.1" gives ⌀ with 27,
  // "12" with 0, ± with 25 and "0.1" with 0.
  uint32_t symbol = SymbolAt(units, begin);
  size_t end = begin + 1;
  while (!symbol && end < units.size() && !SymbolAt(units, end)) ++end;
  position = end < units.size() ? Position{position.field, end} : Position{position.field + 1, 0};
  return Piece{format, Utf16ToUtf8(std::u16string_view(units).substr(begin, end - begin)).value_or(""), symbol};
}

}  // namespace kvn::kernel

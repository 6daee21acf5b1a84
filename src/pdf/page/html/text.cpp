/*
 * Breaks text in several looks into lines of a given width and draws them. Add and AddBreak gather
 * a single string and the pieces that tell which look begins at which byte. The first Measure or
 * Arrange cuts the string into words, which are kept, so the text has to be complete by then.
 * Arrange fills lines with the words, and Draw uses the lines and the width of the last Arrange.
 * Fonts measure at size 1, and the sizes are multiplied in later.
 */
#include "pdf/page/html/text.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/fonts/reading_order.h"
#include "pdf/page/fonts.h"

namespace kvn::pdf::html {
namespace {

// Slack for sums of widths: a line given exactly the width it wants may come out a hair longer,
// and its last word would move down.
constexpr double kRounding = 1e-6;

struct Character {
  char32_t code = 0;
  size_t size = 1;  // in bytes
};
// Any bytes have characters of some sort.
Character CharacterAt(std::string_view text, size_t at) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(text[at + i]); };
  // The first byte tells the size: 0xE4 gives 3. Stray following bytes and characters cut off by
  // the end count as one byte, so the size is never 0 and loops over the text go on.
  const size_t size = byte(0) < 0xC0 ? 1 : byte(0) < 0xE0 ? 2 : byte(0) < 0xF0 ? 3 : 4;
  if (size == 1 || at + size > text.size()) return {byte(0), 1};
  // The mask drops the size bits: for 3 bytes 0x7F >> 3 is 0x0F. E4 B8 AD becomes 4, then 0x138,
  // then 0x4E2D.
  char32_t code = byte(0) & (0x7Fu >> size);
  for (size_t i = 1; i < size; ++i) code = code << 6 | (byte(i) & 0x3Fu);
  return {code, size};
}

bool IsOneOf(char32_t character, std::u32string_view characters) {
  return characters.find(character) != characters.npos;
}

// Chinese, Japanese and Korean signs, between which lines break anywhere.
bool IsIdeograph(char32_t c) {
  return (c >= 0x2E80 && c < 0xA4D0) || (c >= 0xAC00 && c < 0xD7B0) || (c >= 0xF900 && c < 0xFB00) ||
         (c >= 0xFF00 && c < 0xFF61) || (c >= 0x20000 && c < 0x40000);
}

bool IsRightToLeft(char32_t c) {
  return (c >= 0x590 && c < 0x900) || (c >= 0xFB1D && c < 0xFE00) || (c >= 0xFE70 && c < 0xFF00);
}

// Whether a line may end between two characters that no blank parts.
bool MayBreak(char32_t before, char32_t after) {
  if (before == 0x200B) return true;
  // A hyphen parts words only before a letter, so "-5" and "10-20" stay whole.
  if (before == '-') return (after >= 'A' && after <= 'Z') || (after >= 'a' && after <= 'z') || after >= 0xC0;
  return (IsIdeograph(before) || IsIdeograph(after)) && !IsOneOf(before, U"\u3008\u300A\u300C\u300E\u3010\uFF08([") &&
         !IsOneOf(after,
                  U"\u3001\u3002\u3005\u3009\u300B\u300D\u300F\u3011\u30FB\u30FC\uFF01\uFF09\uFF0C\uFF0E\uFF1A\uFF1B"
                  U"\uFF1F.,:;!?)]%");
}

}  // namespace

Font::Font(const pdflib::Font& font) : font(font) {
  const pdflib::Rectangle box = font.Measure("x", 1).box;
  ascent = box.top;
  descent = -box.bottom;
}

double Font::WidthOf(std::string_view text) {
  std::string key(text);
  const auto known = widths_.find(key);
  return known != widths_.end() ? known->second
                                : widths_.emplace(std::move(key), font.Measure(text, 1).width).first->second;
}

// Fonts are made once for each name and style, with keys such as "Arial/bi". Pieces keep plain
// pointers to them, so the Fonts object has to outlive the paragraphs.
Font& Fonts::Find(const TextLook& look) {
  std::unique_ptr<Font>& font = fonts_[look.font + (look.is_bold ? "/b" : "/") + (look.is_italic ? "i" : "")];
  if (font) return *font;
  const std::string name = css::FontOf(look.font, look.is_bold, look.is_italic);
  const auto system = pdflib::Font::IsStandard(name) ? std::nullopt : FindSystemFont(name);
  font = std::make_unique<Font>(system ? pdflib::Font::System(document_, *system, pdflib::Embedding::Subset)
                                       : pdflib::Font::Standard(document_, name));
  return *font;
}

void Paragraph::Begin(const TextLook& look, Font& font) {
  constexpr double kLineHeight = 1.15;
  const double height = look.size * look.line_height.value_or(kLineHeight);
  // The glyphs sit in the middle of the line height. Size 10, ascent 0.9, descent 0.2: the height
  // is 11.5, above is (11.5 + 7) / 2 = 9.25 and below 2.25, which leaves 0.25 on either side.
  const double above = (height + look.size * (font.ascent - font.descent)) / 2;
  pieces_.push_back({text_.size(), &font, look.size, look.rise, above + look.rise, height - above - look.rise,
                     look.color, look.is_underlined, look.is_struck, look.keeps_lines});
}

void Paragraph::AddBreak(const TextLook& look, Font& font) {
  while (text_.ends_with(' ')) text_.pop_back();
  // Pieces that began in the dropped blanks move back to the new end. Otherwise they would begin
  // behind the next piece, and PieceAt needs a sorted list.
  for (size_t i = pieces_.size(); i-- > 0 && pieces_[i].begin > text_.size();) pieces_[i].begin = text_.size();
  Begin(look, font);
  text_ += '\n';
}

// Blanks run together unless they are to be kept. Words aren't hyphenated.
void Paragraph::Add(std::string_view text, const TextLook& look, Font& font) {
  constexpr std::string_view kSoftHyphen = "\u00AD";
  Begin(look, font);
  for (size_t i = 0; i < text.size(); ++i) {
    while (text.substr(i).starts_with(kSoftHyphen)) i += kSoftHyphen.size();
    if (i == text.size()) break;
    const char c = text[i];
    const bool is_break = c == '\n' && look.keeps_blanks;
    const bool is_blank = !is_break && (c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '\f');
    if (!is_blank) text_ += c;
    else if (look.keeps_blanks || (!text_.empty() && !text_.ends_with(' ') && !text_.ends_with('\n'))) text_ += ' ';
  }
}

// Of pieces that begin at the same place the last one counts, as the others are empty: with begins
// 0, 5, 5, 9, place 5 gives index 2. There must be a piece, or the index would wrap around.
size_t Paragraph::PieceAt(size_t place) const {
  const auto next = std::ranges::upper_bound(pieces_, place, {}, &Piece::begin);
  return static_cast<size_t>(next - pieces_.begin()) - 1;
}

double Paragraph::WidthOf(size_t begin, size_t end) const {
  double width = 0;
  for (size_t piece = begin < end ? PieceAt(begin) : 0; begin < end; ++piece) {
    const size_t next = piece + 1 < pieces_.size() ? std::min(pieces_[piece + 1].begin, end) : end;
    if (next > begin)
      width += pieces_[piece].font->WidthOf(std::string_view(text_).substr(begin, next - begin)) * pieces_[piece].size;
    begin = std::max(begin, next);
  }
  return width;
}

void Paragraph::FindWords() {
  while (text_.ends_with(' ')) text_.pop_back();
  char32_t last = 0;
  size_t begin = 0;
  const auto add = [&](size_t end, size_t blanks, bool ends_line) {
    // The blanks are measured apart from the word, since they count only when another word follows
    // on the same line.
    words_.push_back({begin, end, WidthOf(begin, end), WidthOf(end, end + blanks), ends_line});
    begin = end + blanks + ends_line;
    last = 0;
  };
  for (size_t i = 0, piece = 0; i < text_.size();) {
    while (piece + 1 < pieces_.size() && pieces_[piece + 1].begin <= i) ++piece;
    const Character character = CharacterAt(text_, i);
    const bool may_break = !pieces_[piece].keeps_lines;
    has_right_to_left_ |= IsRightToLeft(character.code);
    if (character.code == '\n') {
      add(i, 0, true);
    } else if (character.code == ' ' && may_break) {
      const size_t end = std::min(text_.find_first_not_of(' ', i), text_.size());
      add(i, end - i, false);
      i = end;
      continue;
    } else {
      if (last != 0 && may_break && MayBreak(last, character.code)) add(i, 0, false);
      last = character.code;
    }
    i += character.size;
  }
  // After a final line break nothing is left, so it opens no empty line.
  if (begin < text_.size()) add(text_.size(), 0, false);
}

// The least width is that of the widest word, the wanted one that of the longest line if nothing
// wraps. Words of 30 and 20 with a blank of 3 give 30 and 53.
Box::Widths Paragraph::Measure() {
  if (words_.empty()) FindWords();
  Widths widths;
  double line = 0, blank = 0;
  for (const Word& word : words_) {
    line += blank + word.width;
    blank = word.blank;
    widths.least = std::max(widths.least, word.width);
    widths.wanted = std::max(widths.wanted, line);
    if (word.ends_line) line = blank = 0;
  }
  return widths;
}

// A word that no line can hold goes on in the next one: it would run into the next cell.
void Paragraph::Cut(const Word& word, double width) {
  for (size_t i = word.begin; i < word.end;) {
    const size_t size = std::min(CharacterAt(text_, i).size, word.end - i);
    const double added = WidthOf(i, i + size);
    TextLine& line = lines_.back();
    // Each line takes at least one character, even one that is too wide, so a tiny width gives no
    // empty lines. Five characters of 10 in a width of 25 make lines of 2, 2 and 1.
    if (line.end > line.begin && line.width + added > width + kRounding) lines_.push_back({i, i + size, added});
    else {
      line.end = i + size;
      line.width += added;
    }
    i += size;
  }
}

double Paragraph::Arrange(double width) {
  if (words_.empty()) FindWords();
  width_ = width;
  lines_.clear();
  bool is_new = true;
  double blank = 0;
  for (const Word& word : words_) {
    // In a width of 60 with blanks of 3, words of 30 and 20 fill 53; another 20 would make 76 and
    // opens a line, where the blank before it is dropped.
    if (is_new || lines_.back().width + blank + word.width > width + kRounding) {
      lines_.push_back({word.begin, word.begin});
      blank = 0;
    }
    if (word.width > width + kRounding) {
      Cut(word, width);
    } else {
      lines_.back().width += blank + word.width;
      lines_.back().end = word.end;
    }
    blank = word.blank;
    is_new = word.ends_line;
  }
  double height = 0;
  for (TextLine& line : lines_) {
    // The second condition is for lines without characters, as from two breaks in a row: a piece
    // that begins right there still gives its height.
    for (size_t piece = PieceAt(line.begin);
         piece < pieces_.size() && (pieces_[piece].begin < line.end || pieces_[piece].begin == line.begin); ++piece) {
      line.above = std::max(line.above, pieces_[piece].above);
      line.below = std::max(line.below, pieces_[piece].below);
    }
    height += line.above + line.below;
  }
  return height;
}

void Paragraph::DrawPiece(pdflib::Content& content, const Piece& piece, std::string_view text, double x, double y,
                          double width) const {
  content.DrawText(piece.font->font, piece.size, text, x, y + piece.rise, {piece.color});
  const auto draw_line = [&](double height) {
    constexpr double kThickness = 0.05;
    content.Draw(pdflib::Path()
                     .MoveTo(x, y + piece.rise + height * piece.size)
                     .LineTo(x + width, y + piece.rise + height * piece.size),
                 {.stroke = piece.color, .line_width = kThickness * piece.size});
  };
  if (piece.is_underlined) draw_line(-0.12);
  if (piece.is_struck) draw_line(0.25);
}

// In several looks or directions: pieces from left to right.
void Paragraph::DrawMixed(pdflib::Content& content, const TextLine& line, double x, double y) const {
  const std::string_view text = std::string_view(text_).substr(line.begin, line.end - line.begin);
  // A letter before the line tells the direction that it takes part in.
  std::u32string characters(1, is_right_to_left_ ? U'\u05D0' : U'a');
  // Shifted by one for the added letter: places[i] is where characters[i] begins, and a last entry
  // gives the end. "ab" has 0, 0, 1, 2.
  std::vector<size_t> places{0};  // of characters in the text
  for (size_t i = 0; i < text.size();) {
    const Character character = CharacterAt(text, i);
    characters += character.code;
    places.push_back(i);
    i += character.size;
  }
  places.push_back(text.size());
  const auto piece_at = [&](size_t i) { return PieceAt(line.begin + places[i]); };
  // The first character of the line doesn't go on from the added letter, so that the letter can be
  // left out below.
  const auto goes_on = [&](size_t i) { return i > 1 && piece_at(i) == piece_at(i - 1); };
  for (const auto& [begin, end, level] : kernel::fonts::PiecesOf(characters, goes_on)) {
    if (begin == 0) continue;
    const Piece& piece = pieces_[piece_at(begin)];
    const std::string_view part = text.substr(places[begin], places[end] - places[begin]);
    const double width = piece.font->WidthOf(part) * piece.size;
    DrawPiece(content, piece, part, x, y, width);
    x += width;
  }
}

void Paragraph::Draw(pdflib::Content& content, double x, double y) const {
  using Align = TextLook::Align;
  const bool is_right = align_ == Align::Right || (align_ == Align::Begin && is_right_to_left_);
  for (const TextLine& line : lines_) {
    const double room = width_ - line.width;
    const double left = x + (is_right ? room : align_ == Align::Middle ? room / 2 : 0);
    y -= line.above;
    if (line.begin < line.end) {
      const size_t piece = PieceAt(line.begin);
      // Pieces are in order, so if the first and the last byte share one, the whole line does.
      if (has_right_to_left_ || PieceAt(line.end - 1) != piece) DrawMixed(content, line, left, y);
      else
        DrawPiece(content, pieces_[piece], std::string_view(text_).substr(line.begin, line.end - line.begin), left, y,
                  line.width);
    }
    y -= line.below;
  }
}

}  // namespace kvn::pdf::html

/*
 * Splits a raw paragraph with codes into pieces of one format each, then breaks these into lines.
 * Parser gathers text and closes a piece before the format changes. LinesOf cuts the pieces into
 * words and blanks, measures them and fills line after line. Formats are shared by pointer and
 * never changed once a piece has them; whether two pieces can be joined is decided by comparing
 * these pointers, not what they point to.
 */
#include "kernel/formats/dxf/paragraph.h"

#include <algorithm>
#include <charconv>

#include "base/whole.h"
#include "kernel/fonts/symbol_font.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/shared/tolerance_frame.h"

namespace kvn::kernel::dxf {
namespace {

// What stands at the ends of a text takes room among others only.
double BlankOf(const fonts::Font& font) { return WidthOf("n n", font) - WidthOf("nn", font); }

// Reads the number at the start and ignores what follows, so "0.7x" gives 0.7. Text without a
// number gives 0, as do infinity and NaN.
double NumberIn(std::string_view text) {
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return std::isfinite(number) ? number : 0;
}

class Parser {
 public:
  Parser(std::string_view raw, const fonts::Font& font, double height) : raw_(raw), height_(height) {
    format_ = std::make_shared<TextFormat>(TextFormat{font});
  }

  std::vector<TextPiece> Parse() {
    for (; at_ < raw_.size(); ++at_) {
      const char c = raw_[at_];
      const bool has_next = at_ + 1 < raw_.size();
      if (c == '{') {
        // Text need not be finished here, as the format stays the same until a code changes it.
        outer_.push_back(format_);
      } else if (c == '}') {
        Finish();
        // Text before the bracket has been finished with the inner format. A closing bracket
        // without an opening one leaves the format as it is.
        if (!outer_.empty()) format_ = outer_.back(), outer_.pop_back();
      } else if (c == '^' && has_next) {  // a control character
        // Other control characters are skipped with the letter that names them.
        if (const char control = raw_[++at_]; control == 'J' || control == 'I') text_ += control == 'J' ? '\n' : ' ';
      } else if (c == '\\' && has_next) {
        ++at_;
        ReadCode();
      } else {
        text_ += c;
      }
    }
    Finish();
    return std::move(pieces_);
  }

 private:
  void Finish() {
    if (!text_.empty()) pieces_.push_back({std::exchange(text_, {}), format_});
  }
  // What follows may look different.
  TextFormat& Change() {
    // Has to come before the new format, or the text gathered so far would take the new look. The
    // format is copied because finished pieces share the old one.
    Finish();
    auto changed = std::make_shared<TextFormat>(*format_);
    format_ = changed;
    return *changed;
  }

  void ReadCode() {
    const char code = raw_[at_];
    if (code == 'P' || code == 'X') return text_.push_back('\n');
    if (code == '~') return text_.push_back(' ');
    if (std::string_view("\\{}").find(code) != std::string_view::npos) return text_.push_back(code);
    static constexpr std::pair<char, uint8_t> kLines[] = {
        {'L', fonts::Underlined}, {'O', fonts::Overlined}, {'K', fonts::StruckOut}};
    for (const auto& [letter, attribute] : kLines) {
      if (code == letter) Change().font.attributes |= attribute;
      // The small letter of the same code ends the line that the capital began.
      if (code == letter + ('a' - 'A')) Change().font.attributes &= ~attribute;
    }
    // Unknown codes lose their one letter, and the text goes on behind it.
    if (std::string_view("ACcfFHSTQWp").find(code) == std::string_view::npos) return;
    // The value runs to the semicolon, or to the end of the text where there is none. The loop in
    // Parse then steps over the semicolon. Codes from the list without a branch below are skipped
    // with their value.
    const size_t end = std::min(raw_.find(';', at_), raw_.size());
    const std::string_view value = raw_.substr(at_ + 1, end - at_ - 1);
    at_ = end;
    if (code == 'S') ReadStack(value);
    if (code == 'f' || code == 'F') ReadFont(value);
    if (code == 'C') Change().color = InkNumbered(ToWhole(NumberIn(value)));
    if (code == 'c') {  // blue comes first here
      const int bgr = ToWhole(NumberIn(value));
      // Swaps the lowest and the highest byte: 0xff0000 becomes 0x0000ff.
      Change().color = InkOf(FullColor((bgr & 0xff) << 16 | (bgr & 0xff00) | (bgr >> 16 & 0xff)));
    }
    // "0.7x" scales the current height, while a plain number is absolute: 3.5 in a paragraph of
    // height 7 gives 0.5. A size above 0 also means that the value is not empty, which back()
    // needs.
    if (const double size = NumberIn(value); code == 'H' && size > 0)
      Change().height = value.back() == 'x' || value.back() == 'X' ? size * format_->height : size / height_;
  }

  // One above the other. In a line, 7 and 3/4 would look like 73/4.
  void ReadStack(std::string_view value) {
    // When a code has just ended a piece, the digit to look at is the last one of that piece.
    const std::string& before = text_.empty() && !pieces_.empty() ? pieces_.back().text : text_;
    const bool is_fraction = value.find('^') == std::string_view::npos;
    if (is_fraction && !before.empty() && before.back() >= '0' && before.back() <= '9') text_ += ' ';
    // What stands alone, as that of m², has a blank below.
    const size_t start = std::min(value.find_first_not_of(" ^"), value.size());
    // If nothing but blanks and '^' is there, start is the size and the rest is empty.
    value = value.substr(start, value.find_last_not_of(" ^") + 1 - start);
    for (const char part : value) text_ += part == '^' || part == '#' ? '/' : part;
  }

  // "Arial|b1|i0|c0|p34"
  void ReadFont(std::string_view value) {
    fonts::Font& font = Change().font;
    const std::string_view family = value.substr(0, value.find('|'));
    // Drops the ending of a font given as a file: "arial.ttf" becomes "arial". Without a dot the
    // name stays whole.
    if (!family.empty()) font.family = family.substr(0, family.rfind('.'));
    const auto set = [&](std::string_view word, fonts::FontAttribute attribute) {
      const size_t place = value.find(word);
      // An attribute that is not mentioned keeps its value; a mentioned one is cleared and set
      // again for 1 only.
      if (place == std::string_view::npos) return;
      font.attributes &= ~attribute;
      if (value.substr(place + word.size()).starts_with('1')) font.attributes |= attribute;
    };
    set("|b", fonts::Bold), set("|i", fonts::Italic);
  }

  const std::string_view raw_;
  const double height_;
  size_t at_ = 0;
  std::string text_;
  std::shared_ptr<const TextFormat> format_;
  std::vector<std::shared_ptr<const TextFormat>> outer_;
  std::vector<TextPiece> pieces_;
};

// Fonts for tolerances have signs in the places of small letters.
bool HasSigns(const fonts::Font& font) { return UpperCase(font.family).find("GDT") != std::string::npos; }
std::string WithSigns(std::string_view text) {
  std::string result;
  for (const char c : text)
    if (const std::string_view sign = ToleranceSignAt(c); !sign.empty()) result += sign;
    else result += c;
  return result;
}

// Blanks at the ends of a piece would stretch its letters: there they stand for themselves.
void AddGap(const TextLine& gap, const std::shared_ptr<const TextFormat>& next, TextLine& line) {
  for (const TextPiece& blank : gap.pieces) {
    // A blank is joined to the text only when it has the same format on both sides. Otherwise it
    // gets a copy of its format, and the new pointer keeps Add from merging it with its
    // neighbours.
    if (blank.format == next && !line.pieces.empty() && line.pieces.back().format == next) line.Add(blank);
    else line.Add({blank.text, std::make_shared<TextFormat>(*blank.format), blank.width});
  }
}

}  // namespace

double TextLine::Height() const {
  // An empty line is as high as the paragraph, so blank lines keep their room.
  double height = pieces.empty() ? 1 : 0;
  for (const TextPiece& piece : pieces) height = std::max(height, piece.format->height);
  return height;
}

std::string TextLine::Text() const {
  std::string text;
  for (const TextPiece& piece : pieces) text += piece.text;
  return text;
}

void TextLine::Add(const TextPiece& piece) {
  width += piece.width;
  if (pieces.empty() || pieces.back().format != piece.format) return pieces.push_back(piece);
  pieces.back().text += piece.text, pieces.back().width += piece.width;
}

TextPiece PieceOf(std::string text, std::shared_ptr<const TextFormat> format) {
  if (HasSigns(format->font)) text = WithSigns(text);
  if (UpperCase(format->font.family) == "SYMBOL") text = fonts::FromSymbolFont(text);
  // Measured after the signs are replaced, since these are what is drawn.
  const double width = WidthOf(text, format->font) * format->height;
  return {std::move(text), std::move(format), width};
}

std::vector<TextPiece> PiecesOf(std::string_view raw, const fonts::Font& font, double height) {
  return Parser(raw, font, height).Parse();
}

// A word may run through several pieces, as when one letter of it is bold, so gap and word are
// kept from piece to piece and stay together on a line. Blanks wait in the gap until the next word
// shows whether they are needed.
std::vector<TextLine> LinesOf(const std::vector<TextPiece>& pieces, double width) {
  std::vector<TextLine> lines(1);
  TextLine gap, word;  // what stands before the word
  const auto finish_word = [&] {
    if (word.pieces.empty()) return;
    const bool is_full = lines.back().width + gap.width + word.width > 1.01 * width;
    // A word wider than the line stays alone on it rather than leaving an empty line before it.
    // Where a line is broken, the gap is dropped. The 1% above spares words that fit but for small
    // differences in font widths.
    if (width > 0 && is_full && !lines.back().pieces.empty()) lines.emplace_back();
    else AddGap(gap, word.pieces.front().format, lines.back());
    for (const TextPiece& piece : word.pieces) lines.back().Add(piece);
    gap = word = {};
  };
  for (const TextPiece& piece : pieces)
    for (size_t at = 0; at < piece.text.size(); ++at) {
      const size_t end = std::min(piece.text.find_first_of(" \n", at), piece.text.size());
      if (end > at) word.Add(PieceOf(piece.text.substr(at, end - at), piece.format));
      at = end;
      // The end of a piece does not end the word; the next piece may continue it.
      if (end == piece.text.size()) break;
      finish_word();
      // Blanks before a line feed are dropped with it, but several in a row elsewhere add up in
      // the gap.
      if (piece.text[end] == '\n') lines.emplace_back(), gap = {};
      else gap.Add({" ", piece.format, BlankOf(piece.format->font) * piece.format->height});
    }
  finish_word();
  return lines;
}

}  // namespace kvn::kernel::dxf

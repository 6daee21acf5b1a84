// For the layout of HTML only: texts in several looks, broken into lines.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pdf/page/html/style_sheet.h"
#include "pdflib/content.h"

namespace kvn::pdf::html {

// Something that is as high as its width makes it.
class Box {
 public:
  struct Widths {
    double least = 0, wanted = 0;
  };
  virtual ~Box() = default;
  virtual Widths Measure() = 0;
  virtual double Arrange(double width) = 0;  // gives the height
  // The upper left corner comes to x, y.
  virtual void Draw(pdflib::Content& content, double x, double y) const = 0;
  virtual void AddCells(double, double, std::vector<pdflib::Rectangle>&) const {}
};

// A font with the widths of the words measured so far, since tables repeat theirs. Lengths are in font sizes.
struct Font {
  explicit Font(const pdflib::Font& font);
  double WidthOf(std::string_view text);

  const pdflib::Font font;
  double ascent, descent;

 private:
  std::unordered_map<std::string, double> widths_;
};

class Fonts {
 public:
  explicit Fonts(const pdflib::Document& document) : document_(document) {}
  Font& Find(const TextLook& look);

 private:
  const pdflib::Document document_;
  std::map<std::string, std::unique_ptr<Font>> fonts_;
};

class Paragraph final : public Box {
 public:
  explicit Paragraph(const TextLook& look) : align_(look.align), is_right_to_left_(look.is_right_to_left) {}

  void Add(std::string_view text, const TextLook& look, Font& font);
  void AddBreak(const TextLook& look, Font& font);
  bool is_blank() const { return text_.find_first_not_of(' ') == text_.npos; }

  Widths Measure() override;
  double Arrange(double width) override;
  void Draw(pdflib::Content& content, double x, double y) const override;

 private:
  struct Piece {  // of one look, to the begin of the next
    size_t begin;
    Font* font;
    double size, rise;
    double above, below;  // the baseline, of a line of it
    pdflib::Color color;
    bool is_underlined, is_struck, keeps_lines;
  };
  struct Word {  // what stays together
    size_t begin, end;
    double width, blank;  // behind it
    bool ends_line;
  };
  struct TextLine {
    size_t begin, end;
    double width = 0, above = 0, below = 0;
  };

  void Begin(const TextLook& look, Font& font);
  size_t PieceAt(size_t place) const;
  double WidthOf(size_t begin, size_t end) const;
  void FindWords();
  void Cut(const Word& word, double width);
  void DrawPiece(pdflib::Content& content, const Piece& piece, std::string_view text, double x, double y,
                 double width) const;
  void DrawMixed(pdflib::Content& content, const TextLine& line, double x, double y) const;

  std::string text_;
  std::vector<Piece> pieces_;
  std::vector<Word> words_;
  std::vector<TextLine> lines_;
  TextLook::Align align_;
  bool is_right_to_left_, has_right_to_left_ = false;
  double width_ = 0;
};

}  // namespace kvn::pdf::html

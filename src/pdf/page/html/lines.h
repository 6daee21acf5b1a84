// For the layout of HTML only: borders.
#pragma once

#include <array>
#include <vector>

#include "pdf/page/html/look.h"
#include "pdflib/content.h"

namespace kvn::pdf::html {

// The lines around boxes, joined where they go on in each other; of two in one place the thicker one shows.
class Lines {
 public:
  // Adds lines on the edges of the box, or within them.
  void AddBox(const pdflib::Rectangle& box, const std::array<Line, 4>& lines, const pdflib::Color& color, bool within);
  void Draw(pdflib::Content& content, double x, double y) const;

 private:
  struct Stroke {
    bool is_upright;
    double at, begin, end;
    double width;
    Line::Style style;
    pdflib::Color color;
    bool IsLike(const Stroke& other) const {
      return width == other.width && style == other.style && color == other.color;
    }
  };
  static std::vector<Stroke> Joined(std::vector<Stroke> strokes);
  std::vector<Stroke> strokes_;
};

}  // namespace kvn::pdf::html

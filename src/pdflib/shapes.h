// Colours, rectangles and matrices.
#pragma once

namespace kvn::pdflib {

struct Color {
  double red = 0, green = 0, blue = 0;  // 0 to 1
  bool operator==(const Color&) const = default;
};

struct Rectangle {
  double left = 0, bottom = 0, right = 0, top = 0;
  double width() const { return right - left; }
  double height() const { return top - bottom; }
  bool operator==(const Rectangle&) const = default;
};

// x' = a x + c y + e, y' = b x + d y + f
struct Matrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
  bool operator==(const Matrix&) const = default;
};

}  // namespace kvn::pdflib

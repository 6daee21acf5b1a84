// A DGN file as elements, and the numbers in them: those of the machines that the format was made for.
#pragma once

#include <gp_Ax2.hxx>
#include <gp_Pnt.hxx>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::dgn {

struct Type {
  enum : uint8_t {
    Cell = 2,
    Line = 3,
    LineString = 4,
    GroupData = 5,
    Shape = 6,
    TextNode = 7,
    Settings = 9,
    Curve = 11,
    Chain = 12,
    ComplexShape = 14,
    Ellipse = 15,
    Arc = 16,
    Text = 17,
    Surface = 18,
    Solid = 19,
    Poles = 21,
    PointString = 22,
    Cone = 23,
    SplineSurface = 24,
    Border = 25,
    Knots = 26,
    SplineCurve = 27,
    Weights = 28,
    SharedCell = 34
  };
};

struct Element {
  int type, level;
  bool is_component;  // of the last one that isn't, or of another component
  size_t at;          // in the file
  std::string_view data;

  // Where most have the same. Those that nobody sees have no such head, and answer 0.
  bool IsShown() const { return (type > 1 && type < 29 && type != 5 && (type < 8 || type > 10)) || type == 33; }
  int Color() const { return Head(35); }
  int LineStyle() const { return Head(34) & 7; }
  int Class() const { return Head(32) & 15; }
  bool IsHole() const { return Head(33) & 0x80; }  // or, for some, something else
  std::optional<int> FillColor() const;

 private:
  int Head(size_t at) const { return at < data.size() ? static_cast<unsigned char>(data[at]) : 0; }
};

class File {
 public:
  // Lengths are in millimetres from here on; the unit counts where the file doesn't name a known one.
  File(std::string_view content, double default_unit);

  const std::vector<Element>& elements() const { return elements_; }
  // Behind the last component of a complex element; behind the element itself for others.
  size_t EndOf(size_t element) const;

  bool is_flat() const { return is_flat_; }
  // Files with heights are often used for plans too: whether one is too thin for anything else.
  bool IsPlan() const;
  bool has_unit() const { return has_unit_; }
  double resolution() const { return scale_; }
  Color ColorAt(int number) const;

 private:
  friend class Values;
  void ReadSettings(const Element& element, double default_unit);

  std::vector<Element> elements_;
  std::string_view colors_;  // three bytes each, the first for the background; empty for the usual ones
  bool is_flat_ = false, has_unit_ = false;
  double scale_ = 1;  // of the whole numbers
  gp_XYZ origin_;     // in them
};

// Reads the values of an element one after the other. Throws Unreadable behind its end.
class Values {
 public:
  static constexpr size_t kHead = 36;
  Values(const File& file, const Element& element, size_t at = kHead) : file_(file), data_(element.data), at_(at) {}

  int Byte();
  int Short();
  double Long();
  double Real();
  double Length() { return Real() * file_.scale_; }
  gp_Pnt Point();
  gp_Pnt RealPoint();
  gp_Ax2 Axes();  // around the origin
  std::string_view Bytes(size_t count);
  void Skip(size_t count) { Bytes(count); }

 private:
  gp_Pnt Placed(gp_XYZ numbers) const { return (numbers - file_.origin_) * file_.scale_; }

  const File& file_;
  const std::string_view data_;
  size_t at_;
};

}  // namespace kvn::kernel::dgn

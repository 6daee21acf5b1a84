// What a pen leaves on a sheet, in millimetres.
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "kernel/drawing/drawing.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::hpgl {

using Outline = std::vector<Vec2>;

struct Ink {
  Color color;
  double width = 0;              // 0 where the file doesn't say
  std::vector<double> dashes{};  // their lengths and those of the gaps
};

struct Filling {
  enum Kind : uint8_t { Solid, Parallel, Crossed };
  Kind kind = Solid;
  double distance = 0, angle = 0;  // of lines, in radians
  float shade = 1;                 // 0 is white
  auto operator<=>(const Filling&) const = default;
};

class Sheet {
 public:
  void AddLine(const Outline& line, const Ink& ink);  // a dot when it goes nowhere
  void AddCurve(Ref<Curve> curve, const Ink& ink);
  void AddArea(std::span<const Outline> outlines, const Filling& filling, const Ink& ink);
  // From the origin along x, which is as long as the text; y is as high as its capitals.
  void AddText(const std::string& text, Vec2 origin, Vec2 x, Vec2 y, const Ink& ink);

  bool IsEmpty() const { return block_->entities.empty() && block_->markups.empty(); }
  Ref<DrawingSheet> Finish(std::string name);

 private:
  void Add(Ref<DrawingEntity> entity, const Ink& ink);
  uint32_t PatternOf(const Filling& filling, const Ink& ink);

  Ref<DrawingBlock> block_ = Make<DrawingBlock>();
  Box box_;
  std::map<std::pair<uint16_t, Filling>, uint32_t> patterns_;  // by the style of the ink too
};

Ref<Curve> MakeLine(const Outline& points);
std::vector<Vec2> SamplesOf(const Curve& curve);

}  // namespace kvn::kernel::hpgl

// Drawings of one sheet each, as formats have them that know no views: lines, filled areas and texts, in the order in
// which they cover each other.
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "kernel/drawing/drawing.h"
#include "kernel/graphics/style.h"
#include "kernel/markup/text.h"

namespace kvn::kernel {

class SheetMaker {
 public:
  using Outline = std::vector<Vec2>;

  struct Ink {
    Color color;
    double width = 0;               // 0 where the file doesn't say
    std::vector<double> dashes{};   // their lengths and those of the gaps
    bool dashes_keep_size = false;  // on the screen
    uint16_t layer = Graphics::kNone;
  };
  struct Filling {
    enum Kind : uint8_t { Solid, Parallel, Crossed };
    Kind kind = Solid;
    double distance = 0, angle = 0;  // of lines, in radians
    float shade = 1;                 // 0 is white
    auto operator<=>(const Filling&) const = default;
  };

  void AddLine(const Outline& line, const Ink& ink);  // a dot when it goes nowhere
  void AddCurve(Ref<Curve> curve, const Ink& ink);    // in the plane of the sheet
  void AddArea(std::span<const Outline> outlines, const Filling& filling, const Ink& ink);
  void AddArea(std::vector<Ref<Curve>> borders, const Filling& filling, const Ink& ink);
  // From the origin along x, which is as long as the text; y is as high as its capitals.
  void AddText(const std::string& text, Vec2 origin, Vec2 x, Vec2 y, const Ink& ink);

  // What follows belongs to a block of its own, up to where that is closed.
  void OpenBlock(std::string name);
  void CloseBlock();

  bool IsEmpty() const { return block_->entities.empty() && block_->markups.empty() && block_->blocks.empty(); }
  Ref<DrawingSheet> Finish(std::string name);

 private:
  void Add(Ref<DrawingEntity> entity, const Ink& ink);
  void Extend(const Curve& curve);
  uint32_t PatternOf(const Filling& filling, const Ink& ink);

  Ref<DrawingBlock> block_ = Make<DrawingBlock>();
  std::vector<Ref<DrawingBlock>> outer_blocks_;
  Box box_;
  std::map<std::pair<uint16_t, Filling>, uint32_t> patterns_;  // by the style of the ink too
};

// As above, in space. Null when there is nothing to be seen.
Ref<TextMarkup> MakeText(const std::string& text, Vec3 origin, Vec3 x, Vec3 y, const SheetMaker::Ink& ink);

}  // namespace kvn::kernel

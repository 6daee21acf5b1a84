// What markups show, as the lines and texts that JT has for it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/graphics/style.h"
#include "kernel/markup/flat_drawing.h"

namespace kvn::kernel::jt {

struct DrawnLine {
  std::vector<Vec3> points;
  bool is_filled = false;  // one that closes. Those within others cut holes, and run the other way around
  Color color = {};
};

struct DrawnText {
  std::string words;
  Vec3 origin, right, up;  // corners of its box
  Color color = {};
};

struct DrawnLines {
  std::vector<DrawnLine> lines = {};
  std::vector<DrawnText> texts = {};
  size_t left_out = 0;  // of other kinds

  explicit DrawnLines(const std::vector<DrawnItem>& items);
  DrawnLines() = default;

 private:
  void Add(const DrawnItem& item);
  void AddOutlines(std::span<const Vec3> points, size_t corners);

  Color color_;  // of what follows
};

}  // namespace kvn::kernel::jt

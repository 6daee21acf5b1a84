// An area that a plotter is told point by point, to fill it or to draw its edges.
#pragma once

#include "kernel/formats/shared/sheet_maker.h"

namespace kvn::kernel::hpgl {

struct DrawnArea {
  using Outline = SheetMaker::Outline;

  std::vector<Outline> outlines{{}};
  std::vector<Outline> edges{{}};  // the pieces that were gone with the pen on the paper
  Vec2 start;                      // of the pen

  void Add(Vec2 point, bool is_down) {
    if (!outlines.back().empty()) {
      if (!is_down) edges.emplace_back();
      else if (edges.back().empty()) edges.back() = {outlines.back().back()};
      if (is_down) edges.back().push_back(point);
    }
    outlines.back().push_back(point);
  }
  void AddOutline(const Outline& outline) {
    Close();
    outlines.back() = edges.back() = outline;
    Close();
  }
  void Close() {
    if (outlines.back().size() > 1) Add(Vec2(outlines.back().front()), !edges.back().empty());
    outlines.emplace_back(), edges.emplace_back();
  }
};

}  // namespace kvn::kernel::hpgl

// The window of a plotter: nothing is drawn outside of it.
#pragma once

#include "kernel/formats/shared/sheet_maker.h"

namespace kvn::kernel::hpgl {

struct Window {
  Vec2 min, max;

  bool Contains(Vec2 point) const {
    return point.x >= min.x && point.x <= max.x && point.y >= min.y && point.y <= max.y;
  }
  bool Contains(const SheetMaker::Outline& outline) const;
  // The pieces of a line that lie within.
  std::vector<SheetMaker::Outline> PiecesOf(const SheetMaker::Outline& line) const;
  // The part of an area that lies within, by its border.
  SheetMaker::Outline PartOf(SheetMaker::Outline area) const;
};

}  // namespace kvn::kernel::hpgl

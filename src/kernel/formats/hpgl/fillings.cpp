/*
 * Keeps the filling for later areas, with hatch distances in millimetres and patterns of dots
 * reduced to the share of paper they cover.
 */
#include "kernel/formats/hpgl/fillings.h"

#include <algorithm>

#include "base/angles.h"

namespace kvn::kernel::hpgl {

void Fillings::Select(const Command& command, const Axes& axes) {
  enum { Solid = 1, SolidToo, Parallel, Crossed, Shaded = 10, Dotted };
  const auto type = static_cast<int>(command.Number(0, Solid));
  // Starting from the default means that types not handled below, and unknown patterns of dots,
  // keep nothing of the previous filling.
  selected_ = {};
  is_replaced_ = type > Shaded;
  if (type == Shaded) selected_.shade = static_cast<float>(std::clamp(command.Number(1, 50) / 100, 0., 1.));
  if (type == Dotted)
    if (const auto dots = dots_.find(command.Number(1, 1)); dots != dots_.end()) selected_.shade = dots->second;
  if (type != Parallel && type != Crossed) return;
  selected_.kind = type == Parallel ? SheetMaker::Filling::Parallel : SheetMaker::Filling::Crossed;
  const double distance = std::abs(command.Number(1) * axes.Factor().x);
  // Without a scale, 80 units become 2 mm; a distance of 0 becomes a hundredth of the diagonal.
  selected_.distance = distance > 0 ? distance / kUnitsPerMillimetre : axes.Diagonal() / 100;
  selected_.angle = command.Number(2) * kDegree;
}

void Fillings::DefineDots(const Command& command) {
  if (command.numbers.size() < 4) return void(dots_.erase(command.Number(0, 1)));
  const auto first = command.numbers.begin() + 3;
  const auto inked = std::count_if(first, command.numbers.end(), [](double pen) { return pen != 0; });
  // The pens 1,0,0,1 give 0.5. At least four numbers are present here, so the divisor is not 0.
  dots_[command.numbers[0]] = static_cast<float>(inked) / static_cast<float>(command.numbers.end() - first);
}

}  // namespace kvn::kernel::hpgl

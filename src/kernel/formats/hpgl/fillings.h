// What a plotter fills areas with.
#pragma once

#include <map>

#include "kernel/formats/hpgl/axes.h"
#include "kernel/formats/shared/sheet_maker.h"

namespace kvn::kernel::hpgl {

class Fillings {
 public:
  void Select(const Command& command, const Axes& axes);
  // A number, width and height, and the pen of each dot.
  void DefineDots(const Command& command);

  const SheetMaker::Filling& selected() const { return selected_; }
  bool is_replaced() const { return is_replaced_; }  // a pattern of dots by an even shade

 private:
  SheetMaker::Filling selected_;
  bool is_replaced_ = false;
  std::map<double, float> dots_;  // of patterns, by number: how much of the paper they cover
};

}  // namespace kvn::kernel::hpgl

// The pens of a plotter: their colours and widths.
#pragma once

#include <array>
#include <map>
#include <optional>

#include "kernel/formats/hpgl/commands.h"
#include "kernel/formats/shared/sheet_maker.h"

namespace kvn::kernel::hpgl {

class Pens {
 public:
  void Select(double number) { selected_ = static_cast<int>(number); }
  void Forget() { pens_.clear(); }  // what is known of them
  void SetColor(const Command& command);
  void SetColorRange(const Command& command);
  // Widths are in millimetres or in percent of the diagonal.
  void SetWidth(const Command& command, double diagonal);
  void SetWidthUnit(const Command& command) { is_width_relative_ = command.Number(0) != 0; }

  // Plotters without a palette put the pen away for number 0.
  bool IsInHand() const { return selected_ != 0 || !pens_.empty(); }
  SheetMaker::Ink InkOf(const std::vector<double>& dashes) const;

 private:
  struct Pen {
    std::optional<Color> color;
    std::optional<double> width;
  };

  std::map<int, Pen> pens_;
  int selected_ = 1;
  double width_ = 0;  // of pens without their own
  bool is_width_relative_ = false;
  std::array<double, 3> darkest_{0, 0, 0}, lightest_{255, 255, 255};
};

}  // namespace kvn::kernel::hpgl

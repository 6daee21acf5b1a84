/*
 * Keeps what commands say about pens by number and fills the gaps with usual colours and a common
 * width when ink is asked for.
 */
#include "kernel/formats/hpgl/pens.h"

#include <algorithm>

namespace kvn::kernel::hpgl {
namespace {

Color UsualColor(int pen) {
  static constexpr Color kColors[] = {{1, 1, 1}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0},
                                      {1, 1, 0}, {0, 0, 1}, {1, 0, 1}, {0, 1, 1}};
  return kColors[pen >= 0 && pen < 8 ? pen : 1];
}

}  // namespace

void Pens::SetColor(const Command& command) {
  if (command.numbers.empty()) return Forget();
  const auto number = static_cast<int>(command.numbers[0]);
  Color color = UsualColor(number);
  const auto part = [&](size_t i) {
    // Between 0 and 255, 51 becomes 0.2. A range that runs backwards works too, as both
    // differences change sign; one of no size gives 0 instead of a division by zero.
    const double range = lightest_[i] - darkest_[i];
    return range == 0 ? 0 : static_cast<float>(std::clamp((command.numbers[i + 1] - darkest_[i]) / range, 0., 1.));
  };
  if (command.numbers.size() >= 4) color = {part(0), part(1), part(2)};
  pens_[number].color = color;
}

void Pens::SetColorRange(const Command& command) {
  for (size_t i = 0; i < 3; ++i) darkest_[i] = command.Number(2 * i), lightest_[i] = command.Number(2 * i + 1, 255);
}

void Pens::SetWidth(const Command& command, double diagonal) {
  const double width = command.Number(0) * (is_width_relative_ ? diagonal / 100 : 1);
  if (command.numbers.size() > 1) return void(pens_[static_cast<int>(command.numbers[1])].width = width);
  width_ = width;
  // A width without a pen number holds for all pens, so widths set for single ones before must go.
  for (auto& [number, pen] : pens_) pen.width.reset();
}

SheetMaker::Ink Pens::InkOf(const std::vector<double>& dashes) const {
  const auto known = pens_.find(selected_);
  const Pen pen = known == pens_.end() ? Pen() : known->second;
  return {pen.color.value_or(UsualColor(selected_)), pen.width.value_or(width_), dashes};
}

}  // namespace kvn::kernel::hpgl

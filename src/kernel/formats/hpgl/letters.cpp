/*
 * Works out letter sizes in plotter units, the direction of writing, and the box of a text around
 * its point.
 */
#include "kernel/formats/hpgl/letters.h"

#include <algorithm>

namespace kvn::kernel::hpgl {

void Letters::SetSize(const Command& command) {
  constexpr double kCentimetre = 10 * kUnitsPerMillimetre;
  if (command.numbers.size() < 2) size_ = Letters().size_;
  else size_ = {command.numbers[0] * kCentimetre, command.numbers[1] * kCentimetre};
}

void Letters::SetSizeInPercent(const Command& command, Vec2 window) {
  size_ = {command.Number(0, 0.75) / 100 * std::abs(window.x), command.Number(1, 1.5) / 100 * std::abs(window.y)};
}

void Letters::SetDirection(Vec2 way) {
  if (const double length = LengthOf(way); length > 0) x_ = way * (1 / length);
}

Letters::Room Letters::RoomFor(double count, Vec2 point, int place) const {
  // The gap behind the last letter doesn't count: four letters 75 wide with a pitch of 112.5 take
  // 450 - 37.5 = 412.5.
  const double pitch = LengthOf(Pitch()), width = count * pitch - (pitch - size_.x);
  // Place 5 gives column 1 and row 1, the middle of the text.
  const int at = std::clamp(place % 10, 1, 9) - 1, column = at / 3, row = at % 3;
  Vec2 origin = point - x_ * (width * column / 2) - Up() * (size_.y * row / 2);
  if (place > 10) origin = origin + (x_ * (1 - column) + Up() * (1 - row)) * (size_.x / 2);
  return {origin, x_ * width, (Up() + x_ * slant_) * size_.y};
}

}  // namespace kvn::kernel::hpgl

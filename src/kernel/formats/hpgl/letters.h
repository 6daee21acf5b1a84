// How a plotter writes: how large its letters are, where they lead, and where a text stands.
#pragma once

#include "kernel/formats/hpgl/axes.h"

namespace kvn::kernel::hpgl {

class Letters {
 public:
  void SetSize(const Command& command);
  void SetSizeInPercent(const Command& command, Vec2 window);
  void SetDirection(const Command& command) { SetDirection({command.Number(0, 1), command.Number(1)}); }
  void SetDirectionInPercent(const Command& command, Vec2 window) {
    SetDirection({command.Number(0, 1) * std::abs(window.x), command.Number(1) * std::abs(window.y)});
  }
  void SetSlant(const Command& command) { slant_ = command.Number(0); }
  void SetPlace(const Command& command) { place_ = static_cast<int>(command.Number(0, 1)); }
  void SetExtraSpace(const Command& command) { extra_space_ = {command.Number(0), command.Number(1)}; }

  // From one letter, and from one line, to the next.
  Vec2 Pitch() const { return x_ * (size_.x * 1.5 * (1 + extra_space_.x)); }
  Vec2 LineDistance() const { return Up() * (size_.y * 2 * (1 + extra_space_.y)); }

  struct Room {
    Vec2 origin, x, y;  // as wide as the text, and as high as its letters
  };
  // Of a text of so many letters at a point. Nine places in three columns, from the lower left of the text; those above
  // ten keep away from it.
  Room RoomFor(double count, Vec2 point, int place) const;
  int place() const { return place_; }
  bool IsAtStart() const { return place_ % 10 == 1; }

 private:
  void SetDirection(Vec2 way);
  Vec2 Up() const { return {-x_.y, x_.x}; }

  Vec2 size_{75, 108}, x_{1, 0}, extra_space_;
  double slant_ = 0;
  int place_ = 1;
};

}  // namespace kvn::kernel::hpgl

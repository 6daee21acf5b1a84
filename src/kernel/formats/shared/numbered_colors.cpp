#include "kernel/formats/shared/numbered_colors.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {

// Nine plain ones, a wheel of 24 hues in five shades and two saturations, and greys.
Color NumberedColor(int number) {
  static constexpr Color kPlain[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0},          {0, 1, 1},
                                     {0, 0, 1}, {1, 0, 1}, {0, 0, 0}, {0.5f, 0.5f, 0.5f}, {0.75f, 0.75f, 0.75f}};
  if (number < 10) return kPlain[std::max(number, 0)];
  if (number >= 250) {
    const float grey = static_cast<float>(5 + 4 * (std::min(number, 255) - 250)) / 25;
    return {grey, grey, grey};
  }
  static constexpr float kShades[] = {1, 0.8f, 0.6f, 0.5f, 0.3f};
  const float hue = static_cast<float>(number / 10 - 1) / 4;  // of six
  const float shade = kShades[number % 10 / 2];
  const auto component = [&](float middle) {
    float distance = std::abs(hue - middle);
    distance = std::min(distance, 6 - distance);
    const float full = std::clamp(2 - distance, 0.f, 1.f);
    return shade * (number % 2 ? (1 + full) / 2 : full);
  };
  return {component(0), component(2), component(4)};
}

Color FullColor(int rgb) {
  const auto part = [&](int shift) { return static_cast<float>(rgb >> shift & 0xff) / 255; };
  return {part(16), part(8), part(0)};
}

}  // namespace kvn::kernel

#include "kernel/formats/jt/normal_code.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel::jt {

uint32_t CodeOf(Vec3 normal) {
  constexpr double kWidest = 0.615479709;  // of the angle along, where the triangle ends
  constexpr int kSteps = 1 << kNormalBits;
  const std::array<double, 3> size{std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)};
  // The greatest coordinate comes first.
  std::array<int, 3> order{0, 1, 2};
  std::ranges::stable_sort(order, [&](int a, int b) { return size[a] > size[b]; });
  const double greatest = size[order[0]], middle = size[order[1]], least = size[order[2]];
  const double flat = std::hypot(greatest, middle);
  if (!(flat > 0)) return CodeOf({0, 0, 1});
  int across = static_cast<int>(std::lround(kSteps * (1 - std::atan(middle / flat) / kWidest)));
  const int along = static_cast<int>(std::lround(kSteps * std::atan2(least, flat) / kWidest));
  across = std::clamp(across, 0, kSteps);

  const auto number = [&] {
    constexpr std::array<std::array<int, 2>, 6> kGreatestAndMiddle{{{0, 2}, {2, 0}, {2, 1}, {1, 2}, {1, 0}, {0, 1}}};
    return static_cast<int>(std::ranges::find(kGreatestAndMiddle, std::array{order[0], order[1]}) -
                            kGreatestAndMiddle.begin());
  };
  // Each second triangle counts from 1, so that neighbours share a side between them: what lies on a side that the one
  // can't tell, the other can.
  if (number() % 2 == 0 && across == kSteps) std::swap(order[1], order[2]);
  else if (number() % 2 == 1 && across == 0) std::swap(order[0], order[1]);
  const uint32_t signs = (normal.x >= 0) << 2 | (normal.y >= 0) << 1 | (normal.z >= 0);
  const auto which = static_cast<uint32_t>(number());
  return which << (2 * kNormalBits + 3) | signs << 2 * kNormalBits |
         static_cast<uint32_t>(std::clamp(across - static_cast<int>(which % 2), 0, kSteps - 1)) << kNormalBits |
         static_cast<uint32_t>(std::clamp(along, 0, kSteps - 1));
}

}  // namespace kvn::kernel::jt

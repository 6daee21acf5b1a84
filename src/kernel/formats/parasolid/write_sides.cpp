#include "kernel/formats/parasolid/write_sides.h"

#include <numeric>

namespace kvn::kernel {
namespace {

uint32_t NumberOf(FaceSide side) { return 2 * side.face + side.front; }

}  // namespace

std::vector<ShellOfSides> ShellsOfSides(size_t face_count, const std::vector<std::vector<Fin>>& edges) {
  std::vector<uint32_t> above(2 * face_count);
  std::iota(above.begin(), above.end(), 0);
  const auto top = [&](uint32_t side) {
    while (above[side] != side) side = above[side] = above[above[side]];
    return side;
  };
  for (const std::vector<Fin>& fins : edges)
    for (size_t i = 0; i < fins.size(); ++i) {
      // Clockwise from a face whose loop runs along the edge comes its front.
      const Fin &before = fins[i], &after = fins[(i + 1) % fins.size()];
      above[top(NumberOf({before.face, before.positive}))] = top(NumberOf({after.face, !after.positive}));
    }
  std::vector<ShellOfSides> shells;
  std::vector<size_t> shell_of(above.size(), 0);
  for (uint32_t side = 0; side < above.size(); ++side) {
    size_t& shell = shell_of[top(side)];
    if (shell == 0) shells.emplace_back(), shell = shells.size();
    shells[shell - 1].sides.push_back({side / 2, side % 2 == 1});
  }
  return shells;
}

}  // namespace kvn::kernel

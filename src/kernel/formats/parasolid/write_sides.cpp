#include "kernel/formats/parasolid/write_sides.h"

#include "base/groups.h"

namespace kvn::kernel::parasolid {
namespace {

size_t NumberOf(FaceSide side) { return 2 * size_t{side.face} + side.front; }

}  // namespace

std::vector<ShellOfSides> ShellsOfSides(size_t face_count, const std::vector<std::vector<Fin>>& edges) {
  Groups groups(2 * face_count);
  for (const std::vector<Fin>& fins : edges)
    for (size_t i = 0; i < fins.size(); ++i) {
      // Clockwise from a face whose loop runs along the edge comes its front.
      const Fin &before = fins[i], &after = fins[(i + 1) % fins.size()];
      groups.Join(NumberOf({before.face, before.positive}), NumberOf({after.face, !after.positive}));
    }
  std::vector<ShellOfSides> shells;
  std::vector<size_t> shell_of(groups.size(), 0);
  for (uint32_t side = 0; side < groups.size(); ++side) {
    size_t& shell = shell_of[groups.Of(side)];
    if (shell == 0) shells.emplace_back(), shell = shells.size();
    shells[shell - 1].sides.push_back({side / 2, side % 2 == 1});
  }
  return shells;
}

}  // namespace kvn::kernel::parasolid

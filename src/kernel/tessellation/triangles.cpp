#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

std::optional<FaceCounts> CountsOf(const TriangleGroups& groups) {
  FaceCounts counts;
  const bool complete = ForEachGroup(groups, [&](const TriangleGroup& group, const TriangleKind&) {
    ++counts.groups;
    counts.corners += group.size;
    counts.triangles += group.size > 2 ? group.size - 2 : 0;
    counts.words += size_t{group.size} * group.stride + group.one_normal;
  });
  return complete ? std::optional(counts) : std::nullopt;
}

}  // namespace kvn::kernel

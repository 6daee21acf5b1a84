/*
 * Sums up what a face stores and tests whether a mesh's normals merely repeat its facets, both by
 * callbacks passed to the walks in triangles.h.
 */
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

std::optional<FaceCounts> CountsOf(const TriangleGroups& groups) {
  FaceCounts counts;
  const bool complete = ForEachGroup(groups, [&](const TriangleGroup& group, const TriangleKind&) {
    ++counts.groups;
    counts.corners += group.size;
    // Sizes are unsigned, so fewer than three corners would wrap around.
    counts.triangles += group.size > 2 ? group.size - 2 : 0;
    // A textured strip of 5 corners with one normal takes 5 * 2 + 1 = 11 words.
    counts.words += size_t{group.size} * group.stride + group.one_normal;
  });
  return complete ? std::optional(counts) : std::nullopt;
}

bool IsLargeAndFlat(const Tessellation3D& mesh) {
  constexpr size_t kLarge = 100'000;
  if (mesh.triangulated_indexes.size() < 4 * kLarge) return false;  // a normal and three points for each
  const auto is_flat = [&](const Triangle& triangle) {
    const Vec3 across = FacetNormal(mesh, triangle);
    for (const Corner& corner : triangle.corners)
      if (across != Vec3() && Dot(NormalOf(mesh, triangle, corner), across) <= 1 - 1e-6) return false;
    return true;
  };
  return std::ranges::all_of(mesh.faces, [&](const TessellationFace& face) {
    bool are_flat = true;
    // The result is kept apart from the walk's own, which is false for malformed faces too; those
    // are judged by the triangles before the flaw.
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) { return are_flat = is_flat(triangle); });
    return are_flat;
  });
}

}  // namespace kvn::kernel

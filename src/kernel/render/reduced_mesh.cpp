/*
 * Puts each point into a cube of a grid, lets the first one there stand for the rest, and writes
 * the triangles again with those that collapse left out. Normals and styles are carried over, and
 * the result has a face for each face of the source, even if it is empty.
 */
#include "kernel/render/reduced_mesh.h"

#include <cmath>
#include <unordered_map>

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

// With a size of 2, a coordinate of 2.9 falls into cube 1 and 3.1 into cube 2, so close points on
// either side of a border stay apart.
uint64_t CubeAt(Vec3 point, double size) {
  uint64_t cube = 0;
  for (const double value : {point.x, point.y, point.z})
    cube = cube << 21 | (static_cast<uint64_t>(std::llround(value / size)) & 0x1fffff);
  return cube;
}

}  // namespace

Ref<Tessellation3D> Reduced(const Tessellation3D& mesh, double size) {
  auto reduced = Make<Tessellation3D>();
  reduced->normals = mesh.normals;
  std::unordered_map<uint64_t, uint32_t> point_in;  // of each cube
  std::vector<uint32_t> becomes(mesh.PointCount());
  for (uint32_t i = 0; i < becomes.size(); ++i) {
    const Vec3 point = mesh.Point(3 * i);
    const auto [cube, is_new] = point_in.try_emplace(CubeAt(point, size), reduced->coordinates.size());
    if (is_new) reduced->AddPoint(point);
    becomes[i] = cube->second;
  }

  constexpr const TriangleKind* kKind = FindTriangleKind(0x0002);
  for (const TessellationFace& face : mesh.faces) {
    TessellationFace& rest = reduced->faces.emplace_back();
    rest.triangle_kinds = kKind->bit;
    rest.triangulated_start = static_cast<uint32_t>(reduced->triangulated_indexes.size());
    uint32_t count = 0;
    ForEachTriangle(mesh, face, [&](Triangle triangle) {
      // Corners hold the index of a coordinate, three to a point, while the list of replacements
      // has one entry per point.
      for (Corner& corner : triangle.corners) corner.point = becomes[corner.point / 3];
      const auto& [a, b, c] = triangle.corners;
      if (a.point == b.point || b.point == c.point || c.point == a.point) return;
      AppendTriangle(reduced->triangulated_indexes, *kKind, triangle.corners);
      rest.styles.push_back(StyleOf(face, triangle));
      ++count;
    });
    rest.triangulated_sizes = {count};
  }
  return reduced;
}

}  // namespace kvn::kernel

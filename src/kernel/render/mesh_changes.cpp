#include "kernel/render/mesh_changes.h"

#include <cmath>
#include <unordered_map>

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

using Corners = Corner[3];

// Calls f(triangle, add) for all triangles, where add(corners) is for those that take its place.
template <class F>
void ReplaceTriangles(const Tessellation3D& mesh, Tessellation3D& changed, F&& f) {
  static constexpr const TriangleKind* kKind = FindTriangleKind(0x0002);
  for (const TessellationFace& face : mesh.faces) {
    TessellationFace& own = changed.faces.emplace_back();
    own.triangle_kinds = kKind->bit;
    own.triangulated_start = static_cast<uint32_t>(changed.triangulated_indexes.size());
    uint32_t count = 0;
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      f(triangle, [&](const Corners& corners) {
        AppendTriangle(changed.triangulated_indexes, *kKind, corners);
        own.styles.push_back(StyleOf(face, triangle));
        ++count;
      });
    });
    own.triangulated_sizes = {count};
  }
}

uint64_t CubeAt(Vec3 point, double size) {
  uint64_t cube = 0;
  for (const double value : {point.x, point.y, point.z})
    cube = cube << 21 | (static_cast<uint64_t>(std::llround(value / size)) & 0x1fffff);
  return cube;
}

}  // namespace

Ref<Tessellation3D> Reduced(const Tessellation3D& mesh, double size) {
  auto reduced = Make<Tessellation3D>();
  reduced->origin = mesh.origin;
  reduced->normals = mesh.normals;
  std::unordered_map<uint64_t, uint32_t> point_in;  // of each cube
  std::vector<uint32_t> becomes(mesh.PointCount());
  for (uint32_t i = 0; i < becomes.size(); ++i) {
    const Vec3 point = mesh.Point(3 * i);
    const auto [cube, is_new] = point_in.try_emplace(CubeAt(point, size), reduced->coordinates.size());
    if (is_new) reduced->AddPoint(point);
    becomes[i] = cube->second;
  }
  ReplaceTriangles(mesh, *reduced, [&](Triangle triangle, const auto& add) {
    for (Corner& corner : triangle.corners) corner.point = becomes[corner.point / 3];
    const auto& [a, b, c] = triangle.corners;
    if (a.point != b.point && b.point != c.point && c.point != a.point) add(triangle.corners);
  });
  return reduced;
}

Ref<Tessellation3D> Above(const Height& height, const Tessellation3D& mesh) {
  auto rest = Make<Tessellation3D>();
  rest->origin = mesh.origin;
  rest->coordinates = mesh.coordinates;
  rest->normals = mesh.normals;
  ReplaceTriangles(mesh, *rest, [&](const Triangle& triangle, const auto& add) {
    Corner kept[4];
    int count = 0;
    for (int i = 0; i < 3; ++i) {
      const Corner &corner = triangle.corners[i], &next = triangle.corners[(i + 1) % 3];
      const Vec3 from = mesh.Point(corner.point), to = mesh.Point(next.point);
      const double from_height = height(from), to_height = height(to);
      if (from_height >= 0) kept[count++] = corner;
      if ((from_height >= 0) == (to_height >= 0)) continue;
      const double t = from_height / (from_height - to_height);
      Corner& between = kept[count++] = corner;
      between.point = rest->AddPoint(from + (to - from) * t);
      if (corner.normal == next.normal || corner.normal == kNoIndex || next.normal == kNoIndex) continue;
      const Vec3 a = mesh.Normal(corner.normal), normal = a + (mesh.Normal(next.normal) - a) * t;
      between.normal = static_cast<uint32_t>(rest->normals.size());
      for (const double value : {normal.x, normal.y, normal.z}) rest->normals.push_back(static_cast<float>(value));
    }
    for (int i = 2; i < count; ++i) add({kept[0], kept[i - 1], kept[i]});
  });
  return rest;
}

}  // namespace kvn::kernel

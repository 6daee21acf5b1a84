/*
 * Builds new meshes from old ones by running through the triangles face by face and writing
 * replacements for each. One change merges nearby points and drops what collapses, the other cuts
 * the mesh at a plane. Both prepare the points of the new mesh and then let ReplaceTriangles copy
 * styles and colours along. A face that loses all its triangles stays as an empty one, because
 * callers find faces by number.
 */
#include "kernel/render/mesh_changes.h"

#include <cmath>
#include <unordered_map>

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

using Corners = Corner[3];

// Calls f(triangle, colors, add) for all triangles, where add(corners) is for those that take its place. Their numbers
// are those of colours, to which f may add.
template <class F>
void ReplaceTriangles(const Tessellation3D& mesh, Tessellation3D& changed, F&& f) {
  const TriangleKind& kind = *FindTriangleKind(mesh.texture_coordinates.empty() ? 0x0002 : 0x0200);
  for (const TessellationFace& face : mesh.faces) {
    TessellationFace& own = changed.faces.emplace_back();
    own.triangle_kinds = kind.bit;
    own.triangulated_start = static_cast<uint32_t>(changed.triangulated_indexes.size());
    own.behaviour = face.behaviour;
    // A copy, because cutting adds mixed colours to it while the source mesh stays as it is.
    VertexColors colors = face.colors;
    own.colors.has_alpha = colors.has_alpha;
    uint32_t count = 0;
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      f(triangle, colors, [&](const Corners& corners) {
        AppendTriangle(changed.triangulated_indexes, kind, corners);
        own.styles.push_back(StyleOf(face, triangle));
        // Colours are written out per corner in the order of the triangles, so the numbers of the
        // old list aren't needed in the new one.
        for (const Corner& corner : corners)
          if (const uint8_t* const color = ColorAt(colors, corner.number))
            own.colors.bytes.insert(own.colors.bytes.end(), color, color + colors.BytesEach());
        ++count;
      });
    });
    own.triangulated_sizes = {count};
  }
}

// Adds to a list of vectors what is between two of them; its index.
template <class T>
uint32_t AddBetween(std::vector<T>& list, uint32_t size, uint32_t from, uint32_t to, double t) {
  // Indexes count single values, not vectors. With nine values, a size of 3, from 0, to 3 and t =
  // 0.25, the first new value is 0.75 * list[0] + 0.25 * list[3], and the result is 9.
  const auto index = static_cast<uint32_t>(list.size());
  for (uint32_t i = 0; i < size; ++i) list.push_back(static_cast<T>((1 - t) * list[from + i] + t * list[to + i]));
  return index;
}

// Packs three cube numbers of 21 bits each into one key; negative ones wrap, so -1 becomes
// 0x1fffff. The size has to be above zero, and large enough that the mesh spans fewer than 2^21
// cubes along each axis.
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
  reduced->texture_coordinates = mesh.texture_coordinates;
  std::unordered_map<uint64_t, uint32_t> point_in;  // of each cube
  std::vector<uint32_t> becomes(mesh.PointCount());
  for (uint32_t i = 0; i < becomes.size(); ++i) {
    const Vec3 point = mesh.Point(3 * i);
    // The first point in a cube stands for all later ones. The size of the list, read before the
    // point is added, is the index it will get.
    const auto [cube, is_new] = point_in.try_emplace(CubeAt(point, size), reduced->coordinates.size());
    if (is_new) reduced->AddPoint(point);
    becomes[i] = cube->second;
  }
  ReplaceTriangles(mesh, *reduced, [&](Triangle triangle, const VertexColors&, const auto& add) {
    for (Corner& corner : triangle.corners) corner.point = becomes[corner.point / 3];
    const auto& [a, b, c] = triangle.corners;
    // Two corners in one cube leave no area, so the triangle goes.
    if (a.point != b.point && b.point != c.point && c.point != a.point) add(triangle.corners);
  });
  return reduced;
}

Ref<Tessellation3D> Above(const Height& height, const Tessellation3D& mesh) {
  auto rest = Make<Tessellation3D>();
  rest->origin = mesh.origin;
  // The old points stay in front, so corners that are kept need no new index; points on the plane
  // are added behind them.
  rest->coordinates = mesh.coordinates;
  rest->normals = mesh.normals;
  rest->texture_coordinates = mesh.texture_coordinates;
  ReplaceTriangles(mesh, *rest, [&](const Triangle& triangle, VertexColors& colors, const auto& add) {
    // A plane cuts at most one corner off a triangle or leaves one, so four corners are enough.
    Corner kept[4];
    int count = 0;
    for (int i = 0; i < 3; ++i) {
      const Corner &corner = triangle.corners[i], &next = triangle.corners[(i + 1) % 3];
      const Vec3 from = mesh.Point(corner.point), to = mesh.Point(next.point);
      const double from_height = height(from), to_height = height(to);
      if (from_height >= 0) kept[count++] = corner;
      if ((from_height >= 0) == (to_height >= 0)) continue;
      // One height is negative and the other isn't, so the divisor can't be 0. From height 3 to
      // -1, t is 3 / 4: the plane is met three quarters of the way along.
      const double t = from_height / (from_height - to_height);
      Corner& between = kept[count++] = corner;
      between.point = rest->AddPoint(from + (to - from) * t);
      // Where both ends share a normal or texture point, or one lacks it, the new corner keeps
      // what it copied from the first end.
      const auto is_between = [](uint32_t a, uint32_t b) { return a != b && a != kNoIndex && b != kNoIndex; };
      if (is_between(corner.normal, next.normal))
        between.normal = AddBetween(rest->normals, 3, corner.normal, next.normal, t);
      if (is_between(corner.texture, next.texture))
        between.texture = AddBetween(rest->texture_coordinates, 2, corner.texture, next.texture, t);
      // If the larger number has a colour, so has the smaller one. Colours are numbered whole,
      // hence the factor going in and the division coming out.
      if (const uint32_t size = colors.BytesEach(); ColorAt(colors, std::max(corner.number, next.number)))
        between.number = AddBetween(colors.bytes, size, corner.number * size, next.number * size, t) / size;
    }
    for (int i = 2; i < count; ++i) add({kept[0], kept[i - 1], kept[i]});
  });
  return rest;
}

}  // namespace kvn::kernel

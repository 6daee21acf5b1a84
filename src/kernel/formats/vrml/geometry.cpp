#include "kernel/formats/vrml/geometry.h"

#include <numbers>

#include "kernel/formats/scene/polygon.h"

namespace kvn::kernel {
namespace {

struct Corner {
  size_t position;  // in the list of indexes
  uint32_t point;
};

// Null when the value is missing.
const double* ValueAt(const VrmlValues& of, size_t dimension, const Corner& corner, size_t face) {
  if (of.values.empty()) return nullptr;
  const bool per_face = of.binding == VrmlValues::PerFace;
  const size_t position = per_face ? face : corner.position;
  double index = per_face ? static_cast<double>(face) : corner.point;
  if (!of.indexes.empty()) index = position < of.indexes.size() ? of.indexes[position] : -1;
  const bool is_there =
      index >= 0 && (index + 1) * static_cast<double>(dimension) <= static_cast<double>(of.values.size());
  return is_there ? &of.values[static_cast<size_t>(index) * dimension] : nullptr;
}

void Append(std::vector<float>& to, const double* values, size_t dimension) {
  for (size_t i = 0; i < dimension; ++i) to.push_back(values ? static_cast<float>(values[i]) : 0.f);
}

// Every corner becomes a vertex of its own.
void AddVertex(const VrmlIndexed& from, const Corner& corner, size_t face, SceneMesh& mesh) {
  mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
  Append(mesh.points, &from.points[3 * size_t{corner.point}], 3);
  if (!from.normals.values.empty()) Append(mesh.normals, ValueAt(from.normals, 3, corner, face), 3);
  if (!from.texture_points.values.empty())
    Append(mesh.texture_points, ValueAt(from.texture_points, 2, corner, face), 2);
  if (from.colors.values.empty()) return;
  const double* const color = ValueAt(from.colors, 3, corner, face);
  for (int i = 0; i < 3; ++i)
    mesh.colors.push_back(static_cast<uint8_t>(std::lround(std::clamp(color ? color[i] : 1., 0., 1.) * 255)));
  mesh.colors.push_back(255);
}

// Calls f(corners, number) for each list. Points that don't exist are left out.
template <class F>
void ForEachList(const VrmlIndexed& from, F&& f) {
  std::vector<Corner> corners;
  size_t number = 0;
  for (size_t i = 0; i <= from.indexes.size(); ++i) {
    if (i < from.indexes.size() && from.indexes[i] >= 0) {
      if (from.indexes[i] < static_cast<double>(from.points.size() / 3))
        corners.push_back({i, static_cast<uint32_t>(from.indexes[i])});
      continue;
    }
    if (!corners.empty()) f(corners, number);
    corners.clear();
    ++number;
  }
}

}  // namespace

SceneMesh MeshOfFaces(const VrmlIndexed& faces) {
  SceneMesh mesh;
  std::vector<Vec3> polygon;
  std::vector<uint32_t> triangles;
  ForEachList(faces, [&](const std::vector<Corner>& corners, size_t number) {
    polygon.clear(), triangles.clear();
    for (const Corner& corner : corners) {
      const double* const point = &faces.points[3 * size_t{corner.point}];
      polygon.push_back({point[0], point[1], point[2]});
    }
    Triangulate(polygon, triangles);
    for (size_t i = 0; i + 3 <= triangles.size(); i += 3) {
      if (faces.clockwise) std::swap(triangles[i], triangles[i + 1]);
      for (size_t j = i; j < i + 3; ++j) AddVertex(faces, corners[triangles[j]], number, mesh);
    }
  });
  return mesh;
}

SceneMesh MeshOfLines(const VrmlIndexed& lines) {
  SceneMesh mesh;
  mesh.kind = SceneMesh::Lines;
  ForEachList(lines, [&](const std::vector<Corner>& corners, size_t number) {
    for (size_t i = 1; i < corners.size(); ++i)
      for (const size_t j : {i - 1, i}) AddVertex(lines, corners[j], number, mesh);
  });
  return mesh;
}

SceneMesh BoxMesh(Vec3 size) {
  static constexpr double kFaces[] = {0, 1, 3, 2, -1, 4, 6, 7, 5, -1, 0, 4, 5, 1, -1,
                                      2, 3, 7, 6, -1, 0, 2, 6, 4, -1, 1, 5, 7, 3, -1};
  std::vector<double> points;
  for (int i = 0; i < 8; ++i)
    for (const double value : {i & 4 ? size.x : -size.x, i & 2 ? size.y : -size.y, i & 1 ? size.z : -size.z})
      points.push_back(value / 2);
  return MeshOfFaces({points, kFaces, {}, {}, {}, false});
}

SceneMesh RevolvedMesh(std::span<const Vec2> profile) {
  constexpr uint32_t kSegments = 36;
  SceneMesh mesh;
  for (const Vec2 point : profile)
    for (uint32_t i = 0; i < kSegments; ++i) {
      const double angle = 2 * std::numbers::pi * i / kSegments;
      for (const double value : {point.x * std::sin(angle), point.y, point.x * std::cos(angle)})
        mesh.points.push_back(static_cast<float>(value));
    }
  for (uint32_t ring = 0; ring + 1 < profile.size(); ++ring)
    for (uint32_t i = 0; i < kSegments; ++i) {
      const uint32_t a = ring * kSegments + i, b = ring * kSegments + (i + 1) % kSegments;
      const uint32_t c = b + kSegments, d = a + kSegments;
      mesh.indexes.insert(mesh.indexes.end(), {a, b, c, a, c, d});
    }
  return mesh;
}

}  // namespace kvn::kernel

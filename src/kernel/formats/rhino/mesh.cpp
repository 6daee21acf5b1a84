/*
 * Reads meshes, in a plain layout and a packed one, into triangles with optional normals, texture
 * points and colours. ReadMesh goes through the data in file order, but faces stand before the
 * points they refer to, so it keeps a copy of the reading position and returns to them at the end.
 * Points come as floats first and are replaced by doubles if a matching list of these is found.
 * Lists that don't fit the number of points are dropped rather than failing the mesh.
 */
#include "kernel/formats/rhino/mesh.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel::rhino {
namespace {

// Colours count from opaque to transparent.
std::vector<uint8_t> WithAlpha(std::vector<uint8_t> colors) {
  // Every fourth byte is turned round: a stored 0 becomes an alpha of 255.
  for (size_t i = 3; i < colors.size(); i += 4) colors[i] = 255 - colors[i];
  return colors;
}

std::vector<double> PointsOf(const std::vector<float>& points) { return {points.begin(), points.end()}; }

template <class Index>
void ReadFaces(Chunk& data, size_t count, SceneMesh& mesh) {
  const auto corners = data.List<Index>(4 * count);
  for (size_t i = 0; i < corners.size(); i += 4)
    AddQuadrangle({static_cast<uint32_t>(corners[i]), static_cast<uint32_t>(corners[i + 1]),
                   static_cast<uint32_t>(corners[i + 2]), static_cast<uint32_t>(corners[i + 3])},
                  mesh);
}

struct Numbers {
  std::vector<float> points, normals, texture_points;
  std::vector<uint8_t> colors;
};

// Both layouts have the same lists in the same order. The plain one has a count of items before
// each list, so a count of 10 points means 30 floats.
Numbers ReadNumbers(Chunk& data, bool is_packed) {
  Numbers numbers;
  if (is_packed) {
    numbers.points = data.PackedList<float>(), numbers.normals = data.PackedList<float>();
    numbers.texture_points = data.PackedList<float>();
    data.PackedList<double>();  // curvatures
    numbers.colors = data.PackedList<uint8_t>();
  } else {
    numbers.points = data.List<float>(3 * data.Count(12)), numbers.normals = data.List<float>(3 * data.Count(12));
    numbers.texture_points = data.List<float>(2 * data.Count(8));
    data.Pass(16 * data.Count(16));
    numbers.colors = data.List<uint8_t>(4 * data.Count(4));
  }
  return numbers;
}

// Large coordinates need more digits. They stand at the end, or beside the mesh in older files.
std::vector<double> ReadExactPoints(Chunk& data, Version version) {
  Version ignored;
  // Later minor versions append to the data, so reading stops where the version at hand ends. What
  // is skipped on the way has to be passed exactly to reach the points.
  if (version.minor >= 2) data.Pass(4);
  if (version.major < 3 || version.minor < 6) return {};
  data.Pass(16);
  data.PackedList<double>();  // surface parameters
  data.PassChunk();           // where the texture points are from
  data.Pass(3);
  if (data.Flag()) data.PassChunk();  // polygons
  if (version.minor < 7 || !data.Flag()) return {};
  Chunk points = data.Next(ignored);
  return points.Whole() ? points.PackedList<double>() : std::vector<double>();
}

std::vector<double> ExactPointsBeside(const Record& record) {
  const Note* const note = record.Find("17F24E75-21BE-4a7b-9F3D-7F85225247E3"_id);
  if (!note) return {};
  Version ignored;
  Chunk list = note->data, points = list.Next(ignored);
  points.Pass(4 * sizeof(int32_t));
  return points.List<double>(3 * points.Count(24));
}

// Some programs change one of the two lists only.
bool AreSame(const std::vector<double>& exact, const std::vector<float>& points) {
  // Lists of different length are not equal, so a missing exact list leaves the floats in place.
  // The tolerance is relative: 0.002 at a coordinate of 1000, and none at 0.
  return std::ranges::equal(exact, points, [](double a, double b) { return std::abs(a - b) <= 2e-6 * std::abs(b); });
}

}  // namespace

void AddQuadrangle(const uint32_t (&corners)[4], SceneMesh& mesh) {
  const auto [a, b, c, d] = corners;
  const size_t count = mesh.VertexCount();
  // The mesh must have its points already. A face with a corner beyond them is left out, while the
  // rest of the mesh stays.
  if (std::ranges::any_of(corners, [&](uint32_t corner) { return corner >= count; })) return;
  if (c == d) mesh.indexes.insert(mesh.indexes.end(), {a, b, c});
  else if (Distance(mesh.Point(a), mesh.Point(c)) <= Distance(mesh.Point(b), mesh.Point(d)))
    mesh.indexes.insert(mesh.indexes.end(), {a, b, c, a, c, d});
  else mesh.indexes.insert(mesh.indexes.end(), {a, b, d, b, c, d});
}

SceneMesh ReadMesh(Record& record) {
  Chunk& data = record.data;
  const Version version = data.ReadVersion();
  if (version.major != 1 && version.major != 3) throw Unreadable{"a mesh of an unknown kind"};
  const size_t vertices = data.Get<uint32_t>(), faces = data.Get<uint32_t>();
  if (vertices == 0) return {};
  data.Pass(10 * sizeof(double) + 16 * sizeof(float) + sizeof(int32_t));
  for (int i = 0; i < 5; ++i)
    if (data.Flag()) data.PassChunk();  // how it was made, and its curvatures
  const int size = data.Whole();
  // A face takes four corners of size bytes, so 8 bytes where size is 2. Dividing what is left
  // avoids a product that could overflow, and the lower limit of 4 avoids dividing by zero.
  if (faces > data.left() / std::max(4 * size, 4)) throw Unreadable{"a mesh that ends too early"};
  Chunk corners = data;  // they refer to points that follow
  data.Pass(4 * size * faces);
  Numbers numbers = ReadNumbers(data, version.major == 3);
  SceneMesh mesh;
  mesh.points = PointsOf(numbers.points);
  mesh.normals = std::move(numbers.normals);
  mesh.texture_points = std::move(numbers.texture_points);
  if (numbers.colors.size() == 4 * mesh.VertexCount()) mesh.colors = WithAlpha(std::move(numbers.colors));
  std::vector<double> exact = ReadExactPoints(data, version);
  if (exact.empty()) exact = ExactPointsBeside(record);
  // This comparison needs the floats, which is why PointsOf copied them instead of taking them
  // over.
  if (AreSame(exact, numbers.points)) mesh.points = std::move(exact);
  if (mesh.normals.size() != mesh.points.size()) mesh.normals.clear();
  if (mesh.texture_points.size() != 2 * mesh.VertexCount()) mesh.texture_points.clear();

  // Faces come last because AddQuadrangle checks corners against the points and measures diagonals
  // between them. Other sizes give no triangles.
  if (size == 1) ReadFaces<uint8_t>(corners, faces, mesh);
  else if (size == 2) ReadFaces<uint16_t>(corners, faces, mesh);
  else if (size == 4) ReadFaces<uint32_t>(corners, faces, mesh);
  return mesh;
}

}  // namespace kvn::kernel::rhino

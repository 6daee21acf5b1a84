#include "kernel/formats/vrml/geometry.h"

#include <numbers>

#include "kernel/fonts/text_shape.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/polygon.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMostCorners = 5'000'000;  // of a shape that a few words describe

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

template <class Number>
void Append(std::vector<Number>& to, const double* values, size_t dimension) {
  for (size_t i = 0; i < dimension; ++i) to.push_back(values ? static_cast<Number>(values[i]) : 0);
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

VrmlFaces FacesOf(const VrmlGrid& grid) {
  VrmlFaces faces;
  if (grid.columns < 2 || grid.rows < 2 || grid.heights.size() / grid.columns < grid.rows) return faces;
  for (size_t i = 0; i < grid.columns * grid.rows; ++i)
    for (const double value : {grid.x_spacing * static_cast<double>(i % grid.columns), grid.heights[i],
                               grid.z_spacing * static_cast<double>(i / grid.columns)})
      faces.points.push_back(value);
  for (size_t row = 0; row + 1 < grid.rows; ++row)
    for (size_t i = row * grid.columns; i + 1 < (row + 1) * grid.columns; ++i) {
      for (const size_t point : {i, i + grid.columns, i + grid.columns + 1, i + 1})
        faces.indexes.push_back(static_cast<double>(point));
      faces.indexes.push_back(-1);
    }
  return faces;
}

namespace {

// The planes in which the outline lies at each point of the line: its second axis goes along the line, the third away
// from the bend.
std::vector<Matrix4x4> PlanesAlong(const std::vector<Vec3>& line) {
  const size_t count = line.size();
  const bool is_closed = line.front() == line.back();
  const auto before = [&](size_t i) { return i > 0 ? line[i - 1] : is_closed ? line[count - 2] : line[i]; };
  const auto after = [&](size_t i) { return i + 1 < count ? line[i + 1] : is_closed ? line[1] : line[i]; };
  std::vector<Vec3> bends(count);
  for (size_t i = 0; i < count; ++i) bends[i] = Normalized(Cross(after(i) - line[i], before(i) - line[i]));
  const auto first = std::ranges::find_if(bends, [](Vec3 bend) { return Length(bend) > 0.5; });
  Vec3 bend = first != bends.end() ? *first : Vec3();
  if (first == bends.end()) {  // straight: as the Y axis would turn to the line
    const Vec3 along = Normalized(line.back() - line.front()), axis = Cross({0, 1, 0}, along);
    const double angle = std::acos(std::clamp(along.y, -1., 1.));
    bend = Length(axis) > 1e-12 ? Rotated(axis, angle).TransformVector({0, 0, 1}) : Vec3{0, 0, along.y < 0 ? -1. : 1.};
  }
  std::vector<Matrix4x4> planes;
  for (size_t i = 0; i < count; ++i) {
    if (Length(bends[i]) > 0.5) bend = Dot(bends[i], bend) < 0 ? -bends[i] : bends[i];
    const Vec3 y = Normalized(after(i) - before(i)), x = Normalized(Cross(y, bend));
    planes.push_back(MatrixOf(x, y, Cross(x, y), line[i]));
  }
  return planes;
}

}  // namespace

VrmlFaces FacesOf(const VrmlExtrusion& from) {
  VrmlFaces faces;
  const size_t corners = from.outline.size() / 2;
  std::vector<Vec3> line;
  for (size_t i = 0; i + 3 <= from.line.size(); i += 3)
    line.push_back({from.line[i], from.line[i + 1], from.line[i + 2]});
  if (corners < 2 || line.size() < 2 || corners > kMostCorners / line.size()) return faces;
  size_t ring = 0;
  for (const Matrix4x4& plane : PlanesAlong(line)) {
    // One scale or turn may serve for all.
    const auto value = [&](std::span<const double> values, size_t each) {
      return values.size() >= each * (ring + 1) ? values.subspan(each * ring, each)
                                                : values.first(std::min(values.size(), each));
    };
    const auto scale = value(from.scales, 2), turn = value(from.turns, 4);
    const Matrix4x4 turned = turn.size() == 4 ? Rotated({turn[0], turn[1], turn[2]}, turn[3]) : Matrix4x4();
    for (size_t i = 0; i < corners; ++i) {
      const Vec3 corner{from.outline[2 * i] * (scale.size() == 2 ? scale[0] : 1), 0,
                        from.outline[2 * i + 1] * (scale.size() == 2 ? scale[1] : 1)};
      const Vec3 point = plane.TransformPoint(turned.TransformVector(corner));
      faces.points.insert(faces.points.end(), {point.x, point.y, point.z});
    }
    ++ring;
  }
  const auto add = [&](size_t point) { faces.indexes.push_back(static_cast<double>(point)); };
  for (size_t i = 0; i + 1 < line.size(); ++i)
    for (size_t j = i * corners; j + 1 < (i + 1) * corners; ++j)
      add(j), add(j + 1), add(j + 1 + corners), add(j + corners), faces.indexes.push_back(-1);
  for (size_t i = corners; i-- > 0 && from.has_begin;) add(i);
  faces.indexes.push_back(-1);
  for (size_t i = 0; i < corners && from.has_end; ++i) add((line.size() - 1) * corners + i);
  return faces;
}

SceneMesh TextMesh(const VrmlText& text) {
  SceneMesh mesh;
  fonts::Font font;
  font.family = text.family == "TYPEWRITER" ? "monospace" : text.family == "SANS" ? "sans-serif" : "serif";
  if (text.style.find("BOLD") != std::string::npos) font.attributes |= fonts::Bold;
  if (text.style.find("ITALIC") != std::string::npos) font.attributes |= fonts::Italic;
  double height = 0;
  for (const std::string& line : text.lines) {
    const fonts::TextShape shape = fonts::ShapeOf(line, font);
    if (mesh.indexes.size() + 3 * shape.triangles.size() > kMostCorners) throw ReadFailure{};
    for (const Triangle2& triangle : shape.triangles)
      for (const Vec2 corner : triangle) {
        mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
        for (const double value :
             {(corner.x - text.justified * shape.width) * text.size, corner.y * text.size + height, 0.})
          mesh.points.push_back(value);
      }
    height -= text.size * text.spacing;
  }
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
        mesh.points.push_back(value);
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

/*
 * Turns the faces of records into triangles of a mesh. AddFaces picks a reader by the type of the
 * record and, for a polyline, by its flags. The readers gather points and name faces by the places
 * of their corners, and Polygons appends the points to the mesh and shifts those places to where
 * they landed. Success is judged by new indexes, not by points, which may be added without a face.
 */
#include "kernel/formats/dxf/faces.h"

#include <algorithm>

#include "base/whole.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/shared/polygon.h"

namespace kvn::kernel::dxf {
namespace {

// Points of a mesh, and polygons of them.
class Polygons {
 public:
  // first_ is taken before the points go in, so it is where they begin. The points are kept by
  // reference and must outlive this object.
  Polygons(SceneMesh& mesh, const std::vector<Vec3>& points)
      : mesh_(mesh), points_(points), first_(static_cast<uint32_t>(mesh.VertexCount())) {
    for (const Vec3& point : points)
      for (const double value : {point.x, point.y, point.z}) mesh.points.push_back(value);
  }

  // Corners that aren't there cost the polygon.
  void Add(const std::vector<size_t>& corners) {
    std::vector<Vec3> polygon;
    for (const size_t corner : corners) {
      if (corner >= points_.size()) return;
      polygon.push_back(points_[corner]);
    }
    std::vector<uint32_t> triangles;
    Triangulate(polygon, triangles);
    // Triangulate numbers the corners of this polygon only, so its indexes go through corners and
    // then up by first_: with first_ 10 and corners 4, 5, 7 the triangle 0, 1, 2 becomes 14, 15,
    // 17.
    for (const uint32_t corner : triangles) mesh_.indexes.push_back(first_ + static_cast<uint32_t>(corners[corner]));
  }

 private:
  SceneMesh& mesh_;
  const std::vector<Vec3>& points_;
  const uint32_t first_;
};

// Rows of points, with a face between each four.
void AddGrid(const Record& record, std::span<const Record> vertices, SceneMesh& mesh) {
  constexpr int kClosedRows = 1, kSmoothed = 4, kClosedColumns = 32, kFrame = 16;
  const int flags = record.Integer(70);
  std::vector<Vec3> points;
  for (const Record& vertex : vertices)
    if (!(flags & kSmoothed) || !(vertex.Integer(70) & kFrame)) points.push_back(vertex.Point(10));
  const auto count = [&](int plain, int smoothed) {
    const int number = record.Integer(flags & kSmoothed && record.Integer(smoothed) ? smoothed : plain);
    return static_cast<size_t>(std::max(number, 0));
  };
  const size_t rows = count(71, 73), columns = count(72, 74);
  // Dividing keeps huge counts from overflowing a product. With fewer points than the grid needs
  // there are no faces.
  if (columns == 0 || rows == 0 || rows > points.size() / columns) return;
  Polygons polygons(mesh, points);
  for (size_t row = 0; row + !(flags & kClosedRows) < rows; ++row)
    for (size_t column = 0; column + !(flags & kClosedColumns) < columns; ++column) {
      // next_row is the place of a row's first point, next_column just a column. With 3 rows and 4
      // closed columns, row 1 and column 3 give the corners 7, 4, 8, 11.
      const size_t next_row = (row + 1) % rows * columns, next_column = (column + 1) % columns;
      polygons.Add({row * columns + column, row * columns + next_column, next_row + next_column, next_row + column});
    }
}

void AddPolyface(std::span<const Record> vertices, SceneMesh& mesh) {
  constexpr int kIsPoint = 64;
  std::vector<Vec3> points;
  for (const Record& vertex : vertices)
    if (vertex.Integer(70) & kIsPoint) points.push_back(vertex.Point(10));
  Polygons polygons(mesh, points);
  for (const Record& vertex : vertices) {
    if (vertex.Integer(70) & kIsPoint) continue;
    std::vector<size_t> corners;
    // A 0 is no corner, so a triangle leaves one code at 0; -3 becomes place 2.
    for (const int code : {71, 72, 73, 74})  // from 1; below 0 where the edge that begins there is hidden
      if (const int number = vertex.Integer(code)) corners.push_back(static_cast<size_t>(std::abs(number)) - 1);
    if (corners.size() > 2) polygons.Add(corners);
  }
}

void AddMesh(const Record& record, SceneMesh& mesh) {
  const std::vector<Vec3> points = record.Points(10);
  Polygons polygons(mesh, points);
  const auto list = std::ranges::find(record.groups, 93, &Group::code);
  if (list == record.groups.end()) return;
  // Two quadrangles are announced as 10, and each takes off 5. A group with another code ends a
  // list that is too short.
  double left = list->number;  // of the list: each face is a count and its corners
  for (auto group = list + 1; left > 0 && group != record.groups.end() && group->code == 90;) {
    std::vector<size_t> corners;
    for (auto count = group++->number; count > 0 && group != record.groups.end() && group->code == 90; --count)
      corners.push_back(static_cast<size_t>(std::max(ToWhole(group++->number), 0)));
    left -= static_cast<double>(corners.size()) + 1;
    if (corners.size() > 2) polygons.Add(corners);
  }
}

}  // namespace

void AddPolygon(const std::vector<Vec3>& corners, SceneMesh& mesh) {
  std::vector<size_t> all;
  for (size_t i = 0; i < corners.size(); ++i) all.push_back(i);
  Polygons(mesh, corners).Add(all);
}

std::vector<Vec3> CornersOf(const Record& solid) {
  const Placement axes = AxesOf(solid);
  std::vector<Vec3> corners;
  // The last two corners are stored crosswise: with (0,0), (1,0), (0,1), (1,1) the border goes
  // round only when 13 comes before 12.
  for (const int code : {10, 11, 13, 12}) {
    if (!solid.Has(code)) continue;
    const Vec3 point = solid.Point(code);
    const Vec3 corner = axes.x * point.x + axes.y * point.y + axes.Z() * point.z;
    if (corners.empty() || corner != corners.back()) corners.push_back(corner);
  }
  // A border that returns to its start would count that corner twice.
  if (corners.size() > 1 && corners.front() == corners.back()) corners.pop_back();
  return corners;
}

bool AddFaces(const Record& record, std::span<const Record> vertices, SceneMesh& mesh) {
  constexpr int kGrid = 16, kPolyface = 64;
  const size_t before = mesh.indexes.size();
  if (record.type == "3DFACE") {
    std::vector<Vec3> corners;
    for (const int code : {10, 11, 12, 13})
      if (record.Has(code) && (corners.empty() || record.Point(code) != corners.back()))
        corners.push_back(record.Point(code));
    if (corners.size() > 2) AddPolygon(corners, mesh);
  } else if (record.type == "SOLID" || record.type == "TRACE") {
    if (const auto corners = CornersOf(record); corners.size() > 2) AddPolygon(corners, mesh);
  } else if (record.type == "MESH") {
    AddMesh(record, mesh);
  } else if (record.type == "POLYLINE" && record.Integer(70) & kPolyface) {
    AddPolyface(vertices, mesh);
  } else if (record.type == "POLYLINE" && record.Integer(70) & kGrid) {
    AddGrid(record, vertices, mesh);
  }
  return mesh.indexes.size() > before;
}

}  // namespace kvn::kernel::dxf

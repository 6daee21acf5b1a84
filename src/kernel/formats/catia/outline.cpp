/*
 * Builds the outline of a displayed body, with faces as triangles and edges as rows of point
 * numbers, from its mesh and the bytes of its edges. OutlineReader merges the points of the mesh
 * first, so that faces and edges share numbers. Edges stored in full may add points to the same
 * merger, which is why the points are copied out last. Meant stands apart and turns floats into
 * the doubles their short decimals suggest.
 */
#include "kernel/formats/catia/outline.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "kernel/formats/catia/scene.h"
#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::catia {
namespace {

// The largest coordinate by amount, so it grows with the distance from the origin, not just with
// the extent. A mesh without points gives 0.
double SizeOf(const Tessellation3D& mesh) {
  double size = 0;
  for (const double x : mesh.Coordinates()) size = std::max(size, std::abs(x));
  return size;
}

class OutlineReader {
 public:
  explicit OutlineReader(const DisplayedBody& body)
      : body_(body),
        mesh_(*As<Tessellation3D>(body.item->tessellation())),
        merger_(kFloat * SizeOf(mesh_), mesh_.PointCount()) {
    outline_.size = SizeOf(mesh_);
  }

  Outline Read() {
    for (uint32_t i = 0; i < mesh_.PointCount(); ++i) merged_.push_back(merger_.Add(mesh_.Point(3 * i)));
    for (const TessellationFace& face : mesh_.faces) AddFace(face);
    Bytes in(body_.edges);
    ReadEdges(in);
    // Stands right behind the edges, so it can be read only where ReadEdges has stopped.
    outline_.geometry = SmallNumber(in);
    for (const Vec3& point : merger_.points()) outline_.points.emplace_back(point.x, point.y, point.z);
    return std::move(outline_);
  }

 private:
  static constexpr double kFloat = 2e-7;  // what neighbouring faces may tell differently

  void AddFace(const TessellationFace& face) {
    Outline::Face& outline = outline_.faces.emplace_back();
    ForEachTriangle(mesh_, face, [&](const Triangle& triangle) {
      const auto& [a, b, c] = triangle.corners;
      // Corners hold the index of the first coordinate, three to a point: 12 is point 4.
      const std::array points{merged_[a.point / 3], merged_[b.point / 3], merged_[c.point / 3]};
      // Corners that merged leave a triangle without area.
      if (points[0] == points[1] || points[1] == points[2] || points[2] == points[0]) return;
      outline.triangles.push_back(points);
      // A triangle with one normal at all its corners sets that of the face, and a later one
      // replaces it. A face without such a triangle keeps the default.
      if (a.normal == kNoIndex || a.normal != b.normal || a.normal != c.normal) return;
      const Vec3 normal = mesh_.Normal(a.normal);
      outline.normal = {normal.x, normal.y, normal.z};
    });
  }

  // Lists of edges, and one of vertices, which the edges tell as well. Points are known by their numbers, and stand in
  // full where the mesh is of an older kind.
  void ReadEdges(Bytes& in) {
    constexpr uint8_t kList = 1, kVertices = 6, kInFull = 3;
    constexpr size_t kVertex = 15, kLook = 8;
    while (in.left() > 2 && in.rest()[0] == kList) {
      in.Pass(1);
      const auto kind = in.Get<uint8_t>();
      const uint32_t count = SmallNumber(in);
      if (kind == kVertices) in.Pass(count * kVertex);
      for (uint32_t i = 0; i < count && kind != kVertices; ++i) {
        const bool is_in_full = in.Get<uint8_t>() == kInFull;
        Outline::Way& way = outline_.edges.emplace_back(CheckedCount(SmallNumber(in), in.left()));
        if (is_in_full) in.Pass(1);
        for (uint32_t& point : way) point = is_in_full ? ReadPoint(in) : merged_[NumberOfPoint(in)];
        // Drops neighbours that merged into one: 4 4 7 9 9 becomes 4 7 9. A closed way such as 4 7
        // 9 4 keeps both its ends, since they aren't neighbours.
        way.erase(std::unique(way.begin(), way.end()), way.end());
        if (way.size() < 2) throw Unreadable{"edge without length"};
      }
      in.Pass(kLook);
    }
  }

  uint32_t NumberOfPoint(Bytes& in) const {
    // The edges count in the body's own list of points, which leads to a coordinate of the mesh,
    // and a third of that is the index into merged_.
    const uint32_t point = body_.points[PointNumber(in, body_.points.size())];
    if (point == kNoIndex) throw Unreadable{"edge without a point"};
    return point / 3;
  }

  uint32_t ReadPoint(Bytes& in) {
    const auto x = in.Get<float>(), y = in.Get<float>(), z = in.Get<float>();
    // One test serves for all three, as a NaN or an infinity in any of them carries over to the
    // sum.
    if (!std::isfinite(x + y + z)) throw Unreadable{"edge without a point"};
    return merger_.Add({x, y, z});
  }

  const DisplayedBody& body_;
  const Tessellation3D& mesh_;
  // Must stay behind mesh_, since members are set up in the order of declaration and the tolerance
  // comes from the mesh: with a size of 1000 it is 0.0002.
  PointMerger merger_;
  std::vector<uint32_t> merged_;  // points of the mesh
  Outline outline_;
};

}  // namespace

Outline OutlineOf(const DisplayedBody& body) { return OutlineReader(body).Read(); }

// Goes through the shortest text that gives the same float: 0.1f widened directly is
// 0.10000000149, but by way of "0.1" it becomes the double 0.1.
double Meant(float value) {
  char text[32];
  double meant = 0;
  std::from_chars(text, std::to_chars(text, std::end(text), value).ptr, meant);
  return meant;
}

gp_XYZ Meant(const gp_XYZ& point) {
  return {Meant(static_cast<float>(point.X())), Meant(static_cast<float>(point.Y())),
          Meant(static_cast<float>(point.Z()))};
}

}  // namespace kvn::kernel::catia

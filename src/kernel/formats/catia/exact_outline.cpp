/*
 * Gathers the points, triangles and edges of a displayed body, and restores the decimal values
 * that its single precision coordinates stand for. The mesh gives points and faces first; the
 * bytes that follow then give the edges and, right after them, the number of the geometry, so they
 * have to be read in that order. Points are counted one by one here, whereas the mesh counts
 * coordinates, hence the factor of 3.
 */
#include "kernel/formats/catia/exact_outline.h"

#include <charconv>
#include <cmath>
#include <map>

#include "kernel/formats/catia/scene.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::catia {
namespace {

Outline::Face FaceOf(const Tessellation3D& mesh, const TessellationFace& face) {
  Outline::Face outline;
  ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
    const auto& [a, b, c] = triangle.corners;
    outline.triangles.push_back({a.point / 3, b.point / 3, c.point / 3});
    // Only a triangle with one normal at all three corners sets that of the face, and the last
    // such triangle wins. The triangle itself is already stored by then.
    if (a.normal == kNoIndex || a.normal != b.normal || a.normal != c.normal) return;
    const Vec3 normal = mesh.Normal(a.normal);
    outline.normal = {normal.x, normal.y, normal.z};
  });
  return outline;
}

// Edges name their points by number, or in full where the mesh is of an older kind.
class EdgePoints {
 public:
  EdgePoints(const DisplayedBody& body, const Tessellation3D& mesh) : of_body_(body.points), mesh_(mesh) {}

  uint32_t Read(Bytes& in, bool is_in_full) {
    if (!is_in_full) return of_body_[PointNumber(in, of_body_.size())] / 3;
    // The table is made when the first edge in full turns up, and serves all later ones.
    // Coordinates have to match exactly; where points coincide, the last one is found.
    if (numbers_.empty())
      for (uint32_t i = 0; i < mesh_.PointCount(); ++i)
        numbers_[{mesh_.coordinates[3 * i], mesh_.coordinates[3 * i + 1], mesh_.coordinates[3 * i + 2]}] = i;
    const auto x = in.Get<float>(), y = in.Get<float>(), z = in.Get<float>();
    const auto found = numbers_.find({x, y, z});
    if (found == numbers_.end()) throw Unreadable{"an edge beside its faces"};
    return found->second;
  }

 private:
  const std::vector<uint32_t>& of_body_;
  const Tessellation3D& mesh_;
  std::map<std::array<float, 3>, uint32_t> numbers_;
};

// Lists of edges, and one of vertices, which the edges tell as well.
void ReadEdges(Bytes& in, EdgePoints points, Outline& outline) {
  constexpr uint8_t kList = 1, kVertices = 6, kInFull = 3;
  constexpr size_t kVertex = 15, kLook = 8;
  while (in.left() > 2 && in.rest()[0] == kList) {
    in.Pass(1);
    const auto kind = in.Get<uint8_t>();
    const uint32_t count = SmallNumber(in);
    if (kind == kVertices) in.Pass(count * kVertex);
    for (uint32_t i = 0; i < count && kind != kVertices; ++i) {
      const bool is_in_full = in.Get<uint8_t>() == kInFull;
      // The count is checked against the bytes left before it sets the size of the way.
      Outline::Way& way = outline.edges.emplace_back(CheckedCount(SmallNumber(in), in.left()));
      if (is_in_full) in.Pass(1);
      for (uint32_t& point : way) point = points.Read(in, is_in_full);
      // Repeated neighbours go, because the first two points are looked up as a side of a triangle
      // and a curve needs a distance between its points.
      way.erase(std::unique(way.begin(), way.end()), way.end());
      if (way.size() < 2) throw Unreadable{"edge without length"};
    }
    in.Pass(kLook);
  }
}

}  // namespace

Outline OutlineOf(const DisplayedBody& body) {
  const auto& mesh = *As<Tessellation3D>(body.item->tessellation());
  Outline outline;
  for (uint32_t i = 0; i < mesh.PointCount(); ++i) {
    const Vec3 point = mesh.Point(3 * i);
    outline.points.emplace_back(point.x, point.y, point.z);
    // The largest coordinate, not the extent: a small part far from the origin has coarse points
    // too.
    outline.size = std::max({outline.size, std::abs(point.x), std::abs(point.y), std::abs(point.z)});
  }
  for (const TessellationFace& face : mesh.faces) outline.faces.push_back(FaceOf(mesh, face));
  Bytes in(body.rest);
  ReadEdges(in, EdgePoints(body, mesh), outline);
  outline.geometry = SmallNumber(in);
  return outline;
}

// Goes through the shortest text that gives the same float. 0.1 in single precision widens to
// 0.10000000149, but its text is 0.1, and that is read as a double.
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

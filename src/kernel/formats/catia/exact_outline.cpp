#include "kernel/formats/catia/exact_outline.h"

#include <charconv>
#include <cmath>

#include "kernel/formats/catia/scene.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::catia {
namespace {

Outline::Face FaceOf(const Tessellation3D& mesh, const TessellationFace& face) {
  Outline::Face outline;
  ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
    const auto& [a, b, c] = triangle.corners;
    outline.triangles.push_back({a.point / 3, b.point / 3, c.point / 3});
    if (a.normal == kNoIndex || a.normal != b.normal || a.normal != c.normal) return;
    const Vec3 normal = mesh.Normal(a.normal);
    outline.normal = {normal.x, normal.y, normal.z};
  });
  return outline;
}

// Lists of edges, and one of vertices, which the edges tell as well.
void ReadEdges(Bytes& in, const std::vector<uint32_t>& points, Outline& outline) {
  constexpr uint8_t kList = 1, kVertices = 6;
  constexpr size_t kVertex = 15, kLook = 8;
  while (in.left() > 2 && in.rest()[0] == kList) {
    in.Pass(1);
    const auto kind = in.Get<uint8_t>();
    const uint32_t count = SmallNumber(in);
    if (kind == kVertices) in.Pass(count * kVertex);
    for (uint32_t i = 0; i < count && kind != kVertices; ++i) {
      in.Pass(1);
      Outline::Way& way = outline.edges.emplace_back(CheckedCount(SmallNumber(in), in.left()));
      for (uint32_t& point : way) point = points[PointNumber(in, points.size())] / 3;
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
    outline.size = std::max({outline.size, std::abs(point.x), std::abs(point.y), std::abs(point.z)});
  }
  for (const TessellationFace& face : mesh.faces) outline.faces.push_back(FaceOf(mesh, face));
  Bytes in(body.rest);
  ReadEdges(in, body.points, outline);
  outline.geometry = SmallNumber(in);
  return outline;
}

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

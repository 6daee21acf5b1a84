#include "kernel/formats/creo/solid_mesh.h"

#include <BRep_Builder.hxx>
#include <Poly_Triangulation.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "kernel/bodies/unreadable.h"
#include "kernel/geometry/polygon_fill.h"

namespace kvn::kernel::creo {

namespace {

using Triangle = std::array<int, 3>;  // of points, from 0

TopoDS_Face FaceOf(const std::vector<gp_Pnt>& points, const std::vector<Triangle>& triangles) {
  if (triangles.empty()) throw Unreadable{"mesh without triangles"};
  const int count = static_cast<int>(points.size());
  const Handle(Poly_Triangulation) mesh = new Poly_Triangulation(count, static_cast<int>(triangles.size()), false);
  for (int i = 0; i < count; ++i) mesh->SetNode(i + 1, points[i]);
  for (size_t i = 0; i < triangles.size(); ++i)
    mesh->SetTriangle(static_cast<int>(i) + 1,
                      Poly_Triangle(triangles[i][0] + 1, triangles[i][1] + 1, triangles[i][2] + 1));
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, mesh);
  return face;
}

}  // namespace

TopoDS_Face FaceOfTriangles(const Field& quilt) {
  std::vector<gp_Pnt> points;
  for (const Field point : quilt["vtx_har"]) {
    const std::span<const double> at = point.Numbers("xyz", 3);
    if (!std::isfinite(at[0] + at[1] + at[2])) throw Unreadable{"mesh with points missing"};
    points.emplace_back(at[0], at[1], at[2]);
  }
  std::vector<Triangle> triangles;
  const int count = static_cast<int>(points.size());
  for (const Field facet : quilt["facet_har"]) {
    triangles.push_back({facet.Whole("vtx_ptr[0]"), facet.Whole("vtx_ptr[1]"), facet.Whole("vtx_ptr[2]")});
    for (const int corner : triangles.back())
      if (corner < 0 || corner >= count) throw Unreadable{"triangle without point"};
  }
  return FaceOf(points, triangles);
}

TopoDS_Face FaceBetween(const std::vector<std::vector<SurfacePoint>>& borders, bool follows_normal) {
  constexpr size_t kMost = 5000;
  std::vector<gp_Pnt> points;
  std::vector<Vec2> places;
  std::vector<std::vector<Vec2>> lines;
  for (const std::vector<SurfacePoint>& border : borders) {
    std::vector<Vec2>& line = lines.emplace_back();
    for (const SurfacePoint& point : border) {
      line.push_back({point.uv.X(), point.uv.Y()});
      places.push_back(line.back()), points.emplace_back(point.at);
    }
    if (follows_normal) std::ranges::reverse(line);
  }
  if (points.size() > kMost) throw Unreadable{"border with too many points"};
  const auto nearest = [&](const Vec2& corner) {
    const auto distance = [&](const Vec2& place) { return std::hypot(place.x - corner.x, place.y - corner.y); };
    return static_cast<int>(std::ranges::min_element(places, {}, distance) - places.begin());
  };
  std::vector<Triangle> triangles;
  for (const Triangle2& triangle : FillPolygons(lines)) {
    triangles.push_back({nearest(triangle[0]), nearest(triangle[1]), nearest(triangle[2])});
    if (!follows_normal) std::swap(triangles.back()[1], triangles.back()[2]);
  }
  return FaceOf(points, triangles);
}

}  // namespace kvn::kernel::creo

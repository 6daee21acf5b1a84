#include "kernel/formats/creo/triangle_faces.h"

#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/geometry/polygon_fill.h"
#include "kernel/tessellation/point_merger.h"

namespace kvn::kernel::creo {

TopoDS_Face FaceOfTriangles(const Field& quilt) {
  std::vector<gp_Pnt> points;
  for (const Field point : quilt["vtx_har"]) {
    const std::span<const double> at = point.Numbers("xyz", 3);
    if (!std::isfinite(at[0] + at[1] + at[2])) throw Unreadable{"mesh with points missing"};
    points.emplace_back(at[0], at[1], at[2]);
  }
  const auto corner = [&](const Field& facet, std::string_view name) {
    const int point = facet.Whole(name);
    if (point < 0 || point >= std::ssize(points)) throw Unreadable{"triangle without point"};
    return point + 1;
  };
  std::vector<Poly_Triangle> triangles;
  for (const Field facet : quilt["facet_har"])
    triangles.emplace_back(corner(facet, "vtx_ptr[0]"), corner(facet, "vtx_ptr[1]"), corner(facet, "vtx_ptr[2]"));
  return MakeMeshFace(points, triangles);
}

TopoDS_Face FaceBetween(const std::vector<std::vector<SurfacePoint>>& borders, bool follows_normal) {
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
  double size = 0;
  for (const Vec2& place : places) size = std::max({size, std::abs(place.x), std::abs(place.y)});
  PointMerger merger(1e-8 * size, places.size());
  std::vector<int> numbers;  // of the points, by those that the merger knows
  const auto nearest = [&](const Vec2& corner) {
    const uint32_t known = merger.Add({corner.x, corner.y, 0});
    if (known < numbers.size()) return numbers[known];
    const auto distance = [&](const Vec2& place) { return std::hypot(place.x - corner.x, place.y - corner.y); };
    return numbers.emplace_back(static_cast<int>(std::ranges::min_element(places, {}, distance) - places.begin()) + 1);
  };
  for (size_t i = 0; i < places.size(); ++i)
    if (merger.Add({places[i].x, places[i].y, 0}) == numbers.size()) numbers.push_back(static_cast<int>(i) + 1);
  std::vector<Poly_Triangle> triangles;
  for (const auto& [a, b, c] : FillPolygons(lines, places.size()))  // borders hardly cross
    triangles.emplace_back(nearest(a), nearest(follows_normal ? b : c), nearest(follows_normal ? c : b));
  return MakeMeshFace(points, triangles);
}

}  // namespace kvn::kernel::creo

#include "kernel/formats/creo/triangle_faces.h"

#include <cmath>

#include "kernel/bodies/body_maker.h"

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

}  // namespace kvn::kernel::creo

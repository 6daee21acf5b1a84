#include "kernel/formats/creo/solid_mesh.h"

#include <BRep_Builder.hxx>
#include <Poly_Triangulation.hxx>
#include <array>
#include <cmath>
#include <vector>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::creo {

TopoDS_Face FaceOfTriangles(const Field& quilt) {
  std::vector<gp_Pnt> points;
  for (const Field point : quilt["vtx_har"]) {
    const std::span<const double> at = point.Numbers("xyz", 3);
    if (!std::isfinite(at[0] + at[1] + at[2])) throw Unreadable{"mesh with points missing"};
    points.emplace_back(at[0], at[1], at[2]);
  }
  std::vector<std::array<int, 3>> triangles;
  const int count = static_cast<int>(points.size());
  for (const Field facet : quilt["facet_har"]) {
    std::array<int, 3>& corners = triangles.emplace_back(
        std::array{facet.Whole("vtx_ptr[0]"), facet.Whole("vtx_ptr[1]"), facet.Whole("vtx_ptr[2]")});
    for (int& corner : corners)
      if (corner < 0 || corner++ >= count) throw Unreadable{"triangle without point"};
  }
  if (triangles.empty()) throw Unreadable{"mesh without triangles"};
  const Handle(Poly_Triangulation) mesh = new Poly_Triangulation(count, static_cast<int>(triangles.size()), false);
  for (int i = 0; i < count; ++i) mesh->SetNode(i + 1, points[i]);
  for (size_t i = 0; i < triangles.size(); ++i)
    mesh->SetTriangle(static_cast<int>(i) + 1, Poly_Triangle(triangles[i][0], triangles[i][1], triangles[i][2]));
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, mesh);
  return face;
}

}  // namespace kvn::kernel::creo

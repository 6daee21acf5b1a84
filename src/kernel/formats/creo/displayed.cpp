#include "kernel/formats/creo/displayed.h"

#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::creo {
namespace {

TopoDS_Face FaceOfStrips(const Field& strips) {
  const std::span<const double> numbers = strips.Numbers("mv_p_NxNyNzxyz", 18);
  std::vector<gp_Vec3f> normals;
  std::vector<gp_Pnt> points;
  const auto at = [&](size_t i) { return static_cast<float>(numbers[i]); };
  for (size_t i = 0; i + 6 <= numbers.size(); i += 6) {
    normals.emplace_back(at(i), at(i + 1), at(i + 2));
    points.emplace_back(numbers[i + 3], numbers[i + 4], numbers[i + 5]);
  }
  std::vector<Poly_Triangle> triangles;
  size_t start = 0;
  for (const double end : strips.Numbers("p_accum_set_size", 1)) {
    if (!(end >= static_cast<double>(start)) || end > static_cast<double>(points.size()))
      throw Unreadable{"strip without points"};
    for (size_t i = start; i + 3 <= static_cast<size_t>(end); ++i) {
      const gp_Vec3f sum = normals[i] + normals[i + 1] + normals[i + 2];
      const gp_Vec way(points[i], points[i + 1]), other(points[i], points[i + 2]);
      const double side = way.Crossed(other).Dot(gp_Vec(sum.x(), sum.y(), sum.z()));
      const int first = static_cast<int>(i) + 1;
      if (!std::isfinite(side)) throw Unreadable{"unknown numbers"};
      if (side != 0) triangles.emplace_back(first, first + (side > 0 ? 1 : 2), first + (side > 0 ? 2 : 1));
    }
    start = static_cast<size_t>(end);
  }
  return MakeMeshFace(points, triangles, normals);
}

}  // namespace

TopoDS_Shell ReadDisplayed(const Sections& sections) {
  const Data data(sections.Content("SolidPrimdata"), sections.allowance());
  // Levels of detail, the finest first.
  for (const Field level : data["pgl_primdata_group_table"]["pgl_primdata_groups_arr"]) {
    TopoDS_Shell shell;
    BRep_Builder builder;
    builder.MakeShell(shell);
    Losses losses;
    for (const Field segment : level["pgl_primdata_group"]["segref_array"])
      for (const Field primitive : segment["pgl_segref"]["primdata_container"]["pgl_primdata"])
        if (const Field strips = primitive["value"]; strips.kind() == "prim_tristripsetwithatt")
          losses.Try([&] { builder.Add(shell, FaceOfStrips(strips)); });
    if (shell.NbChildren() == 0) continue;
    losses.ReportAs("Faces");
    return shell;
  }
  throw Unreadable{"no mesh"};
}

}  // namespace kvn::kernel::creo

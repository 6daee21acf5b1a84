#include "kernel/formats/creo/displayed.h"

#include <BRep_Builder.hxx>
#include <Poly_Triangulation.hxx>
#include <TopoDS_Face.hxx>
#include <cmath>

#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::creo {
namespace {

// Each point has its normal in front.
struct Corner {
  gp_Vec normal, at;
};

TopoDS_Face FaceOfStrips(const Field& strips) {
  const std::span<const double> numbers = strips.Numbers("mv_p_NxNyNzxyz", 18);
  std::vector<Corner> corners;
  for (size_t i = 0; i + 6 <= numbers.size(); i += 6)
    corners.push_back(
        {gp_Vec(numbers[i], numbers[i + 1], numbers[i + 2]), gp_Vec(numbers[i + 3], numbers[i + 4], numbers[i + 5])});
  std::vector<Poly_Triangle> triangles;
  size_t start = 0;
  for (const double end : strips.Numbers("p_accum_set_size", 1)) {
    if (!(end >= static_cast<double>(start)) || end > static_cast<double>(corners.size()))
      throw Unreadable{"strip without points"};
    for (size_t i = start; i + 3 <= static_cast<size_t>(end); ++i) {
      const gp_Vec &a = corners[i].at, &b = corners[i + 1].at, &c = corners[i + 2].at;
      const double side = (b - a).Crossed(c - a).Dot(corners[i].normal + corners[i + 1].normal + corners[i + 2].normal);
      const int first = static_cast<int>(i) + 1;
      if (!std::isfinite(side)) throw Unreadable{"unknown numbers"};
      if (side != 0) triangles.emplace_back(first, first + (side > 0 ? 1 : 2), first + (side > 0 ? 2 : 1));
    }
    start = static_cast<size_t>(end);
  }
  if (triangles.empty()) throw Unreadable{"no triangles"};
  const auto count = static_cast<int>(corners.size());
  const Handle(Poly_Triangulation) mesh =
      new Poly_Triangulation(count, static_cast<int>(triangles.size()), false, true);
  for (int i = 0; i < count; ++i) {
    const auto& [normal, at] = corners[i];
    mesh->SetNode(i + 1, gp_Pnt(at.XYZ()));
    mesh->SetNormal(i + 1, gp_Vec3f(static_cast<float>(normal.X()), static_cast<float>(normal.Y()),
                                    static_cast<float>(normal.Z())));
  }
  for (size_t i = 0; i < triangles.size(); ++i) mesh->SetTriangle(static_cast<int>(i) + 1, triangles[i]);
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, mesh);
  return face;
}

}  // namespace

TopoDS_Shell ReadDisplayed(const Sections& sections) {
  const Data data(sections.Content("SolidPrimdata"));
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

/*
 * Builds a part from stored triangle strips. ReadDisplayed goes through the levels of detail and
 * returns the first that yields a face, with all its faces in one shell. A second section, read
 * before, tells which surface each segment draws, so that faces can be found by the number of
 * their surface; without it the shape is the same, but no face has a number.
 */
#include "kernel/formats/creo/displayed.h"

#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::creo {
namespace {

TopoDS_Face FaceOfStrips(const Field& strips) {
  // Six numbers for each point, the normal before the place, and three points at least.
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
  // Each number is the end of a strip, counted from the first point of all: 5 and 9 make strips of
  // five and four points, with three and two triangles.
  for (const double end : strips.Numbers("p_accum_set_size", 1)) {
    // Turned round so that it catches what isn't a number too.
    if (!(end >= static_cast<double>(start)) || end > static_cast<double>(points.size()))
      throw Unreadable{"strip without points"};
    for (size_t i = start; i + 3 <= static_cast<size_t>(end); ++i) {
      const gp_Vec3f sum = normals[i] + normals[i + 1] + normals[i + 2];
      const gp_Vec way(points[i], points[i + 1]), other(points[i], points[i + 2]);
      // The direction of the triangles alternates along a strip, so the normals decide: where they
      // point the other way, the last two corners change places. Triangles without an area have no
      // side and are dropped.
      const double side = way.Crossed(other).Dot(gp_Vec(sum.x(), sum.y(), sum.z()));
      // Triangles count their points from 1.
      const int first = static_cast<int>(i) + 1;
      if (!std::isfinite(side)) throw Unreadable{"unknown numbers"};
      if (side != 0) triangles.emplace_back(first, first + (side > 0 ? 1 : 2), first + (side > 0 ? 2 : 1));
    }
    start = static_cast<size_t>(end);
  }
  return MakeMeshFace(points, triangles, normals);
}

// Each segment draws one surface, and has its number. None where the file doesn't tell.
std::vector<int> SurfacesOfSegments(const Sections& sections) try {
  std::vector<int> surfaces;
  const Data table(sections.Content("SolidPersistTable"), sections.allowance());
  // The places in this one list, across all inner ones, are what "ref_id" refers to.
  for (const Field list : table["pgl_persist_table"]["segments"]["pp_objrefs"]["pp_objrefs"])
    for (const Field segment : list) surfaces.push_back(segment["pgl_segment"].Whole("id", 0));
  return surfaces;
} catch (const Unreadable&) {
  return {};
}

}  // namespace

PartBodies ReadDisplayed(const Sections& sections) {
  const Data data(sections.Content("SolidPrimdata"), sections.allowance());
  const std::vector<int> surfaces = SurfacesOfSegments(sections);
  // Levels of detail, the finest first.
  for (const Field level : data["pgl_primdata_group_table"]["pgl_primdata_groups_arr"]) {
    // New for each level, so nothing of an empty one is left in the next.
    PartBodies bodies;
    Losses losses;
    TopoDS_Shell shell;
    BRep_Builder builder;
    builder.MakeShell(shell);
    for (const Field segment : level["pgl_primdata_group"]["segref_array"]) {
      const int place = segment["pgl_segref"]["p_seg_persistref"].Whole("ref_id", -1);
      const bool is_known = place >= 0 && place < std::ssize(surfaces);
      for (const Field primitive : segment["pgl_segref"]["primdata_container"]["pgl_primdata"])
        if (const Field strips = primitive["value"]; strips.kind() == "prim_tristripsetwithatt")
          losses.Try([&] {
            // A strip that fails is lost alone; the others of its segment still come.
            const TopoDS_Face face = FaceOfStrips(strips);
            builder.Add(shell, face);
            if (is_known) bodies.faces[surfaces[place]].push_back(face);
          });
    }
    if (shell.NbChildren() == 0) continue;
    losses.ReportAs("Faces");
    builder.MakeCompound(bodies.all);
    builder.Add(bodies.all, shell);
    return bodies;
  }
  throw Unreadable{"no mesh"};
}

}  // namespace kvn::kernel::creo

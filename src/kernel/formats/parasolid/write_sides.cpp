/*
 * Finds the regions that a body's faces bound, in two steps. ShellsOfSides joins the sides that
 * meet around edges into shells, and PartSpace gives each shell the number of a region, with 0 for
 * the outside. Shells that border on one solid alone share its region; the others are tried as
 * closed spaces, and what is left goes to the smallest cavity around it. Both steps use the same
 * face numbers, so the faces must stand in the order that the fins refer to.
 */
#include "kernel/formats/parasolid/write_sides.h"

#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <unordered_map>

#include "base/groups.h"
#include "base/report.h"

namespace kvn::kernel::parasolid {
namespace {

constexpr int kNone = WrittenEdges::kNone;

// Face 3 has its back at 6 and its front at 7; ShellsOfSides turns the numbers back with side / 2
// and side % 2.
size_t NumberOf(FaceSide side) { return 2 * size_t{side.face} + side.front; }

double VolumeOf(const TopoDS_Shape& shape) {
  GProp_GProps volume;
  BRepGProp::VolumeProperties(shape, volume);
  return volume.Mass();
}

// The space that the sides look into, if they enclose one.
TopoDS_Solid SpaceIn(const std::vector<SidedFace>& faces, const ShellOfSides& shell) {
  std::vector<bool> met(faces.size());
  TopoDS_Shell around;
  BRep_Builder builder;
  builder.MakeShell(around);
  for (const FaceSide& side : shell.sides) {
    if (met[side.face]) return {};  // it goes around the border of a sheet
    met[side.face] = true;
    const TopoDS_Face& face = faces[side.face].shape;
    // A boundary's normals must point out of its space, so a face that is seen from the front is
    // turned over.
    builder.Add(around, side.front ? face.Reversed() : TopoDS_Shape(face));
  }
  // The volume has a sign: of a cube with faces turned outward, the six backs give a positive one
  // and the six fronts a negative one, so only the backs enclose a space.
  if (VolumeOf(around) <= 0) return {};
  TopoDS_Solid space;
  builder.MakeSolid(space);
  builder.Add(space, around);
  return space;
}

struct Cavity {
  size_t region;
  TopoDS_Solid space;
  double volume;
};

// That of the smallest cavity that the face lies in; else the outside.
size_t RegionAround(const TopoDS_Face& face, const std::vector<Cavity>& cavities, double resolution) {
  // One vertex stands for the whole face. Without any, the face counts as outside.
  const TopExp_Explorer vertex(face, TopAbs_VERTEX);
  if (cavities.empty() || !vertex.More()) return 0;
  const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
  const auto is_around = [&](const Cavity& cavity) {
    return BRepClass3d_SolidClassifier(cavity.space, point, resolution).State() == TopAbs_IN;
  };
  const auto cavity = std::ranges::find_if(cavities, is_around);
  return cavity == cavities.end() ? 0 : cavity->region;
}

}  // namespace

std::vector<ShellOfSides> ShellsOfSides(size_t face_count, const std::vector<std::vector<Fin>>& edges) {
  Groups groups(2 * face_count);
  for (const std::vector<Fin>& fins : edges)
    for (size_t i = 0; i < fins.size(); ++i) {
      // Clockwise from a face whose loop runs along the edge comes its front.
      const Fin &before = fins[i], &after = fins[(i + 1) % fins.size()];
      // A positive fin of face 0 before a negative one of face 1 joins sides 1 and 3, both fronts.
      // A single fin follows itself, which joins back and front of a sheet at its border.
      groups.Join(NumberOf({before.face, before.positive}), NumberOf({after.face, !after.positive}));
    }
  std::vector<ShellOfSides> shells;
  // Holds the index of the shell plus one, so that 0 means that the group has none yet.
  std::vector<size_t> shell_of(groups.size(), 0);
  for (uint32_t side = 0; side < groups.size(); ++side) {
    size_t& shell = shell_of[groups.Of(side)];
    if (shell == 0) shells.emplace_back(), shell = shells.size();
    shells[shell - 1].sides.push_back({side / 2, side % 2 == 1});
  }
  return shells;
}

PartedSpace PartSpace(const std::vector<SidedFace>& faces, const std::vector<ShellOfSides>& shells, bool has_solids,
                      double resolution) {
  PartedSpace parted;
  // All start at 0, the outside, which the last loop also takes as not placed yet.
  parted.region_of.resize(shells.size());
  const auto add_region = [&](bool is_solid) {
    parted.are_solid.push_back(is_solid);
    return parted.are_solid.size() - 1;
  };
  const auto solid_at = [&](const FaceSide& side) { return faces[side.face].solids[side.front]; };
  std::unordered_map<int, size_t> solids;
  std::vector<size_t> others;  // shells that don't lie within one solid
  for (size_t i = 0; i < shells.size(); ++i) {
    const std::vector<FaceSide>& sides = shells[i].sides;
    const int solid = has_solids ? solid_at(sides[0]) : kNone;
    const auto is_same = [&](const FaceSide& side) { return solid_at(side) == solid; };
    if (solid == kNone || !std::ranges::all_of(sides, is_same)) {
      others.push_back(i);
      continue;
    }
    // No solid has region 0, so this marks a new entry. The outer and inner shells of a hollow
    // solid get the same region here.
    size_t& region = solids[solid];
    if (region == 0) region = add_region(true);
    parted.region_of[i] = region;
  }
  std::vector<Cavity> cavities;
  bool has_open_solid = false;
  for (const size_t i : others) {
    // Where faces meet in threes, some sides that look into the solid are said to look out of it.
    const bool is_inside =
        std::ranges::any_of(shells[i].sides, [&](const auto& side) { return solid_at(side) != kNone; });
    const TopoDS_Solid space = others.size() > 1 ? SpaceIn(faces, shells[i]) : TopoDS_Solid();
    has_open_solid |= is_inside && space.IsNull();
    if (space.IsNull()) continue;
    parted.region_of[i] = add_region(is_inside);
    if (!is_inside) cavities.push_back({parted.region_of[i], space, VolumeOf(space)});
  }
  if (has_open_solid) Report(Severity::Warning, "A solid that its faces don't enclose becomes surfaces");
  // RegionAround takes the first that fits, so the inner one of nested cavities must come first.
  std::ranges::sort(cavities, {}, &Cavity::volume);
  for (const size_t i : others)
    if (parted.region_of[i] == 0)
      parted.region_of[i] = RegionAround(faces[shells[i].sides[0].face].shape, cavities, resolution);
  return parted;
}

}  // namespace kvn::kernel::parasolid

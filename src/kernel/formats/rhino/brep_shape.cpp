/*
 * Builds an OCCT shape from a Brep. ShapeBuilder first makes all edges at once, so that
 * neighbouring faces share them, and then one face at a time; a face that fails is noted and the
 * others go on. The faces gather in a shell, which becomes a solid only if none is lost and the
 * edges show that it closes. Completing the shape may replace faces, so colours are carried over
 * to the new ones at the end.
 */
#include <BRep_Builder.hxx>
#include <Geom_Plane.hxx>
#include <Standard_Failure.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <array>

#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/edge_ends.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/rhino/brep.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::rhino {
namespace {

// Builds faces and their borders.
class ShapeBuilder {
 public:
  // The curves keep the indexes of the Brep's edges, with an empty one where an edge is missing or
  // can't be joined. The builder holds a reference to the Brep, which has to outlive it.
  explicit ShapeBuilder(const Brep& brep) : brep_(brep) {
    Losses later;  // edges that can't be made are lost with their faces
    std::vector<EdgeCurve> curves(brep.edges.size());
    for (size_t i = 0; i < curves.size(); ++i)
      if (!brep.edges[i].empty())
        later.Try([&] {
          const CurvePiece curve = Joined(brep.edges[i]);
          curves[i] = {curve.curve, curve.range.min, curve.range.max};
        });
    std::vector<std::vector<EdgeUse>> loops;
    for (const Brep::Face& face : brep.faces)
      for (const std::vector<Brep::Trim>& trims : face.loops) loops.push_back(UsesOf(trims));
    edges_ = JoinedEdges(curves, loops);
  }

  TopoDS_Face Face(const Brep::Face& face) {
    const bool is_there = face.surface >= 0 && static_cast<size_t>(face.surface) < brep_.surfaces.size();
    if (!is_there || !brep_.surfaces[face.surface]) throw Unreadable{"a surface that can't be read"};
    FileSurface surface = *brep_.surfaces[face.surface];
    // A face without loops ends where its surface does, and a plane in OCCT has no bounds, so only
    // surfaces with loops around them are simplified.
    if (!face.loops.empty()) surface = Simplified(surface);
    const bool is_flat = surface.surface->IsKind(STANDARD_TYPE(Geom_Plane));
    std::vector<RawLoop> loops;
    for (const auto& trims : face.loops) {
      RawLoop loop = LoopOf(UsesOf(is_flat ? WithoutSeams(trims) : trims), edges_);
      loop.reversed = face.is_reversed;
      if (!loop.edges.empty()) loops.push_back(std::move(loop));
    }
    // The last argument is true when both flags agree: a reversed face on a turned surface looks
    // the same way as a plain face on a plain one.
    return face_maker_.Make(surface.surface, std::move(loops), face.is_reversed == surface.is_turned);
  }

 private:
  // Others shrink to a point.
  bool HasWay(const Brep::Trim& trim) const { return trim.edge >= 0 && !brep_.edges[trim.edge].empty(); }

  // Leaves out trims without a curve. Edge indexes are only checked against -1 here, so whoever
  // fills the Brep must have replaced those beyond the end.
  std::vector<EdgeUse> UsesOf(const std::vector<Brep::Trim>& trims) const {
    std::vector<EdgeUse> uses;
    for (const Brep::Trim& trim : trims)
      if (HasWay(trim)) uses.push_back({static_cast<size_t>(trim.edge), trim.is_backwards});
    return uses;
  }

  // A disc may be a turned line. As a plane it has no line from its middle to its border.
  std::vector<Brep::Trim> WithoutSeams(const std::vector<Brep::Trim>& loop) const {
    std::vector<Brep::Trim> rest;
    const auto is_seam = [](const Brep::Trim& a, const Brep::Trim& b) {
      return a.edge == b.edge && a.is_backwards != b.is_backwards;
    };
    // Works like a stack: a trim that goes back along the one before removes it. A loop that
    // starts with a seam, runs around the circle and returns along the seam has the two at its
    // ends, where the last loop finds them and leaves the circle.
    for (const Brep::Trim& trim : loop) {
      if (!HasWay(trim)) continue;
      if (!rest.empty() && is_seam(rest.back(), trim)) rest.pop_back();
      else rest.push_back(trim);
    }
    while (rest.size() > 2 && is_seam(rest.front(), rest.back())) rest.pop_back(), rest.erase(rest.begin());
    return rest;
  }

  const Brep& brep_;
  std::vector<TopoDS_Edge> edges_;
  FaceMaker face_maker_;
};

// Whether each edge lies between two faces that look to the same side, or two borders of one.
bool EnclosesSomething(const Brep& brep) {
  // Counts for each edge how often it is run forwards and backwards, with the way turned around
  // for reversed faces. Two faces that fit give 1 and 1; two that run the same way give 2 and 0,
  // and a free border 1 and 0, so neither is closed. Edges that no trim uses count 0 and 0 and
  // don't matter.
  std::vector<std::array<int, 2>> uses(brep.edges.size());
  bool has_edges = false;
  for (const Brep::Face& face : brep.faces)
    for (const auto& loop : face.loops)
      for (const Brep::Trim& trim : loop)
        if (trim.edge >= 0) ++uses[trim.edge][trim.is_backwards != face.is_reversed], has_edges = true;
  return has_edges && std::ranges::all_of(uses, [](const auto& use) { return use[0] == use[1] && use[0] < 2; });
}

}  // namespace

BodyShape ShapeOf(const Brep& brep, double uncertainty) {
  BodyShape result;
  ShapeBuilder builder(brep);
  BRep_Builder shells;
  TopoDS_Shell shell;
  shells.MakeShell(shell);
  const auto lose = [&](size_t face, const std::string& why) {
    // Only the first reason is kept, while all lost faces are listed.
    if (result.lost.empty()) result.why = why;
    result.lost.push_back(face);
  };
  for (size_t i = 0; i < brep.faces.size(); ++i) try {
      const TopoDS_Face face = builder.Face(brep.faces[i]);
      shells.Add(shell, face);
      if (brep.faces[i].color) result.colors.emplace_back(face, *brep.faces[i].color);
    } catch (const Unreadable& unreadable) {
      lose(i, unreadable.why);
    } catch (const Standard_Failure& failure) {
      // Running out of memory says nothing about this face, so it must not be taken for a lost
      // one.
      ThrowIfOutOfMemory(failure);
      lose(i, failure.GetMessageString());
    }
  // The shape stays null, but the lost faces and the reason still reach the caller.
  if (shell.NbChildren() == 0) return result;
  TopoDS_Shape raw = shell;
  if (result.lost.empty() && EnclosesSomething(brep)) {
    shell.Closed(true);
    raw = MakeSolid({shell});
  }
  const CompleteBody whole = Complete(raw, uncertainty);
  result.shape = whole.shape;
  // The list is emptied before it is filled again, as it is both source and target. A coloured
  // face that became two gives two entries.
  for (const auto& [face, color] : std::exchange(result.colors, {}))
    for (const TopoDS_Face& now : whole.FacesFor(face)) result.colors.emplace_back(now, color);
  return result;
}

}  // namespace kvn::kernel::rhino

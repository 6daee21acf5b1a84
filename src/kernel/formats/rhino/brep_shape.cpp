#include <BRep_Builder.hxx>
#include <Geom_Plane.hxx>
#include <Standard_Failure.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>
#include <numeric>
#include <set>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/formats/rhino/brep.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::rhino {
namespace {

// Builds faces and their borders. Vertices follow from the loops: what comes one after the other meets in one.
class ShapeBuilder {
 public:
  explicit ShapeBuilder(const Brep& brep) : brep_(brep), same_(2 * brep.edges.size()), edges_(brep.edges.size()) {
    std::iota(same_.begin(), same_.end(), 0);
    for (const Brep::Face& face : brep.faces)
      for (const auto& loop : face.loops) Connect(loop);
    std::vector<gp_XYZ> sums(same_.size());
    std::vector<int> counts(same_.size());
    for (size_t end = 0; end < same_.size(); ++end)
      if (const Pieces& curve = brep.edges[end / 2]; !curve.empty())
        sums[Root(end)] += (end % 2 ? curve.back().End() : curve.front().Start()).XYZ(), ++counts[Root(end)];
    vertices_.resize(same_.size());
    for (size_t end = 0; end < same_.size(); ++end)
      if (counts[end]) vertices_[end] = MakeVertex(sums[end] / counts[end]);
  }

  TopoDS_Face Face(const Brep::Face& face) {
    const bool is_there = face.surface >= 0 && static_cast<size_t>(face.surface) < brep_.surfaces.size();
    if (!is_there || !brep_.surfaces[face.surface]) throw Unreadable{"a surface that can't be read"};
    FileSurface surface = *brep_.surfaces[face.surface];
    if (!face.loops.empty()) surface = Simplified(surface);
    const bool is_flat = surface.surface->IsKind(STANDARD_TYPE(Geom_Plane));
    std::vector<RawLoop> loops;
    for (const auto& trims : face.loops) {
      RawLoop loop;
      for (const Brep::Trim& trim : is_flat ? WithoutSeams(trims) : trims)
        if (HasWay(trim))
          loop.edges.push_back(
              TopoDS::Edge(Edge(trim.edge).Oriented(trim.is_backwards ? TopAbs_REVERSED : TopAbs_FORWARD)));
      if (!loop.edges.empty()) loops.push_back(std::move(loop));
    }
    // Two faces on one surface would overwrite each other's curves.
    if (!taken_.insert(surface.surface.get()).second)
      surface.surface = Handle(Geom_Surface)::DownCast(surface.surface->Copy());
    for (RawLoop& loop : loops) loop.reversed = surface.is_turned;
    const TopoDS_Face made = MakeFace(surface.surface, loops);
    return TopoDS::Face(made.Oriented(face.is_reversed != surface.is_turned ? TopAbs_REVERSED : TopAbs_FORWARD));
  }

 private:
  size_t Root(size_t end) {
    while (same_[end] != end) end = same_[end] = same_[same_[end]];
    return end;
  }

  // Others shrink to a point.
  bool HasWay(const Brep::Trim& trim) const { return trim.edge >= 0 && !brep_.edges[trim.edge].empty(); }

  // A disc may be a turned line. As a plane it has no line from its middle to its border.
  std::vector<Brep::Trim> WithoutSeams(const std::vector<Brep::Trim>& loop) const {
    std::vector<Brep::Trim> rest;
    const auto is_seam = [](const Brep::Trim& a, const Brep::Trim& b) {
      return a.edge == b.edge && a.is_backwards != b.is_backwards;
    };
    for (const Brep::Trim& trim : loop) {
      if (!HasWay(trim)) continue;
      if (!rest.empty() && is_seam(rest.back(), trim)) rest.pop_back();
      else rest.push_back(trim);
    }
    while (rest.size() > 2 && is_seam(rest.front(), rest.back())) rest.pop_back(), rest.erase(rest.begin());
    return rest;
  }

  void Connect(const std::vector<Brep::Trim>& loop) {
    const auto end_of = [](const Brep::Trim& trim, bool at_end) {
      return 2 * static_cast<size_t>(trim.edge) + (at_end != trim.is_backwards);
    };
    const Brep::Trim* before = nullptr;
    for (auto trim = loop.rbegin(); trim != loop.rend() && !before; ++trim)
      if (HasWay(*trim)) before = &*trim;
    for (const Brep::Trim& trim : loop) {
      if (!HasWay(trim)) continue;
      same_[Root(end_of(*before, true))] = Root(end_of(trim, false));
      before = &trim;
    }
  }

  const TopoDS_Edge& Edge(int index) {
    TopoDS_Edge& edge = edges_[index];
    if (!edge.IsNull()) return edge;
    const CurvePiece curve = Joined(brep_.edges[index]);
    BRep_Builder builder;
    TopoDS_Edge made;
    builder.MakeEdge(made, curve.curve, Precision::Confusion());
    builder.Add(made, vertices_[Root(2 * index)].Oriented(TopAbs_FORWARD));
    builder.Add(made, vertices_[Root(2 * index + 1)].Oriented(TopAbs_REVERSED));
    builder.Range(made, curve.range.min, curve.range.max);
    return edge = made;
  }

  const Brep& brep_;
  std::vector<size_t> same_;  // ends of edges, two of each, as sets: the way to one of the same vertex
  std::vector<TopoDS_Vertex> vertices_;
  std::vector<TopoDS_Edge> edges_;
  std::set<const Geom_Surface*> taken_;
};

// Whether each edge lies between two faces that look to the same side, or two borders of one.
bool EnclosesSomething(const Brep& brep) {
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
      ThrowIfOutOfMemory(failure);
      lose(i, failure.GetMessageString());
    }
  if (shell.NbChildren() == 0) return result;
  TopoDS_Shape raw = shell;
  if (result.lost.empty() && EnclosesSomething(brep)) {
    shell.Closed(true);
    TopoDS_Solid solid;
    shells.MakeSolid(solid);
    shells.Add(solid, shell);
    raw = solid;
  }
  const CompleteBody whole = Complete(raw, uncertainty);
  result.shape = whole.shape;
  if (!whole.replaced.IsNull())
    for (auto& [face, color] : result.colors) face = TopoDS::Face(whole.replaced->Apply(face));
  return result;
}

}  // namespace kvn::kernel::rhino

#include "kernel/topology/seamless_loops.h"

#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <optional>

#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

struct Place {
  size_t loop, edge;
};

// Whether the surface closes along an edge. A slit has the face on both sides too, but at one place of the surface.
bool IsSeam(const TopoDS_Edge& edge, const TopoDS_Face& face) {
  constexpr double kApart = 1e-6;
  double first, last;
  const auto middle = [&](TopAbs_Orientation side) {
    const Handle(Geom2d_Curve) way = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Oriented(side)), face, first, last);
    return way.IsNull() ? gp_Pnt2d() : way->Value((first + last) / 2);
  };
  return middle(TopAbs_FORWARD).Distance(middle(TopAbs_REVERSED)) > kApart;
}

// Both uses of such an edge.
std::optional<std::pair<Place, Place>> FindSeam(const std::vector<LoopEdges>& loops, const TopoDS_Face& face) {
  TopTools_IndexedMapOfShape edges;
  std::vector<Place> places;
  for (size_t i = 0; i < loops.size(); ++i)
    for (size_t k = 0; k < loops[i].size(); ++k) {
      const TopoDS_Edge& edge = loops[i][k].edge;
      if (!IsSeam(edge, face)) continue;
      const size_t number = edges.Add(edge);
      if (number <= places.size()) return std::pair(places[number - 1], Place{i, k});
      places.push_back({i, k});
    }
  return {};
}

// What follows an edge in its loop, up to the edge again.
LoopEdges After(const LoopEdges& loop, size_t edge) {
  LoopEdges rest(loop.begin() + edge + 1, loop.end());
  rest.insert(rest.end(), loop.begin(), loop.begin() + edge);
  return rest;
}

// A loop that ran along the seam and back falls apart; where the seam connected two loops, these become one.
void RemoveSeams(std::vector<LoopEdges>& loops, const TopoDS_Face& face) {
  while (const auto seam = FindSeam(loops, face)) {
    const auto [first, second] = *seam;
    LoopEdges& loop = loops[first.loop];
    LoopEdges rest = After(loop, first.edge);
    if (first.loop == second.loop) {
      const auto cut = rest.begin() + (second.edge - first.edge - 1);
      loop.assign(rest.begin(), cut);
      loops.emplace_back(cut + 1, rest.end());
    } else {
      const LoopEdges other = After(loops[second.loop], second.edge);
      rest.insert(rest.end(), other.begin(), other.end());
      loop = std::move(rest);
      loops.erase(loops.begin() + second.loop);
    }
  }
}

void RemovePoints(LoopEdges& loop) {
  const auto is_point = [](const LoopEdge& use) { return BRep_Tool::Degenerated(use.edge); };
  if (std::ranges::all_of(loop, is_point)) loop.resize(std::min<size_t>(loop.size(), 1));
  else std::erase_if(loop, is_point);
}

}  // namespace

std::vector<LoopEdges> LoopEdgesOf(const TopoDS_Face& face) {
  const bool is_turned = face.Orientation() == TopAbs_REVERSED;
  const TopoDS_Face plain = TopoDS::Face(face.Oriented(TopAbs_FORWARD));
  std::vector<LoopEdges> loops;
  for (const TopoDS_Wire& wire : LoopsOf(plain)) {
    LoopEdges loop;
    for (const TopoDS_Edge& edge : CoEdgesOf(wire, plain))
      loop.push_back({edge, (edge.Orientation() == TopAbs_REVERSED) != is_turned});
    if (is_turned) std::ranges::reverse(loop);
    if (!loop.empty()) loops.push_back(std::move(loop));
  }
  return loops;
}

std::vector<LoopEdges> SeamlessLoopsOf(const TopoDS_Face& face) {
  std::vector<LoopEdges> loops = LoopEdgesOf(face);
  RemoveSeams(loops, TopoDS::Face(face.Oriented(TopAbs_FORWARD)));
  for (LoopEdges& loop : loops) RemovePoints(loop);
  std::erase_if(loops, [](const LoopEdges& loop) { return loop.empty(); });
  return loops;
}

}  // namespace kvn::kernel

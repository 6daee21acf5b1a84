#include "kernel/topology/seamless_loops.h"

#include <BRep_Tool.hxx>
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

// Both uses of an edge where the surface of the face meets itself.
std::optional<std::pair<Place, Place>> FindSeam(const std::vector<LoopEdges>& loops, const TopoDS_Face& face) {
  TopTools_IndexedMapOfShape edges;
  std::vector<Place> places;
  for (size_t i = 0; i < loops.size(); ++i)
    for (size_t k = 0; k < loops[i].size(); ++k) {
      const TopoDS_Edge& edge = loops[i][k].edge;
      if (!BRep_Tool::IsClosed(edge, face)) continue;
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

std::vector<LoopEdges> SeamlessLoopsOf(const TopoDS_Face& face) {
  const bool is_turned = face.Orientation() == TopAbs_REVERSED;
  const TopoDS_Face plain = TopoDS::Face(face.Oriented(TopAbs_FORWARD));
  std::vector<LoopEdges> loops;
  for (const TopoDS_Wire& wire : LoopsOf(plain)) {
    LoopEdges& loop = loops.emplace_back();
    for (const TopoDS_Edge& edge : CoEdgesOf(wire, plain))
      loop.push_back({edge, (edge.Orientation() == TopAbs_REVERSED) != is_turned});
    if (is_turned) std::ranges::reverse(loop);
  }
  RemoveSeams(loops, plain);
  for (LoopEdges& loop : loops) RemovePoints(loop);
  std::erase_if(loops, [](const LoopEdges& loop) { return loop.empty(); });
  return loops;
}

}  // namespace kvn::kernel

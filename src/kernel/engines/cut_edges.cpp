/*
 * Finds where planes cut the edges of a body, builds the pieces that stay, and hands out the right
 * one for a side of a mesh triangle. The constructor groups the mesh sides by edge, and LineOf
 * chains them into strands when an edge is first asked for. Cut fills the shared map of vertices,
 * so that edges and sections that end in one place get one vertex. PieceAt reads what Cut has
 * stored and so comes after it; an edge that Cut passed over is given back whole.
 */
#include "kernel/engines/cut_edges.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <TopExp.hxx>
#include <algorithm>

#include "kernel/bodies/body_maker.h"
#include "kernel/engines/surface_foot.h"
#include "kernel/geometry/error.h"

namespace kvn::kernel {

using enum CutSide;

// The cut mesh and the map of edges are held by reference and have to outlive the cutter. Nodes
// are numbered as in cut.mesh(), which is the split mesh if there are several planes.
EdgeCutter::EdgeCutter(const CutMesh& cut, const TopTools_IndexedMapOfShape& edges)
    : cut_(cut), mesh_(cut.mesh()), edges_(edges), sides_(edges.Extent()), lines_(edges.Extent()) {
  for (const MeshEdge& side : mesh_.edges) sides_[side.edge].emplace_back(side.points[0], side.points[1]);
}

EdgeCutter::Line& EdgeCutter::LineOf(uint32_t edge) {
  Line& line = lines_[edge];
  if (line.strands.empty()) line.strands = StrandsOf(ShapeOf(edge), sides_[edge]);
  if (line.sides.empty())
    for (uint32_t number = 0; number < line.strands.size(); ++number) {
      const std::vector<uint32_t>& nodes = line.strands[number].nodes;
      for (uint32_t i = 0; i + 1 < nodes.size(); ++i) line.sides[CutMesh::Sorted(nodes[i], nodes[i + 1])] = {number, i};
    }
  return line;
}

// Walks from the node nearest to the first vertex to the one nearest to the last. An open edge
// gives a strand for each neighbour of the first node, a closed one a single strand. If sides are
// left over in the end, the mesh isn't a plain line and is refused.
std::vector<EdgeCutter::Strand> EdgeCutter::StrandsOf(const TopoDS_Edge& edge,
                                                      const std::vector<Meeting>& sides) const {
  std::unordered_map<uint32_t, std::vector<uint32_t>> beside;
  for (const auto& [a, b] : sides) beside[a].push_back(b), beside[b].push_back(a);
  const auto nearest_to = [&](const gp_Pnt& p) {
    const auto distance = [&](const auto& entry) { return Distance(mesh_.points[entry.first], ToVec(p.XYZ())); };
    return std::ranges::min_element(beside, {}, distance)->first;
  };
  const uint32_t first = nearest_to(BRep_Tool::Pnt(TopExp::FirstVertex(edge))),
                 last = nearest_to(BRep_Tool::Pnt(TopExp::LastVertex(edge)));
  std::vector<Strand> strands;
  size_t count = 0;
  for (const uint32_t second : beside[first]) {
    std::vector<uint32_t>& nodes = strands.emplace_back().nodes;
    nodes = {first, second};
    while (nodes.back() != last && nodes.size() <= sides.size()) {
      const uint32_t before = nodes[nodes.size() - 2], at = nodes.back();
      const auto& next = beside[at];
      if (next.size() != 2) break;
      // The comparison is used as an index: with neighbours {4, 9} and 4 as the node before, it is
      // 1, and the walk goes on to 9.
      nodes.push_back(next[next[0] == before]);
    }
    if (nodes.back() != last) throw GeometryError("the mesh of an edge is no line");
    count += nodes.size() - 1;
    if (first == last) break;  // it comes back the other way
  }
  if (count != sides.size()) throw GeometryError("the mesh of an edge has branches");
  if (first != last) return strands;
  const BRepAdaptor_Curve curve(edge);
  const double from = curve.FirstParameter(), length = curve.LastParameter() - from;
  std::vector<uint32_t>& nodes = strands[0].nodes;
  const auto place_of = [&](double share) {
    return std::ranges::find(nodes, nearest_to(curve.Value(from + share * length))) - nodes.begin();
  };
  // A ring may have been walked against its curve. If the nodes nearest to a quarter and three
  // quarters of the range stand at places 9 and 3, the strand is turned round, since parameters
  // have to grow along it.
  if (place_of(0.75) < place_of(0.25)) std::ranges::reverse(nodes);
  return strands;
}

double EdgeCutter::ParameterOf(const TopoDS_Edge& edge, const Strand& strand, size_t node) const {
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
  // The ends aren't projected: on a closed edge they are the same point, and only the place in the
  // strand tells which parameter is meant.
  if (node == 0) return first;
  if (node + 1 == strand.nodes.size()) return last;
  const GeomAPI_ProjectPointOnCurve foot(ToPnt(mesh_.points[strand.nodes[node]]), curve, first, last);
  if (foot.NbPoints() == 0) throw GeometryError("a mesh leaves its edge");
  return foot.LowerDistanceParameter();
}

double EdgeCutter::ParameterOf(const TopoDS_Edge& edge, const Strand& strand, const EdgeCut& cut) const {
  double from = ParameterOf(edge, strand, cut.side);
  if (cut.meeting.first == cut.meeting.second) return from;
  double to = ParameterOf(edge, strand, cut.side + 1);
  const BRepAdaptor_Curve curve(edge);
  // Bisects on the exact curve, as the crossing of the mesh side is only near it. If what follows
  // stays and the middle lies behind the plane, the crossing came earlier: between 2 and 3, a
  // middle of 2.5 becomes the new end.
  for (int i = 0; i < 100 && std::abs(to - from) > 1e-15 * (std::abs(from) + std::abs(to)); ++i) {
    const double middle = (from + to) / 2;
    const bool is_behind = cut_.planes().Height(ToVec(curve.Value(middle).XYZ())) < 0;
    (is_behind == cut.stays ? to : from) = middle;
  }
  return (from + to) / 2;
}

// Between what is gone, what lies behind the plane, and what lies within.
std::vector<EdgeCutter::EdgeCut> EdgeCutter::CutsOf(const Strand& strand, const std::set<Meeting>& ends) const {
  const std::vector<uint32_t>& nodes = strand.nodes;
  const auto side_of = [&](size_t node) { return cut_.SideOf(nodes[node]); };
  const auto kind_of = [&](size_t side) {
    const CutSide a = side_of(side), b = side_of(side + 1);
    return a == Within && b == Within ? Within : a == Behind || b == Behind ? Behind : Before;
  };
  // The first entry is the start of the strand and no real cut, so a single entry means that the
  // edge remains in one piece or goes as a whole.
  std::vector<EdgeCut> cuts{{{nodes[0], nodes[0]}, 0, side_of(0) != Before && kind_of(0) != Before}};
  for (size_t side = 0; side + 1 < nodes.size(); ++side) {
    const uint32_t a = nodes[side], b = nodes[side + 1];
    // Nodes behind, within and before give two entries: the start, which stays, and node 1, after
    // which the edge is gone. A section that ends in a node within divides the edge there too,
    // even if both parts stay.
    if (side > 0 && cut_.SideOf(a) == Within && (kind_of(side - 1) != kind_of(side) || ends.contains({a, a})))
      cuts.push_back({{a, a}, side, kind_of(side) != Before});
    if (cut_.SideOf(a) != cut_.SideOf(b) && cut_.SideOf(a) != Within && cut_.SideOf(b) != Within)
      cuts.push_back({CutMesh::Sorted(a, b), side, cut_.SideOf(b) == Behind});
  }
  return cuts;
}

void EdgeCutter::CutEdge(uint32_t number, const std::set<Meeting>& ends) {
  Line& line = LineOf(number);
  const TopoDS_Edge& edge = ShapeOf(number);
  const std::vector<EdgeCut> cuts = CutsOf(line.strands[0], ends);
  line.is_cut = cuts.size() > 1;
  std::vector<double> at;
  std::vector<TopoDS_Vertex> corners;
  for (const EdgeCut& cut : cuts) {
    at.push_back(ParameterOf(edge, line.strands[0], cut));
    TopoDS_Vertex& vertex = vertices[cut.meeting];
    if (vertex.IsNull()) vertex = MakeVertex(BRepAdaptor_Curve(edge).Value(at.back()));
    corners.push_back(vertex);
  }
  at.push_back(BRepAdaptor_Curve(edge).LastParameter()), corners.push_back(TopExp::LastVertex(edge));
  std::vector<TopoDS_Edge> pieces(cuts.size());  // null for those that are gone
  for (size_t i = 0; i < cuts.size(); ++i) {
    if (!cuts[i].stays) continue;
    pieces[i] = edge;
    if (line.is_cut) {
      if (!(at[i + 1] > at[i])) throw GeometryError("an edge is cut out of order");
      BRep_Builder builder;
      pieces[i] = TopoDS::Edge(edge.EmptyCopied());
      builder.Add(pieces[i], corners[i].Oriented(TopAbs_FORWARD));
      builder.Add(pieces[i], corners[i + 1].Oriented(TopAbs_REVERSED));
      builder.Range(pieces[i], at[i], at[i + 1]);
    }
    line.pieces.push_back(pieces[i]);
  }
  // A second strand has other nodes along the same curve, so its cuts are found anew and matched
  // by their order. Its meetings lead to the same vertices, or the faces on both sides wouldn't
  // join.
  for (Strand& strand : line.strands) {
    const std::vector<EdgeCut> same = CutsOf(strand, ends);
    if (same.size() != cuts.size()) throw GeometryError("the meshes along an edge disagree");
    strand.kept.resize(strand.nodes.size() - 1);
    for (size_t i = 0; i < same.size(); ++i) {
      vertices[same[i].meeting] = corners[i];
      // The side that the next piece begins in may end this one.
      const size_t end = i + 1 < same.size() ? same[i + 1].side + 1 : strand.kept.size();
      // With 6 sides and cuts in sides 0 and 3, a first piece that stays fills sides 0 to 3; 4 and
      // 5 remain null if the rest goes. If the second stays too, it takes over side 3.
      for (size_t side = same[i].side; side < end && same[i].stays; ++side) strand.kept[side] = pieces[i];
    }
  }
}

void EdgeCutter::Cut(const std::vector<bool>& is_seam, const std::set<Meeting>& ends) {
  std::vector<uint32_t> met;
  for (uint32_t edge = 0; edge < lines_.size(); ++edge) {
    bool has[3] = {};
    for (const auto& [a, b] : sides_[edge]) has[size_t(cut_.SideOf(a))] = has[size_t(cut_.SideOf(b))] = true;
    if (is_seam[edge] || !(has[size_t(Within)] || (has[size_t(Behind)] && has[size_t(Before)]))) continue;
    met.push_back(edge);
    const std::vector<uint32_t>& nodes = LineOf(edge).strands[0].nodes;
    // The body's own vertices are entered for all these edges before the first is cut; otherwise
    // CutEdge would make new ones at the ends.
    vertices[{nodes.front(), nodes.front()}] = TopExp::FirstVertex(ShapeOf(edge));
    vertices[{nodes.back(), nodes.back()}] = TopExp::LastVertex(ShapeOf(edge));
  }
  for (const uint32_t edge : met) CutEdge(edge, ends);
}

TopoDS_Edge EdgeCutter::PieceAt(uint32_t edge, uint32_t from, uint32_t to) {
  const Line& line = LineOf(edge);
  const auto known = line.sides.find(CutMesh::Sorted(from, to));
  if (known == line.sides.end()) throw GeometryError("the mesh of an edge has gaps");
  const auto [number, side] = known->second;
  const Strand& strand = line.strands[number];
  const TopoDS_Edge& piece = strand.kept.empty() ? ShapeOf(edge) : strand.kept[side];
  if (piece.IsNull()) throw GeometryError("a face needs an edge that is gone");
  return TopoDS::Edge(piece.Oriented(strand.nodes[side] == from ? TopAbs_FORWARD : TopAbs_REVERSED));
}

}  // namespace kvn::kernel

/*
 * Closes a cut body with flat faces. The edges that a single face uses are the open border; they
 * are turned round, sorted by the plane they lie in, and completed along the corners where two
 * planes meet. Then LoopsOf chains the border of each plane into rings, and a section of that
 * plane tells which rings are outlines and which are holes. Edges are joined by the identity of
 * their vertices, not by position, so the pieces have to share vertices already.
 */
#include "kernel/engines/cut_lids.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>

#include "kernel/bodies/body_maker.h"
#include "kernel/engines/section.h"
#include "kernel/engines/surface_foot.h"
#include "kernel/geometry/error.h"

namespace kvn::kernel {

gp_Pln PlnOf(const CutPlanes::Plane& plane) {
  return {ToPnt(plane.origin), gp_Dir(plane.normal.x, plane.normal.y, plane.normal.z)};
}

// Each edge is used once, in the direction of its orientation. A ring ends as soon as it is back
// at its first vertex, so a full circle with one vertex is a ring of one edge.
std::vector<std::vector<TopoDS_Edge>> LoopsOf(std::vector<TopoDS_Edge> edges) {
  std::unordered_map<const TopoDS_TShape*, std::vector<size_t>> starting;
  for (size_t i = 0; i < edges.size(); ++i) starting[TopExp::FirstVertex(edges[i], true).TShape().get()].push_back(i);
  std::vector<std::vector<TopoDS_Edge>> loops;
  for (auto& [vertex, first] : starting)
    while (!first.empty()) {
      std::vector<TopoDS_Edge>& loop = loops.emplace_back();
      const TopoDS_TShape* at = vertex;
      do {
        std::vector<size_t>& next = starting[at];
        // Asking for an unknown vertex adds an entry to the map that the outer loop runs over.
        // That is harmless only because the new entry is empty and the throw leaves the loop at
        // once.
        if (next.empty()) throw GeometryError("the border of a cut face is open");
        loop.push_back(edges[next.back()]);
        next.pop_back();
        at = TopExp::LastVertex(loop.back(), true).TShape().get();
      } while (at != vertex);
    }
  return loops;
}

namespace {

std::vector<Vec3> PointsAlong(const TopoDS_Edge& edge) {
  const BRepAdaptor_Curve curve(edge);
  const bool is_spline = curve.GetType() == GeomAbs_BSplineCurve;
  // A line needs just its two ends. A spline with 5 knots gets 20 steps and thus 21 points; other
  // curves get 32 steps. The points serve to sort rings into regions, while the faces use the
  // edges themselves.
  const int count = curve.GetType() == GeomAbs_Line ? 1 : is_spline ? 4 * curve.NbKnots() : 32;
  const double first = curve.FirstParameter(), length = curve.LastParameter() - first;
  std::vector<Vec3> points;
  for (int i = 0; i <= count; ++i) points.push_back(ToVec(curve.Value(first + length * i / count).XYZ()));
  if (edge.Orientation() == TopAbs_REVERSED) std::ranges::reverse(points);
  return points;
}

// Lids of two planes meet along their corner, wherever there is material between the borders that end there.
void AddCornerEdges(const CutPlanes& cut, std::vector<std::vector<TopoDS_Edge>>& borders) {
  struct End {
    TopoDS_Vertex vertex;
    double place;
    int balance = 0;  // of the first plane: 1 where its border ends, -1 where it begins
  };
  for (size_t a = 0; a < borders.size(); ++a)
    for (size_t b = a + 1; b < borders.size(); ++b) {
      const Vec3 way = Normalized(Cross(cut.planes[a].normal, cut.planes[b].normal));
      std::unordered_map<const TopoDS_TShape*, std::array<int, 2>> balances;
      std::unordered_map<const TopoDS_TShape*, TopoDS_Vertex> vertices;
      for (const size_t plane : {a, b})
        for (const TopoDS_Edge& edge : borders[plane])
          for (const bool is_end : {false, true}) {
            const TopoDS_Vertex vertex = is_end ? TopExp::LastVertex(edge, true) : TopExp::FirstVertex(edge, true);
            vertices[vertex.TShape().get()] = vertex;
            // An edge adds 1 at its end and takes 1 off at its start, so vertices that a border
            // passes through, and those of closed edges, come to 0. What remains are the places
            // where a border breaks off. Only those where the other plane's border breaks off the
            // opposite way lie on the common corner.
            balances[vertex.TShape().get()][plane == b] += is_end ? 1 : -1;
          }
      std::vector<End> ends;
      for (const auto& [shape, balance] : balances)
        if (balance[0] != 0 && balance[0] == -balance[1])
          ends.push_back({vertices[shape], Dot(ToVec(BRep_Tool::Pnt(vertices[shape]).XYZ()), way), balance[0]});
      std::ranges::sort(ends, {}, &End::place);
      if (ends.size() % 2) throw GeometryError("a corner of a cut is open");
      // Along the corner, material begins at one end and stops at the next, so neighbours are
      // paired. If the first border ends at place 2 and begins again at 5, the new edge runs from
      // 2 to 5 in it, and from 5 to 2 in the second.
      for (size_t i = 0; i < ends.size(); i += 2) {
        if (ends[i].balance != -ends[i + 1].balance) throw GeometryError("a corner of a cut is open");
        const gp_Pnt from = BRep_Tool::Pnt(ends[i].vertex), to = BRep_Tool::Pnt(ends[i + 1].vertex);
        const TopoDS_Edge edge =
            MakeEdge(new Geom_Line(from, gp_Vec(from, to)), 0, from.Distance(to), ends[i].vertex, ends[i + 1].vertex);
        const bool is_forward = ends[i].balance > 0;
        borders[a].push_back(TopoDS::Edge(edge.Oriented(is_forward ? TopAbs_FORWARD : TopAbs_REVERSED)));
        borders[b].push_back(TopoDS::Edge(edge.Oriented(is_forward ? TopAbs_REVERSED : TopAbs_FORWARD)));
      }
    }
}

void AddLids(const CutPlanes::Plane& plane, std::vector<TopoDS_Edge> border, std::vector<TopoDS_Face>& faces) {
  if (border.empty()) return;
  std::vector<SectionOutline> outlines;
  const std::vector<std::vector<TopoDS_Edge>> loops = LoopsOf(std::move(border));
  for (const std::vector<TopoDS_Edge>& loop : loops) {
    SectionOutline& outline = outlines.emplace_back();
    outline.closed = true;
    // The last point of each edge is left out, as the next edge of the ring begins with it.
    for (const TopoDS_Edge& edge : loop)
      for (const std::vector<Vec3> points = PointsAlong(edge); Vec3 p : std::span(points).first(points.size() - 1))
        outline.points.push_back(p);
  }
  // Regions name their rings by number, so the outlines have to be in the order of the loops.
  for (const Section::Region& region : Section(plane.origin, plane.normal).RegionsOf(outlines, 0)) {
    std::vector<RawLoop> borders{{loops[region.outline], {}, false}};
    for (const size_t hole : region.holes) borders.push_back({loops[hole], {}, false});
    faces.push_back(MakeFace(new Geom_Plane(PlnOf(plane)), borders));
  }
}

}  // namespace

void AddLids(const CutPlanes& cut, double precision, std::vector<TopoDS_Face>& faces) {
  std::unordered_map<const TopoDS_TShape*, int> uses;
  for (const TopoDS_Face& face : faces)
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) ++uses[edge.Current().TShape().get()];
  std::vector<std::vector<TopoDS_Edge>> borders(cut.planes.size());  // of the lids in each plane
  for (size_t i = 0, count = faces.size(); i < count; ++i)
    for (TopExp_Explorer it(faces[i], TopAbs_EDGE); it.More(); it.Next()) {
      const TopoDS_Edge edge = TopoDS::Edge(it.Current().Reversed());
      // A seam appears twice in its one face and so doesn't count as border. Degenerated edges
      // have no length and enclose nothing.
      if (uses[edge.TShape().get()] > 1 || BRep_Tool::Degenerated(edge)) continue;
      const BRepAdaptor_Curve curve(edge);
      // The middle decides about the plane, since an end may lie on a corner, in two planes at
      // once.
      const Vec3 middle = ToVec(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2).XYZ());
      if (std::abs(cut.Height(middle)) > 1e-3 + 4 * precision) throw GeometryError("a closed body is open");
      borders[cut.PlaneAt(middle)].push_back(edge);
    }
  // This has to come before the rings are made: with several planes, a border that reaches a
  // corner is open until then.
  AddCornerEdges(cut, borders);
  for (size_t i = 0; i < borders.size(); ++i) AddLids(cut.planes[i], std::move(borders[i]), faces);
}

}  // namespace kvn::kernel

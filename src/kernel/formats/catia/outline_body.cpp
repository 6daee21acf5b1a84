/*
 * Builds one shape in which neighbouring faces share their edges and vertices. Each edge is made
 * once from its curve and given to every face beside it, turned as the border of that face runs;
 * loops are then chained from these uses, and faces made from the loops. Adding edges also gathers
 * which faces hang together and whether the body is closed, so all of them must be added before
 * the first face is made. A closed body becomes solids with their cavities, any other a single
 * open shell.
 */
#include "kernel/formats/catia/outline_body.h"

#include <TopoDS.hxx>
#include <algorithm>
#include <map>

#include "base/groups.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/catia/outline_curves.h"
#include "kernel/formats/catia/outline_sides.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {
namespace {

class Maker {
 public:
  Maker(const Outline& outline, const ExactGeometry& geometry)
      : outline_(outline),
        geometry_(geometry),
        resolution_(1e-6 * std::max(outline.size, 1.)),
        uses_(outline.faces.size()),
        lumps_(outline.faces.size()) {}

  ExactBody Make() {
    const std::vector<EdgeSides> sides = SidesOf(outline_, geometry_.edges);
    for (size_t i = 0; i < sides.size(); ++i) AddEdge(outline_.edges[i], geometry_.edges[i], sides[i]);
    ExactBody body;
    FaceMaker maker;
    for (size_t i = 0; i < uses_.size(); ++i) {
      const ExactFace& face = geometry_.faces[i];
      body.faces.push_back(maker.Make(face.surface, LoopsOf(uses_[i]), face.follows_normal));
    }
    body.is_solid = is_closed_;
    body.shape = Finished(is_closed_ ? SolidsOf(body.faces) : std::vector{ShellOf(body.faces, false)}, resolution_);
    return body;
  }

 private:
  struct Use {
    TopoDS_Edge edge;  // turned as the loop runs
    uint32_t from, to;
  };

  void AddEdge(const Outline::Way& way, const ExactEdge& exact, const EdgeSides& sides) {
    std::vector<gp_XYZ> points;
    for (const uint32_t point : way) points.push_back(outline_.points[point]);
    std::vector<const ExactFace*> beside;
    // One face of each side is enough to find the curve, and the front one is a face that the edge
    // names, if there is such a one. A face that lies on both sides, as at the seam of a cylinder,
    // is in the list twice.
    for (const auto* const side : {&sides.left, &sides.right})
      if (!side->empty()) beside.push_back(&geometry_.faces[side->front()]);
    const uint32_t from = way.front(), to = way.back();
    const TopoDS_Edge edge = MakeEdge(CurveOf(exact, points, beside, resolution_), VertexAt(from), VertexAt(to));
    const auto use = [&](uint32_t face, TopAbs_Orientation turn, uint32_t start, uint32_t end) {
      uses_[face].push_back({TopoDS::Edge(edge.Oriented(turn)), start, end});
    };
    for (const uint32_t face : sides.left) use(face, TopAbs_FORWARD, from, to);
    for (const uint32_t face : sides.right) use(face, TopAbs_REVERSED, to, from);
    // Two faces on the left and two on the right still leave the body closed; a single edge with
    // one and none opens all of it.
    is_closed_ &= sides.left.size() == sides.right.size();
    // Where more than two faces meet, the edge doesn't tell which of them belong together, so they
    // are joined only by their other edges.
    if (sides.left.size() == 1 && sides.right.size() == 1) lumps_.Join(sides.left[0], sides.right[0]);
  }

  TopoDS_Vertex VertexAt(uint32_t point) {
    TopoDS_Vertex& vertex = vertices_[point];
    // Edges that end at the same point of the outline must get the same vertex, or their faces
    // wouldn't hang together.
    if (vertex.IsNull()) vertex = MakeVertex(Meant(outline_.points[point]));
    return vertex;
  }

  // Follows the uses from end to start until it is back where it began. With 1-2, 2-3, 3-1 and 7-7
  // the first loop has three edges and the second has one, which closes at once.
  static std::vector<RawLoop> LoopsOf(const std::vector<Use>& uses) {
    std::multimap<uint32_t, const Use*> starting;
    for (const Use& use : uses) starting.emplace(use.from, &use);
    std::vector<RawLoop> loops;
    while (!starting.empty()) {
      RawLoop& loop = loops.emplace_back();
      const uint32_t start = starting.begin()->first;
      uint32_t at = start;
      do {
        const auto next = starting.find(at);
        if (next == starting.end()) throw Unreadable{"face with a gap in its border"};
        loop.edges.push_back(next->second->edge);
        at = next->second->to;
        starting.erase(next);
      } while (at != start);
    }
    return loops;
  }

  // --- solids

  struct Lump {
    double volume = 0;  // six times as much
    Box box = {};
    std::vector<TopoDS_Face> faces = {};
  };

  // Faces that hang together.
  std::map<size_t, Lump> LumpsOf(const std::vector<TopoDS_Face>& faces) {
    std::map<size_t, Lump> lumps;
    for (size_t i = 0; i < faces.size(); ++i) {
      Lump& lump = lumps[lumps_.Of(i)];
      lump.faces.push_back(faces[i]);
      for (const auto& triangle : outline_.faces[i].triangles) {
        const gp_XYZ &a = outline_.points[triangle[0]], &b = outline_.points[triangle[1]],
                     &c = outline_.points[triangle[2]];
        // Six times the signed volume between the origin and the triangle. Over a closed lump the
        // sum doesn't depend on the origin, and is negative where the triangles look inwards.
        lump.volume += a.Dot(b.Crossed(c));
        for (const gp_XYZ* const p : {&a, &b, &c}) lump.box.Extend(Vec3{p->X(), p->Y(), p->Z()});
      }
    }
    return lumps;
  }

  // A lump is a solid of its own, or a cavity: then it looks inwards, and belongs to what is around it.
  std::vector<TopoDS_Shape> SolidsOf(const std::vector<TopoDS_Face>& faces) {
    const std::map<size_t, Lump> lumps = LumpsOf(faces);
    std::map<size_t, std::vector<TopoDS_Shape>> shells;  // of each solid, the outer one first
    for (const auto& [number, lump] : lumps)
      if (lump.volume > 0) shells[number] = {ShellOf(lump.faces, true)};
    for (const auto& [number, cavity] : lumps) {
      if (cavity.volume > 0) continue;
      const std::pair<const size_t, Lump>* around = nullptr;
      for (const auto& other : lumps) {
        const Lump& lump = other.second;
        // Of several lumps around a cavity the smallest is the right one: with volumes of 6000 and
        // 600 around one of -60, the cavity belongs to that of 600.
        const bool is_around = lump.volume > -cavity.volume && lump.box.Contains(cavity.box);
        if (is_around && (!around || lump.volume < around->second.volume)) around = &other;
      }
      if (!around) throw Unreadable{"cavity in nothing"};
      shells[around->first].push_back(ShellOf(cavity.faces, true));
    }
    std::vector<TopoDS_Shape> solids;
    for (const auto& [number, of_solid] : shells) solids.push_back(MakeSolid(of_solid));
    return solids;
  }

  const Outline& outline_;
  const ExactGeometry& geometry_;
  const double resolution_;
  std::map<uint32_t, TopoDS_Vertex> vertices_;
  std::vector<std::vector<Use>> uses_;  // of edges, by faces
  Groups lumps_;                        // of faces
  bool is_closed_ = true;
};

}  // namespace

ExactBody BodyAlong(const Outline& outline, const ExactGeometry& geometry) { return Maker(outline, geometry).Make(); }

}  // namespace kvn::kernel::catia

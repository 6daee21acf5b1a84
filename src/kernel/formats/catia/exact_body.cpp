/*
 * Builds a boundary model from a triangulated outline and the exact surfaces and curves that go
 * with it. The triangles serve as topology: where those of a face end shows which faces lie along
 * an edge. From this come edges shared by two faces, closed loops for each face, and groups of
 * faces that hang together. AddEdge has to run for all edges before loops or solids are built,
 * since it fills the uses, the groups and the flag for closedness. Input that doesn't fit together
 * ends in Unreadable.
 */
#include "kernel/formats/catia/exact_body.h"

#include <BRep_Builder.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <map>
#include <optional>

#include "base/groups.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/catia/exact_crossing.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {
namespace {

// Keeps references to both inputs, which have to outlive it, and matches them by index: the
// geometry needs an entry for each edge and face of the outline, in the same order. Good for one
// Make, as a second would add all uses again.
class Maker {
 public:
  // The resolution grows with the largest coordinate, because single precision gets coarser away
  // from the origin: a size of 500 gives 0.0005, and below 1 it stays at 0.000001.
  Maker(const Outline& outline, const ExactGeometry& geometry)
      : outline_(outline),
        geometry_(geometry),
        resolution_(1e-6 * std::max(outline.size, 1.)),
        uses_(outline.faces.size()),
        lumps_(outline.faces.size()) {
    for (uint32_t face = 0; face < outline.faces.size(); ++face) AddBorder(face);
  }

  ExactBody Make() {
    for (size_t i = 0; i < outline_.edges.size(); ++i) AddEdge(outline_.edges[i], geometry_.edges[i]);
    ExactBody body;
    FaceMaker maker;
    for (size_t i = 0; i < uses_.size(); ++i) {
      const ExactFace& face = geometry_.faces[i];
      body.faces.push_back(maker.Make(face.surface, LoopsOf(uses_[i]), face.follows_normal));
    }
    body.is_solid = is_closed_;
    // A single edge with only one face is enough to make the whole body an open shell.
    std::vector<TopoDS_Shape> parts = is_closed_ ? SolidsOf(body.faces) : ShellOf(body.faces);
    for (TopoDS_Shape& part : parts) part = Completed(part);
    body.shape = parts[0];
    if (parts.size() == 1) return body;
    TopoDS_Compound all;
    BRep_Builder().MakeCompound(all);
    for (const TopoDS_Shape& part : parts) BRep_Builder().Add(all, part);
    body.shape = all;
    return body;
  }

 private:
  using Side = std::pair<uint32_t, uint32_t>;  // of a triangle, from a point to the next
  using MaybeFace = std::optional<uint32_t>;
  struct Use {
    TopoDS_Edge edge;  // turned as the loop runs
    uint32_t from, to;
  };

  // --- which edges bound which faces

  void AddBorder(uint32_t face) {
    // A side inside the face is run both ways by its two triangles, so the second cancels the
    // first. Of (0,1,2) and (0,2,3), 0-2 takes away 2-0, and 0-1, 1-2, 2-3, 3-0 remain as the
    // border.
    std::map<Side, int> open;
    for (const auto& triangle : outline_.faces[face].triangles)
      for (int i = 0; i < 3; ++i) {
        const uint32_t from = triangle[i], to = triangle[(i + 1) % 3];
        if (const auto back = open.find({to, from}); back != open.end() && back->second > 0) --back->second;
        else ++open[{from, to}];
      }
    for (const auto& [side, count] : open)
      if (count > 0) borders_.emplace(side, face);
  }

  // Several faces may have the same side, as where two lumps touch. Then one that the exact edge
  // names is preferred to whichever comes first.
  MaybeFace FaceAt(const Side& side, const ExactEdge& edge) const {
    MaybeFace found;
    const auto [begin, end] = borders_.equal_range(side);
    for (auto border = begin; border != end; ++border)
      if (const uint32_t face = border->second; !found || face == edge.faces[0] || face == edge.faces[1]) found = face;
    return found;
  }

  void AddEdge(const Outline::Way& way, const ExactEdge& exact) {
    // Only the first step of the way is looked up. The left face has it in the direction of the
    // way, the right one against it.
    MaybeFace left = FaceAt({way[0], way[1]}, exact), right = FaceAt({way[1], way[0]}, exact);
    if (!left && !right) throw Unreadable{"edge without faces"};
    // The triangles of a face may have more points on an edge than it has itself.
    const auto other = [&](uint32_t face) -> MaybeFace {
      for (const uint32_t one : exact.faces)
        if (one != face && one < uses_.size()) return one;
      return {};
    };
    if (!left) left = other(*right);
    if (!right) right = other(*left);
    const uint32_t from = way.front(), to = way.back();
    // Both faces get the same edge, turned in opposite ways. That makes them neighbours in the
    // topology; two equal edges in one place would not.
    const TopoDS_Edge edge = MakeEdge(CurveOf(way, exact, left, right), VertexAt(from), VertexAt(to));
    if (left) uses_[*left].push_back({TopoDS::Edge(edge.Oriented(TopAbs_FORWARD)), from, to});
    if (right) uses_[*right].push_back({TopoDS::Edge(edge.Oriented(TopAbs_REVERSED)), to, from});
    if (left && right) lumps_.Join(*left, *right);
    else is_closed_ = false;
  }

  TopoDS_Vertex VertexAt(uint32_t point) {
    // One vertex for each point number, so that edges that meet there share it.
    TopoDS_Vertex& vertex = vertices_[point];
    if (vertex.IsNull()) vertex = MakeVertex(Meant(outline_.points[point]));
    return vertex;
  }

  // Follows the uses from end to start until the walk is back where it began, then starts again
  // with what is left. An edge that ends in its own start is a loop by itself, hence the test
  // after the step. Each use is erased once taken, so the walk ends.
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

  // --- curves

  Handle(Geom_Curve) CurveOf(const Outline::Way& way, const ExactEdge& edge, const MaybeFace& left,
                             const MaybeFace& right) const {
    if (edge.kind == ExactEdge::Kind::Line) {
      const gp_Pnt from = Meant(outline_.points[way.front()]), to = Meant(outline_.points[way.back()]);
      return new Geom_Line(from, gp_Vec(from, to));
    }
    if (edge.kind == ExactEdge::Kind::Circle) return CircleAlong(way, edge, left, right);
    if (!left || !right) throw Unreadable{"curve that nothing tells"};
    std::vector<gp_XYZ> points;
    for (const uint32_t point : way) points.push_back(outline_.points[point]);
    return CurveBetween(geometry_.faces[*left].surface, geometry_.faces[*right].surface, points, resolution_);
  }

  // Its plane isn't told: it lies across the axis of a face, or in a flat one.
  Handle(Geom_Curve) CircleAlong(const Outline::Way& way, const ExactEdge& edge, const MaybeFace& left,
                                 const MaybeFace& right) const {
    const auto spoke = [&](size_t i) { return outline_.points[way[i]] - edge.center; };
    // How far the points lie from the plane through the centre. This is a distance only for a
    // normal of length 1.
    const auto gap = [&](const gp_XYZ& normal) {
      double widest = 0;
      for (size_t i = 0; i < way.size(); ++i) widest = std::max(widest, std::abs(spoke(i).Dot(normal)));
      return widest;
    };
    gp_XYZ turn;
    // The sum of the turns from spoke to spoke points along the normal about which the way runs
    // counterclockwise: from (1,0,0) to (0,1,0) it is (0,0,1). Two opposite points alone give 0
    // and no plane.
    for (size_t i = 0; i + 1 < way.size(); ++i) turn += spoke(i).Crossed(spoke(i + 1));
    if (!(turn.Modulus() > 0)) throw Unreadable{"circle without plane"};
    gp_XYZ normal = turn.Normalized();
    // The axis of a face replaces the normal from the rounded points if it fits them as well as
    // that does, or within the resolution.
    const double least = std::max(gap(normal), resolution_);
    for (const MaybeFace& face : {left, right})
      if (face && geometry_.faces[*face].axis.Modulus() > 0.5 && gap(geometry_.faces[*face].axis) <= least) {
        // The axis may point either way, so it is turned to keep the circle running along the way.
        normal = geometry_.faces[*face].axis * (geometry_.faces[*face].axis.Dot(turn) < 0 ? -1 : 1);
        break;
      }
    if (gap(normal) > 10 * resolution_) throw Unreadable{"circle that leaves its plane"};
    // The first spoke is the X direction, which puts parameter 0 at the start of the way.
    return new Geom_Circle(gp_Ax2(edge.center, normal, spoke(0)), edge.radius);
  }

  // --- solids

  static std::vector<TopoDS_Shape> ShellOf(const std::vector<TopoDS_Face>& faces) {
    TopoDS_Shell shell;
    BRep_Builder().MakeShell(shell);
    for (const TopoDS_Face& face : faces) BRep_Builder().Add(shell, face);
    return {shell};
  }

  // What hangs together is a solid of its own, or a cavity: then it looks inwards, and belongs to what is around it.
  std::vector<TopoDS_Shape> SolidsOf(const std::vector<TopoDS_Face>& faces) {
    struct Lump {
      double volume = 0;
      Box box = {};
      std::vector<TopoDS_Face> faces = {};
    };
    std::map<size_t, Lump> lumps;
    for (size_t i = 0; i < faces.size(); ++i) {
      Lump& lump = lumps[lumps_.Of(i)];
      lump.faces.push_back(faces[i]);
      for (const auto& triangle : outline_.faces[i].triangles) {
        const gp_XYZ &a = outline_.points[triangle[0]], &b = outline_.points[triangle[1]],
                     &c = outline_.points[triangle[2]];
        // Adds up to six times the volume, positive where the triangles look outwards. The factor
        // doesn't matter, as these sums are only compared with each other or with 0.
        lump.volume += a.Dot(b.Crossed(c));
        for (const gp_XYZ* const p : {&a, &b, &c}) lump.box.Extend(Vec3{p->X(), p->Y(), p->Z()});
      }
    }
    std::map<size_t, TopoDS_Shape> solids;
    const auto add = [&](size_t solid, const Lump& lump) {
      TopoDS_Shape& shape = solids[solid];
      if (shape.IsNull()) {
        TopoDS_Solid made;
        BRep_Builder().MakeSolid(made);
        shape = made;
      }
      TopoDS_Shape shell = ShellOf(lump.faces)[0];
      shell.Closed(true);
      BRep_Builder().Add(shape, shell);
    };
    // Solids come first in a pass of their own, because a cavity may have a lower number than the
    // lump around it, and the outer shell is to be added before those of cavities.
    for (const auto& [number, lump] : lumps)
      if (lump.volume > 0) add(number, lump);
    for (const auto& [number, cavity] : lumps) {
      if (cavity.volume > 0) continue;
      const Lump* around = nullptr;
      size_t solid = 0;
      // The smallest lump that is larger than the cavity and has its box inside. For a cavity of
      // side 4 (-384) in a cube of side 10 (6000), a loose cube of side 2 within the cavity (48)
      // is passed over.
      for (const auto& [other, lump] : lumps)
        if (lump.volume > -cavity.volume && lump.box.Contains(cavity.box) && (!around || lump.volume < around->volume))
          around = &lump, solid = other;
      if (!around) throw Unreadable{"cavity in nothing"};
      add(solid, cavity);
    }
    std::vector<TopoDS_Shape> all;
    for (const auto& [number, solid] : solids) all.push_back(solid);
    return all;
  }

  // Any problem that is reported rejects the body, with the first one as the reason.
  TopoDS_Shape Completed(const TopoDS_Shape& raw) const {
    std::vector<BodyFinisher::Problem> problems;
    const CompleteBody body = Complete(raw, resolution_, {}, &problems);
    if (!problems.empty()) throw Unreadable{problems[0].why};
    return body.shape;
  }

  const Outline& outline_;
  const ExactGeometry& geometry_;
  const double resolution_;
  std::multimap<Side, uint32_t> borders_;  // sides of triangles where a face ends
  std::map<uint32_t, TopoDS_Vertex> vertices_;
  std::vector<std::vector<Use>> uses_;  // of edges, by faces
  Groups lumps_;                        // of faces
  bool is_closed_ = true;
};

}  // namespace

ExactBody MakeExactBody(const Outline& outline, const ExactGeometry& geometry) {
  return Maker(outline, geometry).Make();
}

}  // namespace kvn::kernel::catia

#include "kernel/formats/catia/outline_body.h"

#include <BRepGProp.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <cmath>
#include <map>

#include "base/groups.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/complete_body.h"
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

  OutlinedBody Make() {
    const std::vector<EdgeSides> sides = SidesOf(outline_, geometry_.edges);
    for (size_t i = 0; i < sides.size(); ++i) AddEdge(outline_.edges[i], geometry_.edges[i], sides[i]);
    OutlinedBody body;
    FaceMaker maker;
    for (size_t i = 0; i < uses_.size(); ++i) {
      const ExactFace& face = geometry_.faces[i];
      body.faces.push_back(maker.Make(face.surface, LoopsOf(uses_[i]), face.follows_normal));
    }
    body.is_solid = is_closed_;
    body.shape = Finished(is_closed_ ? SolidsOf(body.faces) : std::vector{ShellOf(body.faces)}, resolution_);
    CheckAreas(outline_, body.faces);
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
    for (const auto* const side : {&sides.left, &sides.right})
      if (!side->empty()) beside.push_back(&geometry_.faces[side->front()]);
    const uint32_t from = way.front(), to = way.back();
    const TopoDS_Edge edge = MakeEdge(CurveOf(exact, points, beside, resolution_), VertexAt(from), VertexAt(to));
    const auto use = [&](uint32_t face, TopAbs_Orientation turn, uint32_t start, uint32_t end) {
      uses_[face].push_back({TopoDS::Edge(edge.Oriented(turn)), start, end});
    };
    for (const uint32_t face : sides.left) use(face, TopAbs_FORWARD, from, to);
    for (const uint32_t face : sides.right) use(face, TopAbs_REVERSED, to, from);
    is_closed_ &= sides.left.size() == sides.right.size();
    if (sides.left.size() == 1 && sides.right.size() == 1) lumps_.Join(sides.left[0], sides.right[0]);
  }

  TopoDS_Vertex VertexAt(uint32_t point) {
    TopoDS_Vertex& vertex = vertices_[point];
    if (vertex.IsNull()) vertex = MakeVertex(Meant(outline_.points[point]));
    return vertex;
  }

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

  TopoDS_Shape ShellOf(const std::vector<TopoDS_Face>& faces) const {
    TopoDS_Shell shell;
    BRep_Builder().MakeShell(shell);
    for (const TopoDS_Face& face : faces) BRep_Builder().Add(shell, face);
    shell.Closed(is_closed_);
    return shell;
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
      BRep_Builder().Add(shape, ShellOf(lump.faces));
    };
    for (const auto& [number, lump] : lumps)
      if (lump.volume > 0) add(number, lump);
    for (const auto& [number, cavity] : lumps) {
      if (cavity.volume > 0) continue;
      const Lump* around = nullptr;
      size_t solid = 0;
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

  const Outline& outline_;
  const ExactGeometry& geometry_;
  const double resolution_;
  std::map<uint32_t, TopoDS_Vertex> vertices_;
  std::vector<std::vector<Use>> uses_;  // of edges, by faces
  Groups lumps_;                        // of faces
  bool is_closed_ = true;
};

// Splines often reach far beyond their faces, and there beyond all sense.
void CutSurface(const TopoDS_Face& face) {
  constexpr double kMargin = 0.1;  // of what the face uses
  const Handle(Geom_Surface) whole = BRep_Tool::Surface(face);
  const auto offset = Handle(Geom_OffsetSurface)::DownCast(whole);
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(offset.IsNull() ? whole : offset->BasisSurface());
  if (spline.IsNull() || spline->IsUPeriodic() || spline->IsVPeriodic()) return;
  double used[4], all[4];
  BRepTools::UVBounds(face, used[0], used[1], used[2], used[3]);
  spline->Bounds(all[0], all[1], all[2], all[3]);
  for (const int i : {0, 2}) {
    const double more = kMargin * (used[i + 1] - used[i]);
    used[i] = std::max(used[i] - more, all[i]), used[i + 1] = std::min(used[i + 1] + more, all[i + 1]);
    if (!(used[i] < used[i + 1])) return;
  }
  spline->Segment(used[0], used[1], used[2], used[3]);
  if (!offset.IsNull()) offset->SetBasisSurface(spline, true);
}

}  // namespace

TopoDS_Shape Finished(const std::vector<TopoDS_Shape>& parts, double uncertainty) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Shape& part : parts) {
    std::vector<BodyFinisher::Problem> problems;
    const CompleteBody body = Complete(part, uncertainty, {}, &problems);
    if (!problems.empty()) throw Unreadable{problems[0].why};
    for (TopExp_Explorer face(body.shape, TopAbs_FACE); face.More(); face.Next())
      CutSurface(TopoDS::Face(face.Current()));
    if (parts.size() == 1) return body.shape;
    BRep_Builder().Add(all, body.shape);
  }
  return all;
}

void CheckAreas(const Outline& outline, const std::vector<TopoDS_Face>& faces) {
  constexpr double kCoarsest = 0.3, kSmallest = 1e-3;
  double all = 0;
  std::vector<double> drawn;
  for (const Outline::Face& face : outline.faces) {
    double area = 0;
    for (const auto& [a, b, c] : face.triangles) {
      const gp_XYZ& corner = outline.points[a];
      area += (outline.points[b] - corner).Crossed(outline.points[c] - corner).Modulus() / 2;
    }
    drawn.push_back(area), all += area;
  }
  for (size_t i = 0; i < faces.size(); ++i) {
    GProp_GProps exact;
    BRepGProp::SurfaceProperties(faces[i], exact);
    if (std::abs(exact.Mass() - drawn[i]) > kCoarsest * drawn[i] + kSmallest * all)
      throw Unreadable{"face that is larger than its triangles"};
  }
}

OutlinedBody MakeOutlinedBody(const Outline& outline, const ExactGeometry& geometry) {
  return Maker(outline, geometry).Make();
}

}  // namespace kvn::kernel::catia

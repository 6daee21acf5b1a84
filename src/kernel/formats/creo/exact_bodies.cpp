/*
 * Builds the solids and quilts of a part from its exact surfaces and the edges between them. Make
 * goes in steps that rest on each other: surfaces that are stored, surfaces that follow from their
 * neighbours, edges, and then the faces of each body, sewn to a shell. A face that can't be built
 * exactly is filled with triangles between its borders, and is lost only if that fails too.
 * Surfaces are kept by the number of their face, edges and their curves by their place in the
 * topology.
 */
#include "kernel/formats/creo/exact_bodies.h"

#include <BRep_Builder.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <map>

#include "base/report.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/creo/exact_hidden_surface.h"
#include "kernel/formats/creo/exact_topology.h"
#include "kernel/formats/creo/triangle_faces.h"

namespace kvn::kernel::creo {
namespace {

class Bodies {
 public:
  // Both lengths are divided by the unit, but the tolerance stays at 1e-7 or above: a unit of 25.4
  // gives about 3.9e-7, while one of 1000 would give 1e-8 and is raised.
  Bodies(const Field& geometry, double unit, Allowance& allowance)
      : geometry_(geometry),
        allowance_(allowance),
        uncertainty_(0.01 / unit),
        tolerance_(std::max(1e-5 / unit, 1e-7)),
        topology_(ReadTopology(geometry, losses_)) {
    BRep_Builder().MakeCompound(made_.all);
  }

  // Works only once, as it empties borders on its way and gives the result away.
  PartBodies Make(const std::unordered_set<int>& marked_edges) {
    for (const ExactFace& face : topology_.faces)
      if (face.surface && !surfaces_.contains(face.number)) inexact_.Try([&] { AddSurface(face); });
    // Only after all stored surfaces, as these tell where the borders of the hidden ones lie in
    // space. One found here can help those after it.
    for (const ExactFace& face : topology_.faces)
      if (!face.surface && !surfaces_.contains(face.number)) inexact_.Try([&] { AddHiddenSurface(face); });
    MakeEdges();
    if (!marked_edges.empty()) MarkEdges(marked_edges);
    NoteFeatures();
    // False sorts before true, so the solids come first, then the quilts, each by number.
    std::map<std::pair<bool, int>, std::vector<const ExactFace*>> bodies;
    for (const ExactFace& face : topology_.faces) bodies[{!face.is_solid, face.body}].push_back(&face);
    for (const auto& entry : bodies) losses_.Try([&] { AddBody(entry.second, !entry.first.first); });
    for (const Field quilt : geometry_["new_faceted_qlt_array"])
      losses_.Try([&] { BRep_Builder().Add(made_.all, FaceOfTriangles(quilt)); });
    losses_.ReportAs("Faces");
    if (triangles_ > 0)
      Report(Severity::Warning,
             "Faces that are built of triangles only: " + std::to_string(triangles_) + " (" + inexact_.why() + ")");
    return std::move(made_);
  }

 private:
  const ExactSurface* SurfaceAt(int face) const {
    const auto surface = surfaces_.find(face);
    return surface == surfaces_.end() ? nullptr : &surface->second;
  }

  // Little can tell of many poles.
  void AddSurface(const ExactFace& face) {
    const ExactSurface made = SurfaceOf(face.surface, face.part);
    if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(made.geometry); !spline.IsNull())
      if (!allowance_.Take(sizeof(gp_Pnt) * spline->NbUPoles() * spline->NbVPoles()))
        throw Unreadable{"surfaces with too many points"};
    // Reached only if the allowance suffices; a refused surface counts as missing, and its face
    // goes on to the triangles.
    surfaces_[face.number] = made;
  }

  // In space, the surfaces beside it tell them too.
  std::vector<std::vector<BorderPoint>> BordersOf(const ExactFace& face) const {
    std::vector<std::vector<BorderPoint>> borders;
    for (const ExactBorder& border : face.borders) {
      std::vector<BorderPoint>& points = borders.emplace_back();
      for (const EdgeUse& use : border.uses) {
        const ExactEdge& edge = topology_.edges[use.edge];
        const int own = edge.faces[0] == face.number ? 0 : 1, other = 1 - own;
        // The surface across the edge comes first, as a hidden one has none of its own yet. An
        // edge with neither adds no points.
        const int side = SurfaceAt(edge.faces[other]) ? other : own;
        const ExactSurface* const surface = SurfaceAt(edge.faces[side]);
        if (!surface) continue;
        const size_t first = points.size();
        for (const EdgePoint& point : edge.points)
          points.push_back(
              {{point.uv[own].X(), point.uv[own].Y()}, surface->At(point.uv[side].X(), point.uv[side].Y()).XYZ()});
        // Turns only the points of this edge, not those that the border had before.
        if (use.is_reversed) std::reverse(points.begin() + first, points.end());
      }
    }
    return borders;
  }

  void AddHiddenSurface(const ExactFace& face) {
    std::vector<BorderPoint> points;
    for (const std::vector<BorderPoint>& border : BordersOf(face))
      points.insert(points.end(), border.begin(), border.end());
    surfaces_[face.number] = HiddenSurface(points, uncertainty_);
  }

  void MakeEdges() {
    std::vector<EdgeCurve> curves(topology_.edges.size());
    std::vector<bool> is_wanted(curves.size()), is_point(curves.size());
    curves_.resize(curves.size());
    for (const ExactFace& face : topology_.faces)
      for (const ExactBorder& border : face.borders)
        for (const EdgeUse& use : border.uses) is_wanted[use.edge] = true;
    for (size_t i = 0; i < curves.size(); ++i) {
      if (!is_wanted[i]) continue;
      const ExactEdge& edge = topology_.edges[i];
      Losses later;  // what fails here is lost with its face
      later.Try([&] {
        const ExactCurve made =
            CurveBetween({SurfaceAt(edge.faces[0]), SurfaceAt(edge.faces[1])}, edge.points, tolerance_);
        curves[i] = made.curve, curves_[i] = made;
        // A curve that is null without a failure means that the edge is a single point. One that
        // failed isn't marked so; it stays in its border.
        is_point[i] = made.curve.curve.IsNull();
      });
    }
    std::vector<std::vector<EdgeUse>> loops;
    for (ExactFace& face : topology_.faces)
      for (ExactBorder& border : face.borders) {
        // Points can't be edges of a loop. A border of nothing else becomes empty, and FaceOf
        // leaves it out.
        std::erase_if(border.uses, [&](const EdgeUse& use) { return is_point[use.edge]; });
        if (!border.uses.empty()) loops.push_back(border.uses);
      }
    // All loops at once, so that neighbouring faces get the same edges.
    edges_ = JoinedEdges(curves, loops);
  }

  // Two places tell where a marked edge runs: its start and its next point. With only two points,
  // the second would be the far end, so the middle between them serves: (0, 0) and (4, 2) give (2,
  // 1) on the surface.
  void MarkEdges(const std::unordered_set<int>& marked) {
    for (const ExactEdge& edge : topology_.edges) {
      if (!marked.contains(edge.number) || edge.points.size() < 2) continue;
      const int side = SurfaceAt(edge.faces[0]) ? 0 : 1;
      const ExactSurface* const surface = SurfaceAt(edge.faces[side]);
      if (!surface) continue;
      const auto at = [&](const gp_XY& uv) { return surface->At(uv.X(), uv.Y()); };
      const gp_XY first = edge.points[0].uv[side].XY(), next = edge.points[1].uv[side].XY();
      const bool is_straight = edge.points.size() == 2;
      made_.edges.try_emplace(
          edge.number,
          MarkedEdge{at(first), at(is_straight ? (first + next) / 2 : next), {edge.faces[0], edge.faces[1]}});
    }
  }

  void NoteFeatures() {
    for (const ExactFace& face : topology_.faces) {
      std::vector<int>& made = made_.features[face.feature];
      // Leaves out a number that comes twice in a row.
      if (made.empty() || made.back() != face.number) made.push_back(face.number);
    }
  }

  TopoDS_Face FaceOf(const ExactFace& face) {
    const ExactSurface* const surface = SurfaceAt(face.number);
    if (!surface) throw Unreadable{"face without a surface"};
    std::vector<RawLoop> loops;
    for (const ExactBorder& border : face.borders) {
      if (border.uses.empty()) continue;
      loops.push_back(LoopOf(border.uses, edges_));
      loops.back().reversed = true;
    }
    const TopoDS_Face made =
        face_maker_.Make(surface->geometry, std::move(loops), face.follows_normal != surface->IsTurned());
    for (const ExactBorder& border : face.borders)
      for (const EdgeUse& use : border.uses) {
        const auto& [first, second] = topology_.edges[use.edge].faces;
        const Handle(Geom2d_Curve)& flat = curves_[use.edge].flat[first == face.number ? 0 : 1];
        // An edge with this face on both sides gets no flat curve, since a single one can't stand
        // for both.
        if (first != second && !flat.IsNull()) BRep_Builder().UpdateEdge(edges_[use.edge], flat, made, tolerance_);
      }
    return made;
  }

  void AddTriangles(const ExactFace& face, PartBody& body) {
    if (const ExactSurface* const surface = SurfaceAt(face.number); surface && surface->HasRounds())
      throw Unreadable{"border that jumps between rounds"};  // nobody knows what is inside
    std::vector<std::vector<BorderPoint>> borders = BordersOf(face);
    size_t points = 0;
    for (const std::vector<BorderPoint>& border : borders) points += border.size();
    // The work grows with the square of the points, and all faces share one limit: two with 10,000
    // points each take 200 of the 250 million, and a third is refused.
    if (points * points > work_left_) throw Unreadable{"borders with too many points"};
    work_left_ -= points * points;
    if (face.follows_normal) std::ranges::for_each(borders, std::ranges::reverse);  // it lay to their right
    const TopoDS_Face made = MeshBetween(borders, !face.follows_normal);
    BRep_Builder().Add(made_.all, made);
    body.shapes.push_back(made);
    made_.faces[face.number].push_back(made);
    ++triangles_;
  }

  // How far the surfaces are apart along the edges between them.
  double WidestGap(const std::vector<const ExactFace*>& faces) const {
    // Never less than the uncertainty, even if all edges fit better.
    double widest = uncertainty_;
    for (const ExactFace* const face : faces)
      for (const ExactBorder& border : face->borders)
        for (const EdgeUse& use : border.uses) widest = std::max(widest, curves_[use.edge].gap);
    return widest;
  }

  void AddBody(const std::vector<const ExactFace*>& faces, bool is_solid) {
    BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    std::vector<std::pair<int, TopoDS_Face>> shapes;
    const int number = faces[0]->body;
    const auto maker = topology_.makers.find(number);
    PartBody& body = made_.bodies.emplace_back();
    body.element = {is_solid ? ElementType::Body : ElementType::Quilt, number};
    if (!is_solid && maker != topology_.makers.end()) body.maker = {ElementType::Feature, maker->second};
    for (const ExactFace* const face : faces) {
      const auto add = [&] {
        // FaceOf throws before anything is added, so a failed face leaves neither the list nor the
        // shell half done.
        shapes.emplace_back(face->number, FaceOf(*face));
        builder.Add(shell, shapes.back().second);
      };
      if (!inexact_.Try(add)) losses_.Try([&] { AddTriangles(*face, body); });
    }
    // With triangles only there is nothing to sew; they are in the result already.
    if (shapes.empty()) return;
    const CompleteBody whole = Complete(is_solid ? TopoDS_Shape(MakeSolid({shell})) : shell, WidestGap(faces));
    builder.Add(made_.all, whole.shape);
    body.shapes.push_back(whole.shape);
    for (const auto& [surface, face] : shapes)
      for (const TopoDS_Face& now : whole.FacesFor(face)) made_.faces[surface].push_back(now);
  }

  Losses losses_, inexact_;         // the latter may still have triangles
  int triangles_ = 0;               // faces that have no more than these
  size_t work_left_ = 250'000'000;  // for them
  const Field geometry_;
  Allowance& allowance_;
  const double uncertainty_, tolerance_;
  // Has to come after the losses, which the constructor hands to ReadTopology.
  ExactTopology topology_;
  std::map<int, ExactSurface> surfaces_;  // by the number of their faces
  std::vector<TopoDS_Edge> edges_;        // null where there is no curve
  std::vector<ExactCurve> curves_;        // of the edges
  FaceMaker face_maker_;
  PartBodies made_;
};

}  // namespace

PartBodies ReadBodies(const Sections& sections, double unit, const std::unordered_set<int>& marked_edges) {
  // Has to live as long as Bodies works, whose fields refer to it.
  const Data geometry(sections.Content("VisibGeom"), sections.allowance());
  return Bodies(geometry["Sld_VisGeom"]["active_geom"], unit, sections.allowance()).Make(marked_edges);
}

}  // namespace kvn::kernel::creo

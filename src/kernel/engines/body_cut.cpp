/*
 * Cuts an exact body by planes and keeps what lies behind them. A copy of the body is read through
 * its mesh: nodes sort the faces into gone, untouched and met, and the triangles of met faces
 * yield border uses and directed steps of the section. Edges are cut next, then faces are built
 * again from edge pieces and section curves, closed bodies get lids, and shells and solids are put
 * together. The order is fixed, since cutting edges needs the section ends of all met faces, and
 * rebuilding needs the pieces of edges.
 */
#include "kernel/engines/body_cut.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepTools_Modification.hxx>
#include <BRepTools_Modifier.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

#include "base/groups.h"
#include "kernel/bodies/body_finisher.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/engines/cut_edges.h"
#include "kernel/engines/cut_lids.h"
#include "kernel/engines/face_integral.h"
#include "kernel/engines/polygons.h"
#include "kernel/engines/section_curve.h"
#include "kernel/engines/surface_foot.h"
#include "kernel/geometry/occt.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// Makes copies whose curves and surfaces stand where the body does: whoever completes faces wants no locations.
class UnplacedCopy : public BRepTools_Modification {
 public:
  bool NewSurface(const TopoDS_Face& face, Handle(Geom_Surface)& surface, TopLoc_Location& place, double& tolerance,
                  bool& turns_wires, bool& turns_face) override {
    // BRep_Tool gives the surface already moved by the location of the face, so an empty place
    // goes with it; passing the old location on would move it twice. The curves below are treated
    // alike.
    surface = BRep_Tool::Surface(face), place = {}, tolerance = BRep_Tool::Tolerance(face);
    turns_wires = turns_face = false;
    return !surface.IsNull();
  }
  bool NewCurve(const TopoDS_Edge& edge, Handle(Geom_Curve)& curve, TopLoc_Location& place,
                double& tolerance) override {
    double first, last;
    curve = BRep_Tool::Curve(edge, first, last), place = {}, tolerance = BRep_Tool::Tolerance(edge);
    return true;
  }
  bool NewPoint(const TopoDS_Vertex& vertex, gp_Pnt& point, double& tolerance) override {
    point = BRep_Tool::Pnt(vertex), tolerance = BRep_Tool::Tolerance(vertex);
    return true;
  }
  bool NewCurve2d(const TopoDS_Edge& edge, const TopoDS_Face& face, const TopoDS_Edge&, const TopoDS_Face&,
                  Handle(Geom2d_Curve)& curve, double& tolerance) override {
    double first, last;
    curve = BRep_Tool::CurveOnSurface(edge, face, first, last), tolerance = BRep_Tool::Tolerance(edge);
    return !curve.IsNull();
  }
  bool NewParameter(const TopoDS_Vertex&, const TopoDS_Edge&, double&, double&) override { return false; }
  GeomAbs_Shape Continuity(const TopoDS_Edge& edge, const TopoDS_Face& one, const TopoDS_Face& other,
                           const TopoDS_Edge&, const TopoDS_Face&, const TopoDS_Face&) override {
    return BRep_Tool::Continuity(edge, one, other);
  }
};

using enum CutSide;

// The mesh decides everything that has to agree: what lies on which side, which edges are cut, how what is left of a face
// hangs together. Curves and surfaces only say where exactly. A node in the plane counts as gone.
class BodyCut {
 public:
  BodyCut(const BrepData& body, const PartMesh& mesh, const CutPlanes& planes);
  TopoDS_Shape Run(BRepTools_History& history);

 private:
  enum class State : uint8_t { Gone, Stays, Met };

  struct SideUse {
    uint32_t edge, from, to;
    size_t triangle;
  };
  struct PlaceOnFace {
    Vec3 point;
    Vec2 uv;
  };
  struct Step {  // across one triangle, with the material on the left
    // A Meeting names the two mesh nodes between which the plane passes, or one node twice when
    // that node itself lies in the plane. Steps are chained by comparing these names, not
    // coordinates.
    Meeting from, to;
    PlaceOnFace start, end;
    size_t triangle, plane;
  };
  // What the mesh tells of a face that the plane meets.
  struct MetFace {
    std::vector<SideUse> uses;
    std::vector<Step> steps;
    Groups parts;  // its triangles
  };

  PlaceOnFace PlaceOf(const MeshTriangle& t, int from, int to) const;
  void FindSeams();
  void SortFaces();
  uint32_t BorderBetween(uint32_t a, uint32_t b) const;  // kNoIndex for none, and for seams
  bool IsOnBorder(const Meeting& m) const;
  void Read(uint32_t face);
  TopoDS_Edge MakeStretch(uint32_t face, std::vector<Step> steps);
  void AddCorners(uint32_t face);
  void Rebuild(uint32_t face);
  void CheckAgainstMesh(uint32_t face) const;
  // What stays of a solid, or of a shell or face that belongs to none: a shell for each set of faces that hangs together.
  struct Rest {
    bool is_solid;
    std::vector<TopoDS_Shape> with_lid, others;
    std::vector<TopoDS_Shape> All() const {
      std::vector<TopoDS_Shape> all = with_lid;
      all.insert(all.end(), others.begin(), others.end());
      return all;
    }
  };
  Rest RestOf(const TopoDS_Shape& owner) const;

  const CutMesh cut_;
  const PartMesh& mesh_;
  TopoDS_Shape shape_, copy_;
  // OCCT's maps count from 1, so the face or edge with number n has index n + 1 here, while the
  // vectors below are indexed by n itself. The maps compare shapes without regard to orientation.
  TopTools_IndexedMapOfShape old_edges_, edges_, faces_;  // the last two of the copy; edges are FORWARD
  std::vector<TopoDS_Face> old_faces_;
  std::vector<State> states_;                     // of the faces
  std::vector<std::vector<uint32_t>> triangles_;  // likewise
  std::vector<MetFace> met_;                      // likewise
  std::vector<std::vector<TopoDS_Face>> rest_;    // likewise
  std::vector<std::vector<uint32_t>> faces_at_;   // each edge
  std::vector<bool> is_seam_, is_border_;         // of the edges; of the nodes
  std::set<Meeting> ends_;                        // of sections of faces, on edges
  std::optional<EdgeCutter> cutter_;
};

BodyCut::BodyCut(const BrepData& body, const PartMesh& mesh, const CutPlanes& planes)
    : cut_(mesh, planes), mesh_(cut_.mesh()), shape_(ShapeOf(body)), old_faces_(FacesOf(body)) {
  // Completing faces changes their edges, and the body may share its shape with others.
  BRepTools_Modifier copy(shape_, new UnplacedCopy);
  if (!copy.IsDone()) throw GeometryError("a body can't be copied");
  copy_ = copy.ModifiedShape(shape_);
  // Copies go in by the order of the originals, so that numbers from the mesh fit both. A shape
  // that occurs twice would be added once and shift all later ones, which the comparison of counts
  // below finds out.
  for (const TopoDS_Face& face : old_faces_) faces_.Add(copy.ModifiedShape(face).Oriented(face.Orientation()));
  old_edges_ = MapOf(body)->edges;
  for (int i = 1; i <= old_edges_.Extent(); ++i) edges_.Add(copy.ModifiedShape(old_edges_(i)).Oriented(TopAbs_FORWARD));
  if (edges_.Extent() != old_edges_.Extent() || faces_.Extent() != int(old_faces_.size()) ||
      mesh.face_count != old_faces_.size())
    throw GeometryError("a mesh doesn't fit its body");
  cutter_.emplace(cut_, edges_);
}

void BodyCut::FindSeams() {
  faces_at_.resize(edges_.Extent()), is_seam_.resize(edges_.Extent());
  for (uint32_t face = 0; face < mesh_.face_count; ++face)
    for (TopExp_Explorer edge(faces_(int(face) + 1), TopAbs_EDGE); edge.More(); edge.Next()) {
      // The explorer comes by an edge once for each use, so an edge met again in the same face is
      // its seam. On a full cylinder the straight edge is found twice and each circle once.
      const int number = edges_.FindIndex(edge.Current());
      if (number == 0) continue;
      std::vector<uint32_t>& faces = faces_at_[number - 1];
      if (std::ranges::find(faces, face) != faces.end()) is_seam_[number - 1] = true;
      else faces.push_back(face);
    }
  is_border_.resize(mesh_.points.size());
  for (const MeshEdge& edge : mesh_.edges)
    if (!is_seam_[edge.edge]) is_border_[edge.points[0]] = is_border_[edge.points[1]] = true;
}

void BodyCut::SortFaces() {
  triangles_.resize(mesh_.face_count);
  for (uint32_t i = 0; i < mesh_.triangles.size(); ++i) triangles_[mesh_.triangles[i].face].push_back(i);
  for (uint32_t face = 0; face < mesh_.face_count; ++face) {
    bool has[3] = {};  // behind, within, before
    for (const uint32_t i : triangles_[face])
      for (const uint32_t node : mesh_.triangles[i].points) has[size_t(cut_.SideOf(node))] = true;
    // With no triangles only the vertices can tell. A vertex in the plane counts as before it, so
    // such a face stays only when all its vertices lie behind, and is gone when none does.
    if (triangles_[face].empty()) {  // thinner than the mesh
      for (TopExp_Explorer vertex(faces_(int(face) + 1), TopAbs_VERTEX); vertex.More(); vertex.Next())
        has[cut_.planes().Height(ToVec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ())) < 0 ? 0 : 2] = true;
      if (has[0] && has[2]) throw GeometryError("a face without triangles is cut");
    }
    const bool has_lid =
        !has[0] && std::ranges::any_of(triangles_[face], [&](uint32_t i) { return cut_.IsLid(mesh_.triangles[i]); });
    // The sum counts the kinds of nodes. Nodes behind and within give 1 + 1 = 2, so the face is
    // met although none of its nodes is before the plane; a lid with all nodes within gives 1 and
    // stays whole.
    if (!has[0] && !has_lid) states_.push_back(State::Gone);
    else states_.push_back(has[1] + has[0] + has[2] > 1 ? State::Met : State::Stays);
  }
}

uint32_t BodyCut::BorderBetween(uint32_t a, uint32_t b) const {
  const uint32_t edge = mesh_.EdgeBetween(a, b);
  return edge != kNoIndex && is_seam_[edge] ? kNoIndex : edge;
}

bool BodyCut::IsOnBorder(const Meeting& m) const {
  return m.first == m.second ? is_border_[m.first] : BorderBetween(m.first, m.second) != kNoIndex;
}

// Where the plane meets the side from one corner of a triangle to another, which is gone.
BodyCut::PlaceOnFace BodyCut::PlaceOf(const MeshTriangle& t, int from, int to) const {
  const uint32_t a = t.points[from], b = t.points[to];
  const double share = cut_.ShareBetween(a, b);
  return {mesh_.points[a] + (mesh_.points[b] - mesh_.points[a]) * share, t.uv[from] + (t.uv[to] - t.uv[from]) * share};
}

void BodyCut::Read(uint32_t face) {
  MetFace& met = met_[face];
  const std::vector<uint32_t>& triangles = triangles_[face];
  met.parts = Groups(triangles.size());
  struct Known {  // a line within the face that a triangle has reached
    size_t triangle;
    std::optional<Step> step;  // where it lies in the plane
  };
  ByMeeting<Known> known;
  for (size_t i = 0; i < triangles.size(); ++i) {
    const MeshTriangle& t = mesh_.triangles[triangles[i]];
    const auto stays = [&](int k) { return cut_.SideOf(t.points[k]) == Behind; };
    const int count = stays(0) + stays(1) + stays(2);
    if (count == 0 && !cut_.IsLid(t)) continue;
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      const uint32_t a = t.points[k], b = t.points[next];
      const bool is_within = cut_.SideOf(a) == Within && cut_.SideOf(b) == Within;
      // Left out are sides that have shrunk to one node and sides of which nothing stays. A side
      // that lies in the plane does count, since the border or section may run along it.
      if (a == b || (!stays(k) && !stays(next) && !is_within)) continue;
      if (const uint32_t edge = BorderBetween(a, b); edge != kNoIndex) {
        met.uses.push_back({edge, a, b, i});
        continue;
      }
      std::optional<Step> step;
      if (is_within)
        step = Step{{a, a}, {b, b}, {mesh_.points[a], t.uv[k]}, {mesh_.points[b], t.uv[next]}, i, cut_.PlaneOf(t)};
      // The first triangle to reach a line inside the face leaves its step here. A second one
      // joins both into one part and withdraws the step, as material on both sides makes the line
      // no border. Seams come this way too, so a face stays connected across its seam.
      if (const auto [other, is_new] = known.try_emplace(CutMesh::Sorted(a, b), Known{i, step}); !is_new)
        met.parts.Join(i, other->second.triangle), other->second.step.reset();
    }
    for (int k = 0; k < 3 && count < 3; ++k) {  // the corner where the way out begins
      const int next = (k + 1) % 3, last = (k + 2) % 3;
      if (!stays(k) || stays(next)) continue;
      // With corner 0 alone behind, the step goes from side 0-1 to side 0-2; with 0 and 2 behind,
      // k is 0 again and it goes from side 0-1 to side 2-1. Either way one k of the three fits,
      // and what stays is on the left.
      const int into = stays(last) ? last : k, out_of = stays(last) ? next : last;
      const Step step{cut_.Between(t.points[k], t.points[next]),
                      cut_.Between(t.points[into], t.points[out_of]),
                      PlaceOf(t, k, next),
                      PlaceOf(t, into, out_of),
                      i,
                      cut_.PlaneOf(t)};
      // If both points are nodes in the plane, the step would repeat the side between them, which
      // was handled above, or have no length because both are the same node.
      const bool is_side = cut_.SideOf(t.points[next]) == Within && cut_.SideOf(t.points[out_of]) == Within;
      if (!is_side) met.steps.push_back(step);
    }
  }
  for (const auto& [line, reached] : known)
    if (reached.step) met.steps.push_back(*reached.step);
  for (const Step& step : met.steps)
    for (const Meeting& end : {step.from, step.to})
      if (IsOnBorder(end)) ends_.insert(end);
}

// --- faces

// Where two planes meet on a surface.
gp_Pnt PointOn(const BRepAdaptor_Surface& surface, const CutPlanes::Plane& a, const CutPlanes::Plane& b, Vec2 uv) {
  // Newton's method in u and v: each round solves the two linear equations for the heights above
  // both planes by Cramer's rule. With au = 2, av = 0, bu = 0, bv = 1 and heights 0.4 and 0.3, det
  // is 2 and uv moves by -0.2 and -0.3. It ends with both heights below 1e-9; after 20 rounds, or
  // when the equations are nearly dependent, it throws.
  gp_Pnt at;
  for (int i = 0; i < 20; ++i) {
    gp_Vec u, v;
    surface.D1(uv.x, uv.y, at, u, v);
    const Vec3 p = ToVec(at.XYZ()), du = ToVec(u.XYZ()), dv = ToVec(v.XYZ());
    const double au = Dot(du, a.normal), av = Dot(dv, a.normal), bu = Dot(du, b.normal), bv = Dot(dv, b.normal),
                 det = au * bv - av * bu, off_a = a.Height(p), off_b = b.Height(p);
    if (std::max(std::abs(off_a), std::abs(off_b)) < 1e-9) return at;
    if (std::abs(det) < 1e-12 * (std::abs(au * bv) + std::abs(av * bu))) break;
    uv = uv - Vec2{(off_a * bv - off_b * av) / det, (off_b * au - off_a * bu) / det};
  }
  throw GeometryError("a corner of a cut can't be found on a face");
}

// Where the section of a face goes on in another plane, or comes by the tip of a cone.
void BodyCut::AddCorners(uint32_t face) {
  const BRepAdaptor_Surface surface(old_faces_[face], false);
  ByMeeting<size_t> arriving;  // in which plane
  for (const Step& step : met_[face].steps) arriving[step.to] = step.plane;
  for (const Step& step : met_[face].steps) {
    const auto before = arriving.find(step.from);
    // Steps that none precedes and points that already have a vertex are left alone. A vertex
    // added here makes Rebuild end the stretch, so that a stretch lies in one plane and doesn't
    // run through a tip.
    if (before == arriving.end() || cutter_->vertices.contains(step.from)) continue;
    const auto& planes = cut_.planes().planes;
    if (const gp_Pnt at = ToPnt(step.start.point); IsTip(surface, at, 2 * mesh_.precision))
      cutter_->vertices[step.from] = MakeVertex(surface.Cone().Apex());
    else if (before->second != step.plane)
      cutter_->vertices[step.from] =
          MakeVertex(PointOn(surface, planes[step.plane], planes[before->second], step.start.uv));
  }
}

// Along the plane, over one face.
TopoDS_Edge BodyCut::MakeStretch(uint32_t face, std::vector<Step> steps) {
  const TopoDS_Face& shape = old_faces_[face];
  const BRepAdaptor_Surface surface(shape, false);
  std::vector<WayPoint> places;
  // Each place has the uv by which the way arrives and the one by which it leaves. They differ at
  // a seam, for instance 2 pi and 0 on a cylinder, though the point is the same.
  for (size_t i = 0; i < steps.size(); ++i)
    places.push_back({steps[i].start.point, i > 0 ? steps[i - 1].end.uv : steps[i].start.uv, steps[i].start.uv});
  places.push_back({steps.back().end.point, steps.back().end.uv, steps.back().end.uv});
  const bool is_ring = steps.front().from == steps.back().to;
  TopoDS_Vertex ends[2];
  // A start without a vertex means a free ring, whose one vertex is placed below where its curve
  // begins. With a vertex at the start there has to be one at the end as well.
  if (const auto known = cutter_->vertices.find(steps.front().from); known != cutter_->vertices.end()) {
    const auto last = cutter_->vertices.find(steps.back().to);
    if (last == cutter_->vertices.end()) throw GeometryError("a section ends within a face");
    ends[0] = known->second, ends[1] = last->second;
  }
  for (const int i : {0, 1})
    if (!ends[i].IsNull()) (i ? places.back() : places.front()).point = ToVec(BRep_Tool::Pnt(ends[i]).XYZ());
  const Stretch stretch = StretchAlong(surface, PlnOf(cut_.planes().planes[steps[0].plane]), places, is_ring,
                                       ends[0].IsNull(), 4 * mesh_.sags[face] + 1e-6);
  if (stretch.curve.IsNull()) throw GeometryError("a section of a face can't be had");
  if (ends[0].IsNull()) ends[0] = ends[1] = MakeVertex(stretch.curve->Value(stretch.from));
  // The edge is built along its curve. If the curve was found against the way of the section, the
  // vertices are swapped and the edge is marked reversed, which keeps the material on the left.
  const TopoDS_Edge edge =
      MakeEdge(stretch.curve, stretch.from, stretch.to, ends[stretch.is_turned], ends[!stretch.is_turned]);
  return TopoDS::Edge(edge.Oriented(stretch.is_turned ? TopAbs_REVERSED : TopAbs_FORWARD));
}

void BodyCut::Rebuild(uint32_t face) {
  MetFace& met = met_[face];
  std::map<size_t, std::vector<TopoDS_Edge>> borders;  // of the parts
  std::set<std::tuple<size_t, const TopoDS_TShape*, TopAbs_Orientation>> known;
  for (const SideUse& use : met.uses) {
    // Many mesh sides can lie on one piece of an edge, so a piece is entered once for each part
    // and orientation. Orientation belongs to the key because a piece may border the same part
    // from both sides.
    const TopoDS_Edge edge = cutter_->PieceAt(use.edge, use.from, use.to);
    const size_t part = met.parts.Of(use.triangle);
    if (known.emplace(part, edge.TShape().get(), edge.Orientation()).second) borders[part].push_back(edge);
  }
  AddCorners(face);
  const auto is_end = [&](const Meeting& m) { return IsOnBorder(m) || cutter_->vertices.contains(m); };
  ByMeeting<std::vector<size_t>> starting;
  for (size_t i = 0; i < met.steps.size(); ++i) starting[met.steps[i].from].push_back(i);
  // Takes each step from the table as it goes, so none is used twice, and stops at an end or back
  // at its start. Sections that have an end must be followed first; otherwise one of them could be
  // begun in its middle and lose what comes before.
  const auto follow = [&](const Meeting& start) {
    std::vector<Step> steps;
    Meeting at = start;
    do {
      std::vector<size_t>& next = starting[at];
      if (next.empty()) throw GeometryError("the section of a face is open");
      steps.push_back(met.steps[next.back()]);
      next.pop_back();
      at = steps.back().to;
    } while (at != start && !is_end(at));
    const size_t part = met.parts.Of(steps[0].triangle);
    borders[part].push_back(MakeStretch(face, std::move(steps)));
  };
  for (const Step& step : met.steps)
    while (is_end(step.from) && !starting[step.from].empty()) follow(step.from);
  // A ring begins at the seam, if it comes by one.
  for (const bool at_seam : {true, false})
    for (const Step& step : met.steps)
      while ((!at_seam || mesh_.EdgeBetween(step.from.first, step.from.second) != kNoIndex) &&
             !starting[step.from].empty())
        follow(step.from);

  const TopoDS_Shape old = faces_(int(face) + 1);
  const bool is_reversed = old.Orientation() == TopAbs_REVERSED;
  // Each part becomes a face of its own: where a plane cuts off the base of a U, the two legs are
  // left as two faces on the same surface. Their orientation is that of the old face.
  for (auto& [part, edges] : borders) {
    std::vector<RawLoop> loops;
    for (std::vector<TopoDS_Edge>& loop : LoopsOf(std::move(edges)))
      loops.push_back({std::move(loop), {}, is_reversed});
    rest_[face].push_back(
        TopoDS::Face(MakeFace(BRep_Tool::Surface(TopoDS::Face(old)), loops).Oriented(old.Orientation())));
  }
}

// A face that was filled on the wrong side of its border is elsewhere than its mesh.
void BodyCut::CheckAgainstMesh(uint32_t face) const {
  constexpr double kShare = 0.05;
  MomentSum mesh, mesh_volume, exact, volume;
  double whole = 0;
  Box box;
  for (const uint32_t i : triangles_[face])
    for (const uint32_t node : mesh_.triangles[i].points) box.Extend(mesh_.points[node]);
  const Vec3 center = (box.min + box.max) * 0.5;
  const auto add = [&](Vec3 a, Vec3 b, Vec3 c) {
    const Vec3 area = Cross(b - a, c - a) * 0.5, middle = (a + b + c) * (1. / 3);
    mesh.mass += Length(area), mesh.first += middle * Length(area), mesh_volume.mass += Dot(area, middle) / 3;
  };
  for (const uint32_t i : triangles_[face]) {
    const MeshTriangle& t = mesh_.triangles[i];
    Polygon corners;
    for (const uint32_t node : t.points) corners.push_back(mesh_.points[node] - center);
    // The area of all triangles counts, even of those cut away, so that the room below doesn't
    // vanish when little of the face is left.
    whole += AreaAndCenter(corners).first;
    const CutPlanes::Plane& plane = cut_.planes().planes[cut_.PlaneOf(t)];
    if (std::ranges::none_of(t.points, [&](uint32_t node) { return cut_.SideOf(node) == Behind; })) {
      if (cut_.IsLid(t)) add(corners[0], corners[1], corners[2]);
      continue;
    }
    const Polygon rest = Clipped(corners, [&](Vec3 p) { return -plane.Height(p + center); });
    for (size_t k = 2; k < rest.size(); ++k) add(rest[0], rest[k - 1], rest[k]);
  }
  for (const TopoDS_Face& rest : rest_[face]) AddFace(rest, 4, center, exact, &volume);
  // For an area of 100, a sag of 0.01 and a diagonal of 15 the area may differ by 5 + 0.6 = 5.6,
  // and first moment and volume by 5.6 * 15 = 84.
  const double size = box.Diagonal(), room = kShare * whole + 4 * mesh_.sags[face] * size;
  if (std::abs(exact.mass - mesh.mass) > room || Length(exact.first - mesh.first) > room * size ||
      std::abs(volume.mass - mesh_volume.mass) > room * size)
    throw GeometryError("a cut face isn't where its mesh is");
}

// --- bodies

bool IsClosed(const TopoDS_Shape& owner) {
  TopExp_Explorer shells(owner, TopAbs_SHELL);
  while (shells.More() && !BRep_Tool::IsClosed(shells.Current())) shells.Next();
  return shells.More();
}

bool IsWithin(const TopoDS_Shape& shell, const TopoDS_Shape& solid) {
  BRepClass3d_SolidClassifier classifier(solid);
  // One vertex speaks for the whole shell, which holds as long as shells don't cross each other. A
  // vertex on the border of the solid doesn't count as within.
  classifier.Perform(BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(shell, TopAbs_VERTEX).Current())), 1e-7);
  return classifier.State() == TopAbs_IN;
}

// One solid for each shell that a lid closes. The others are hollows, or the plane has missed all of the solid.
std::vector<TopoDS_Shape> SolidsOf(const std::vector<TopoDS_Shape>& closed, const std::vector<TopoDS_Shape>& others) {
  if (closed.empty() && others.empty()) return {};
  if (closed.empty()) return {MakeSolid(others)};
  std::vector<TopoDS_Shape> solids;
  for (const TopoDS_Shape& shell : closed) solids.push_back(MakeSolid({shell}));
  for (const TopoDS_Shape& hollow : others) {
    auto around = solids.begin();
    if (solids.size() > 1)
      around = std::ranges::find_if(solids, [&](const auto& one) { return IsWithin(hollow, one); });
    if (around == solids.end()) solids.push_back(MakeSolid({hollow}));
    else BRep_Builder().Add(*around, hollow);
  }
  return solids;
}

BodyCut::Rest BodyCut::RestOf(const TopoDS_Shape& owner) const {
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer old(owner, TopAbs_FACE); old.More(); old.Next()) {
    const int number = faces_.FindIndex(old.Current());
    if (number == 0) throw GeometryError("a body has a face twice");
    faces.insert(faces.end(), rest_[number - 1].begin(), rest_[number - 1].end());
  }
  if (owner.ShapeType() == TopAbs_FACE) return {false, {}, {faces.begin(), faces.end()}};
  const bool is_closed = IsClosed(owner);
  const size_t first_lid = faces.size();
  if (is_closed) AddLids(cut_.planes(), mesh_.precision, faces);
  Groups groups(faces.size());
  // Faces hang together when they share an edge, told by its TShape, which is why neighbours must
  // be given the same piece of a cut edge rather than equal ones.
  std::unordered_map<const TopoDS_TShape*, size_t> face_of;
  for (size_t i = 0; i < faces.size(); ++i)
    for (TopExp_Explorer edge(faces[i], TopAbs_EDGE); edge.More(); edge.Next())
      if (const auto [known, is_new] = face_of.try_emplace(edge.Current().TShape().get(), i); !is_new)
        groups.Join(i, known->second);
  std::map<size_t, std::vector<TopoDS_Face>> sets;
  std::set<size_t> with_lid;
  for (size_t i = 0; i < faces.size(); ++i) {
    sets[groups.Of(i)].push_back(faces[i]);
    if (i >= first_lid) with_lid.insert(groups.Of(i));
  }
  Rest rest{owner.ShapeType() == TopAbs_SOLID, {}, {}};
  BRep_Builder builder;
  for (const auto& [group, set] : sets) {
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    for (const TopoDS_Face& face : set) builder.Add(shell, face);
    // Only a mark of what is expected here; Run compares it with the real edges after finishing.
    shell.Closed(is_closed);
    (with_lid.contains(group) ? rest.with_lid : rest.others).push_back(shell);
  }
  return rest;
}

TopoDS_Shape BodyCut::Run(BRepTools_History& history) {
  FindSeams();
  SortFaces();
  met_.resize(mesh_.face_count), rest_.resize(mesh_.face_count);
  for (uint32_t face = 0; face < mesh_.face_count; ++face)
    if (states_[face] == State::Met) Read(face);
  // All met faces have to be read by now, because ends_ tells the cutter where sections reach
  // edges. Faces read further down have no nodes on different sides, and are read because an edge
  // of theirs was cut.
  cutter_->Cut(is_seam_, ends_);
  std::vector<bool> is_changed(mesh_.face_count);
  for (uint32_t edge = 0; edge < faces_at_.size(); ++edge) {
    if (cutter_->IsCut(edge))
      for (const uint32_t face : faces_at_[edge]) is_changed[face] = true;
  }
  TopTools_MapOfShape complete;
  for (uint32_t face = 0; face < mesh_.face_count; ++face) {
    if (states_[face] == State::Gone) continue;
    if (is_changed[face] && states_[face] == State::Stays) Read(face);
    // A met face may have neither a section nor a cut edge, for instance when the plane only
    // touches it; it is then taken over as it is, like one that stays. The finisher is told of
    // such faces by complete, and CheckAgainstMesh leaves them out.
    if (is_changed[face] || !met_[face].steps.empty()) Rebuild(face);
    else rest_[face].push_back(TopoDS::Face(faces_(int(face) + 1))), complete.Add(faces_(int(face) + 1));
  }
  std::vector<Rest> parts;
  for (TopExp_Explorer solid(copy_, TopAbs_SOLID); solid.More(); solid.Next()) parts.push_back(RestOf(solid.Current()));
  for (TopExp_Explorer shell(copy_, TopAbs_SHELL, TopAbs_SOLID); shell.More(); shell.Next())
    parts.push_back(RestOf(shell.Current()));
  for (TopExp_Explorer face(copy_, TopAbs_FACE, TopAbs_SHELL); face.More(); face.Next())
    parts.push_back(RestOf(face.Current()));
  std::vector<TopoDS_Shape> raw, bodies;
  for (const Rest& rest : parts) std::ranges::copy(rest.All(), std::back_inserter(raw));
  // Nothing stays: the null shape tells the caller so, and this cut adds nothing to the history.
  if (raw.empty()) return {};
  const TopoDS_Shape all = CompoundOf(raw);
  BodyFinisher finisher(1e-3);
  // Everything is finished as one compound, so that shared edges are seen together. The results
  // are read from parts and rest_ afterwards, which works because they share their TShapes with
  // the compound.
  if (const auto problems = finisher.Finish(all, complete); !problems.empty()) throw GeometryError(problems[0].why);
  // Closed() is the mark that RestOf set, while BRep_Tool::IsClosed looks at the edges of a shell;
  // a gap between a lid and its neighbours shows as a difference between the two.
  for (TopExp_Explorer shell(all, TopAbs_SHELL); shell.More(); shell.Next())
    if (shell.Current().Closed() && !BRep_Tool::IsClosed(shell.Current()))
      throw GeometryError("a cut body doesn't close");
  for (uint32_t face = 0; face < mesh_.face_count; ++face) {
    if (!rest_[face].empty() && !complete.Contains(rest_[face][0])) CheckAgainstMesh(face);
    for (const TopoDS_Face& rest : rest_[face]) history.AddModified(old_faces_[face], rest);
    if (rest_[face].empty()) history.Remove(old_faces_[face]);
  }
  for (uint32_t edge = 0; edge < faces_at_.size(); ++edge) {
    const TopoDS_Shape old = old_edges_(int(edge) + 1);
    if (!cutter_->IsCut(edge)) history.AddModified(old, edges_(int(edge) + 1));
    else
      for (const TopoDS_Edge& piece : cutter_->PiecesOf(edge)) history.AddModified(old, piece);
  }
  for (const Rest& rest : parts) {
    const std::vector<TopoDS_Shape> own = rest.is_solid ? SolidsOf(rest.with_lid, rest.others) : rest.All();
    bodies.insert(bodies.end(), own.begin(), own.end());
  }
  return bodies.size() == 1 ? bodies[0] : CompoundOf(bodies);
}

}  // namespace

TopoDS_Shape CutByPlanes(const BrepData& body, const PartMesh& mesh, const CutPlanes& planes,
                         BRepTools_History& history) {
  // Run appends to the tables of its BodyCut, so each cut needs a new one.
  return BodyCut(body, mesh, planes).Run(history);
}

}  // namespace kvn::kernel

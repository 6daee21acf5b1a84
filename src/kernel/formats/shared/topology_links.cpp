/*
 * Finds what markups refer to, in both directions. PieceFinder fills in targets for the shapes
 * that were asked for, so all of them must be wanted before the search, and SetTarget comes last;
 * LinkToSubjects keeps this order. ShapeAt goes back from the indices of such a reference to the
 * face or edge. PiecesInSpace finds a piece by a point instead, where no shape is named.
 */
#include "kernel/formats/shared/topology_links.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/topology/shape.h"

namespace kvn::kernel {

void PieceFinder::Search(BrepModel& item) {
  BrepData& body = *item.brep;
  // The body as a whole is answered with the model itself, its faces and edges with references
  // into it. Here as below, the first find stays. The item must have a brep.
  if (const auto whole = pieces_.find(ShapeNotes::KeyOf(ShapeOf(body))); whole != pieces_.end() && !whole->second)
    whole->second = &item;
  const std::vector<TopoDS_Face> faces = FacesOf(body);
  for (uint32_t i = 0; i < faces.size(); ++i) {
    Note(faces[i], body, Kind::Face, {i});
    if (wants_edges_) SearchEdges(faces[i], i, body);
  }
}

void PieceFinder::Search(RepresentationItem& item, const TopoDS_Shape& shape) {
  // Pieces of a mesh have the whole item as their target; which face is meant is kept apart in
  // mesh_faces_ until SetTarget.
  const auto note = [&](const TopoDS_Shape& piece, std::optional<uint32_t> face) {
    const auto known = pieces_.find(ShapeNotes::KeyOf(piece));
    if (known == pieces_.end() || known->second) return;
    known->second = &item;
    if (face) mesh_faces_.emplace(known->first, *face);
  };
  note(shape, {});
  uint32_t index = 0;
  // The index counts on for faces that nobody wants too, as it is the place among all faces that
  // the explorer visits.
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) note(face.Current(), index++);
}

bool PieceFinder::SetTarget(const TopoDS_Shape& shape, MarkupLinkedItem& link) const {
  const auto face = mesh_faces_.find(ShapeNotes::KeyOf(shape));
  // The piece is set before it is known whether there is a target, so after a false the link
  // shouldn't be used.
  if (face != mesh_faces_.end()) link.mesh_piece = MarkupLinkedItem::Face, link.indices = {face->second};
  Object* const target = At(shape);
  return target && link.SetTarget(target);
}

void PieceFinder::SearchEdges(const TopoDS_Face& face, uint32_t face_index, BrepData& body) {
  const std::vector<TopoDS_Wire> loops = LoopsOf(face);
  for (uint32_t i = 0; i < loops.size(); ++i) {
    const std::vector<TopoDS_Edge> coedges = CoEdgesOf(loops[i], face);
    // An edge between two faces is met from both, and keeps the indices of the one that comes
    // first.
    for (uint32_t j = 0; j < coedges.size(); ++j) Note(coedges[j], body, Kind::Edge, {face_index, i, j});
  }
}

void PieceFinder::Note(const TopoDS_Shape& shape, BrepData& body, Kind kind, std::vector<uint32_t> indices) {
  const auto known = pieces_.find(ShapeNotes::KeyOf(shape));
  // Either nobody asked for this shape or it was found before; a reference is made only after this
  // check.
  if (known == pieces_.end() || known->second) return;
  auto piece = Make<ReferenceOnTopology>();
  piece->brep = &body;
  piece->item_kind = kind;
  piece->indices = std::move(indices);
  known->second = piece;
}

void LinkToSubjects(const std::vector<MarkupSubjects>& markups, const std::vector<Ref<RepresentationItem>>& items) {
  PieceFinder pieces;
  bool has_any = false;
  for (const auto& [markup, shapes] : markups)
    for (const TopoDS_Shape& shape : shapes) pieces.Want(shape), has_any = true;
  // Without wanted shapes no body is walked through, and items that have no brep are passed over.
  for (const auto& item : items)
    if (auto* const body = As<BrepModel>(item.get()); body && body->brep && has_any) pieces.Search(*body);
  for (const auto& [markup, shapes] : markups)
    for (const TopoDS_Shape& shape : shapes) {
      auto link = Make<MarkupLinkedItem>();
      if (pieces.SetTarget(shape, *link)) markup->linked_items.push_back(link);
    }
}

TopoDS_Shape ShapeAt(const std::vector<TopoDS_Face>& faces, const ReferenceOnTopology& piece) {
  const std::vector<uint32_t>& at = piece.indices;
  // Reads the indices as Note gets them: {2} is the third face, {2, 0, 3} the fourth edge in its
  // first loop. The faces must be in the order in which the reference counted them. A null shape
  // is the answer to other kinds and to indices beyond the end.
  if (at.empty() || at[0] >= faces.size()) return {};
  if (piece.item_kind == Kind::Face) return faces[at[0]];
  if (piece.item_kind != Kind::Edge || at.size() < 3) return {};
  const std::vector<TopoDS_Wire> loops = LoopsOf(faces[at[0]]);
  if (at[1] >= loops.size()) return {};
  const std::vector<TopoDS_Edge> edges = CoEdgesOf(loops[at[1]], faces[at[0]]);
  return at[2] < edges.size() ? TopoDS_Shape(edges[at[2]]) : TopoDS_Shape();
}

PiecesInSpace::PiecesInSpace(const std::vector<TopoDS_Face>& faces) {
  constexpr double kNear = 1e-5;  // in the size of all
  Bnd_Box all;
  const auto add = [&](const TopoDS_Shape& shape) {
    Bnd_Box room;
    // False leaves triangulations out, so the box comes from the geometry.
    BRepBndLib::Add(shape, room, false);
    all.Add(room);
    pieces_.push_back({shape, room});
  };
  // Edges go in before all faces because At takes the first piece that fits: a point on an edge
  // lies on its faces too and would otherwise give a face. Degenerated edges have no curve in
  // space to measure to.
  for (const TopoDS_Face& face : faces)
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) add(edge.Current());
  for (const TopoDS_Face& face : faces) add(face);
  // The tolerance grows with the model: a diagonal of 200 gives 0.002.
  if (!all.IsVoid()) near_ = kNear * std::sqrt(all.SquareExtent());
}

TopoDS_Shape PiecesInSpace::At(Vec3 point) const {
  const gp_Pnt place(point.x, point.y, point.z);
  const Bnd_Box around(place.XYZ() - gp_XYZ(near_, near_, near_), place.XYZ() + gp_XYZ(near_, near_, near_));
  const TopoDS_Vertex vertex = BRepBuilderAPI_MakeVertex(place);
  const auto found = std::ranges::find_if(pieces_, [&](const Piece& piece) {
    // The boxes are compared first, as the exact distance costs far more. A distance that can't be
    // computed counts as no match.
    if (piece.room.IsOut(around)) return false;
    const BRepExtrema_DistShapeShape distance(vertex, piece.shape);
    return distance.IsDone() && distance.Value() <= near_;
  });
  return found == pieces_.end() ? TopoDS_Shape() : found->shape;
}

}  // namespace kvn::kernel

/*
 * Builds OCCT shapes by following the links of the records from a body through lumps, shells,
 * faces and loops down to edges and vertices. Vertices and edges are kept by record, so that faces
 * which share them in the file share them in OCCT too. Begin empties the notes and the two
 * compounds, the lumps and wires fill them, and Placed comes last, as it carries the notes over to
 * the moved shapes. Damage is thrown as Unreadable, and losses_.Try around single faces, lumps and
 * edges lets the rest go on.
 */
#include "kernel/formats/acis/read_bodies.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <unordered_set>

#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/mesh_between.h"
#include "kernel/formats/acis/read_notes.h"
#include "kernel/topology/placed_shape.h"

namespace kvn::kernel::acis {

// --- vertices, edges, faces

TopoDS_Vertex BodyReader::Vertex(int record) {
  // The entry exists before the record is checked. If reading throws, it stays null, and the next
  // request tries again.
  TopoDS_Vertex& vertex = vertices_[record];
  if (!vertex.IsNull()) return vertex;
  if (!file_.TypeOf(record).ends_with("vertex")) throw Unreadable{"vertex expected"};
  Values values = file_.Open(record);
  values.Link();
  return vertex = MakeVertex(geometry_.Point(values.Link()));
}

const BodyReader::KnownEdge& BodyReader::Edge(int record) {
  // An edge enters the map only once it is complete, so a damaged one throws anew for each use of
  // it.
  if (const auto known = edges_.find(record); known != edges_.end()) return known->second;
  const std::string_view type = file_.TypeOf(record);
  if (type != "edge" && !type.ends_with("-edge")) throw Unreadable{"edge expected"};
  Values values = file_.Open(record);
  const int start = values.Link(), end = values.Link();
  values.Link();  // one of its uses
  const int curve = values.Link();
  KnownEdge edge{{}, {}, values.Is("reversed")};
  if (start >= 0) edge.start = Vertex(start);
  const Handle(Geom_Curve) geometry = curve < 0 ? nullptr : geometry_.Curve(curve);
  if (geometry.IsNull()) {
    // Only an edge that starts and ends at one vertex may lack a curve. Its shape stays null, and
    // Loop and AddEdge use the vertex instead.
    if (start < 0 || start != end) throw Unreadable{"edge without curve"};
  } else if (start < 0 && end < 0) {
    edge.edge = MakeWholeEdge(geometry);
  } else {
    // The record names the ends in the direction of the edge, but MakeEdge gets them in that of
    // the curve. The OCCT edge thus runs along its curve, and is_reversed keeps the difference for
    // Loop.
    TopoDS_Vertex from = edge.start, to = Vertex(end);
    if (edge.is_reversed) std::swap(from, to);
    edge.edge = MakeEdge(geometry, from, to);
  }
  // All orientations of an edge share one TShape, so StrapWithin finds the record from the turned
  // edges of a loop too.
  if (!edge.edge.IsNull()) curves_[edge.edge.TShape().get()] = curve;
  return edges_.emplace(record, edge).first->second;
}

RawLoop BodyReader::Loop(int record) {
  if (file_.TypeOf(record) != "loop") throw Unreadable{"loop expected"};
  Values values = file_.Open(record);
  values.Link();
  const int first = values.Link();
  RawLoop loop;
  // A loop can't have more uses than the file has records. With 100 records the 101st use throws,
  // which ends rings that never come back to their first one.
  int left = file_.Count();
  for (int use = first; use >= 0;) {
    if (!file_.TypeOf(use).ends_with("coedge") || --left < 0) throw Unreadable{"loop"};
    Values parts = file_.Open(use);
    const int next = parts.Link();
    parts.Link(), parts.Link();  // the one before, and the one of the other face
    const KnownEdge& edge = Edge(parts.Link());
    // Two turns cancel each other: a reversed use of a reversed edge runs along the curve, and so
    // gives a forward OCCT edge.
    const bool is_reversed = parts.Is("reversed") != edge.is_reversed;
    if (edge.edge.IsNull()) loop.only = edge.start;
    else loop.edges.push_back(TopoDS::Edge(edge.edge.Oriented(is_reversed ? TopAbs_REVERSED : TopAbs_FORWARD)));
    // The ring closes at its first use; an open chain ends at a negative link.
    use = next == first ? -1 : next;
  }
  return loop;
}

// The surface of a coil, whose border has to begin with its helix.
SurfaceInFile BodyReader::StrapWithin(const RawLoop& border) const {
  constexpr int kPieces = 16;
  // The loop may begin anywhere, so each edge is tried as the first until one lies on a helix.
  for (size_t first = 0; first < border.edges.size(); ++first) {
    const std::optional<Helix> helix = geometry_.HelixOf(curves_.at(border.edges[first].TShape().get()));
    if (!helix) continue;
    std::vector<gp_Pnt> points;
    for (size_t i = 0; i < border.edges.size(); ++i) {
      // Goes round from the helix: with four edges and first = 2 the order is 2, 3, 0, 1.
      const TopoDS_Edge& edge = border.edges[(first + i) % border.edges.size()];
      double from, to;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
      // The points have to follow each other around the border, so a reversed edge is walked from
      // its end to its start.
      if (edge.Orientation() == TopAbs_REVERSED) std::swap(from, to);
      const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
      // Splines with more knots get more points: one with 10 knots has 16 + 20 = 36 pieces, thus
      // 37 points.
      const int pieces = kPieces + (spline.IsNull() ? 0 : 2 * spline->NbKnots());
      for (int k = 0; k <= pieces; ++k) points.push_back(curve->Value(from + (to - from) * k / pieces));
    }
    return {StrapAlong(*helix, points)};
  }
  throw Unreadable{"surface: helix_spl_line"};
}

SurfaceInFile BodyReader::SurfaceOf(int record, const std::vector<RawLoop>& loops) try {
  return geometry_.Surface(record);
} catch (const Unreadable&) {
  // Only a strap can be made from its border. For anything else the first failure goes on to Face,
  // which may fill the face instead.
  if (loops.empty() || !geometry_.IsStrap(record)) throw;
  return StrapWithin(loops[0]);
}

BodyReader::KnownFace BodyReader::Face(int record) {
  Values values = file_.Open(record);
  values.Link();
  const int first = values.Link();
  values.Link(), values.Link();  // shell and subshell
  const int on = values.Link();
  const bool is_reversed = values.Is("reversed");
  // The second word is read only after "double", which keeps the reading in step. With "in" behind
  // it the face still bounds a solid; otherwise it is a sheet.
  const bool is_sheet = values.Ahead() && values.Is("double") && !values.Is("in");  // 1.3 knows solids only
  std::vector<RawLoop> loops;
  // The loops come before the surface, as both a strap and a filling are made from them.
  for (const int loop : ListFrom(first, "loop")) loops.push_back(Loop(loop));
  bool is_same = false;
  Handle(Geom_Surface) surface;
  try {
    const SurfaceInFile made = SurfaceOf(on, loops);
    // A forward face on a surface that follows the normal of the file is the same way round, and
    // so is a reversed face on one that doesn't: true != false. In the two other cases they
    // differ.
    surface = made.surface, is_same = is_reversed != made.follows_normal;
  } catch (const Unreadable&) {
    surface = SurfaceBetweenLoops(loops, is_same);
    // Without a filling the failure to read the surface counts, so that the loss tells the real
    // cause.
    if (surface.IsNull()) throw;
    ++filled_count_;
  }
  return {record, face_maker_.Make(surface, std::move(loops), is_same), is_sheet};
}

// --- bodies

// Records name the next one of their kind; damaged ones may go round.
std::vector<int> BodyReader::ListFrom(int first, std::string_view type, int links_before) const {
  std::vector<int> list;
  for (int record = first; record >= 0;) {
    if (file_.TypeOf(record) != type || list.size() > static_cast<size_t>(file_.Count()))
      throw Unreadable{std::string(type) + " expected"};
    list.push_back(record);
    Values values = file_.Open(record);
    for (int i = 0; i < links_before; ++i) values.Link();
    record = values.Link();
  }
  return list;
}

// Large shells are divided.
std::vector<BodyReader::KnownFace> BodyReader::FacesOf(int shell, int& wires) {
  constexpr int kWiresSince = 107;
  Values values = file_.Open(shell);
  values.Link();
  const int subshell = values.Link();
  std::vector<int> records = ListFrom(values.Link(), "face");
  // Older files have no such link. The number of the caller then stays as it was, which is -1 in
  // AddLump and means no wires.
  if (file_.version() >= kWiresSince) wires = values.Link();
  std::vector<int> open{subshell};
  // The list grows while it is walked, so it needs an index: adding may move its elements and
  // would break iterators.
  for (size_t i = 0; i < open.size(); ++i) {
    if (open[i] < 0) continue;
    // Each subshell adds two entries to the first, so a tree of 3 ends with 7. More than twice the
    // number of records can only come from a cycle.
    if (open.size() > 2 * static_cast<size_t>(file_.Count())) throw Unreadable{"endless shell"};
    if (file_.TypeOf(open[i]) != "subshell") throw Unreadable{"subshell expected"};
    Values part = file_.Open(open[i]);
    part.Link();
    open.push_back(part.Link()), open.push_back(part.Link());
    const std::vector<int> faces = ListFrom(part.Link(), "face");
    records.insert(records.end(), faces.begin(), faces.end());
  }
  std::vector<KnownFace> faces;
  // A damaged face costs only itself here, but AddLump sees that the count of losses has grown and
  // makes no solid.
  for (const int record : records) losses_.Try([&] { faces.push_back(Face(record)); });
  return faces;
}

// What stands beside the data.
Look BodyReader::OtherLookOf(int record) const {
  const std::string_view type = file_.TypeOf(record);
  if (type == "body") return data_.look;
  if (type != "face" || data_.looks_of_faces.empty()) return {};
  const auto known = data_.looks_of_faces.find(file_.NumberOf(record));
  return known == data_.looks_of_faces.end() ? Look() : known->second;
}

// A name or look of the record itself goes before one that stands beside the data, and hiding is
// added to either. Returns whether a look was kept; a name alone gives false.
bool BodyReader::Note(int record, const TopoDS_Shape& shape) {
  Notes notes = NotesOf(file_, record);
  if (notes.name.empty() && !data_.names_of_bodies.empty() && file_.TypeOf(record) == "body")
    if (const auto name = data_.names_of_bodies.find(file_.NumberOf(record)); name != data_.names_of_bodies.end())
      notes.name = name->second;
  if (!notes.name.empty()) notes_.names[ShapeNotes::KeyOf(shape)] = std::move(notes.name);
  if (notes.look.IsPlain()) notes.look = OtherLookOf(record);
  // Set before the last test for a plain look, so that hiding alone is enough to keep an entry.
  notes.look.hidden |= !data_.hidden_bodies.empty() && file_.TypeOf(record) == "body" &&
                       data_.hidden_bodies.contains(file_.NumberOf(record));
  if (notes.look.IsPlain()) return false;
  notes_.looks[ShapeNotes::KeyOf(shape)] = notes.look;
  return true;
}

void BodyReader::AddFinished(const TopoDS_Shape& raw, const std::vector<KnownFace>& faces, int lump) {
  constexpr double kUncertainty = 0.01;  // tolerant edges leave their surfaces further than the file says
  // Completing may put other faces in place of the raw ones. Looks are therefore noted on what
  // FacesFor gives, not on the faces that were read.
  const CompleteBody whole = Complete(raw, kUncertainty);
  Note(lump, whole.shape);
  // The operator |= calls Note for each face, where || would stop at the first one with a look.
  for (const KnownFace& face : faces)
    for (const TopoDS_Face& now : whole.FacesFor(face.face)) notes_.has_face_looks |= Note(face.record, now);
  // Solids go straight into the body. Anything else is gathered in sheets_, which Read adds once
  // all lumps are done.
  BRep_Builder().Add(whole.shape.ShapeType() == TopAbs_SOLID ? body_ : sheets_, whole.shape);
}

// A solid for all that it encloses, and a shell for each group of faces that part nothing.
void BodyReader::AddLump(int lump) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  std::vector<KnownFace> around, sheets;
  // The losses add up over all bodies, so only their growth from here on tells about this lump.
  const int lost_before = losses_.count();
  Values values = file_.Open(lump);
  values.Link();
  for (const int record : ListFrom(values.Link(), "shell")) {
    int wires = -1;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    for (const KnownFace& face : FacesOf(record, wires)) {
      if (!face.is_sheet) builder.Add(shell, face.face);
      (face.is_sheet ? sheets : around).push_back(face);
    }
    // A shell of nothing but sheets is empty here and would add nothing to the solid.
    if (shell.NbChildren() > 0) builder.Add(solid, shell);
    AddWires(wires);
  }
  TopoDS_Shell sheet;
  builder.MakeShell(sheet);
  for (const KnownFace& face : sheets) builder.Add(sheet, face.face);
  // Without one of its faces a solid encloses nothing.
  if (losses_.count() > lost_before) {
    // The faces around join the sheets in one shell, and the unfinished solid is dropped.
    for (const KnownFace& face : around) builder.Add(sheet, face.face);
    sheets.insert(sheets.end(), around.begin(), around.end());
  } else if (!around.empty()) {
    losses_.Try([&] { AddFinished(solid, around, lump); });
  }
  // Tried apart from the solid, so that a failure of one leaves the other.
  if (!sheets.empty()) losses_.Try([&] { AddFinished(sheet, sheets, lump); });
}

void BodyReader::AddWires(int first) {
  for (const int wire : ListFrom(first, "wire")) {
    Values values = file_.Open(wire);
    values.Link();
    // The uses of its edges lie in rings around the vertices.
    std::vector<int> open{values.Link()};
    // Neighbours in a ring lead back to each other, so without this set the walk would never end.
    std::unordered_set<int> seen;
    std::unordered_set<int> edges;
    for (size_t i = 0; i < open.size(); ++i) {
      if (!file_.TypeOf(open[i]).ends_with("coedge") || !seen.insert(open[i]).second) continue;
      Values use = file_.Open(open[i]);
      // The first three links lead to other uses and the fourth to the edge, so they have to be
      // read in this order.
      for (int k = 0; k < 3; ++k) open.push_back(use.Link());
      const int edge = use.Link();
      // Several uses may share an edge, which is added only once.
      if (!edges.insert(edge).second) continue;
      AddEdge(edge);
    }
  }
}

void BodyReader::AddEdge(int record) {
  losses_.Try([&] {
    const KnownEdge& known = Edge(record);
    // An edge without a curve is added as its vertex.
    const TopoDS_Shape shape = known.edge.IsNull() ? TopoDS_Shape(known.start) : TopoDS_Shape(known.edge);
    Note(record, shape);
    BRep_Builder().Add(body_, shape);
  });
}

TopoDS_Shape BodyReader::Placed(const TopoDS_Shape& body, int transform) {
  Matrix4x4 place;
  if (transform >= 0) {
    if (file_.TypeOf(transform) != "transform") throw Unreadable{"place expected"};
    Values values = file_.OpenAttribute(transform);
    // Some files hold the matrix as text within the record. Reading then goes on inside that text.
    if (const Token* const token = values.Ahead(1); token && token->type == Token::Text)
      values.Pass(), values = values.Spelled();
    size_t numbers = 0;  // newer files have others before those of the matrix
    while (values.Ahead(numbers) && values.Ahead(numbers)->type == Token::Number) ++numbers;
    // Four rows of three numbers and the scale make 13, and they stand last. Of 15 numbers in a
    // row the first 2 are passed over.
    if (file_.version() >= 700 && numbers > 13) values.Pass(numbers - 13);
    std::array<gp_XYZ, 4> rows;
    for (gp_XYZ& row : rows) row = values.Triple();
    const double scale = values.Number();
    // The scale belongs to the three directions only. The offset takes the unit of the data
    // instead, the same that the geometry is read with, or the body would be moved by the wrong
    // length.
    for (int i = 0; i < 3; ++i) rows[i] *= scale;
    rows[3] *= data_.unit;
    // The rows lie four apart, so the offset lands at 12, 13 and 14.
    for (int i = 0; i < 4; ++i)
      for (int k = 0; k < 3; ++k) place.m[4 * i + k] = rows[i].Coord(k + 1);
  }
  // So far lengths are in millimetres. With a unit of 25.4, a length of 50.8 becomes 2.
  if (unit_ != 1) place = place * Matrix4x4(Placement(), {1 / unit_, 1 / unit_, 1 / unit_});
  const TopoDS_Shape placed = kernel::Placed(body, place);
  // Where only the location has changed, the shapes within are the same ones, and their notes
  // still hold.
  if (placed.TShape() == body.TShape()) return placed;
  TopTools_IndexedMapOfShape before, after;  // both in the same order
  TopExp::MapShapes(body, before), TopExp::MapShapes(placed, after);
  // New shapes have new keys, so each note is copied to the shape with the same index. The smaller
  // count keeps both maps within their range.
  for (int i = 1; i <= std::min(before.Extent(), after.Extent()); ++i) {
    const auto from = ShapeNotes::KeyOf(before(i)), to = ShapeNotes::KeyOf(after(i));
    if (notes_.single_bodies.contains(from)) notes_.single_bodies.insert(to);
    if (const auto look = notes_.looks.find(from); look != notes_.looks.end()) notes_.looks[to] = Look(look->second);
    if (const auto name = notes_.names.find(from); name != notes_.names.end())
      notes_.names[to] = std::string(name->second);
  }
  return placed;
}

// Known vertices and edges, the losses and the count of filled faces stay from one body to the
// next; only what belongs to a single read starts anew.
void BodyReader::Begin() {
  notes_ = {};  // they know shapes by their places in memory, which others may take
  BRep_Builder().MakeCompound(body_), BRep_Builder().MakeCompound(sheets_);
}

TopoDS_Shape BodyReader::ReadLooseEdges() {
  Begin();
  for (int record = 0; record < file_.Count(); ++record) {
    if (file_.TypeOf(record) != "edge") continue;
    losses_.Try([&] {
      Values values = file_.Open(record);
      values.Link(), values.Link();  // its ends
      // The third link leads to a use of the edge. Where it is negative, no loop or wire has the
      // edge.
      if (values.Link() < 0) AddEdge(record);
    });
  }
  // Without a transform, Placed still changes the unit.
  return body_.NbChildren() == 0 ? TopoDS_Shape() : Placed(body_, -1);
}

TopoDS_Shape BodyReader::Read(int body) {
  Begin();
  TopoDS_Shape result;
  // The result stays null when the body record is damaged, just as when nothing in it can be read.
  // The inner Try limits a loss to one lump.
  losses_.Try([&] {
    Values values = file_.Open(body);
    const int lumps = values.Link(), wires = values.Link(), transform = values.Link();
    for (const int lump : ListFrom(lumps, "lump")) losses_.Try([&] { AddLump(lump); });
    // A single sheet is added by itself, while several stay together in their compound.
    if (sheets_.NbChildren() == 1) BRep_Builder().Add(body_, TopoDS_Iterator(sheets_).Value());
    if (sheets_.NbChildren() > 1) BRep_Builder().Add(body_, sheets_);
    // This mark and the notes of the body have to be set before Placed, which copies them to the
    // moved shapes.
    notes_.single_bodies.insert(ShapeNotes::KeyOf(sheets_));
    AddWires(wires);
    if (body_.NbChildren() == 0) return;
    Note(body, body_);
    result = Placed(body_, transform);
  });
  return result;
}

}  // namespace kvn::kernel::acis

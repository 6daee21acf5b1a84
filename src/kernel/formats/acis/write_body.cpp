#include "kernel/formats/acis/write_body.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <unordered_map>

#include "base/report.h"
#include "kernel/formats/acis/geometry.h"
#include "kernel/formats/acis/own_names.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/seamless_loops.h"

namespace kvn::kernel::acis {
namespace {

std::string Pointer(int record) { return "$" + std::to_string(record); }

// A record of pointers and words: Record("loop", {attribute, next, coedge, face}).
std::string Record(const char* type, std::initializer_list<int> pointers, const std::string& words = {}) {
  std::string text = type;
  for (const int pointer : pointers) text += " " + Pointer(pointer);
  if (!words.empty()) text += " " + words;
  return text + " #";
}

class BodyWriter {
 public:
  BodyWriter(int body, Records& records) : body_(body), records_(records) {}

  std::string Write(const ProductTree::Piece& piece, const std::string& name) {
    for (const ProductTree::Face& face : piece.faces)
      if (const std::optional<Color> color = ColorOf(face.look.style)) colors_[face.shape.TShape().get()] = *color;
    const TopoDS_Shape& shape = piece.shape;
    for (TopExp_Explorer solid(shape, TopAbs_SOLID); solid.More(); solid.Next()) AddLump(solid.Current(), true);
    for (TopExp_Explorer shell(shape, TopAbs_SHELL, TopAbs_SOLID); shell.More(); shell.Next())
      AddLump(shell.Current(), false);
    for (TopExp_Explorer face(shape, TopAbs_FACE, TopAbs_SHELL); face.More(); face.Next())
      AddLump(face.Current(), false);
    WriteEdges();
    AddWires(shape);
    if (lumps_.empty()) throw GeometryError("a body without geometry");
    for (size_t i = 0; i < lumps_.size(); ++i) {
      const int next = i + 1 < lumps_.size() ? lumps_[i + 1].record : kNone;
      records_.Set(lumps_[i].record, Record("lump", {kNone, next, lumps_[i].shell, body_}));
    }
    std::vector<Attribute> attributes;
    if (const std::optional<Color> color = ColorOf(piece.look.style)) attributes.push_back(AttributeOf(*color));
    if (!name.empty()) attributes.push_back({kNameAttribute, Spelled(name)});
    return Record("body", {AddAttributes(attributes, body_), lumps_[0].record, kNone, kNone});
  }

 private:
  struct Lump {
    int record, shell;  // the first
  };
  struct Attribute {
    std::string_view type;
    std::string values;
  };
  struct CoEdge {
    int record, before, after, owner;
    bool is_reversed;
  };

  void AddLump(const TopoDS_Shape& shape, bool is_solid) {
    const int lump = records_.New();
    std::vector<TopoDS_Shape> shells;
    for (TopExp_Explorer shell(shape, TopAbs_SHELL); shell.More(); shell.Next()) shells.push_back(shell.Current());
    if (shells.empty()) shells.push_back(shape);
    int next = kNone;
    for (auto shell = shells.rbegin(); shell != shells.rend(); ++shell) {
      const int record = records_.New(), faces = AddFaces(*shell, record, is_solid);
      records_.Set(record, Record("shell", {kNone, next, kNone, faces, kNone, lump}));
      next = record;
    }
    lumps_.push_back({lump, next});
  }

  // The first of the faces.
  int AddFaces(const TopoDS_Shape& shell, int owner, bool is_solid) {
    int next = kNone;
    for (TopExp_Explorer face(shell, TopAbs_FACE); face.More(); face.Next()) {
      const TopoDS_Face current = TopoDS::Face(face.Current());
      Domain domain;
      BRepTools::UVBounds(current, domain.u.min, domain.u.max, domain.v.min, domain.v.max);
      try {
        next = AddFace(current, RecordOf(BRep_Tool::Surface(current), domain), next, owner, is_solid);
      } catch (const Standard_Failure& failure) {
        ThrowIfOutOfMemory(failure);
        Report(Severity::Warning, "A face whose surface can't be written is left out");
      }
    }
    return next;
  }

  int AddFace(const TopoDS_Face& face, const SurfaceRecord& surface, int next, int shell, bool is_solid) {
    std::vector<LoopEdges> loops = surface.is_spline ? LoopEdgesOf(face) : SeamlessLoopsOf(face);
    // The tip of a cone is a loop, the pole of a sphere is none.
    if (!surface.is_spline && !surface.has_tip)
      std::erase_if(loops, [](const LoopEdges& loop) { return BRep_Tool::Degenerated(loop[0].edge); });

    const int record = records_.New();
    int loop = kNone;
    for (auto edges = loops.rbegin(); edges != loops.rend(); ++edges) loop = AddLoop(*edges, loop, record);
    const bool is_forward = surface.follows_normal != (face.Orientation() == TopAbs_REVERSED);
    const std::string sides = std::string(is_forward ? "forward" : "reversed") + (is_solid ? " single" : " double out");
    const auto color = colors_.find(face.TShape().get());
    const int attribute = color == colors_.end() ? kNone : AddAttributes({AttributeOf(color->second)}, record);
    records_.Set(record, Record("face", {attribute, next, loop, shell, kNone, records_.Add(surface.text)}, sides));
    return record;
  }

  int AddLoop(const LoopEdges& loop, int next, int face) {
    const int record = records_.New(), first = record + 1, count = static_cast<int>(loop.size());
    for (int i = 0; i < count; ++i) records_.New();
    for (int i = 0; i < count; ++i) {
      const int edge = edges_.Add(loop[i].edge);
      if (edge > static_cast<int>(uses_.size())) uses_.emplace_back();
      const int after = first + (i + 1) % count, before = first + (i + count - 1) % count;
      uses_[edge - 1].push_back({first + i, before, after, record, loop[i].is_reversed});
    }
    records_.Set(record, Record("loop", {kNone, next, first, face}));
    return record;
  }

  // Only now is known which co-edges share an edge; they form a ring.
  void WriteEdges() {
    for (size_t i = 0; i < uses_.size(); ++i) {
      const std::vector<CoEdge>& uses = uses_[i];
      const int edge = AddEdge(TopoDS::Edge(edges_(static_cast<int>(i) + 1)), uses[0].record);
      for (size_t k = 0; k < uses.size(); ++k)
        Write(uses[k], uses.size() > 1 ? uses[(k + 1) % uses.size()].record : kNone, edge);
    }
  }

  void Write(const CoEdge& use, int partner, int edge) {
    records_.Set(use.record, Record("coedge", {kNone, use.after, use.before, partner, edge},
                                    (use.is_reversed ? "reversed " : "forward ") + Pointer(use.owner) + " $-1"));
  }

  int AddEdge(const TopoDS_Edge& shape, int coedge) {
    const TopoDS_Edge edge = TopoDS::Edge(shape.Oriented(TopAbs_FORWARD));
    Interval interval;
    const Handle(Geom_Curve) geometry = BRep_Tool::Curve(edge, interval.min, interval.max);
    if (geometry.IsNull() && !BRep_Tool::Degenerated(edge)) throw GeometryError("an edge has no curve");
    const int record = records_.New();
    const int curve = geometry.IsNull() ? kNone : records_.Add(CurveRecord(geometry, interval));
    TopoDS_Vertex start, end;
    TopExp::Vertices(edge, start, end);
    const int first = VertexOf(start, record), last = VertexOf(end, record);
    records_.Set(record, Record("edge", {kNone, first, last, coedge, curve}, "forward"));
    return record;
  }

  int VertexOf(const TopoDS_Vertex& vertex, int edge) {
    if (vertex.IsNull()) throw GeometryError("an edge has no ends");
    const int index = vertices_.Add(vertex);
    if (index <= static_cast<int>(vertex_records_.size())) return vertex_records_[index - 1];
    Words point;
    point << "point $-1" << BRep_Tool::Pnt(vertex).XYZ() << "#";
    const int record = records_.Add(Record("vertex", {kNone, edge, records_.Add(point.text())}));
    return vertex_records_.emplace_back(record);
  }

  // Edges and points that border no face: a wire each, all in one shell.
  void AddWires(const TopoDS_Shape& shape) {
    std::vector<TopoDS_Shape> pieces;
    for (TopExp_Explorer edge(shape, TopAbs_EDGE, TopAbs_FACE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) pieces.push_back(edge.Current());
    for (TopExp_Explorer point(shape, TopAbs_VERTEX, TopAbs_EDGE); point.More(); point.Next())
      pieces.push_back(point.Current());
    if (pieces.empty()) return;
    const int lump = records_.New(), shell = records_.New();
    int next = kNone;
    for (auto piece = pieces.rbegin(); piece != pieces.rend(); ++piece) next = AddWire(*piece, next, shell);
    records_.Set(shell, Record("shell", {kNone, kNone, kNone, kNone, next, lump}));
    lumps_.push_back({lump, shell});
  }

  int AddWire(const TopoDS_Shape& piece, int next, int shell) {
    vertices_.Clear(), vertex_records_.clear();  // wires share none
    const int wire = records_.New(), coedge = records_.New();
    const int edge = piece.ShapeType() == TopAbs_EDGE ? AddEdge(TopoDS::Edge(piece), coedge) : AddPoint(piece, coedge);
    Write({coedge, coedge, coedge, wire, false}, kNone, edge);  // at its ends nothing else follows
    records_.Set(wire, Record("wire", {kNone, next, coedge, shell, kNone}, "out"));
    return wire;
  }

  // An edge without curve.
  int AddPoint(const TopoDS_Shape& point, int coedge) {
    const int record = records_.New(), vertex = VertexOf(TopoDS::Vertex(point), record);
    records_.Set(record, Record("edge", {kNone, vertex, vertex, coedge, kNone}, "forward"));
    return record;
  }

  static Attribute AttributeOf(const Color& color) {
    Words words;
    words << double(color.red) << double(color.green) << double(color.blue);
    return {"rgb_color-st-attrib", words.text()};
  }

  // The first of a list.
  int AddAttributes(const std::vector<Attribute>& attributes, int owner) {
    const int first = records_.Next(), last = first + static_cast<int>(attributes.size()) - 1;
    for (const auto& [type, values] : attributes) {
      const int record = records_.Next(), next = record < last ? record + 1 : kNone;
      const int before = record > first ? record - 1 : kNone;
      records_.Add(Record(type.data(), {kNone, next, before, owner}, values));
    }
    return attributes.empty() ? kNone : first;
  }

  const int body_;
  Records& records_;
  std::unordered_map<const TopoDS_TShape*, Color> colors_;  // of faces
  TopTools_IndexedMapOfShape edges_, vertices_;
  std::vector<std::vector<CoEdge>> uses_;  // of each edge
  std::vector<int> vertex_records_;
  std::vector<Lump> lumps_;
};

}  // namespace

std::string Records::Take() {
  std::string lines;
  for (const std::string& text : texts_) lines.append(text).push_back('\n');
  first_ = Next();
  texts_.clear();
  return lines;
}

std::string WriteBody(const ProductTree::Piece& piece, const std::string& name, int body, Records& records) {
  return BodyWriter(body, records).Write(piece, name);
}

}  // namespace kvn::kernel::acis

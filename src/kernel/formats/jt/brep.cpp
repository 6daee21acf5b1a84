/*
 * Builds Open CASCADE bodies from the boundary representation of JT, and loose edges from its
 * wireframes. Reader::Read takes the lists in the order of the file, then MakeEdges makes all
 * edges at once, so that faces can share them. Bodies goes down from regions through shells to
 * faces, MakeFace puts loops of these edges on a surface, and AddBody completes the solid while it
 * keeps track of which face and edge came from which number. Indexes that lead out of a list throw
 * Unreadable.
 */
#include "kernel/formats/jt/brep.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Precision.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Solid.hxx>

#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/edge_ends.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/jt/splines.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/model/part_definition.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {
namespace {

// A stretch of the list below: from the first to the last.
struct Spans {
  Integers first, last;

  // Both ends are included: 3 and 5 call the function for 3, 4 and 5. A last one before the first,
  // or below 0, stands for an empty stretch. The count is the length of the list that the numbers
  // point into, so the function may use them as indexes unchecked.
  template <class Function>
  void ForEach(size_t place, size_t count, const Function& function) const {
    if (place >= first.size() || place >= last.size()) throw Unreadable{};
    if (last[place] < std::max(first[place], 0)) return;  // nothing
    if (first[place] < 0 || static_cast<size_t>(last[place]) >= count) throw Unreadable{};
    for (auto i = static_cast<size_t>(first[place]); i <= static_cast<size_t>(last[place]); ++i) function(i);
  }
};

class Reader {
 public:
  explicit Reader(Bytes& in) : in_(in) {}

  std::vector<TransmittedItem> Read() {
    const int major = in_.layout().major;
    if (major == 8) in_.I32();
    else in_.Version();
    if (major < 10) in_.U32();
    // Named in the order in which the file has them. The counts only decide whether lists are
    // there at all; how long these are, they say themselves.
    enum Counts : size_t { Regions, Shells, Faces, Loops, Uses, Edges, Vertices, Surfaces, FlatCurves, Curves, Count };
    std::array<int32_t, Count> counts;
    for (int32_t& count : counts) count = in_.I32();
    in_.I32();  // points
    if (major < 10) in_.Take(4 * sizeof(double));
    if (counts[Regions] <= 0 || counts[Faces] <= 0) return {};

    // Assignment binds tighter than the comma: the first list is kept, and the calls after it only
    // move past lists that nobody needs. Leaving one out would make all later reads start at the
    // wrong place.
    regions_ = ReadSpans(), Numbers();
    if (counts[Shells] > 0) shells_ = ReadSpans(), Numbers(), Flags();
    faces_ = ReadSpans(), surface_of_ = Numbers(), Numbers(), is_flipped_ = Flags();
    if (counts[Loops] > 0) loops_ = ReadSpans(), Numbers(), Flags();
    if (counts[Uses] > 0) edge_of_ = Numbers(), Numbers(), Numbers(), is_reversed_ = Flags();
    if (counts[Edges] > 0) Numbers(), Numbers(), curve_of_ = Numbers(), Numbers();
    if (counts[Vertices] > 0) Numbers(), Numbers();
    if (counts[Surfaces] > 0) surfaces_ = ReadSurfaces(in_);
    if (counts[FlatCurves] > 0) PassFlatCurves(in_);
    if (counts[Curves] > 0) curves_ = ReadCurves(in_);
    // These pairs are indexed together, by face and by use, but only one list of each pair is
    // checked against its indexes later.
    if (is_flipped_.size() != surface_of_.size() || is_reversed_.size() != edge_of_.size()) throw Unreadable{};
    // Has to come before Bodies, which copies the finished edges.
    MakeEdges();
    return Bodies();
  }

 private:
  Integers Numbers(Expected expected = Expected::Last) {
    // The way in which integers are packed depends on the major version: one form from 10 on, one
    // for 9 and one for those before.
    const int major = in_.layout().major;
    return ReadIntegers(in_, expected, major >= 10 ? Form::Plain : major == 9 ? Form::Older : Form::Usual);
  }
  Integers Flags() { return Numbers(Expected::Flag); }
  Spans ReadSpans() {
    Integers first = Numbers();
    return {std::move(first), Numbers()};
  }

  // Collects which edges follow each other in the loops, and in which direction, for JoinedEdges.
  // As the number of each use is checked here, MakeFace can go through the same loops without
  // doing it again.
  void MakeEdges() {
    std::vector<std::vector<EdgeUse>> loops(loops_.first.size());
    for (size_t loop = 0; loop < loops.size(); ++loop)
      loops_.ForEach(loop, edge_of_.size(), [&](size_t use) {
        const int32_t edge = edge_of_[use];
        if (edge < 0 || static_cast<size_t>(edge) >= curve_of_.size()) throw Unreadable{};
        loops[loop].push_back({static_cast<size_t>(edge), is_reversed_[use] != 0});
      });
    std::vector<EdgeCurve> curves;
    for (const int32_t number : curve_of_) {
      if (number < 0 || static_cast<size_t>(number) >= curves_.size()) throw Unreadable{};
      const Handle(Geom_BSplineCurve)& curve = curves_[static_cast<size_t>(number)];
      // An edge without a curve gets an entry as well, since edges are looked up by their number.
      EdgeCurve& edge = curves.emplace_back();
      if (!curve.IsNull()) edge = {Handle(Geom_Curve)(curve), curve->FirstParameter(), curve->LastParameter()};
    }
    edges_ = JoinedEdges(curves, loops);
  }

  // Poles enclose their surface, and so what lies on it.
  static Bnd_Box RoomOf(const Handle(Geom_BSplineSurface)& surface) {
    Bnd_Box room;
    for (int u = 1; u <= surface->NbUPoles(); ++u)
      for (int v = 1; v <= surface->NbVPoles(); ++v) room.Add(surface->Pole(u, v));
    constexpr double kSlack = 1e-3;
    // Adds a thousandth of the diagonal, so 0.1 for a surface with a diagonal of 100. The constant
    // part leaves some room even if all poles coincide.
    room.Enlarge(kSlack * std::sqrt(room.SquareExtent()) + Precision::Confusion());
    return room;
  }

  // The caller has checked the index of the face against surface_of_, which is as long as
  // is_flipped_.
  TopoDS_Face MakeFace(size_t face) {
    const int32_t number = surface_of_[face];
    if (number < 0 || static_cast<size_t>(number) >= surfaces_.size()) throw Unreadable{};
    const Handle(Geom_BSplineSurface)& surface = surfaces_[static_cast<size_t>(number)];
    if (surface.IsNull()) throw Unreadable{};
    const Bnd_Box room = RoomOf(surface);
    std::vector<RawLoop> loops;
    faces_.ForEach(face, loops_.first.size(), [&](size_t loop) {
      RawLoop& raw = loops.emplace_back();
      raw.reversed = is_flipped_[face] != 0;  // they run as the surface looks
      loops_.ForEach(loop, edge_of_.size(), [&](size_t use) {
        const TopoDS_Edge& edge = edges_[static_cast<size_t>(edge_of_[use])];
        if (edge.IsNull()) throw Unreadable{};
        double first, last;
        const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
        // Start, middle and end are a cheap test of whether the edge belongs to this surface at
        // all.
        for (const double at : {first, (first + last) / 2, last})
          if (room.IsOut(curve->Value(at))) throw Unreadable{};  // a healer would search for it for minutes
        // Oriented gives a copy that still shares the geometry, so two faces that use the edge in
        // opposite directions stay connected by it.
        raw.edges.push_back(TopoDS::Edge(edge.Oriented(is_reversed_[use] ? TopAbs_REVERSED : TopAbs_FORWARD)));
      });
    });
    return face_maker_.Make(surface, std::move(loops), is_flipped_[face] == 0);
  }

  // A region is what several shells enclose: the outer one, and those of its hollows. One has nothing but the outside.
  std::vector<TransmittedItem> Bodies() {
    std::vector<TransmittedItem> items;
    // AddBody replaces edges in this copy, while MakeFace goes on using edges_ for the regions
    // that follow.
    edges_now_ = edges_;
    for (size_t region = 0; region < regions_.first.size(); ++region) {
      TopoDS_Solid solid;
      BRep_Builder builder;
      builder.MakeSolid(solid);
      std::vector<std::pair<TopoDS_Shape, uint32_t>> faces;
      regions_.ForEach(region, shells_.first.size(), [&](size_t shell) {
        TopoDS_Shell shape;
        builder.MakeShell(shape);
        shells_.ForEach(shell, surface_of_.size(), [&](size_t face) {
          // Numbers begin at 1, which leaves 0 for faces that the file doesn't know.
          faces.emplace_back(MakeFace(face), static_cast<uint32_t>(face) + 1);
          builder.Add(shape, faces.back().first);
        });
        if (shape.NbChildren() > 0) builder.Add(solid, shape);
      });
      // A region whose shells have no faces makes no body.
      if (!faces.empty()) AddBody(solid, faces, items);
    }
    // Waits until all bodies are complete, because each may still replace edges. The whole list
    // goes to the first item, whichever body an edge belongs to; the index is its number in the
    // file.
    for (uint32_t i = 0; i < edges_now_.size() && !items.empty(); ++i) items[0].edges.emplace_back(i, edges_now_[i]);
    return items;
  }

  // Completing a solid can replace its faces and edges. The numbers are therefore noted for the
  // faces that stand for the original ones now, and looked up again in the models that AddItems
  // makes of the shape.
  void AddBody(const TopoDS_Solid& solid, const std::vector<std::pair<TopoDS_Shape, uint32_t>>& faces,
               std::vector<TransmittedItem>& items) {
    constexpr double kUncertainty = 1e-2;
    const CompleteBody body = Complete(solid, kUncertainty);
    if (!TopExp_Explorer(body.shape, TopAbs_FACE).More()) throw Unreadable{};
    PartDefinition part;
    AddItems(body.shape, {}, part);
    std::unordered_map<ShapeNotes::Key, uint32_t> numbers;
    for (const auto& [face, number] : faces)
      for (const TopoDS_Face& now : body.FacesFor(TopoDS::Face(face))) numbers[ShapeNotes::KeyOf(now)] = number;
    // An edge that was removed, or became something other than a single edge, stays as it was.
    if (!body.replaced.IsNull())
      for (TopoDS_Edge& edge : edges_now_)
        if (const TopoDS_Shape now = edge.IsNull() ? edge : body.replaced->Apply(edge);
            !now.IsNull() && now.ShapeType() == TopAbs_EDGE)
          edge = TopoDS::Edge(now);
    for (const Ref<RepresentationItem>& item : part.items) {
      TransmittedItem& made = items.emplace_back(TransmittedItem{item, 0, {}});
      if (auto* const model = As<BrepModel>(item.get()))
        for (const TopoDS_Face& face : FacesOf(*model->brep)) {
          const auto number = numbers.find(ShapeNotes::KeyOf(face));
          // In the order of FacesOf, with an entry for every face, so that positions in the list
          // match the faces of the model.
          made.faces.push_back(number == numbers.end() ? 0 : number->second);
        }
    }
  }

  Bytes& in_;
  // Each level names stretches of the next: regions_ of shells, shells_ of faces, faces_ of loops,
  // and loops_ of uses of edges.
  Spans regions_, shells_, faces_, loops_;
  Integers surface_of_, is_flipped_;  // by face
  Integers edge_of_, is_reversed_;    // by use of an edge
  Integers curve_of_;                 // by edge
  std::vector<Handle(Geom_BSplineSurface)> surfaces_;
  std::vector<Handle(Geom_BSplineCurve)> curves_;
  std::vector<TopoDS_Edge> edges_, edges_now_;  // as they were made, and in the finished bodies
  FaceMaker face_maker_;
};

}  // namespace

std::vector<TransmittedItem> ReadBrep(Bytes& in) { return Reader(in).Read(); }

std::vector<TransmittedItem> ReadWires(Bytes& in) {
  if (in.layout().major > 8) in.Version();
  const int32_t edges = in.I32(), curves = in.I32();
  if (edges <= 0 || curves <= 0) return {};
  const bool is_new = in.layout().major >= 10;
  // Read only to get to the curves behind them. Version 9 has the usual form here, unlike in
  // Reader::Numbers.
  for (int lists = 0; lists < 2; ++lists)  // which curve an edge has, and a number
    ReadIntegers(in, is_new ? Expected::Nothing : Expected::Last, is_new ? Form::Plain : Form::Usual);
  TopoDS_Compound wires;
  BRep_Builder builder;
  builder.MakeCompound(wires);
  // Each curve becomes one edge, whatever the lists above say. A single curve that is null gives
  // up the whole wireframe.
  for (const Handle(Geom_BSplineCurve)& curve : ReadCurves(in)) {
    if (curve.IsNull()) throw Unreadable{};
    builder.Add(wires, MakeWholeEdge(curve));
  }
  PartDefinition part;
  AddItems(wires, {}, part);
  std::vector<TransmittedItem> items;
  for (const Ref<RepresentationItem>& item : part.items) items.push_back({item, 0, {}});
  return items;
}

}  // namespace kvn::kernel::jt

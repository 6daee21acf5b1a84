#include "kernel/topology/shape.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box.hxx>
#include <Bnd_Box2d.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>

#include "kernel/geometry/occt.h"
#include "kernel/topology/body_shape.h"

namespace kvn::kernel {
namespace {

// All other shells of a solid lie within it.
void PutOuterFirst(std::vector<TopoDS_Shape>& shells) {
  std::vector<double> sizes;
  for (const TopoDS_Shape& shell : shells) {
    Bnd_Box box;
    BRepBndLib::Add(shell, box, false);
    sizes.push_back(box.IsVoid() ? 0 : box.SquareExtent());
  }
  const auto outer = shells.begin() + (std::ranges::max_element(sizes) - sizes.begin());
  std::rotate(shells.begin(), outer, outer + 1);
}

void AddConnexes(const TopoDS_Shape& shape, std::vector<ConnexShape>& connexes) {
  switch (shape.ShapeType()) {
    case TopAbs_COMPOUND:
    case TopAbs_COMPSOLID:
      for (TopoDS_Iterator child(shape); child.More(); child.Next()) AddConnexes(child.Value(), connexes);
      break;
    case TopAbs_SOLID: {
      ConnexShape connex{{}, true};
      std::vector<TopoDS_Shape>& shells = connex.shells;
      for (TopoDS_Iterator child(shape); child.More(); child.Next())
        if (child.Value().ShapeType() == TopAbs_SHELL) shells.push_back(child.Value());
      if (shells.size() > 1) PutOuterFirst(shells);
      if (!shells.empty()) connexes.push_back(std::move(connex));
      break;
    }
    case TopAbs_SHELL:
    case TopAbs_FACE:
      connexes.push_back({{shape}});
      break;
    default:
      break;
  }
}

bool AddNew(TopTools_IndexedMapOfShape& map, const TopoDS_Shape& shape) {
  const int before = map.Extent();
  return map.Add(shape) > before;
}

void AddFaceParts(const TopoDS_Shape& shape, BRep_Builder& builder, TopoDS_Compound& parts) {
  for (TopoDS_Iterator child(shape); child.More(); child.Next()) {
    const TopAbs_ShapeEnum type = child.Value().ShapeType();
    if (type == TopAbs_COMPOUND) AddFaceParts(child.Value(), builder, parts);
    else if (type <= TopAbs_FACE) builder.Add(parts, child.Value());
  }
}

std::shared_ptr<const ShapeMap> MakeMap(const TopoDS_Shape& shape) {
  auto map = std::make_shared<ShapeMap>();
  for (const ConnexShape& connex : ConnexesOf(shape)) {
    for (const TopoDS_Shape& shell : connex.shells) {
      for (const TopoDS_Face& face : FacesOf(shell)) {
        if (!AddNew(map->faces, face)) continue;
        for (const TopoDS_Wire& wire : LoopsOf(face)) {
          for (const TopoDS_Edge& edge : CoEdgesOf(wire, face)) {
            if (!AddNew(map->edges, edge)) continue;
            TopoDS_Vertex start, end;
            TopExp::Vertices(edge, start, end);
            if (!start.IsNull()) map->vertices.Add(start);
            if (!end.IsNull()) map->vertices.Add(end);
          }
        }
      }
    }
  }
  return map;
}

// The solids, shells and faces alone.
TopoDS_Shape WithoutWires(const TopoDS_Shape& shape) {
  if (shape.ShapeType() != TopAbs_COMPOUND || !TopExp_Explorer(shape, TopAbs_EDGE, TopAbs_FACE).More()) return shape;
  TopoDS_Compound parts;
  BRep_Builder builder;
  builder.MakeCompound(parts);
  AddFaceParts(shape, builder, parts);
  return parts;
}

// Whether each edge begins where the one before it ends.
bool AreInOrder(const std::vector<TopoDS_Edge>& edges) {
  TopoDS_Vertex start, end, last;
  for (size_t i = 0; i < edges.size(); ++i, last = end) {
    TopExp::Vertices(edges[i], start, end, true);
    if (i > 0 && !start.IsSame(last)) return false;
  }
  return true;
}

}  // namespace

std::vector<ConnexShape> ConnexesOf(const TopoDS_Shape& shape) {
  std::vector<ConnexShape> connexes;
  if (!shape.IsNull()) AddConnexes(shape, connexes);
  return connexes;
}

std::vector<TopoDS_Face> FacesOf(const TopoDS_Shape& shell) {
  if (shell.ShapeType() == TopAbs_FACE) return {TopoDS::Face(shell)};
  std::vector<TopoDS_Face> faces;
  for (TopoDS_Iterator child(shell); child.More(); child.Next())
    if (child.Value().ShapeType() == TopAbs_FACE) faces.push_back(TopoDS::Face(child.Value()));
  return faces;
}

std::vector<TopoDS_Wire> LoopsOf(const TopoDS_Face& face) {
  std::vector<TopoDS_Wire> wires;
  for (TopoDS_Iterator child(face.Oriented(TopAbs_FORWARD)); child.More(); child.Next())
    if (child.Value().ShapeType() == TopAbs_WIRE) wires.push_back(TopoDS::Wire(child.Value()));
  return wires;
}

std::vector<TopoDS_Edge> CoEdgesOf(const TopoDS_Wire& wire, const TopoDS_Face& face) {
  std::vector<TopoDS_Edge> edges;
  for (TopoDS_Iterator child(wire); child.More(); child.Next()) edges.push_back(TopoDS::Edge(child.Value()));
  if (wire.Orientation() == TopAbs_REVERSED) std::reverse(edges.begin(), edges.end());
  if (AreInOrder(edges)) return edges;

  std::vector<TopoDS_Edge> ordered;
  for (BRepTools_WireExplorer edge(wire, TopoDS::Face(face.Oriented(TopAbs_FORWARD))); edge.More(); edge.Next())
    ordered.push_back(edge.Current());
  return ordered.size() == edges.size() ? ordered : edges;  // a broken wire keeps all its edges
}

Ref<BrepData> FromShape(const TopoDS_Shape& shape) {
  if (shape.IsNull() || !TopExp_Explorer(shape, TopAbs_FACE).More()) return nullptr;
  auto body = Make<BrepData>();
  body->context = Make<TopologyContext>();
  BodyShape::Keep(*body, WithoutWires(shape));
  return body;
}

std::vector<Ref<SingleWireBody>> WiresFromShape(const TopoDS_Shape& shape) {
  std::vector<Ref<SingleWireBody>> wires;
  if (shape.IsNull()) return wires;
  for (TopExp_Explorer edge(shape, TopAbs_EDGE, TopAbs_FACE); edge.More(); edge.Next()) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edge.Current()), first, last);
    if (curve.IsNull()) continue;
    auto body = Make<SingleWireBody>();
    body->context = Make<TopologyContext>();
    body->wire_edge = Make<WireEdge>(FromOcct(curve, {first, last}).get(), Interval{first, last});
    wires.push_back(std::move(body));
  }
  return wires;
}

TopoDS_Shape ShapeOf(const BrepData& body) { return BodyShape::Of(body).shape; }

void DropShape(const BrepData& body) { BodyShape::Drop(body); }

void TrustChanges(BrepData& body) { BodyShape::TrustChanges(body); }

TopoDS_Edge ShapeOf(const SingleWireBody& body) {
  const WireEdge* const wire_edge = body.wire_edge.get();
  if (!wire_edge || !wire_edge->curve()) throw GeometryError("a wire without a curve");
  const Ref<Curve> curve = body.ScaledCurve();
  const OcctCurve native = ToOcct(*curve);
  const Interval range = native.parameter(wire_edge->interval().IsEmpty() ? curve->interval() : wire_edge->interval());
  BRepBuilderAPI_MakeEdge maker(native.curve, range.min, range.max);
  if (!maker.IsDone()) throw GeometryError("a curve makes no edge");
  return maker.Edge();
}

std::shared_ptr<const ShapeMap> MapOf(const BrepData& body) {
  const BodyShape& kept = BodyShape::Of(body);
  return kept.map ? kept.map : MakeMap(kept.shape);
}

std::vector<TopoDS_Face> FacesOf(const BrepData& body) {
  const BodyShape& kept = BodyShape::Of(body);
  std::vector<TopoDS_Face> faces;
  if (kept.map) {
    for (int i = 1; i <= kept.map->faces.Extent(); ++i) faces.push_back(TopoDS::Face(kept.map->faces(i)));
    return faces;
  }
  TopTools_IndexedMapOfShape seen;
  for (const ConnexShape& connex : ConnexesOf(kept.shape))
    for (const TopoDS_Shape& shell : connex.shells)
      for (const TopoDS_Face& face : FacesOf(shell))
        if (AddNew(seen, face)) faces.push_back(face);
  return faces;
}

Domain ReachOf(const TopoDS_Face& face) {
  Bnd_Box2d box;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, first, last);
    if (!curve.IsNull()) BndLib_Add2dCurve::AddOptimal(curve, first, last, 0, box);
  }
  Domain reach{kUntrimmed, kUntrimmed};
  if (!box.IsVoid()) box.Get(reach.u.min, reach.v.min, reach.u.max, reach.v.max);
  return reach;
}

uint32_t BodyShape::last_change = 0;

void BodyShape::Keep(BrepData& body, const TopoDS_Shape& shape) {
  body.shape_ = std::make_unique<BodyShape>(BodyShape{shape, nullptr, last_change});
  body.comes_from_shape_ = true;
}

void BodyShape::MakeGraph(const BrepData& body) {
  body.connexes_ = MakeConnexes(body.shape_->shape);
  body.shape_.reset();
  for (size_t i = 0; i < body.face_graphics_.size(); ++i)
    if (body.face_graphics_[i] != Graphics()) body.Faces()[i]->EditGraphics() = body.face_graphics_[i];
  body.face_graphics_ = {};
}

void BodyShape::Drop(const BrepData& body) {
  if (body.HasGraph() && IsSound(body)) body.shape_.reset();
}

const BodyShape& BodyShape::Of(const BrepData& body) {
  if (!body.shape_ || body.shape_->scale != body.Scale() || !body.shape_->IsUpToDate(body))
    body.shape_ = std::make_unique<BodyShape>(MakeShape(body, IsSound(body)));
  return *body.shape_;
}

void BodyShape::TrustChanges(BrepData& body) {
  body.shape_.reset();
  for (Face* face : body.Faces()) face->changed_ = 0;
  for (Edge* edge : body.Edges()) edge->changed_ = 0;
}

bool BodyShape::IsUpToDate(const BrepData& body) {
  if (made == last_change) return true;
  if (HasChanged(body, made)) return false;
  made = last_change;  // it was another body
  return true;
}

bool BodyShape::IsSound(const BrepData& body) { return body.comes_from_shape_ && !HasChanged(body, 0); }

bool BodyShape::HasChanged(const BrepData& body, uint32_t since) {
  if (since == last_change || !body.HasGraph()) return false;
  const auto has_changed = [&](const auto* item) { return item->changed_ > since; };
  return std::ranges::any_of(body.Faces(), has_changed) || std::ranges::any_of(body.Edges(), has_changed);
}

}  // namespace kvn::kernel

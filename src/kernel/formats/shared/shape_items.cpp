#include "kernel/formats/shared/shape_items.h"

#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>

#include "kernel/formats/scene/merged.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/tessellation/builder.h"
#include "kernel/tessellation/indexing.h"
#include "kernel/tessellation/open_edges.h"
#include "kernel/tessellation/point_merger.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// The triangles of faces that have no surface behind them. Normals are made when one of the faces has none.
class FaceMesh {
 public:
  void Add(const TopoDS_Face& face, const Look& look) {
    constexpr uint16_t kPlainTriangles = 0x0002;
    TopLoc_Location location;
    const Handle(Poly_Triangulation) triangles = BRep_Tool::Triangulation(face, location);
    if (triangles.IsNull()) return;
    has_normals_ = has_normals_ && triangles->HasNormals();
    std::vector<std::pair<uint32_t, uint32_t>> nodes;  // point and normal
    for (int i = 1; i <= triangles->NbNodes(); ++i)
      nodes.push_back({PointOf(*triangles, i, location), NormalOf(*triangles, i, face)});
    builder_.BeginFace(kPlainTriangles, look.color ? StyleOf(*look.color, look.Opacity()) : Graphics::kNone, false);
    const bool is_turned = face.Orientation() == TopAbs_REVERSED;
    for (const Poly_Triangle& triangle : triangles->InternalTriangles()) {
      const auto &a = nodes[triangle(1) - 1], &b = nodes[triangle(is_turned ? 3 : 2) - 1],
                 &c = nodes[triangle(is_turned ? 2 : 3) - 1];
      if (builder_.AddTriangle({a.first, b.first, c.first}, {a.second, b.second, c.second}, {}, nullptr) ==
          TessellationBuilder::Fault::None)
        open_edges_.AddTriangle(a.first, b.first, c.first);
    }
    builder_.EndFace();
    if (look.hidden && !mesh_->faces.empty()) mesh_->faces.back().behaviour = GraphicsBehaviourShowSonHerit;
  }

  // Null without triangles.
  Ref<PolyBrepModel> Finished() {
    if (mesh_->faces.empty()) return nullptr;
    mesh_->SetPoints(points_.points());
    if (!has_normals_) ComputeNormals(*mesh_);
    auto item = Make<PolyBrepModel>();
    item->closed = open_edges_.AreNone();
    item->SetTessellation(mesh_.get());
    return item;
  }

 private:
  uint32_t PointOf(const Poly_Triangulation& triangles, int node, const TopLoc_Location& location) {
    const gp_Pnt at = triangles.Node(node).Transformed(location.Transformation());
    const Vec3 point{at.X(), at.Y(), at.Z()};
    const uint32_t index = 3 * points_.Add(point);
    if (index == mesh_->coordinates.size()) mesh_->AddPoint(point);
    return index;
  }

  uint32_t NormalOf(const Poly_Triangulation& triangles, int node, const TopoDS_Face& face) {
    if (!has_normals_) return 0;
    gp_Vec3f given;
    triangles.Normal(node, given);
    gp_Vec turned = gp_Vec(given.x(), given.y(), given.z()).Transformed(face.Location().Transformation());
    if (face.Orientation() == TopAbs_REVERSED) turned.Reverse();
    const Vec3 normal = Normalized(Vec3{turned.X(), turned.Y(), turned.Z()});
    has_normals_ = normal != Vec3();
    const float values[] = {static_cast<float>(normal.x), static_cast<float>(normal.y), static_cast<float>(normal.z)};
    return normals_.Add(values);
  }

  const Ref<Tessellation3D> mesh_ = Make<Tessellation3D>();
  TessellationBuilder builder_{*mesh_};
  PointMerger points_{0};
  Merged normals_{mesh_->normals, 3, 0};
  OpenEdges open_edges_;
  bool has_normals_ = true;
};

class ItemBuilder {
 public:
  ItemBuilder(const ShapeNotes& notes, PartDefinition& part) : notes_(notes), part_(part) {}

  // What a shape doesn't say of itself it has from the one around it.
  void Add(const TopoDS_Shape& shape, std::string name, Look look) {
    if (const auto note = notes_.names.find(ShapeNotes::KeyOf(shape)); note != notes_.names.end()) name = note->second;
    if (const auto note = notes_.looks.find(ShapeNotes::KeyOf(shape)); note != notes_.looks.end())
      look = Combined(look, note->second);
    switch (shape.ShapeType()) {
      case TopAbs_COMPOUND:
      case TopAbs_COMPSOLID:
        if (notes_.single_bodies.contains(ShapeNotes::KeyOf(shape))) AddBody(shape, false, name, look);
        else AddMembers(shape, name, look);
        break;
      case TopAbs_SOLID:
        AddBody(shape, true, name, LookOfSolid(shape, look));
        break;
      case TopAbs_SHELL:
      case TopAbs_FACE:
        AddBody(shape, false, name, look);
        break;
      case TopAbs_WIRE:
      case TopAbs_EDGE:
        AddCurves(shape, name, look);
        break;
      case TopAbs_VERTEX:
        AddPoints({BRep_Tool::Pnt(TopoDS::Vertex(shape))}, name, look);
        break;
      case TopAbs_SHAPE:
        break;
    }
  }

 private:
  static Look Combined(Look outer, const Look& inner) {
    if (inner.color) outer.color = inner.color, outer.alpha = inner.alpha;
    if (inner.curve_color) outer.curve_color = inner.curve_color;
    if (inner.layer != Graphics::kNone) outer.layer = inner.layer;
    outer.hidden |= inner.hidden;
    return outer;
  }

  // Some systems colour the only shell of a solid instead of the solid.
  Look LookOfSolid(const TopoDS_Shape& solid, const Look& look) const {
    TopoDS_Iterator shell(solid);
    if (look.color || !shell.More()) return look;
    const auto note = notes_.looks.find(ShapeNotes::KeyOf(shell.Value()));
    return note == notes_.looks.end() ? look : Combined(look, note->second);
  }

  void AddMembers(const TopoDS_Shape& shape, const std::string& name, const Look& look) {
    TopoDS_Compound faces;
    std::vector<gp_Pnt> points;
    Look look_of_points = look;  // that of the first: files style all or none
    for (TopoDS_Iterator member(shape); member.More(); member.Next()) {
      if (member.Value().ShapeType() == TopAbs_FACE) {
        if (faces.IsNull()) BRep_Builder().MakeCompound(faces);
        BRep_Builder().Add(faces, member.Value());
      } else if (member.Value().ShapeType() == TopAbs_VERTEX) {
        const auto note = notes_.looks.find(ShapeNotes::KeyOf(member.Value()));
        if (points.empty() && note != notes_.looks.end()) look_of_points = Combined(look, note->second);
        points.push_back(BRep_Tool::Pnt(TopoDS::Vertex(member.Value())));
      } else {
        Add(member.Value(), name, look);
      }
    }
    if (!faces.IsNull()) AddBody(faces, false, name, look);
    if (!points.empty()) AddPoints(points, name, look_of_points);
  }

  // Some files have triangles without any surface behind them; healing leaves such faces among exact ones.
  void AddBody(const TopoDS_Shape& shape, bool solid, const std::string& name, const Look& look) {
    FaceMesh mesh;
    const Handle(BRepTools_ReShape) exact = new BRepTools_ReShape;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
      if (!BRep_Tool::Surface(TopoDS::Face(face.Current())).IsNull()) continue;
      const auto note = notes_.looks.find(ShapeNotes::KeyOf(face.Current()));
      mesh.Add(TopoDS::Face(face.Current()), note == notes_.looks.end() ? Look() : note->second);
      exact->Remove(face.Current());
    }
    if (Ref<BrepData> body = FromShape(exact->Apply(shape, TopAbs_FACE))) {
      if (notes_.has_face_looks) AddFaceLooks(*body);
      AddItem(Make<BrepModel>(std::move(body), solid), name, look);
    }
    if (const Ref<PolyBrepModel> item = mesh.Finished()) AddItem(item, name, look);
  }

  void AddFaceLooks(BrepData& body) const {
    const std::vector<TopoDS_Face>& faces = FacesOf(body);
    for (uint32_t i = 0; i < faces.size(); ++i) {
      const auto note = notes_.looks.find(ShapeNotes::KeyOf(faces[i]));
      if (note == notes_.looks.end()) continue;
      const Look& look = note->second;
      Graphics graphics;
      if (look.color) graphics.style = StyleOf(*look.color, look.Opacity());
      graphics.layer = look.layer;
      if (look.hidden) graphics.behaviour = 0;
      body.SetFaceGraphics(i, graphics);
    }
  }

  void AddCurves(const TopoDS_Shape& shape, const std::string& name, const Look& look) {
    for (const Ref<SingleWireBody>& curve : WiresFromShape(shape)) AddItem(Make<CurveItem>(curve), name, look, true);
  }

  void AddPoints(const std::vector<gp_Pnt>& points, const std::string& name, const Look& look) {
    auto set = Make<PointSet>();
    for (const gp_Pnt& point : points) set->points.push_back({point.X(), point.Y(), point.Z()});
    AddItem(set, name, look, true);
  }

  void AddItem(const Ref<RepresentationItem>& item, const std::string& name, const Look& look, bool is_curve = false) {
    if (!name.empty()) item->set_name(name);
    ApplyLook(*item, look, is_curve);
    part_.items.push_back(item);
  }

  const ShapeNotes& notes_;
  PartDefinition& part_;
};

}  // namespace

std::optional<Color> DraughtingColor(std::string_view name) {
  constexpr std::pair<std::string_view, Color> kColors[] = {
      {"red", {1, 0, 0}},     {"green", {0, 1, 0}}, {"blue", {0, 0, 1}},  {"yellow", {1, 1, 0}},
      {"magenta", {1, 0, 1}}, {"cyan", {0, 1, 1}},  {"black", {0, 0, 0}}, {"white", {1, 1, 1}}};
  for (const auto& [known, color] : kColors)
    if (known == name) return color;
  return {};
}

void ApplyLook(GraphicEntity& entity, const Look& look, bool is_curve) {
  const std::optional<Color>& color = is_curve && look.curve_color ? look.curve_color : look.color;
  if (color) SetColor(entity, *color, look.Opacity());
  if (look.layer != Graphics::kNone) SetLayer(entity, look.layer);
  if (look.hidden) SetShow(entity, false);
}

void ImposeLook(GraphicEntity& entity, const Look& look) {
  ApplyLook(entity, look);
  if (look.color) entity.EditGraphics().behaviour |= GraphicsBehaviourColorFatherHerit;
  if (look.alpha) {
    SetTransparency(entity, static_cast<uint8_t>(std::lround(*look.alpha * 255)));
    entity.EditGraphics().behaviour |= GraphicsBehaviourTransparencyFatherHerit;
  }
}

void AddItems(const TopoDS_Shape& shape, const ShapeNotes& notes, PartDefinition& part) {
  if (!shape.IsNull()) ItemBuilder(notes, part).Add(shape, {}, {});
}

}  // namespace kvn::kernel

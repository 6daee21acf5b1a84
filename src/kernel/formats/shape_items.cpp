/*
 * Turns an Open CASCADE shape into items of a part: bodies, meshes, curves and point sets.
 * AddItems starts an ItemBuilder, whose Add walks down the nested shapes and hands names and looks
 * from the outer to the inner ones, where the notes on a shape itself come first. Shapes whose
 * faces have triangles but no surface become meshes instead of exact bodies. Whatever is built
 * ends in AddItem, which gives it name and look and appends it to the part.
 */
#include "kernel/formats/shape_items.h"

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

// Holds only references, so the notes and the part must outlive it; AddItems uses it within one
// call.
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
        // A compound noted as a single body stays one item. Others are taken apart, and their
        // members come back to Add unless they are faces or vertices.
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
  // The inner look wins wherever it says something. Colour and alpha go together: an inner look
  // with just a layer keeps both from outside. Hidden can only be added, so an inner look can't
  // undo it.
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
    // A colour handed down from outside counts too: the shell is asked only when neither the solid
    // nor anything around it has one.
    if (look.color || !shell.More()) return look;
    const auto note = notes_.looks.find(ShapeNotes::KeyOf(shell.Value()));
    return note == notes_.looks.end() ? look : Combined(look, note->second);
  }

  // Loose faces become one body and loose vertices one point set, instead of an item for each.
  // Both are added after the items of the other members, whatever the order in the shape.
  void AddMembers(const TopoDS_Shape& shape, const std::string& name, const Look& look) {
    TopoDS_Compound faces;
    std::vector<gp_Pnt> points;
    Look look_of_points = look;  // that of the first: files style all or none
    for (TopoDS_Iterator member(shape); member.More(); member.Next()) {
      if (member.Value().ShapeType() == TopAbs_FACE) {
        // Made with the first face, so that IsNull tells below whether there were any.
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

  // Some files have triangles without any surface behind them.
  static bool IsMesh(const TopoDS_Shape& shape) {
    // The first face speaks for the whole shape.
    const TopExp_Explorer face(shape, TopAbs_FACE);
    return face.More() && BRep_Tool::Surface(TopoDS::Face(face.Current())).IsNull();
  }

  // Gathers the triangles of all faces in one tessellation with shared points. The normals that
  // come with the triangles are used only if every node has a usable one: a single miss keeps
  // have_normals false for all later faces, and ComputeNormals takes over at the end.
  void AddMesh(const TopoDS_Shape& shape, const std::string& name, const Look& look) {
    constexpr uint16_t kPlainTriangles = 0x0002;
    auto mesh = Make<Tessellation3D>();
    TessellationBuilder builder(*mesh);
    PointMerger merger(0);
    Merged normals(mesh->normals, 3, 0);
    OpenEdges open_edges;
    bool have_normals = true;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
      TopLoc_Location location;
      const auto triangles = BRep_Tool::Triangulation(TopoDS::Face(face.Current()), location);
      if (triangles.IsNull()) continue;
      const auto note = notes_.looks.find(ShapeNotes::KeyOf(face.Current()));
      const bool has_color = note != notes_.looks.end() && note->second.color;
      const gp_Trsf& place = location.Transformation();
      std::vector<uint32_t> points, normal_of(triangles->NbNodes(), kNoIndex);
      for (int i = 1; i <= triangles->NbNodes(); ++i) {
        const gp_Pnt at = triangles->Node(i).Transformed(place);
        // Indexes are places in the flat list of coordinates, three to a point. This counts on the
        // merger numbering new points in order: the third one gets 3 * 2 = 6, which is the size of
        // the list before it is added, while a repeated point gets less and isn't added again.
        points.push_back(3 * merger.Add({at.X(), at.Y(), at.Z()}));
        if (points.back() == mesh->coordinates.size()) mesh->AddPoint({at.X(), at.Y(), at.Z()});
        have_normals = have_normals && triangles->HasNormals();
        if (!have_normals) continue;
        gp_Vec3f normal;
        triangles->Normal(i, normal);
        const gp_Vec turned = gp_Vec(normal.x(), normal.y(), normal.z()).Transformed(place);
        const Vec3 unit = Normalized(Vec3{turned.X(), turned.Y(), turned.Z()});
        const float values[] = {static_cast<float>(unit.x), static_cast<float>(unit.y), static_cast<float>(unit.z)};
        // A normal without length has no direction, so it counts as missing.
        have_normals = unit != Vec3();
        normal_of[i - 1] = normals.Add(values);
      }
      builder.BeginFace(kPlainTriangles, has_color ? StyleOf(*note->second.color, note->second.alpha) : Graphics::kNone,
                        false);
      for (const Poly_Triangle& triangle : triangles->InternalTriangles()) {
        TessellationBuilder::Indexes at, across;
        // Triangles count their nodes from 1, these lists from 0.
        for (int i = 0; i < 3; ++i) at[i] = points[triangle(i + 1) - 1], across[i] = normal_of[triangle(i + 1) - 1];
        if (!have_normals) across.fill(0);
        // Only triangles that the builder took may count for the edges, or the mesh could pass for
        // closed with triangles that it doesn't have.
        if (builder.AddTriangle(at, across, {}, nullptr) == TessellationBuilder::Fault::None)
          open_edges.AddTriangle(at[0], at[1], at[2]);
      }
      builder.EndFace();
      if (note != notes_.looks.end() && note->second.hidden && !mesh->faces.empty())
        mesh->faces.back().behaviour = GraphicsBehaviourShowSonHerit;  // it says itself that it isn't shown
    }
    if (mesh->faces.empty()) return;
    mesh->SetPoints(merger.points());
    if (!have_normals) ComputeNormals(*mesh);
    auto item = Make<PolyBrepModel>();
    item->closed = open_edges.AreNone();
    item->SetTessellation(mesh.get());
    AddItem(item, name, look);
  }

  void AddBody(const TopoDS_Shape& shape, bool solid, const std::string& name, const Look& look) {
    if (IsMesh(shape)) return AddMesh(shape, name, look);
    Ref<BrepData> body = FromShape(shape);
    if (!body) return;
    if (notes_.has_face_looks) AddFaceLooks(*body);
    AddItem(Make<BrepModel>(std::move(body), solid), name, look);
  }

  // The place of a face in FacesOf is also the index that SetFaceGraphics gets, so the order must
  // not change in between. Faces without a note are left as they are.
  void AddFaceLooks(BrepData& body) const {
    const std::vector<TopoDS_Face>& faces = FacesOf(body);
    for (uint32_t i = 0; i < faces.size(); ++i) {
      const auto note = notes_.looks.find(ShapeNotes::KeyOf(faces[i]));
      if (note == notes_.looks.end()) continue;
      const Look& look = note->second;
      Graphics graphics;
      if (look.color) graphics.style = StyleOf(*look.color, look.alpha);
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

// Names must match exactly, in small letters: "Red" gives nothing.
std::optional<Color> DraughtingColor(std::string_view name) {
  constexpr std::pair<std::string_view, Color> kColors[] = {
      {"red", {1, 0, 0}},     {"green", {0, 1, 0}}, {"blue", {0, 0, 1}},  {"yellow", {1, 1, 0}},
      {"magenta", {1, 0, 1}}, {"cyan", {0, 1, 1}},  {"black", {0, 0, 0}}, {"white", {1, 1, 1}}};
  for (const auto& [known, color] : kColors)
    if (known == name) return color;
  return {};
}

// Curves and points prefer the colour for curves and fall back on the general one, with the same
// alpha for both. What the look leaves open isn't touched on the entity.
void ApplyLook(GraphicEntity& entity, const Look& look, bool is_curve) {
  const std::optional<Color>& color = is_curve && look.curve_color ? look.curve_color : look.color;
  if (color) SetColor(entity, *color, look.alpha);
  if (look.layer != Graphics::kNone) SetLayer(entity, look.layer);
  if (look.hidden) SetShow(entity, false);
}

// A null shape adds nothing; asking it for its type would throw.
void AddItems(const TopoDS_Shape& shape, const ShapeNotes& notes, PartDefinition& part) {
  if (!shape.IsNull()) ItemBuilder(notes, part).Add(shape, {}, {});
}

}  // namespace kvn::kernel

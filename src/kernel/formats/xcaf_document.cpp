#include "kernel/formats/xcaf_document.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRep_Builder.hxx>
#include <Quantity_ColorRGBA.hxx>
#include <TCollection_HAsciiString.hxx>
#include <TDataStd_Name.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_LayerTool.hxx>
#include <XCAFDoc_MaterialTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <algorithm>
#include <functional>
#include <unordered_map>

#include "base/report.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

TopoDS_Shape ShapeOfItem(const RepresentationItem& item) {
  if (const auto* brep = As<BrepModel>(&item)) return brep->brep ? ShapeOf(*brep->brep) : TopoDS_Shape();
  if (const auto* curve = As<CurveItem>(&item))
    return curve->body && curve->body->wire_edge ? TopoDS_Shape(ShapeOf(*curve->body->wire_edge)) : TopoDS_Shape();
  return {};
}

// Tells products apart: two are one when the bytes are the same.
class Key {
 public:
  template <class T>
  Key& operator<<(const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  Key& operator<<(const std::string& text) {
    bytes_.append(text).push_back('\0');
    return *this;
  }
  Key& operator<<(const Appearance& look) {
    return *this << look.show << look.removed << look.layer << look.imposed << look.style.color
                 << look.style.has_material << look.style.transparency;
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

class DocumentBuilder {
 public:
  explicit DocumentBuilder(const Handle(TDocStd_Document)& document)
      : shapes_(XCAFDoc_DocumentTool::ShapeTool(document->Main())),
        colors_(XCAFDoc_DocumentTool::ColorTool(document->Main())),
        layers_(XCAFDoc_DocumentTool::LayerTool(document->Main())),
        materials_(XCAFDoc_DocumentTool::MaterialTool(document->Main())) {}

  void Add(const ProductOccurrence& root) {
    layer_names_ = &root.InheritedLayers();
    const Transformation* const location = LocationOf(root);
    ProductOf(root, location ? location->ToMatrix() : Matrix4x4(), Appearance().Below(root));
  }

  std::vector<XcafDocument::Product> Finish() {
    shapes_->UpdateAssemblies();
    if (without_geometry_ > 0)
      Report(Severity::Warning, std::to_string(without_geometry_) + " items without exact geometry are left out");
    return std::move(with_attributes_);
  }

 private:
  // The product that an occurrence shows, moved by the placement. The look holds for all of it.
  TDF_Label ProductOf(const ProductOccurrence& occurrence, const Matrix4x4& placement, const Appearance& look) {
    const ProductOccurrence& definition = occurrence.Definition();
    const std::string& name = definition.name().empty() ? occurrence.name() : definition.name();
    const Entity* const described = definition.attributes().empty() ? nullptr : &definition;
    const PartDefinition* const part = occurrence.InheritedPart();
    const std::vector<ProductOccurrence*> components = occurrence.Components();
    if (components.empty()) return part ? PartOf(*part, name, described, placement, look) : TDF_Label();

    // The components come first: their labels tell whether the assembly is known.
    std::vector<Use> uses;
    if (part)
      if (const TDF_Label label = PartOf(*part, name, nullptr, placement, look); !label.IsNull())
        uses.push_back({label, {}, name, {}});
    for (const ProductOccurrence* component : components)
      if (Use use = UseOf(*component, placement, look); !use.product.IsNull()) uses.push_back(std::move(use));
    if (uses.empty()) return {};
    Key key;
    key << name << described;
    for (const Use& use : uses) key << use.product.Tag() << use.placement << use.name << use.look;
    TDF_Label& assembly = products_[key.bytes()];
    if (!assembly.IsNull()) return assembly;
    assembly = Named(shapes_->NewShape(), name);
    if (described) with_attributes_.push_back({assembly, described});
    for (const Use& use : uses) {
      const TDF_Label label = shapes_->AddComponent(assembly, use.product, TopLoc_Location(TrsfOf(use.placement)));
      Apply(use.look, Named(label, use.name), XCAFDoc_ColorSurf);
    }
    return assembly;
  }

  struct Use {
    TDF_Label product;
    Matrix4x4 placement;
    std::string name;
    Appearance look;
  };

  // A colour of the use paints the whole component. Where the component has colours inside that should win, a product
  // is made that has them all.
  Use UseOf(const ProductOccurrence& component, const Matrix4x4& outer, const Appearance& above) {
    const Transformation* const location = LocationOf(component);
    const Matrix4x4 placement = (location ? location->ToMatrix() : Matrix4x4()) * outer;
    const bool is_rigid = IsRigid(placement);
    const Appearance look = above.Below(component);
    if (look.removed) return {};
    const bool is_inner =
        look.style.color != kNoIndex && !(look.imposed & GraphicsBehaviourColorFatherHerit) && HasColors(component);
    Use use{{}, is_rigid ? placement : Matrix4x4(), component.name(), is_inner ? Appearance() : look};
    use.product = ProductOf(component, is_rigid ? Matrix4x4() : placement, is_inner ? look : Appearance());
    return use;
  }

  TDF_Label PartOf(const PartDefinition& part, const std::string& name, const Entity* described,
                   const Matrix4x4& placement, const Appearance& above) {
    Key key;
    key << &part << name << described << placement << above;
    const auto [known, is_new] = products_.try_emplace(key.bytes());
    if (!is_new) return known->second;
    std::vector<Piece> pieces;
    const Appearance look = above.Below(part);
    for (const auto& item : part.items) Collect(*item, placement, look, pieces);
    if (pieces.empty()) return {};
    TopoDS_Compound all;
    BRep_Builder().MakeCompound(all);
    for (const Piece& piece : pieces) BRep_Builder().Add(all, piece.shape);
    const TDF_Label label = known->second = Named(shapes_->AddShape(all, false), name);
    for (const Piece& piece : pieces) Describe(label, piece);
    AddMaterial(label, part);
    if (described) with_attributes_.push_back({label, described});
    return label;
  }

  struct Piece {
    const RepresentationItem* item;
    TopoDS_Shape shape;
    Appearance look;
  };

  void Collect(const RepresentationItem& item, const Matrix4x4& outer, const Appearance& above,
               std::vector<Piece>& pieces) {
    const Transformation* const location = LocationOf(item);
    const Matrix4x4 placement = location ? location->ToMatrix() * outer : outer;
    const Appearance look = above.Below(item);
    if (look.removed) return;
    if (const auto* set = As<ItemSet>(&item)) {
      for (const auto& element : set->items()) Collect(*element, placement, look, pieces);
      return;
    }
    if (const auto* points = As<PointSet>(&item)) {
      // A group of points gets lost beside other shapes; single ones don't.
      for (const Vec3& point : points->points) {
        const Vec3 placed = placement.TransformPoint(point);
        pieces.push_back({&item, BRepBuilderAPI_MakeVertex({placed.x, placed.y, placed.z}).Shape(), look});
      }
      return;
    }
    try {
      const TopoDS_Shape shape = ShapeOfItem(item);
      if (!shape.IsNull()) pieces.push_back({&item, Placed(shape, placement), look});
      else if (!Is<CoordinateSystem>(&item)) ++without_geometry_;
    } catch (const GeometryError&) {
      ++without_geometry_;
    }
  }

  void Describe(TDF_Label part, const Piece& piece) {
    if (Is<PointSet>(piece.item)) return;
    const std::string& name = piece.item->name();
    const bool is_plain = piece.look.style.color == kNoIndex && piece.look.show && piece.look.layer == Graphics::kNone;
    if (!is_plain || !name.empty()) {
      const TDF_Label label = shapes_->AddSubShape(part, piece.shape);
      if (!name.empty()) Named(label, name);
      Apply(piece.look, label, Is<CurveItem>(piece.item) ? XCAFDoc_ColorCurv : XCAFDoc_ColorSurf);
    }
    const auto* const model = As<BrepModel>(piece.item);
    if (!model) return;
    // Moving or transforming a shape keeps the order of its faces.
    TopTools_IndexedMapOfShape originals, faces;
    const std::vector<TopoDS_Face> in_body = FacesOf(*model->brep);
    for (uint32_t i = 0; i < in_body.size(); ++i) {
      const Graphics* const graphics = model->brep->FaceGraphics(i);
      if (!graphics || *graphics == Graphics()) continue;
      if (faces.IsEmpty()) {
        TopExp::MapShapes(ShapeOf(*model->brep), TopAbs_FACE, originals);
        TopExp::MapShapes(piece.shape, TopAbs_FACE, faces);
      }
      Appearance look = piece.look.BelowFace(*model, i, *graphics);
      if (look.style == piece.look.style && look.show == piece.look.show && look.layer == piece.look.layer) continue;
      if (look.layer == piece.look.layer) look.layer = Graphics::kNone;  // said already
      const int place = originals.FindIndex(in_body[i]);
      if (place > 0) Apply(look, shapes_->AddSubShape(part, faces(place)), XCAFDoc_ColorSurf);
    }
  }

  void Apply(const Appearance& look, TDF_Label label, XCAFDoc_ColorType type) {
    if (label.IsNull()) return;
    if (const auto color = ColorOf(look.style)) {
      const float alpha = look.style.has_transparency ? static_cast<float>(look.style.transparency) / 255 : 1;
      const Quantity_Color rgb(color->red, color->green, color->blue, Quantity_TOC_sRGB);
      colors_->SetColor(label, Quantity_ColorRGBA(rgb, alpha), type);
    }
    if (!look.IsVisible()) colors_->SetVisibility(label, false);
    if (look.layer == Graphics::kNone) return;
    const auto layer = std::find_if(layer_names_->begin(), layer_names_->end(),
                                    [&](const Layer& named) { return named.index == look.layer; });
    const std::string name = layer == layer_names_->end() ? std::to_string(look.layer) : layer->name;
    layers_->SetLayer(label, TCollection_ExtendedString(name.c_str(), true));
  }

  void AddMaterial(TDF_Label label, const PartDefinition& part) {
    const auto material_of = [](const GraphicEntity& entity) {
      const uint16_t index = entity.graphics() ? entity.graphics()->physical_material : Graphics::kNone;
      return index == Graphics::kNone ? nullptr : Tables().physical_materials.At(index);
    };
    const PhysicalMaterial* material = material_of(part);
    for (size_t i = 0; !material && i < part.items.size(); ++i) material = material_of(*part.items[i]);
    if (!material) return;
    const auto text = [](const char* text) { return new TCollection_HAsciiString(text); };
    materials_->SetMaterial(label, text(material->values.name.c_str()), text(""),
                            std::max(material->values.density, 0.), text("density measure"),
                            text("POSITIVE_RATIO_MEASURE"));
  }

  // Whether anything below the occurrence has a colour of its own.
  bool HasColors(const ProductOccurrence& occurrence) {
    const auto [known, is_new] = has_colors_.try_emplace(&occurrence, false);
    if (!is_new) return known->second;
    const auto is_colored = [](const Graphics* graphics) {
      const Style* const style = graphics ? Tables().StyleAt(graphics->style) : nullptr;
      return style && ColorOf(*style);
    };
    const std::function<bool(const RepresentationItem&)> is_item_colored = [&](const RepresentationItem& item) {
      if (is_colored(item.graphics())) return true;
      if (const auto* set = As<ItemSet>(&item))
        return std::any_of(set->items().begin(), set->items().end(),
                           [&](const auto& i) { return is_item_colored(*i); });
      const auto* const model = As<BrepModel>(&item);
      if (!model || !model->brep) return false;
      for (uint32_t i = 0; i < FacesOf(*model->brep).size(); ++i)
        if (is_colored(model->brep->FaceGraphics(i))) return true;
      return false;
    };
    bool found = false;
    if (const PartDefinition* const part = occurrence.InheritedPart())
      found = is_colored(part->graphics()) || std::any_of(part->items.begin(), part->items.end(),
                                                          [&](const auto& item) { return is_item_colored(*item); });
    for (const ProductOccurrence* component : occurrence.Components())
      found = found || is_colored(component->graphics()) || HasColors(*component);
    return has_colors_[&occurrence] = found;
  }

  static TDF_Label Named(TDF_Label label, const std::string& name) {
    if (!label.IsNull() && !name.empty()) TDataStd_Name::Set(label, TCollection_ExtendedString(name.c_str(), true));
    return label;
  }

  const Handle(XCAFDoc_ShapeTool) shapes_;
  const Handle(XCAFDoc_ColorTool) colors_;
  const Handle(XCAFDoc_LayerTool) layers_;
  const Handle(XCAFDoc_MaterialTool) materials_;
  const std::vector<Layer>* layer_names_ = nullptr;
  std::unordered_map<std::string, TDF_Label> products_;
  std::unordered_map<const ProductOccurrence*, bool> has_colors_;
  std::vector<XcafDocument::Product> with_attributes_;
  size_t without_geometry_ = 0;
};

}  // namespace

XcafDocument::XcafDocument(const ModelFile& model) {
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document_);
  XCAFDoc_DocumentTool::SetLengthUnit(document_, model.unit, UnitsMethods_LengthUnit_Millimeter);
  DocumentBuilder builder(document_);
  for (const auto& root : model.roots) builder.Add(*root);
  products_with_attributes_ = builder.Finish();
}

XcafDocument::~XcafDocument() { XCAFApp_Application::GetApplication()->Close(document_); }

}  // namespace kvn::kernel

#include "kernel/formats/xcaf_document.h"

#include <BRep_Builder.hxx>
#include <Quantity_ColorRGBA.hxx>
#include <TDataStd_Name.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_LayerTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <algorithm>

#include "kernel/formats/product_tree.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/placed_shape.h"

namespace kvn::kernel {
namespace {

class DocumentBuilder {
 public:
  DocumentBuilder(const Handle(TDocStd_Document)& document, const ProductTree& tree)
      : tree_(tree),
        shapes_(XCAFDoc_DocumentTool::ShapeTool(document->Main())),
        colors_(XCAFDoc_DocumentTool::ColorTool(document->Main())),
        layers_(XCAFDoc_DocumentTool::LayerTool(document->Main())) {}

  void Build() {
    std::vector<TDF_Label> labels;
    for (const ProductTree::Product& product : tree_.products) labels.push_back(LabelOf(product, labels));
    shapes_->UpdateAssemblies();
  }

 private:
  TDF_Label LabelOf(const ProductTree::Product& product, const std::vector<TDF_Label>& labels) {
    const TDF_Label part = PartOf(product);
    const auto is_there = [&](const ProductTree::Use& use) { return !labels[use.product].IsNull(); };
    if (std::ranges::none_of(product.uses, is_there)) return part;
    const TDF_Label assembly = Named(shapes_->NewShape(), product.name);
    if (!part.IsNull()) Named(shapes_->AddComponent(assembly, part, TopLoc_Location()), product.name);
    for (const ProductTree::Use& use : product.uses) {
      if (!is_there(use)) continue;
      const TopLoc_Location location(TrsfOf(use.placement));
      const TDF_Label label = shapes_->AddComponent(assembly, labels[use.product], location);
      Apply(use.look, Named(label, use.occurrence->name()), XCAFDoc_ColorSurf);
    }
    return assembly;
  }

  TDF_Label PartOf(const ProductTree::Product& product) {
    if (product.pieces.empty()) return {};
    TopoDS_Compound all;
    BRep_Builder().MakeCompound(all);
    for (const ProductTree::Piece& piece : product.pieces) {
      if (Is<PointSet>(piece.item))  // a group of points gets lost beside other shapes; single ones don't
        for (TopoDS_Iterator point(piece.shape); point.More(); point.Next()) BRep_Builder().Add(all, point.Value());
      else BRep_Builder().Add(all, piece.shape);
    }
    const TDF_Label label = Named(shapes_->AddShape(all, false), product.name);
    for (const ProductTree::Piece& piece : product.pieces) Describe(label, piece);
    return label;
  }

  void Describe(TDF_Label part, const ProductTree::Piece& piece) {
    if (Is<PointSet>(piece.item)) return;
    const std::string& name = piece.item->name();
    const bool is_plain = piece.look.style.color == kNoIndex && piece.look.show && piece.look.layer == Graphics::kNone;
    if (!is_plain || !name.empty()) {
      const TDF_Label label = Named(shapes_->AddSubShape(part, piece.shape), name);
      Apply(piece.look, label, Is<CurveItem>(piece.item) ? XCAFDoc_ColorCurv : XCAFDoc_ColorSurf);
    }
    for (const ProductTree::Face& face : piece.faces)
      Apply(face.look, shapes_->AddSubShape(part, face.shape), XCAFDoc_ColorSurf);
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
    const auto layer = std::ranges::find(tree_.layers, look.layer, &Layer::index);
    const std::string name = layer == tree_.layers.end() ? std::to_string(look.layer) : layer->name;
    layers_->SetLayer(label, TCollection_ExtendedString(name.c_str(), true));
  }

  static TDF_Label Named(TDF_Label label, const std::string& name) {
    if (!label.IsNull() && !name.empty()) TDataStd_Name::Set(label, TCollection_ExtendedString(name.c_str(), true));
    return label;
  }

  const ProductTree& tree_;
  const Handle(XCAFDoc_ShapeTool) shapes_;
  const Handle(XCAFDoc_ColorTool) colors_;
  const Handle(XCAFDoc_LayerTool) layers_;
};

}  // namespace

XcafDocument::XcafDocument(const ModelFile& model) {
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document_);
  XCAFDoc_DocumentTool::SetLengthUnit(document_, model.unit, UnitsMethods_LengthUnit_Millimeter);
  DocumentBuilder(document_, ProductTree(model)).Build();
}

XcafDocument::~XcafDocument() { XCAFApp_Application::GetApplication()->Close(document_); }

}  // namespace kvn::kernel

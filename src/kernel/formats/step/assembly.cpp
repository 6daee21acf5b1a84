#include "kernel/formats/step/assembly.h"

#include <BRep_Builder.hxx>
#include <STEPConstruct_ExternRefs.hxx>
#include <StepBasic_Product.hxx>
#include <StepBasic_ProductDefinitionFormation.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <unordered_set>

#include "base/text.h"
#include "kernel/formats/step/looks.h"
#include "kernel/formats/step/pmi.h"
#include "kernel/formats/step/properties.h"
#include "kernel/formats/step/validation.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

Matrix4x4 MatrixOf(const gp_Trsf& trsf) {
  Matrix4x4 matrix;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 4; ++column) matrix.m[4 * column + row] = trsf.Value(row + 1, column + 1);
  return matrix;
}

std::string ProductName(const StepProduct& product, const StepOptions& options) {
  const Handle(StepBasic_ProductDefinitionFormation) formation = product.entity->Formation();
  const Handle(StepBasic_Product) entity = formation.IsNull() ? Handle(StepBasic_Product)() : formation->OfProduct();
  if (entity.IsNull()) return {};
  std::string id = TextOf(entity->Id()), name = TextOf(entity->Name());
  if (options.prefer_product_name) std::swap(id, name);
  return id.empty() ? name : id;
}

class AssemblyBuilder {
 public:
  AssemblyBuilder(const StepFile& file, const LoadOptions& options)
      : file_(file), options_(options), looks_(ReadLooks(file, options.step)), properties_(file, options) {
    if (file.text()) {
      StepBodies curves(*file.text(), file.unit());
      pmi_.emplace(*file.text(), curves, options);
      if (options.step.read_validation_properties)
        validation_.emplace(*file.text(), curves.Units(), options.step.thresholds);
    }
    FindReferences();
    FindCommonName();
  }

  Ref<ProductOccurrence> Root(const StepProduct& product) {
    const Definition& definition = DefinitionOf(product);
    for (const auto& [name, index] : looks_.layers) definition.occurrence->layers.push_back({name, index});
    AddComponents(product, definition, *definition.occurrence);
    return definition.occurrence;
  }

  void Finish(const ModelFile& model) const {
    if (!pmi_) return;
    if (!model.roots.empty()) pmi_->AddTo(0, *model.roots[0]);
    pmi_->Finish(
        model, [&](int record) { return file_.ShapeOf(file_.EntityOf(file_.text()->NumberOf(record))); },
        validation_ ? &*validation_ : nullptr);
  }

 private:
  using Entity = const Standard_Transient*;

  // What all nodes share that use a product.
  struct Definition {
    Ref<ProductOccurrence> occurrence;
    TopLoc_Location location;  // of the product's shape: positions in the file are relative to it
  };

  const Definition& DefinitionOf(const StepProduct& product) {
    const auto [entry, is_new] = definitions_.try_emplace(&product);
    Definition& definition = entry->second;
    if (!is_new) return definition;
    definition.occurrence = Make<ProductOccurrence>();
    ProductOccurrence& occurrence = *definition.occurrence;
    const Entity entity = product.entity.get();
    const TopoDS_Shape shape = file_.ShapeOf(product.entity);
    if (!shape.IsNull()) definition.location = shape.Location();
    occurrence.set_name(ProductName(product, options_.step));
    occurrence.part = PartOf(product, shape);
    if (occurrence.part) occurrence.part->set_name(occurrence.name());
    properties_.AddAttributes(entity, occurrence);
    properties_.AddMaterial(entity, occurrence);
    if (validation_ && !shape.IsNull()) Validate(entity, shape, occurrence);
    AddPmi(entity, occurrence);
    return definition;
  }

  void Validate(Entity product, const TopoDS_Shape& shape, ProductOccurrence& occurrence) const {
    const int subject = file_.text()->Find(file_.NumberOf(product));
    if (const auto is_valid = validation_->Check(subject, shape, occurrence);
        is_valid && options_.step.add_result_to_name)
      occurrence.set_name(occurrence.name() + (*is_valid ? " (valid)" : " (not valid)"));
  }

  void AddPmi(Entity subject, ProductOccurrence& occurrence) const {
    if (pmi_) pmi_->AddTo(file_.text()->Find(file_.NumberOf(subject)), occurrence);
  }

  Ref<PartDefinition> PartOf(const StepProduct& product, const TopoDS_Shape& shape) const {
    const TopoDS_Shape own = product.components.empty() ? shape : WithoutComponents(product, shape);
    if (own.IsNull()) return {};
    auto part = Make<PartDefinition>();
    AddItems(own, looks_.shapes, *part);
    return part->items.empty() ? nullptr : part;
  }

  // An assembly may have geometry of its own beside its components.
  TopoDS_Shape WithoutComponents(const StepProduct& product, const TopoDS_Shape& shape) const {
    if (shape.IsNull() || shape.ShapeType() != TopAbs_COMPOUND) return {};
    std::unordered_set<ShapeNotes::Key> components;
    for (const StepUse& use : product.components)
      if (const TopoDS_Shape component = file_.ShapeOf(use.entity); !component.IsNull())
        components.insert(ShapeNotes::KeyOf(component));
    TopoDS_Compound own;
    for (TopoDS_Iterator member(shape); member.More(); member.Next()) {
      if (components.contains(ShapeNotes::KeyOf(member.Value()))) continue;
      if (own.IsNull()) BRep_Builder().MakeCompound(own);
      BRep_Builder().Add(own, member.Value());
    }
    return own;
  }

  void AddComponents(const StepProduct& product, const Definition& definition, ProductOccurrence& father) {
    for (const StepUse& use : product.components) {
      const Definition& component = DefinitionOf(*use.product);
      auto node = Make<ProductOccurrence>();
      father.AddChild(node.get());
      node->SetPrototype(component.occurrence.get());
      node->set_name(NodeName(use, component.occurrence->name()));
      Place(use, definition, component, *node);
      Refer(*use.product, component, *node);
      properties_.AddAttributes(use.entity.get(), *node);
      // An assembly has no part that brings these along.
      node->annotations = component.occurrence->annotations;
      node->views = component.occurrence->views;
      AddPmi(use.entity.get(), *node);
      path_.push_back(use.entity.get());
      ApplyLooks(*node);
      AddComponents(*use.product, component, *node);
      path_.pop_back();
    }
  }

  void Place(const StepUse& use, const Definition& assembly, const Definition& component,
             ProductOccurrence& node) const {
    const TopoDS_Shape shape = file_.ShapeOf(use.entity);
    if (shape.IsNull()) return;
    const TopLoc_Location location = assembly.location * shape.Location() * component.location.Inverted();
    const Matrix4x4 matrix = MatrixOf(location.Transformation());
    if (!matrix.IsIdentity()) node.location.Reset(MakeTransformation(matrix).Release());
  }

  // The components of a product whose content is in another file are loaded afterwards.
  void Refer(const StepProduct& product, const Definition& component, ProductOccurrence& node) const {
    const auto file = references_.find(product.entity.get());
    if (file == references_.end() || component.occurrence->part || !product.components.empty()) return;
    node.flags |= ProductExternalReference;
    node.EditInformation().original_file = file->second;
  }

  void FindReferences() {
    STEPConstruct_ExternRefs references(file_.session());
    references.LoadExternRefs();
    for (Standard_Integer i = 1; i <= references.NbExternRefs(); ++i) {
      const char* const name = references.FileName(i);
      const Handle(StepBasic_ProductDefinition) product = references.ProdDef(i);
      if (name && *name && !product.IsNull()) references_.emplace(product.get(), ToUtf8(name));
    }
  }

  void ApplyLooks(ProductOccurrence& node) const {
    if (const auto look = looks_.uses.find(path_.back()); look != looks_.uses.end()) Impose(look->second, node);
    const auto places = looks_.places.find(path_.back());
    if (places == looks_.places.end()) return;
    for (const StepLooks::Place& place : places->second)
      if (place.uses.size() <= path_.size() && std::equal(place.uses.begin(), place.uses.end(), path_.rbegin()))
        Impose(place.look, node);
  }

  // The look of one use goes before that of the product.
  static void Impose(const Look& look, ProductOccurrence& node) {
    ApplyLook(node, look);
    if (look.color)
      node.EditGraphics().behaviour |= GraphicsBehaviourColorFatherHerit | GraphicsBehaviourTransparencyFatherHerit;
  }

  std::string NodeName(const StepUse& use, const std::string& product_name) const {
    const auto from = options_.step.occurrence_name;
    if (from == StepOptions::NameFrom::Product) return product_name;
    const std::string name = TextOf(use.entity->Name());
    const bool tells = !name.empty() && name != common_name_ &&
                       !name.starts_with("=>[");  // how Open CASCADE writes a use without a name
    if (tells) return name;
    if (use.entity->HasDescription())
      if (std::string description = TextOf(use.entity->Description()); !description.empty()) return description;
    return from == StepOptions::NameFrom::Use ? TextOf(use.entity->Id()) : product_name;
  }

  // Some systems write one phrase as the name of every use; it tells less than the products' names.
  void FindCommonName() {
    std::unordered_set<Entity> products;
    std::unordered_set<std::string> names;
    file_.ForEach<StepRepr_NextAssemblyUsageOccurrence>([&](const auto& use) {
      names.insert(TextOf(use->Name()));
      products.insert(use->RelatedProductDefinition().get());
    });
    if (names.size() == 1 && products.size() > 1) common_name_ = *names.begin();
  }

  const StepFile& file_;
  const LoadOptions& options_;
  const StepLooks looks_;
  const StepProperties properties_;
  std::optional<StepPmi> pmi_;
  std::optional<StepValidation> validation_;
  std::unordered_map<Entity, std::string> references_;
  std::string common_name_;
  std::unordered_map<const StepProduct*, Definition> definitions_;
  std::vector<Entity> path_;  // the uses that lead to the present node
};

}  // namespace

void BuildAssembly(const StepFile& file, const StepProducts& products, const LoadOptions& options, ModelFile& model) {
  AssemblyBuilder builder(file, options);
  for (const StepProduct* product : products.Roots()) {
    // Documents are products too, as far as the format is concerned; they have no shape.
    if (product->components.empty() && file.ShapeOf(product->entity).IsNull()) continue;
    model.roots.push_back(builder.Root(*product));
  }
  builder.Finish(model);
}

}  // namespace kvn::kernel

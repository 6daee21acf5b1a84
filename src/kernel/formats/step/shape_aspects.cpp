#include "kernel/formats/step/shape_aspects.h"

#include <StepAP242_ItemIdentifiedRepresentationUsage.hxx>
#include <StepAP242_ItemIdentifiedRepresentationUsageDefinition.hxx>
#include <StepBasic_ProductDefinition.hxx>
#include <StepBasic_ProductDefinitionRelationship.hxx>
#include <StepDimTol_Datum.hxx>
#include <StepRepr_PropertyDefinition.hxx>
#include <StepRepr_PropertyDefinitionRepresentation.hxx>
#include <StepRepr_Representation.hxx>
#include <StepRepr_ShapeAspectRelationship.hxx>
#include <StepShape_DimensionalLocation.hxx>
#include <set>

namespace kvn::kernel {

StepShapeAspects::StepShapeAspects(const StepFile& file) : file_(file) {
  file.ForEach<StepAP242_ItemIdentifiedRepresentationUsage>([&](const auto& usage) {
    const auto aspect = usage->Definition().ShapeAspect();
    if (aspect.IsNull() || usage->IdentifiedItem().IsNull()) return;
    for (Standard_Integer i = 1; i <= usage->NbIdentifiedItem(); ++i)
      items_[aspect.get()].push_back(usage->IdentifiedItemValue(i));
  });
  // Older protocols have a property between the aspect and its items.
  file.ForEach<StepRepr_PropertyDefinitionRepresentation>([&](const auto& link) {
    const auto property = link->Definition().PropertyDefinition();
    const auto aspect = property.IsNull() ? Handle(StepRepr_ShapeAspect)() : property->Definition().ShapeAspect();
    const auto used = link->UsedRepresentation();
    if (aspect.IsNull() || used.IsNull() || used->Items().IsNull()) return;
    for (Standard_Integer i = 1; i <= used->NbItems(); ++i) items_[aspect.get()].push_back(used->ItemsValue(i));
  });
  file.ForEach<StepRepr_ShapeAspectRelationship>([&](const Handle(StepRepr_ShapeAspectRelationship)& relation) {
    if (relation->IsKind(STANDARD_TYPE(StepShape_DimensionalLocation))) return;
    Entity whole = relation->RelatingShapeAspect().get(), source = relation->RelatedShapeAspect().get();
    // A feature names its datum, a group its members.
    if (relation->RelatedShapeAspect()->IsKind(STANDARD_TYPE(StepDimTol_Datum))) std::swap(whole, source);
    sources_[whole].push_back(source);
  });
}

std::vector<TopoDS_Shape> StepShapeAspects::ShapesOf(const Handle(StepRepr_ShapeAspect)& aspect) const {
  std::vector<TopoDS_Shape> shapes;
  std::vector<Entity> open{aspect.get()};
  std::set<Entity> known{aspect.get()};  // a damaged file may refer in a circle
  while (!open.empty()) {
    const Entity next = open.back();
    open.pop_back();
    if (const auto items = items_.find(next); items != items_.end())
      for (const auto& item : items->second)
        if (TopoDS_Shape shape = file_.ShapeOf(item); !shape.IsNull()) shapes.push_back(std::move(shape));
    if (const auto sources = sources_.find(next); sources != sources_.end())
      for (const Entity source : sources->second)
        if (known.insert(source).second) open.push_back(source);
  }
  return shapes;
}

const Standard_Transient* StepShapeAspects::SubjectOf(const Handle(StepRepr_ShapeAspect)& aspect) {
  return aspect.IsNull() ? nullptr : SubjectOf(aspect->OfShape());
}

const Standard_Transient* StepShapeAspects::SubjectOf(const Handle(StepRepr_ProductDefinitionShape)& shape) {
  if (shape.IsNull()) return nullptr;
  if (const auto product = shape->Definition().ProductDefinition(); !product.IsNull()) return product.get();
  return shape->Definition().ProductDefinitionRelationship().get();
}

}  // namespace kvn::kernel

#include "kernel/formats/inventor/changes.h"

#include "kernel/formats/shared/components_within.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::inventor {
namespace {

uint32_t NumberOf(const ProductOccurrence& component) {
  const auto* const specific = component.information()->Specific<InventorInformation>();
  return specific ? specific->node : 0;
}

uint32_t PlaceOf(const ProductOccurrence& component) {
  const auto* const specific = component.information()->Specific<InventorInformation>();
  return specific ? specific->place : 0;
}

void Remove(const ProductOccurrence& component) {
  std::vector<ProductOccurrence*> others;
  for (const auto& child : component.father()->children())
    if (child.get() != &component) others.push_back(child.get());
  component.father()->SetChildren(others);
}

}  // namespace

void ChangeWithin(ProductOccurrence& assembly, const Changes& changes, bool keeps_hidden) {
  ComponentsWithin components(assembly, NumberOf);
  for (const auto& [path, look] : changes) {
    if (path.size() < 2) continue;
    ProductOccurrence* const component = components.Find(path);
    if (!component) continue;
    ImposeLook(*component, look);
    if (look.hidden && !keeps_hidden && component->father()) Remove(*component);
  }
}

void MoveWithin(ProductOccurrence& assembly, const Moves& moves) {
  ComponentsWithin components(assembly, PlaceOf);
  for (const auto& [path, place] : moves) {
    ProductOccurrence* const component = components.Find(path);
    if (!component) continue;
    Matrix4x4 scaled = place;
    for (const int i : {12, 13, 14}) scaled.m[i] *= kStoredUnit / component->information()->unit;
    component->location.Reset(MakeTransformation(scaled).Release());
  }
}

void ShowCutWithin(ProductOccurrence& assembly, const CutParts& parts, double unit) {
  ComponentsWithin components(assembly, NumberOf);
  for (const auto& [path, part] : parts) {
    if (path.size() < 2 || part->items.empty()) continue;
    ProductOccurrence* const component = components.Find(path);
    if (!component) continue;
    part->set_name(component->ShownName());
    component->part = part;
    const double scale = unit / component->information()->unit;
    if (scale == 1) continue;
    Matrix4x4 place;
    if (const Transformation* const own = component->InheritedLocation()) place = own->ToMatrix();
    component->location.Reset(MakeTransformation(Matrix4x4(Placement(), {scale, scale, scale}) * place).Release());
  }
}

}  // namespace kvn::kernel::inventor

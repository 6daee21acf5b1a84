#include "kernel/formats/inventor/changes.h"

#include <unordered_set>

#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::inventor {
namespace {

ProductOccurrence* ComponentOf(const ProductOccurrence& assembly, uint32_t number) {
  for (ProductOccurrence* const component : assembly.Components()) {
    const ProductInformation* const information = component->information();
    const auto* const specific = information ? information->Specific<InventorInformation>() : nullptr;
    if (specific && specific->node == number) return component;
  }
  return nullptr;
}

void Remove(const ProductOccurrence& component) {
  std::vector<ProductOccurrence*> others;
  for (const auto& child : component.father()->children())
    if (child.get() != &component) others.push_back(child.get());
  component.father()->SetChildren(others);
}

}  // namespace

void ChangeWithin(ProductOccurrence& assembly, const Changes& changes, bool keeps_hidden) {
  std::unordered_set<const ProductOccurrence*> own;
  for (const auto& [path, look] : changes) {
    if (path.size() < 2) continue;
    ProductOccurrence* component = ComponentOf(assembly, path.front());
    // Its file may serve others too, who don't change it.
    if (component && component->external_data() && own.insert(component).second)
      component->SetExternalData(AnotherUseOf(*component->external_data()).get());
    for (size_t i = 1; component && i < path.size(); ++i) component = ComponentOf(*component, path[i]);
    if (!component) continue;
    ImposeLook(*component, look);
    if (look.hidden && !keeps_hidden && component->father()) Remove(*component);
  }
}

}  // namespace kvn::kernel::inventor

#include <unordered_map>

#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

Ref<ProductOccurrence> ProductOccurrence::DeepCopy() const {
  std::unordered_map<const ProductOccurrence*, Ref<ProductOccurrence>> copies;
  std::unordered_map<const PartDefinition*, Ref<PartDefinition>> parts;
  std::vector<const ProductOccurrence*> sources;  // fathers before their children
  const auto copy_of = [&](const ProductOccurrence& source) {
    Ref<ProductOccurrence>& copy = copies[&source];
    if (copy) return copy.get();
    copy = new ProductOccurrence(source);
    sources.push_back(&source);
    if (source.part) {
      Ref<PartDefinition>& part = parts[source.part.get()];
      if (!part) {
        part = Make<PartDefinition>(*source.part);
        for (Ref<RepresentationItem>& item : part->items) item = kernel::DeepCopy(*item);
      }
      copy->part = part;
    }
    return copy.get();
  };
  const Ref<ProductOccurrence> root = copy_of(*this);
  for (size_t i = 0; i < sources.size(); ++i)
    for (const auto& child : sources[i]->children_) copies[sources[i]]->AddChild(copy_of(*child));
  const auto counterpart = [&](ProductOccurrence* target) {
    const auto copy = copies.find(target);
    return copy == copies.end() ? target : copy->second.get();
  };
  // No need to look for cycles: there were none in the source.
  for (const ProductOccurrence* source : sources) {
    ProductOccurrence& copy = *copies[source];
    SetLink(copy.prototype_, counterpart(source->prototype()));
    SetLink(copy.external_data_, counterpart(source->external_data()));
  }
  return root;
}

}  // namespace kvn::kernel

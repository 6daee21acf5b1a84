/*
 * Follows a path of numbers from an assembly down through its components, with one table lookup
 * per step. A table is built when its assembly is first asked for a component. A search that is
 * meant for changes first gives a component its own copy of its external data; one for looking
 * alone copies nothing.
 */
#include "kernel/formats/shared/components_within.h"

#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

bool IsHiddenItself(const ProductOccurrence& component) {
  return component.graphics() && !(component.graphics()->behaviour & GraphicsBehaviourShow);
}

ProductOccurrence* ComponentsWithin::ComponentOf(const ProductOccurrence& assembly, uint32_t number) {
  const auto [known, is_new] = components_.try_emplace(&assembly);
  // Where two components have the same number, the first one keeps it.
  if (is_new)
    for (ProductOccurrence* const component : assembly.Components())
      if (component->information()) known->second.try_emplace(number_(*component), component);
  const auto component = known->second.find(number);
  return component == known->second.end() ? nullptr : component->second;
}

ProductOccurrence* ComponentsWithin::Find(std::span<const uint32_t> numbers) {
  ProductOccurrence* component = ComponentOf(assembly_, numbers.front());
  bool is_own = false;  // as all is within a file that has been copied
  for (size_t i = 1; component && i < numbers.size(); ++i) {
    // For {3, 7} the content of 3 is copied, as the path enters it, but not that of 7.
    if (!is_own && component->external_data()) {
      is_own = true;
      if (own_.insert(component).second) {
        component->SetExternalData(AnotherUseOf(*component->external_data()).get());
        // Its table still leads into the shared file, so the next lookup has to build it anew from
        // the copy.
        components_.erase(component);
      }
    }
    component = ComponentOf(*component, numbers[i]);
  }
  return component;
}

const ProductOccurrence* ComponentsWithin::Seen(std::span<const uint32_t> numbers) {
  const ProductOccurrence* component = &assembly_;
  for (size_t i = 0; component && i < numbers.size(); ++i) component = ComponentOf(*component, numbers[i]);
  return component;
}

}  // namespace kvn::kernel

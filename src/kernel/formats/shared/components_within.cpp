#include "kernel/formats/shared/components_within.h"

#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

ProductOccurrence* ComponentsWithin::ComponentOf(const ProductOccurrence& assembly, uint32_t number) const {
  for (ProductOccurrence* const component : assembly.Components()) {
    const ProductInformation* const information = component->information();
    if (information && number_(*information) == number) return component;
  }
  return nullptr;
}

ProductOccurrence* ComponentsWithin::Find(std::span<const uint32_t> numbers) {
  ProductOccurrence* component = ComponentOf(assembly_, numbers.front());
  if (numbers.size() > 1 && component && component->external_data() && own_.insert(component).second)
    component->SetExternalData(AnotherUseOf(*component->external_data()).get());
  for (size_t i = 1; component && i < numbers.size(); ++i) component = ComponentOf(*component, numbers[i]);
  return component;
}

}  // namespace kvn::kernel

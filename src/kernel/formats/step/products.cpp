#include "kernel/formats/step/products.h"

namespace kvn::kernel {
namespace {

constexpr uint64_t kMostNodes = 20'000'000;
constexpr uint64_t kBeingCounted = 0;

}  // namespace

StepProducts::StepProducts(const StepFile& file) {
  file.ForEach<StepBasic_ProductDefinition>([&](const auto& entity) { At(entity); });
  file.ForEach<StepRepr_NextAssemblyUsageOccurrence>([&](const auto& use) {
    const Handle(StepBasic_ProductDefinition) assembly = use->RelatingProductDefinition();
    const Handle(StepBasic_ProductDefinition) component = use->RelatedProductDefinition();
    if (assembly.IsNull() || component.IsNull()) return;
    At(component).is_component = true;
    At(assembly).components.push_back({use, &At(component)});
  });
  std::unordered_map<const StepProduct*, uint64_t> counts;
  for (const auto& product : products_)
    if (CountNodes(*product, counts) > kMostNodes) throw ReadFailure{ReadStatus::TooBig};
}

std::vector<const StepProduct*> StepProducts::Roots() const {
  std::vector<const StepProduct*> roots;
  for (const auto& product : products_)
    if (!product->is_component) roots.push_back(product.get());
  return roots;
}

StepProduct& StepProducts::At(const Handle(StepBasic_ProductDefinition) & entity) {
  StepProduct*& product = by_entity_[entity.get()];
  if (!product) {
    product = products_.emplace_back(std::make_unique<StepProduct>()).get();
    product->entity = entity;
  }
  return *product;
}

// Each product is counted once, however often it is used: sub-assemblies of sub-assemblies multiply.
uint64_t StepProducts::CountNodes(const StepProduct& product,
                                  std::unordered_map<const StepProduct*, uint64_t>& counts) const {
  if (const auto [entry, is_new] = counts.try_emplace(&product, kBeingCounted); !is_new) {
    if (entry->second == kBeingCounted) throw ReadFailure{};
    return entry->second;
  }
  uint64_t count = 1;
  for (const StepUse& use : product.components)
    count = std::min(count + CountNodes(*use.product, counts), kMostNodes + 1);
  return counts[&product] = count;
}

}  // namespace kvn::kernel

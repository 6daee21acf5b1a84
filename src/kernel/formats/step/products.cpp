#include "kernel/formats/step/products.h"

namespace kvn::kernel {
namespace {

// What no real assembly reaches, and a machine still holds.
constexpr uint64_t kMostNodes = 20'000'000;
constexpr int kMostLevels = 200;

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
  TreeSizes sizes;
  for (const auto& product : products_) Measure(*product, 0, sizes);
}

std::vector<const StepProduct*> StepProducts::Roots() const {
  std::vector<const StepProduct*> roots;
  for (const auto& product : products_)
    if (!product->is_component) roots.push_back(product.get());
  return roots;
}

StepProduct& StepProducts::At(const Handle(StepBasic_ProductDefinition)& entity) {
  StepProduct*& product = by_entity_[entity.get()];
  if (!product) {
    product = products_.emplace_back(std::make_unique<StepProduct>()).get();
    product->entity = entity;
  }
  return *product;
}

// Each product is measured once, however often it is used: sub-assemblies of sub-assemblies multiply.
StepProducts::TreeSize StepProducts::Measure(const StepProduct& product, int level, TreeSizes& sizes) const {
  constexpr TreeSize kBeingMeasured{0, 0};
  if (level > kMostLevels) throw ReadFailure{ReadStatus::TooBig};
  if (const auto [entry, is_new] = sizes.try_emplace(&product, kBeingMeasured); !is_new) {
    if (entry->second.nodes == 0) throw ReadFailure{};
    return entry->second;
  }
  TreeSize size{1, 1};
  for (const StepUse& use : product.components) {
    const TreeSize below = Measure(*use.product, level + 1, sizes);
    size = {size.nodes + below.nodes, std::max(size.levels, below.levels + 1)};
    if (size.nodes > kMostNodes || size.levels > kMostLevels) throw ReadFailure{ReadStatus::TooBig};
  }
  return sizes[&product] = size;
}

}  // namespace kvn::kernel

#include "kernel/model/scene_size.h"

#include <unordered_set>

#include "kernel/model/model_file.h"
#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

std::optional<size_t> NodeCountOf(const ModelFile& model, size_t most) {
  struct Node {
    const ProductOccurrence* occurrence;
    size_t level;
  };
  std::vector<Node> open;
  for (const auto& root : model.roots) open.push_back({root.get(), 1});
  size_t count = 0;
  while (!open.empty()) {
    const Node node = open.back();
    open.pop_back();
    if (++count > most || node.level > kMostLevels) return {};
    for (const ProductOccurrence* component : node.occurrence->Components())
      open.push_back({component, node.level + 1});
  }
  return count;
}

bool SeparateNodes(ModelFile& model, size_t most) {
  if (!NodeCountOf(model, most)) return false;
  std::vector<ProductOccurrence*> open;
  std::unordered_set<const ProductOccurrence*> used;  // what takes the place of occurrences
  for (const auto& root : model.roots) open.push_back(root.get());
  while (!open.empty()) {
    ProductOccurrence& occurrence = *open.back();
    open.pop_back();
    if (occurrence.children().empty()) {
      const auto borrowed = occurrence.InheritedChildren();
      for (const auto& child : borrowed) occurrence.AddChild(AnotherUseOf(*child).get());
    }
    if (ProductOccurrence* external = occurrence.InheritedExternalData(); external && !used.insert(external).second)
      occurrence.SetExternalData(AnotherUseOf(*external).get());
    for (ProductOccurrence* component : occurrence.Components()) open.push_back(component);
  }
  return true;
}

}  // namespace kvn::kernel

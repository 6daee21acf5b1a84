#include "kernel/model/model_file.h"

#include <unordered_set>

#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

ModelFile::ModelFile() = default;
ModelFile::~ModelFile() = default;

// Whether it wasn't met before. Only what several hold can be met again, which is little of a large assembly.
template <class T>
static bool IsNew(const T& object, std::unordered_set<const T*>& seen) {
  return object.HasOneHolder() || seen.insert(&object).second;
}

std::vector<ProductOccurrence*> ModelFile::Occurrences() const {
  std::vector<ProductOccurrence*> occurrences, open;
  std::unordered_set<const ProductOccurrence*> seen;
  for (auto root = roots.rbegin(); root != roots.rend(); ++root) open.push_back(root->get());
  while (!open.empty()) {
    ProductOccurrence* const next = open.back();
    open.pop_back();
    if (!next || !IsNew(*next, seen)) continue;
    occurrences.push_back(next);
    open.push_back(next->external_data());
    open.push_back(next->prototype());
    const auto& children = next->children();
    for (auto child = children.rbegin(); child != children.rend(); ++child) open.push_back(child->get());
  }
  return occurrences;
}

std::vector<PartDefinition*> ModelFile::Parts() const {
  std::vector<PartDefinition*> parts;
  std::unordered_set<const PartDefinition*> seen;
  for (const ProductOccurrence* occurrence : Occurrences())
    if (occurrence->part && IsNew(*occurrence->part, seen)) parts.push_back(occurrence->part.get());
  return parts;
}

std::optional<double> ModelFile::UnitFromCad() const {
  if (unit_from_cad) return unit;
  for (const ProductOccurrence* occurrence : Occurrences())
    if (const auto* information = occurrence->information(); information && information->unit_from_cad)
      return information->unit;
  return std::nullopt;
}

Ref<ModelFile> ModelAround(RepresentationItem& item) {
  auto part = Make<PartDefinition>();
  part->box = BoxOf(item);
  part->items.emplace_back(&item);
  auto root = Make<ProductOccurrence>();
  root->part = std::move(part);
  auto model = Make<ModelFile>();
  model->roots.push_back(std::move(root));
  return model;
}

}  // namespace kvn::kernel

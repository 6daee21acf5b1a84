#include "kernel/model/unloading.h"

#include <algorithm>
#include <tuple>
#include <unordered_set>

#include "kernel/features/feature.h"
#include "kernel/markup/view.h"
#include "kernel/model/model_file.h"
#include "kernel/model/occurrence_copy.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"

namespace kvn::kernel {
namespace {

// What stands in the same file as the part, and is about it.
auto OwnContentOf(auto& occurrence) {
  return std::tie(occurrence.part, occurrence.annotations, occurrence.views, occurrence.leaders,
                  occurrence.entity_references, occurrence.feature_trees);
}

void DropOwnContent(ProductOccurrence& occurrence) {
  std::apply([](auto&... pieces) { ((pieces = {}), ...); }, OwnContentOf(occurrence));
}

// Prototypes in their place that say the same of themselves, and show nothing.
void KeepWhatPrototypesSay(ProductOccurrence& occurrence) {
  ProductOccurrence* last = &occurrence;
  for (Ref<ProductOccurrence> next = occurrence.prototype(); next; next = next->prototype()) {
    const auto hollow = Make<ProductOccurrence>(*next);
    DropOwnContent(*hollow);
    last->SetPrototype(hollow.get());
    last = hollow.get();
  }
}

}  // namespace

bool ShowsSomething(const ProductOccurrence& occurrence) {
  return occurrence.InheritedPart() || !occurrence.Components().empty();
}

void DropContent(ProductOccurrence& top) {
  std::vector<ProductOccurrence*> open{&top};
  while (!open.empty()) {
    ProductOccurrence& next = *open.back();
    open.pop_back();
    for (const auto& child : next.InheritedChildren()) open.push_back(child.get());
    if (!next.InheritedChildren().empty()) continue;
    if (next.part) DropOwnContent(next);
    next.SetExternalData(nullptr);
    if (next.prototype() && ShowsSomething(*next.prototype())) KeepWhatPrototypesSay(next);
    next.read_mode = ReadMode::AssemblyTree;
    next.load_status = ProductStatus::NotLoaded;
  }
}

void DropContent(ModelFile& model, std::span<ProductOccurrence* const> occurrences) {
  for (ProductOccurrence* const occurrence : occurrences) DropContent(*occurrence);
  std::unordered_set<const PartDefinition*> shown;
  ForEachOccurrence(model, [&](const ProductOccurrence& occurrence, const Place&) {
    shown.insert(occurrence.InheritedPart());
    return true;
  });
  for (ProductOccurrence* const occurrence : model.Occurrences())
    if (occurrence->part && !shown.contains(occurrence->part.get())) DropOwnContent(*occurrence);
}

void DropContent(ModelFile& model) {
  std::vector<ProductOccurrence*> roots;
  for (const auto& root : model.roots) roots.push_back(root.get());
  DropContent(model, roots);
}

void ShowSame(const ProductOccurrence& other, ProductOccurrence& occurrence) {
  OwnContentOf(occurrence) = OwnContentOf(other);
  std::vector<ProductOccurrence*> children;
  for (const auto& child : other.children()) children.push_back(child.get());
  occurrence.SetChildren(children);
  occurrence.SetPrototype(other.prototype());
  occurrence.SetExternalData(other.external_data());
  occurrence.read_mode = other.read_mode;
  occurrence.load_status = other.load_status;
}

Counterparts::Counterparts(const ProductOccurrence& top, Ref<ProductOccurrence> read) : read_(std::move(read)) {
  std::vector<std::pair<const ProductOccurrence*, const ProductOccurrence*>> open{{&top, read_.get()}};
  while (!open.empty()) {
    const auto [old, next] = open.back();
    open.pop_back();
    counterparts_[old] = next;
    if (next->prototype() && old->prototype() && ShowsSomething(*old->prototype()))
      definitions_[next->prototype()] = old->prototype();
    if (next->external_data() && old->external_data()) contents_[&next->Definition()] = old->external_data();
    // Where hidden ones were left out, names tell which is which.
    const bool are_alike = old->children().size() == next->children().size();
    auto place = next->children().begin();
    for (const auto& child : old->children()) {
      const auto is_same = [&](const auto& other) { return are_alike || other->name() == child->name(); };
      const auto found = std::find_if(place, next->children().end(), is_same);
      if (found == next->children().end()) continue;
      open.emplace_back(child.get(), found->get());
      place = std::next(found);
    }
  }
}

bool Counterparts::Restore(ProductOccurrence& occurrence) const {
  const auto counterpart = counterparts_.find(&occurrence);
  if (counterpart == counterparts_.end()) return false;
  ShowSame(*counterpart->second, occurrence);
  if (const auto shown = contents_.find(&occurrence.Definition()); shown != contents_.end())
    return occurrence.SetExternalData(AnotherUseOf(*shown->second).get());
  const auto known = definitions_.find(occurrence.prototype());
  if (known == definitions_.end()) return true;
  if (occurrence.part) occurrence.part = known->second->part;
  return occurrence.SetPrototype(known->second);
}

}  // namespace kvn::kernel

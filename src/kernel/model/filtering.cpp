#include "kernel/model/filtering.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "kernel/markup/markup.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {

struct Filtering::Rule {
  Rule(const Filter& filter, std::shared_ptr<const Rule> next)
      : outer(std::move(next)),
        layers(filter.layers),
        includes_layers(filter.includes_layers),
        includes_entities(filter.includes_entities) {
    if (outer) bit = outer->bit << 1;
    for (const Target& target : filter.entities) {
      const Object* entity = target.get();
      while (const auto* reference = As<EntityReference>(entity)) entity = reference->target();
      if (entity) entities.insert(entity);
    }
  }

  bool Names(const GraphicEntity& entity) const {
    const auto* occurrence = As<ProductOccurrence>(&entity);
    if (!occurrence) return entities.contains(&entity);
    while (occurrence && !entities.contains(occurrence)) occurrence = occurrence->Substitute();
    return occurrence;
  }

  // Whether it is named, or something below it.
  bool LeadsToNamed(const GraphicEntity& entity) const {
    if (Names(entity)) return true;
    const auto [known, is_new] = leads.try_emplace(&entity, false);
    if (!is_new) return known->second;
    const auto does = [&](const auto& below) { return LeadsToNamed(*below); };
    bool result = false;
    if (const auto* occurrence = As<ProductOccurrence>(&entity)) {
      const PartDefinition* const part = occurrence->InheritedPart();
      result = (part && LeadsToNamed(*part)) || std::ranges::any_of(occurrence->Components(), does);
    } else if (const auto* part = As<PartDefinition>(&entity)) {
      result = std::ranges::any_of(part->items, does);
    } else if (const auto* set = As<ItemSet>(&entity)) {
      result = std::ranges::any_of(set->items(), does);
    }
    return leads[&entity] = result;
  }

  bool Shows(uint16_t layer) const {
    return layers.empty() || (std::ranges::find(layers, layer) != layers.end()) == includes_layers;
  }

  const std::shared_ptr<const Rule> outer;
  uint64_t bit = 1;
  const std::vector<uint16_t> layers;
  const bool includes_layers, includes_entities;
  std::unordered_set<const Object*> entities;
  mutable std::unordered_map<const GraphicEntity*, bool> leads;
};

void Filtering::Add(const Filter* filter) {
  if (filter && filter->active) rules_ = std::make_shared<const Rule>(*filter, std::move(rules_));
}

void Filtering::Add(std::span<const Ref<Filter>> filters) {
  for (const auto& filter : filters) Add(filter.get());
}

void Filtering::AddFiltersOf(const ProductOccurrence& occurrence) {
  const ProductOccurrence* source = &occurrence;
  while (source->prototype() && !source->entity_filter && source->display_filters.empty()) source = source->prototype();
  Add(source->entity_filter.get());
  Add(source->display_filters);
}

bool Filtering::Enter(const GraphicEntity& entity, uint16_t layer) {
  const bool is_item = Is<RepresentationItem>(&entity);
  const bool is_drawn = (is_item && !Is<ItemSet>(&entity)) || Is<Markup>(&entity) || Is<Face>(&entity);
  const bool is_shape = is_item || Is<ProductOccurrence>(&entity) || Is<PartDefinition>(&entity);
  for (const Rule* rule = rules_.get(); rule; rule = rule->outer.get()) {
    if (is_drawn && !rule->Shows(layer)) return false;
    if (rule->entities.empty() || met_ & rule->bit) continue;
    if (rule->Names(entity)) {
      if (!rule->includes_entities) return false;
      met_ |= rule->bit;
    } else if (rule->includes_entities && is_shape && !rule->LeadsToNamed(entity)) {
      return false;
    }
  }
  return true;
}

bool Filtering::Shows(uint16_t layer) const {
  for (const Rule* rule = rules_.get(); rule; rule = rule->outer.get())
    if (!rule->Shows(layer)) return false;
  return true;
}

std::unordered_set<GraphicEntity*> LeftOutByFilters(const ModelFile& model) {
  const auto has_filters = [](const ProductOccurrence* o) { return o->entity_filter || !o->display_filters.empty(); };
  if (std::ranges::none_of(model.Occurrences(), has_filters)) return {};
  std::unordered_set<GraphicEntity*> left_out, shown;
  const auto note = [&](GraphicEntity& entity, const Place& place) {
    (place.appearance.IsLeftOut() ? left_out : shown).insert(&entity);
  };
  ForEachOccurrence(model, [&](ProductOccurrence& occurrence, const Place& place) {
    note(occurrence, place);
    if (const PartDefinition* const part = occurrence.InheritedPart()) ForEachItem(*part, place.Below(*part), note);
    return true;
  });
  std::erase_if(left_out, [&](GraphicEntity* entity) { return shown.contains(entity); });
  return left_out;
}

}  // namespace kvn::kernel

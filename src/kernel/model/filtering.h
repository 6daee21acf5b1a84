// What the active filters of occurrences and views leave of the model below them.
//
// An entity that is left out isn't seen, nor is anything below it. Of what lies on a layer, only what is drawn counts:
// items, faces and markups. Lists that name nothing leave nothing out.
#pragma once

#include <memory>
#include <span>
#include <unordered_set>

#include "kernel/model/filter.h"

namespace kvn::kernel {

class ModelFile;
class ProductOccurrence;

class Filtering {
 public:
  void Add(const Filter* filter);  // null for none
  void Add(std::span<const Ref<Filter>> filters);
  // Its own, or those of the nearest prototype that has any.
  void AddFiltersOf(const ProductOccurrence& occurrence);

  // Steps below an entity on the layer; false when it is left out.
  bool Enter(const GraphicEntity& entity, uint16_t layer);
  bool Shows(uint16_t layer) const;

  explicit operator bool() const { return bool(rules_); }
  bool operator==(const Filtering&) const = default;

 private:
  struct Rule;
  std::shared_ptr<const Rule> rules_;  // the innermost; each knows the next
  uint64_t met_ = 0;                   // a bit for each rule that includes an entity which this is below of
};

// Occurrences and items that no place of the model shows because of the filters of occurrences.
std::unordered_set<GraphicEntity*> LeftOutByFilters(const ModelFile& model);

}  // namespace kvn::kernel

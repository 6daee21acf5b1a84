// Copies of occurrences with all below them.
#include "kernel/model/occurrence_copy.h"

#include <unordered_map>

#include "kernel/geometry/surface.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

class Copier {
 public:
  explicit Copier(bool shares_parts) : shares_parts_(shares_parts) {}

  Ref<ProductOccurrence> Copy(const ProductOccurrence& top) {
    CopyAlone(top);
    for (size_t i = 0; i < sources_.size(); ++i) {
      for (const auto& child : sources_[i]->children()) CopyAlone(*child);
      if (const ProductOccurrence* const external = sources_[i]->external_data()) CopyAlone(*external);
    }
    // What lies below is complete before it is attached, which keeps the search for cycles short.
    for (auto source = sources_.rbegin(); source != sources_.rend(); ++source) Connect(**source);
    return CopyOf(top);
  }

 private:
  ProductOccurrence* CopyOf(const ProductOccurrence& source) {
    return static_cast<ProductOccurrence*>(copies_.at(&source).get());
  }

  void CopyAlone(const ProductOccurrence& source) {
    Ref<Object>& copy = copies_[&source];
    if (copy) return;
    auto occurrence = Make<ProductOccurrence>(source);
    copy = occurrence;
    sources_.push_back(&source);
    if (source.part && !shares_parts_) occurrence->part = CopyOf(*source.part);
  }

  PartDefinition* CopyOf(const PartDefinition& source) {
    Ref<Object>& copy = copies_[&source];
    if (copy) return static_cast<PartDefinition*>(copy.get());
    auto part = Make<PartDefinition>(source);
    copy = part;
    for (Ref<RepresentationItem>& item : part->items) {
      const Ref<RepresentationItem> original = std::exchange(item, DeepCopy(*item));
      Remember(*original, *item);
    }
    return part.get();
  }

  void Remember(const RepresentationItem& source, RepresentationItem& copy) {
    copies_[&source] = &copy;
    if (const auto* model = As<BrepModel>(&source)) copies_[model->brep.get()] = As<BrepModel>(&copy)->brep;
    if (const auto* set = As<ItemSet>(&source))
      for (size_t i = 0; i < set->items().size(); ++i) Remember(*set->items()[i], *As<ItemSet>(&copy)->items()[i]);
  }

  void Connect(const ProductOccurrence& source) {
    ProductOccurrence& copy = *CopyOf(source);
    for (const auto& child : source.children()) copy.AddChild(CopyOf(*child));
    // Both uses lead to the same definition.
    if (shares_parts_ && !source.prototype()) copy.SetPrototype(const_cast<ProductOccurrence*>(&source));
    else copy.SetPrototype(Counterpart(source.prototype()));
    copy.SetExternalData(Counterpart(source.external_data()));
    for (Ref<View>& view : copy.views) view = CopyOf(*view);
    for (Ref<EntityReference>& reference : copy.entity_references) reference = Counterpart(reference.get());
    for (Ref<Filter>& filter : copy.display_filters) Retarget(*(filter = filter->Clone()));
    if (copy.entity_filter) Retarget(*copy.entity_filter);
  }

  Ref<View> CopyOf(const View& source) {
    auto view = Make<View>(source);
    for (Ref<MarkupLinkedItem>& link : view->linked_items) {
      link = link->Clone();
      std::ignore = link->SetTarget(Counterpart(link->target()));
      link->occurrence = Counterpart(link->occurrence.get());
    }
    for (Ref<Filter>& filter : view->display_filters) Retarget(*(filter = filter->Clone()));
    return view;
  }

  void Retarget(Filter& filter) {
    for (Target& entity : filter.entities) entity = Counterpart(entity.get());
  }

  // What stands in the copy for an object of the source: the object itself when it lies outside.
  template <class T>
  T* Counterpart(T* object) {
    if (!object) return nullptr;
    if (const auto copy = copies_.find(object); copy != copies_.end()) return static_cast<T*>(copy->second.get());
    Ref<Object> pointer;
    if (const auto* on_topology = As<ReferenceOnTopology>(object)) {
      auto copy = Make<ReferenceOnTopology>(*on_topology);
      copy->brep = Counterpart(copy->brep.get());
      pointer = copy;
    } else if (const auto* on_system = As<ReferenceOnCsysItem>(object)) {
      auto copy = Make<ReferenceOnCsysItem>(*on_system);
      copy->coordinate_system = Counterpart(copy->coordinate_system.get());
      pointer = copy;
    } else if (const auto* reference = As<EntityReference>(object)) {
      const Ref<EntityReference> copy = reference->Clone();
      std::ignore = copy->SetTarget(Counterpart(copy->target()));
      pointer = copy;
    } else {
      return object;
    }
    return static_cast<T*>((copies_[object] = pointer).get());
  }

  const bool shares_parts_;
  std::unordered_map<const Object*, Ref<Object>> copies_;  // by their source
  std::vector<const ProductOccurrence*> sources_;          // fathers before their children
};

}  // namespace

Ref<ProductOccurrence> DeepCopy(const ProductOccurrence& occurrence) { return Copier(false).Copy(occurrence); }
Ref<ProductOccurrence> AnotherUseOf(ProductOccurrence& occurrence) { return Copier(true).Copy(occurrence); }

}  // namespace kvn::kernel

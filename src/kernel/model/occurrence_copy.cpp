// Copies of occurrences with all below them.
#include "kernel/model/occurrence_copy.h"

#include <unordered_map>

#include "kernel/animation/animation.h"
#include "kernel/features/feature.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/view.h"
#include "kernel/model/constraint.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/publication.h"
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
    for (PartDefinition* part : parts_) Relink(part->feature_trees);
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
    parts_.push_back(part.get());
    CopyItems(part->items);
    return part.get();
  }

  void CopyItems(std::vector<Ref<RepresentationItem>>& items) {
    for (Ref<RepresentationItem>& item : items) {
      const Ref<RepresentationItem> original = std::exchange(item, DeepCopy(*item));
      Remember(*original, *item);
    }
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
    Relink(copy.animations);
    Relink(copy.feature_trees);
    Relink(copy.constraints);
    RelinkAll(copy.flexible_components);
    Relink(copy.publications);
  }

  Ref<View> CopyOf(const View& source) {
    auto view = Make<View>(source);
    RelinkAll(view->linked_items);
    for (Ref<Filter>& filter : view->display_filters) Retarget(*(filter = filter->Clone()));
    return view;
  }

  void Retarget(Filter& filter) {
    for (Target& entity : filter.entities) entity = Counterpart(entity.get());
  }

  // --- what is about pieces of the model: in the copy it is about those of the copy

  template <class T>
  void RelinkAll(std::vector<Ref<T>>& links) {
    for (Ref<T>& link : links) {
      if (!link) continue;
      link = link->Clone();
      std::ignore = link->SetTarget(Counterpart(link->target()));
      link->occurrence = Counterpart(link->occurrence.get());
    }
  }

  // Each is copied, and the function goes on within it.
  template <class T, class F>
  static void ForEachCopy(std::vector<Ref<T>>& entities, F&& function) {
    for (Ref<T>& entity : entities)
      if (entity) function(*(entity = Make<T>(*entity)));
  }

  void Relink(Ref<AnimationLibrary>& library) {
    if (!library) return;
    library = Make<AnimationLibrary>(*library);
    ForEachCopy(library->animations, [&](Animation& animation) {
      ForEachCopy(animation.channels, [&](AnimationChannel& channel) {
        std::vector<Ref<MarkupLinkedItem>> target{channel.target};
        RelinkAll(target);
        channel.target = target.front();
      });
    });
  }

  void Relink(std::vector<Ref<ConstraintGroup>>& groups) {
    ForEachCopy(groups, [&](ConstraintGroup& group) {
      ForEachCopy(group.constraints, [&](Constraint& constraint) { RelinkAll(constraint.linked_items); });
      Relink(group.groups);
    });
  }

  void Relink(Ref<PublicationSet>& set) {
    if (!set) return;
    set = Make<PublicationSet>(*set);
    ForEachCopy(set->publications, [&](Publication& publication) { RelinkAll(publication.linked_items); });
  }

  void Relink(std::vector<Ref<FeatureTree>>& trees) {
    ForEachCopy(trees, [&](FeatureTree& tree) {
      CopyItems(tree.internal_geometry);
      Relink(tree.parameters);
      for (Target& other : tree.others) other = Counterpart(other.get());
    });
  }
  void Relink(std::vector<Ref<FeatureParameter>>& parameters) {
    ForEachCopy(parameters, [&](FeatureParameter& parameter) {
      ForEachCopy(parameter.features, [&](Feature& feature) {
        RelinkAll(feature.linked_items);
        for (Target& made : feature.geometry) made = Counterpart(made.get());
        Relink(feature.parameters);
      });
    });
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
  std::vector<PartDefinition*> parts_;                     // of the copy
};

}  // namespace

Ref<ProductOccurrence> DeepCopy(const ProductOccurrence& occurrence) { return Copier(false).Copy(occurrence); }
Ref<ProductOccurrence> AnotherUseOf(ProductOccurrence& occurrence) { return Copier(true).Copy(occurrence); }

}  // namespace kvn::kernel

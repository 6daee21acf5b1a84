#include "kernel/walk/links.h"

#include <unordered_set>

#include "kernel/markup/text.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

class Redirector {
 public:
  explicit Redirector(const std::function<Object*(Object*)>& successor) : successor_(successor) {}

  void Visit(const ProductOccurrence& occurrence) {
    VisitContent(occurrence);
    for (const auto& reference : occurrence.entity_references) Visit(reference.get());
    for (const auto& leader : occurrence.leaders) Visit(*leader);
    for (const auto& filter : occurrence.display_filters) Visit(filter.get());
    Visit(occurrence.entity_filter.get());
  }

  void Visit(const PartDefinition& part) {
    VisitContent(part);
    for (const auto& item : part.items) Visit(*item);
  }

 private:
  bool IsNew(const Object* object) { return object && seen_.insert(object).second; }

  void Turn(Target& target) {
    Object* const old = target.get();
    if (!old) return;
    Visit(As<EntityReference>(old));
    if (Object* const now = successor_(old); now != old) target = now;
  }
  void Turn(Weak<RepresentationItem>& target) {
    Object* const old = target.get();
    if (old) target = As<RepresentationItem>(successor_(old));
  }

  void Visit(EntityReference* reference) {
    for (; IsNew(reference); reference = As<EntityReference>(reference->target())) {
      Object* const old = reference->target();
      if (!old) return;
      if (Object* const now = successor_(old); now != old) std::ignore = reference->SetTarget(now);
    }
  }

  void Visit(Filter* filter) {
    if (IsNew(filter))
      for (Target& entity : filter->entities) Turn(entity);
  }

  void Visit(Leader& leader) {
    if (!IsNew(&leader)) return;
    Visit(leader.linked_item.get());
    for (Target& entity : leader.entities) Turn(entity);
    Turn(leader.entity);
  }

  void Visit(Markup* markup) {
    if (!IsNew(markup)) return;
    for (const auto& link : markup->linked_items) Visit(link.get());
    for (const auto& leader : markup->leaders) Visit(*leader);
    if (auto* const position = As<MarkupPositionReference>(markup->position.get())) Turn(position->reference);
    if (auto* const text = As<TextMarkup>(markup)) Turn(text->attached_to);
  }

  void Visit(AnnotationEntity& annotation) {
    if (!IsNew(&annotation)) return;
    if (auto* const item = As<AnnotationItem>(&annotation)) Visit(item->markup.get());
    if (auto* const set = As<AnnotationSet>(&annotation))
      for (const auto& member : set->annotations()) Visit(*member);
    if (auto* const reference = As<AnnotationReference>(&annotation))
      for (const auto& link : reference->linked_items) Visit(link.get());
  }

  void Visit(View& view) {
    if (!IsNew(&view)) return;
    for (const auto& annotation : view.annotations) Visit(*annotation);
    for (const auto& link : view.linked_items) Visit(link.get());
    for (const auto& filter : view.display_filters) Visit(filter.get());
  }

  void Visit(RepresentationItem& item) {
    if (!IsNew(&item)) return;
    if (auto* const curve = As<CurveItem>(&item)) Turn(curve->support);
    if (auto* const plane = As<PlaneItem>(&item)) Turn(plane->support);
    if (auto* const set = As<ItemSet>(&item))
      for (const auto& member : set->items()) Visit(*member);
  }

  template <class Holder>
  void VisitContent(const Holder& holder) {
    for (const auto& annotation : holder.annotations) Visit(*annotation);
    for (const auto& view : holder.views) Visit(*view);
  }

  const std::function<Object*(Object*)>& successor_;
  std::unordered_set<const Object*> seen_;
};

}  // namespace

void RedirectLinks(const ModelFile& model, const std::function<Object*(Object*)>& successor) {
  Redirector redirector(successor);
  for (const ProductOccurrence* occurrence : model.Occurrences()) redirector.Visit(*occurrence);
  for (const PartDefinition* part : model.Parts()) redirector.Visit(*part);
}

}  // namespace kvn::kernel

/*
 * Turns the component lists of a saved view into links that hide occurrences. Those named as
 * hidden get a link directly; a list of shown ones is turned round, by hiding what isn't on the
 * way to one of them.
 */
#include "kernel/formats/jt/view_components.h"

#include <unordered_set>

#include "kernel/formats/jt/named_components.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::jt {
namespace {

void Hide(ProductOccurrence* occurrence, View& view) {
  auto link = Make<MarkupLinkedItem>();
  SetShow(*link, false);
  // Without a target the view stays as it was.
  if (!link->SetTarget(occurrence)) return;
  view.linked_items.push_back(link);
  view.has_visibility = true;
}

}  // namespace

void HideComponents(const Pmi& pmi, const SavedView& saved, const ProductOccurrence& occurrence, View& view) {
  if (saved.shown.empty() && saved.hidden.empty()) return;
  NamedComponents components(occurrence);
  for (const int32_t name : saved.hidden)
    if (const auto path = components.Find(pmi.WordsAt(name)); path && !path->empty()) Hide(path->back(), view);

  std::unordered_set<const ProductOccurrence*> shown, on_the_way;
  for (const int32_t name : saved.shown) {
    const auto path = components.Find(pmi.WordsAt(name));
    if (!path || path->empty()) return;  // who isn't found may be anywhere: better all than too little
    on_the_way.insert(path->begin(), path->end());
    shown.insert(path->back());
  }
  if (shown.empty()) return;
  // If just B within A is shown, the siblings of A are hidden, then A is opened and the siblings
  // of B are hidden. B isn't opened, so what is below it stays as it is.
  std::vector<const ProductOccurrence*> open{&occurrence};
  while (!open.empty()) {
    const ProductOccurrence* const next = open.back();
    open.pop_back();
    for (const Ref<ProductOccurrence>& child : next->InheritedChildren())
      if (!on_the_way.contains(child.get())) Hide(child.get(), view);
      else if (!shown.contains(child.get())) open.push_back(child.get());
  }
}

}  // namespace kvn::kernel::jt

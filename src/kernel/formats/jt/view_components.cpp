#include "kernel/formats/jt/view_components.h"

#include <unordered_set>

#include "kernel/graphics/tables.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::jt {
namespace {

using Path = std::vector<ProductOccurrence*>;

class Components {
 public:
  explicit Components(const ProductOccurrence& top) : top_(top) {}

  // $$NGID<chain>="JT_PROP_NAME"\0pump.asm;1;4:\0bolt.part;2;17:\0\0 - with the zeros written out. Empty for none.
  Path Find(std::string_view name) {
    constexpr std::string_view kBetween = "\\0";
    Path path;
    const ProductOccurrence* above = &top_;
    for (size_t at = name.find(kBetween); at != name.npos;) {
      const size_t begin = at + kBetween.size();
      at = name.find(kBetween, begin);
      const std::string_view step = name.substr(begin, at == name.npos ? at : at - begin);
      if (step.empty()) break;
      const auto& children = ChildrenOf(*above);
      const auto child = children.find(std::string(step));
      if (child == children.end()) return {};
      above = path.emplace_back(child->second);
    }
    return path;
  }

 private:
  using Children = std::unordered_map<std::string, ProductOccurrence*>;

  const Children& ChildrenOf(const ProductOccurrence& occurrence) {
    const auto [known, is_new] = children_.try_emplace(&occurrence);
    if (!is_new) return known->second;
    for (const Ref<ProductOccurrence>& child : occurrence.InheritedChildren())
      for (const Ref<Attribute>& attribute : child->InheritedAttributes())
        if (attribute->values.size() == 1 && TextOf(attribute->title) == "JT_PROP_NAME")
          if (const auto* const name = std::get_if<std::string>(&attribute->values[0].value))
            known->second.try_emplace(*name, child.get());
    return known->second;
  }

  const ProductOccurrence& top_;
  std::unordered_map<const ProductOccurrence*, Children> children_;
};

void Hide(ProductOccurrence* occurrence, View& view) {
  auto link = Make<MarkupLinkedItem>();
  SetShow(*link, false);
  if (!link->SetTarget(occurrence)) return;
  view.linked_items.push_back(link);
  view.has_visibility = true;
}

}  // namespace

void HideComponents(const Pmi& pmi, const SavedView& saved, const ProductOccurrence& occurrence, View& view) {
  if (saved.shown.empty() && saved.hidden.empty()) return;
  Components components(occurrence);
  for (const int32_t name : saved.hidden)
    if (const Path path = components.Find(pmi.WordsAt(name)); !path.empty()) Hide(path.back(), view);

  std::unordered_set<const ProductOccurrence*> shown, on_the_way;
  for (const int32_t name : saved.shown) {
    const Path path = components.Find(pmi.WordsAt(name));
    if (path.empty()) return;  // who isn't found may be anywhere: better all than too little
    on_the_way.insert(path.begin(), path.end());
    shown.insert(path.back());
  }
  if (shown.empty()) return;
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

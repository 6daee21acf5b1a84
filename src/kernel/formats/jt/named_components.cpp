/*
 * Finds components below a top occurrence by a chain of names or by a single one. A chain is
 * followed level by level, and the children of each occurrence on the way are indexed when first
 * needed. A single name is looked up in an index of the whole tree, and the way to it is read off
 * the fathers. Both indexes are kept, so the tree mustn't change between calls to Find.
 */
#include "kernel/formats/jt/named_components.h"

#include <algorithm>

#include "kernel/formats/jt/names.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::jt {
namespace {

// That of the component, and that of what it is made of.
std::vector<std::string> NamesOf(const ProductOccurrence& occurrence) {
  std::vector<std::string> names;
  for (const Ref<Attribute>& attribute : occurrence.InheritedAttributes())
    if (attribute->values.size() == 1 && TextOf(attribute->title) == kNameKey)
      if (const auto* const name = std::get_if<std::string>(&attribute->values[0].value)) names.push_back(*name);
  return names;
}

}  // namespace

// Some files have the names of all on the way, others that of the component alone.
std::optional<NamedComponents::Path> NamedComponents::Find(std::string_view name) {
  if (const size_t chain = name.find(kBetweenNames); chain != name.npos) return FollowChain(name.substr(chain));
  // An empty path is a find, of the top itself, unlike the empty result for an unknown name.
  if (std::ranges::count(NamesOf(top_), name)) return Path();
  FindAll();
  const auto found = all_.find(std::string(name));
  if (found == all_.end()) return {};
  Path path;
  for (ProductOccurrence* at = found->second; at; at = fathers_.at(at)) path.push_back(at);
  std::ranges::reverse(path);
  return path;
}

std::optional<NamedComponents::Path> NamedComponents::FollowChain(std::string_view chain) {
  Path path;
  const ProductOccurrence* above = &top_;
  for (size_t at = 0; at != chain.npos;) {
    const size_t begin = at + kBetweenNames.size();
    at = chain.find(kBetweenNames, begin);
    const std::string_view step = chain.substr(begin, at == chain.npos ? at : at - begin);
    // The two separators at the end of a chain have an empty step between them, which ends the
    // path.
    if (step.empty()) break;
    const Children& children = ChildrenOf(*above);
    const auto child = children.find(std::string(step));
    if (child == children.end()) return {};
    above = path.emplace_back(child->second);
  }
  return path;
}

const NamedComponents::Children& NamedComponents::ChildrenOf(const ProductOccurrence& occurrence) {
  const auto [known, is_new] = children_.try_emplace(&occurrence);
  if (!is_new) return known->second;
  for (const Ref<ProductOccurrence>& child : occurrence.InheritedChildren())
    for (std::string& name : NamesOf(*child)) known->second.try_emplace(std::move(name), child.get());
  return known->second;
}

void NamedComponents::FindAll() {
  if (!fathers_.empty()) return;
  // The entry for the top marks the search as done, even where there are no children, and keeps
  // the top from being taken for a component below itself.
  fathers_.emplace(&top_, nullptr);
  std::vector<ProductOccurrence*> open{nullptr};
  for (size_t i = 0; i < open.size(); ++i)
    for (const Ref<ProductOccurrence>& child : (open[i] ? *open[i] : top_).InheritedChildren()) {
      // Breadth first, so of equal names the one nearest to the top is kept. An occurrence met
      // again keeps its first father.
      if (!fathers_.emplace(child.get(), open[i]).second) continue;
      for (std::string& name : NamesOf(*child)) all_.try_emplace(std::move(name), child.get());
      open.push_back(child.get());
    }
}

}  // namespace kvn::kernel::jt

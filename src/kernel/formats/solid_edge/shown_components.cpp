/*
 * Reads a stream of nested records into a flat list of components, then applies that list to the
 * occurrences of an assembly. The list stands in depth-first order, parents first, and the path of
 * each component is rebuilt from its depth and number alone. A stream that can't be read to its
 * exact end gives nothing instead of part of a list.
 */
#include "kernel/formats/solid_edge/shown_components.h"

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/components_within.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::solid_edge {
namespace {

uint32_t NumberOf(const ProductOccurrence& component) { return component.persistent_id(); }

// Behind the number stands what only some have.
void PassSettings(uint32_t flags, uint32_t more_flags, Bytes& in) {
  constexpr uint32_t kHasSettings = 0x10000000, kHasPlace = 0x8000;
  constexpr uint32_t kHasStyle = 0x400000, kHasStates = 0x10000;
  if (flags & kHasSettings) in.Take(12 * in.Count(12));
  if (flags & kHasPlace) in.Take(12 + 16 * sizeof(double));
  if (more_flags & kHasStyle) in.Take(8);
  if (more_flags & kHasStates) in.Take(8 * in.Count(8));
}

}  // namespace

std::optional<std::vector<ShownComponent>> ReadShownComponents(std::string_view stream) try {
  constexpr uint32_t kIsAssembly = 0x80000000, kIsHidden = 2;
  std::vector<ShownComponent> components;
  Bytes in(stream);
  in.Take(4);
  // Counts records still to come; the 1 is for the assembly itself, so the list is never empty at
  // the end.
  std::vector<uint32_t> left{1};  // on each level down to this one
  while (!left.empty()) {
    if (left.back() == 0) {
      left.pop_back();
      continue;
    }
    --left.back();
    const auto flags = in.Get<uint32_t>(), more_flags = in.Get<uint32_t>(), number = in.Get<uint32_t>();
    PassSettings(flags, more_flags, in);
    // Taken before a new level is pushed: the assembly gets depth 0, its components 1.
    components.push_back({left.size() - 1, number, (flags & kIsHidden) != 0});
    if (flags & kIsAssembly) left.push_back(in.Get<uint32_t>());
  }
  if (in.left() > 0) return {};
  components.erase(components.begin());  // the assembly itself
  return components;
} catch (const Unreadable&) {
  return {};
}

void ShowWithin(ProductOccurrence& assembly, const std::vector<ShownComponent>& components) {
  ComponentsWithin within(assembly, NumberOf);
  std::vector<uint32_t> path;
  for (const ShownComponent& shown : components) {
    // Depths 1, 2, 2, 1 with numbers 5, 7, 8, 6 give the paths 5, 5/7, 5/8 and 6.
    path.resize(shown.depth - 1);
    path.push_back(shown.number);
    const ProductOccurrence* const component = within.Seen(path);
    if (component && IsHiddenItself(*component) != shown.is_hidden) SetShow(*within.Find(path), !shown.is_hidden);
  }
}

}  // namespace kvn::kernel::solid_edge

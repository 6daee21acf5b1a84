// What lies within the components of an assembly, in files that others may use too.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <unordered_set>

namespace kvn::kernel {

class ProductOccurrence;

// Whatever it lies in.
bool IsHiddenItself(const ProductOccurrence& component);

// So that an assembly may hide, paint and move what is there, and nobody else sees it.
class ComponentsWithin {
 public:
  // By which the file of an assembly calls a component; 0 for none. It has information.
  using Number = uint32_t (*)(const ProductOccurrence& component);

  ComponentsWithin(ProductOccurrence& assembly, Number number) : assembly_(assembly), number_(number) {}

  // The numbers are those of the components that lead there. Null where there is none.
  ProductOccurrence* Find(std::span<const uint32_t> numbers);
  // The same to look at only: others may have it too.
  const ProductOccurrence* Seen(std::span<const uint32_t> numbers);

 private:
  ProductOccurrence* ComponentOf(const ProductOccurrence& assembly, uint32_t number);

  ProductOccurrence& assembly_;
  const Number number_;
  using Numbered = std::unordered_map<uint32_t, ProductOccurrence*>;
  std::unordered_map<const ProductOccurrence*, Numbered> components_;  // of those that were asked for one
  std::unordered_set<const ProductOccurrence*> own_;                   // components whose content nobody else has
};

}  // namespace kvn::kernel

/*
 * Builds and hashes the set behind a list without repeats. The set holds bare pointers into the
 * list and compares by value, so equal attributes must hash alike; unequal ones may collide, since
 * equality decides.
 */
#include "kernel/object/distinct_attributes.h"

#include <functional>

namespace kvn::kernel {
namespace {

size_t HashOf(std::monostate) { return 0; }
size_t HashOf(int32_t value) { return std::hash<int32_t>()(value); }
size_t HashOf(const RealValue& value) { return std::hash<double>()(value.value); }
size_t HashOf(const TimeValue& value) { return value.seconds; }
size_t HashOf(const std::string& text) { return std::hash<std::string>()(text); }

}  // namespace

DistinctAttributes::DistinctAttributes(std::vector<Ref<Attribute>>& list) : list_(list) {
  // Repeats that the list already has stay in it.
  for (const auto& attribute : list) known_.insert(attribute.get());
}

size_t DistinctAttributes::Hash::operator()(const Attribute* attribute) const {
  size_t hash = std::hash<Title>()(attribute->title);
  for (const AttributeValue& value : attribute->values)
    hash = hash * 31 + std::visit([](const auto& value) { return HashOf(value); }, value.value);
  return hash;
}

}  // namespace kvn::kernel

/*
 * Follows references within the file and works out how many whole groups of numbers a source
 * holds, so that no group reaches past the end.
 */
#include "kernel/formats/collada/document.h"

namespace kvn::kernel {

pugi::xml_node ColladaDocument::Find(std::string_view reference) const {
  return reference.starts_with('#') ? tree_.Find(reference.substr(1)) : pugi::xml_node();
}

size_t IndexOr(pugi::xml_attribute attribute, size_t otherwise) {
  const std::vector<uint32_t> numbers = NumbersIn<uint32_t>(attribute.value());
  return numbers.empty() ? otherwise : numbers[0];
}

ColladaValues::ColladaValues(pugi::xml_node source) {
  numbers_ = NumbersIn<double>(source.child("float_array").text().get());
  const pugi::xml_node accessor = source.child("technique_common").child("accessor");
  offset_ = IndexOr(accessor.attribute("offset"), 0);
  stride_ = IndexOr(accessor.attribute("stride"), 1);
  if (stride_ == 0 || offset_ > numbers_.size()) return;
  // Ten numbers with offset 1 and stride 3 hold three whole groups; a stated count of 5 is cut to
  // 3, and a smaller one is kept.
  const size_t given = (numbers_.size() - offset_) / stride_;
  count_ = std::min(IndexOr(accessor.attribute("count"), given), given);
}

}  // namespace kvn::kernel

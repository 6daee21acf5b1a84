#include "kernel/formats/collada/document.h"

#include "kernel/formats/formats.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

ColladaDocument::ColladaDocument(std::string_view content) {
  if (!document_.load_buffer(content.data(), content.size())) throw ReadFailure{};
  root_ = document_.child("COLLADA");
  int depth = 0;
  for (pugi::xml_node at = root_; at;) {
    if (const pugi::xml_attribute id = at.attribute("id")) by_id_.try_emplace(id.value(), at);
    if (const pugi::xml_node below = at.first_child()) {
      if (++depth > 10 * kMaxSceneDepth) throw ReadFailure{};
      at = below;
      continue;
    }
    while (at && at != root_ && !at.next_sibling()) at = at.parent(), --depth;
    at = at == root_ ? pugi::xml_node() : at.next_sibling();
  }
}

pugi::xml_node ColladaDocument::Find(std::string_view reference) const {
  if (!reference.starts_with('#')) return {};
  const auto known = by_id_.find(reference.substr(1));
  return known == by_id_.end() ? pugi::xml_node() : known->second;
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
  const size_t given = (numbers_.size() - offset_) / stride_;
  count_ = std::min(IndexOr(accessor.attribute("count"), given), given);
}

}  // namespace kvn::kernel

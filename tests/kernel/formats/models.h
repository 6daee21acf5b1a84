// What tests of readers and writers look at.
#pragma once

#include <gmock/gmock.h>

#include "kernel/formats/load.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

// Lets tests ask for hidden and construction content and look into a loaded model by names,
// positions and colours, where a missing child or item throws from at() instead of being skipped.
inline const std::string kModels = KVN_TEST_MODELS "/";

inline LoadOptions Everything() {
  LoadOptions options;
  options.read_hidden = options.read_construction = true;
  return options;
}

inline std::vector<std::string> NamesBelow(const ProductOccurrence& occurrence, int depth = 0) {
  // Depth becomes leading spaces, so a root "two" with a child "ONE" gives "two" and " ONE", with
  // parents before their children.
  std::vector<std::string> names{std::string(depth, ' ') + occurrence.name()};
  for (const auto& child : occurrence.children())
    for (const std::string& name : NamesBelow(*child, depth + 1)) names.push_back(name);
  return names;
}

inline ProductOccurrence& Child(const ProductOccurrence& occurrence, size_t i) { return *occurrence.children().at(i); }
inline RepresentationItem& FirstItem(const ProductOccurrence& occurrence) {
  return *occurrence.InheritedPart()->items.at(0);
}

inline std::optional<Color> ColorOf(const GraphicEntity& entity) {
  // Without graphics or without a style there is no colour, rather than a default one.
  const Style* const style = entity.graphics() ? Tables().StyleAt(entity.graphics()->style) : nullptr;
  return style ? ColorOf(*style) : std::nullopt;
}

}  // namespace kvn::kernel

#include "kernel/model/parsed_data.h"

#include <algorithm>

#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel {

bool IsOnlyParsedData(const RepresentationItem& item) {
  if (const auto* const set = As<ItemSet>(&item))
    return std::ranges::any_of(set->items(), [](const auto& member) { return IsOnlyParsedData(*member); });
  const auto* const model = As<BrepModel>(&item);
  return model && model->brep && model->brep->parsed_data && model->brep->Faces().empty();
}

bool IsOnlyParsedData(const ModelFile& model) {
  return std::ranges::any_of(model.Parts(), [](const PartDefinition* part) {
    return std::ranges::any_of(part->items, [](const auto& item) { return IsOnlyParsedData(*item); });
  });
}

}  // namespace kvn::kernel

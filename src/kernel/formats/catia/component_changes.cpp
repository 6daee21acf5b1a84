#include "kernel/formats/catia/component_changes.h"

#include <map>
#include <memory>
#include <unordered_map>

#include "kernel/formats/shared/components_within.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::catia {
namespace {

// Of the numbers that an assembly has for all below it, the components that lead there.
using Paths = std::map<uint32_t, std::vector<uint32_t>>;

const Catia5Information* InformationOf(const ProductOccurrence* occurrence) {
  const ProductInformation* const information = occurrence ? occurrence->information() : nullptr;
  return information ? information->Specific<Catia5Information>() : nullptr;
}

uint32_t NumberOf(const ProductInformation& information) {
  const auto* const specific = information.Specific<Catia5Information>();
  return specific ? static_cast<uint32_t>(specific->product_identifier) : 0;
}

// Each assembly has numbers of its own: further down lead the paths of the component's file.
Paths PathsTo(const std::vector<ComponentChange>& changes, const ProductOccurrence& assembly) {
  std::unordered_map<uint32_t, const Catia5Information*> files;  // by the number of the component
  for (const ProductOccurrence* component : assembly.Components())
    if (const auto* const information = InformationOf(component))
      files.emplace(information->product_identifier, InformationOf(component->InheritedExternalData()));
  Paths paths;
  for (const ComponentChange& change : changes) {
    std::vector<uint32_t>& path = paths[change.number] = {change.component};
    const auto file = files.find(change.component);
    if (change.inside == 0 || file == files.end() || !file->second) continue;
    const auto inside = file->second->further_down.find(change.inside);
    if (inside == file->second->further_down.end()) path.push_back(change.inside);
    else path.insert(path.end(), inside->second.begin(), inside->second.end());
  }
  return paths;
}

void SetInformation(ProductOccurrence& occurrence, Catia5Information information) {
  occurrence.EditInformation().specific = std::make_shared<ModellerInformation>(std::move(information));
}

// An assembly only knows how its components were called when they were put in.
void UpdatePartNumbers(const ProductOccurrence& assembly) {
  constexpr size_t kLongest = 1000;  // there may be many components
  for (ProductOccurrence* component : assembly.Components()) {
    const auto *const own = InformationOf(component), *const file = InformationOf(component->InheritedExternalData());
    const bool is_new = own && file && own->part_number != file->part_number;
    if (!is_new || file->part_number.empty() || file->part_number.size() > kLongest) continue;
    Catia5Information information = *own;
    information.part_number = file->part_number;
    SetInformation(*component, std::move(information));
  }
}

}  // namespace

void ApplyChanges(const std::vector<ComponentChange>& changes, ProductOccurrence& assembly) {
  UpdatePartNumbers(assembly);
  Paths paths = PathsTo(changes, assembly);
  ComponentsWithin components(assembly, NumberOf);
  for (const ComponentChange& change : changes) {
    const std::vector<uint32_t>& path = paths[change.number];
    const bool is_missing = change.inside > 0 && path.size() < 2;
    if (is_missing || (!change.is_shown && change.look.IsPlain() && !change.place)) continue;
    ProductOccurrence* const component = components.Find(path);
    if (!component) continue;
    if (change.is_shown) SetShow(*component, *change.is_shown);
    ImposeLook(*component, change.look);
    if (change.place) component->location.Reset(MakeTransformation(*change.place).Release());
  }
  if (const auto* const information = InformationOf(&assembly)) {
    Catia5Information with_paths = *information;
    with_paths.further_down = std::move(paths);
    SetInformation(assembly, std::move(with_paths));
  }
}

}  // namespace kvn::kernel::catia

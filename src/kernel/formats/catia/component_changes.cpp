/*
 * Carries an assembly's changes over to its components: part numbers, visibility, looks and
 * places. ApplyChanges collects the components by number, turns each change into a path of such
 * numbers, and edits the occurrence at the end of that path. The paths are then stored with the
 * assembly as further_down, where PathsTo finds them when this assembly is itself a component.
 * Assemblies therefore have to be done from the bottom up.
 */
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

// 0 stands for a component without CATIA information.
uint32_t NumberOf(const ProductOccurrence& component) {
  const Catia5Information* const information = InformationOf(&component);
  return information ? static_cast<uint32_t>(information->product_identifier) : 0;
}

void SetInformation(ProductOccurrence& occurrence, Catia5Information information) {
  occurrence.EditInformation().specific = std::make_shared<ModellerInformation>(std::move(information));
}

struct Component {
  ProductOccurrence* occurrence;
  // From the assembly downwards, with the component's own number last.
  std::vector<uint32_t> path;
  const Catia5Information* file;  // null where it has none
};
using Components = std::unordered_map<uint32_t, Component>;  // by their numbers

// Those without a file of their own have components that the assembly lists too.
Components ComponentsOf(const ProductOccurrence& assembly) {
  constexpr size_t kDeepest = 100;
  Components components;
  // Walks down with a stack of its own. Components with a file aren't entered, as what lies within
  // them is numbered by that file. A number that is already known isn't entered again, so a
  // repeated one can't keep the walk going.
  for (std::vector open{std::pair(&assembly, std::vector<uint32_t>())}; !open.empty();) {
    const auto [above, path_above] = std::move(open.back());
    open.pop_back();
    for (ProductOccurrence* component : above->Components()) {
      const auto* const information = InformationOf(component);
      if (!information) continue;
      std::vector<uint32_t> path = path_above;
      path.push_back(information->product_identifier);
      const ProductOccurrence* const file = component->InheritedExternalData();
      const Component found{component, path, InformationOf(file)};
      const bool is_new = components.try_emplace(path.back(), found).second;
      if (is_new && !file && path.size() < kDeepest) open.emplace_back(component, std::move(path));
    }
  }
  return components;
}

// An assembly only knows how its components were called when they were put in.
void UpdatePartNumbers(const Components& components) {
  constexpr size_t kLongest = 1000;  // there may be many components
  for (const auto& [number, component] : components) {
    const auto& [occurrence, path, file] = component;
    // Without a usable name from the file, the one that the assembly knows stays.
    if (!file || file->part_number.empty() || file->part_number.size() > kLongest) continue;
    Catia5Information information = *InformationOf(occurrence);
    information.part_number = file->part_number;
    SetInformation(*occurrence, std::move(information));
  }
}

// Each assembly has numbers of its own: further down lead the paths of the component's file.
Paths PathsTo(const std::vector<ComponentChange>& changes, const Components& components) {
  Paths paths;
  // Deeper components are kept for an assembly above, which knows them by a single number. Those
  // directly below need no entry: a number that isn't found is taken as the path itself.
  for (const auto& [number, component] : components)
    if (component.path.size() > 1) paths[number] = component.path;
  for (const ComponentChange& change : changes) {
    const auto component = components.find(change.component);
    // A change is dropped if its component isn't known, or if it reaches into a component without
    // a file.
    if (component == components.end() || (change.inside > 0 && !component->second.file)) continue;
    std::vector<uint32_t>& path = paths[change.number] = component->second.path;
    if (change.inside == 0) continue;
    // Say component 5 lies directly below and the change means 7 within it. If the file's paths
    // lead from 7 to {3, 4}, the result is {5, 3, 4}; if they don't have 7, it is {5, 7}.
    const auto& further_down = component->second.file->further_down;
    const auto inside = further_down.find(change.inside);
    if (inside == further_down.end()) path.push_back(change.inside);
    else path.insert(path.end(), inside->second.begin(), inside->second.end());
  }
  return paths;
}

}  // namespace

void ApplyChanges(const std::vector<ComponentChange>& changes, ProductOccurrence& assembly) {
  const Components components = ComponentsOf(assembly);
  UpdatePartNumbers(components);
  Paths paths = PathsTo(changes, components);
  ComponentsWithin within(assembly, NumberOf);
  for (const ComponentChange& change : changes) {
    const auto path = paths.find(change.number);
    // Such a change still has its path, which an assembly above may need, but there is no use in
    // searching for its component.
    const bool says_nothing = !change.is_shown && change.look.IsPlain() && !change.place;
    ProductOccurrence* const component = path == paths.end() || says_nothing ? nullptr : within.Find(path->second);
    if (!component) continue;
    if (change.is_shown) SetShow(*component, *change.is_shown);
    ImposeLook(*component, change.look);
    // Takes the place of the former location and isn't combined with it.
    if (change.place) component->location.Reset(MakeTransformation(*change.place).Release());
  }
  // Comes last, because the paths are moved away here and the loop above still reads them.
  if (const auto* const information = InformationOf(&assembly)) {
    Catia5Information with_paths = *information;
    with_paths.further_down = std::move(paths);
    SetInformation(assembly, std::move(with_paths));
  }
}

}  // namespace kvn::kernel::catia

#include "kernel/formats/nx/shown_bodies.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel::nx {
namespace {

// How little two bodies look like each other: 0 for the same. Meshes lie within round bodies.
double DifferenceOfEnds(const DisplayedBody& a, const DisplayedBody& b) {
  const double size = std::max(a.box.Diagonal(), 1e-6);
  return std::max(Distance(a.box.min, b.box.min), Distance(a.box.max, b.box.max)) / size;
}
double Difference(const DisplayedBody& a, const DisplayedBody& b) {
  return std::max(DifferenceOfEnds(a, b), std::abs(a.area - b.area) / std::max({a.area, b.area, 1e-12}));
}

// With the metre in units of the part.
std::optional<DisplayedBody> MeasuresOf(const RepresentationItem& item, double metre) {
  constexpr double kRough = 0;  // others differ by more
  const auto* const body = As<BrepModel>(&item);
  const auto box = body && body->brep ? body->brep->BoundingBox() : std::nullopt;
  if (!box) return {};
  DisplayedBody measures{{box->min * (1 / metre), box->max * (1 / metre)}};
  try {
    measures.area = PropertiesOf(*body->brep, {}, kRough).surface.mass / (metre * metre);
  } catch (const GeometryError&) {
    // Its ends tell it too.
  }
  return measures;
}

// The item that each body shows; their number where there is none.
std::vector<size_t> Match(const std::vector<SeenBody>& seen, const Items& items, double metre) {
  std::vector<std::optional<DisplayedBody>> measures;
  for (const auto& item : items) measures.push_back(MeasuresOf(*item, metre));
  std::vector<size_t> found(seen.size(), items.size());
  // Where the areas differ, the body isn't quite as it should be, but still the one that is shown.
  for (const auto difference : {Difference, DifferenceOfEnds})
    for (size_t k = 0; k < seen.size(); ++k) {
      if (found[k] < items.size()) continue;
      double least = 0.1;
      for (size_t i = 0; i < items.size(); ++i)
        if (const double now = measures[i] ? difference(seen[k].mesh, *measures[i]) : 1; now < least)
          least = now, found[k] = i;
      if (found[k] < items.size()) measures[found[k]].reset();  // it shows no other
    }
  return found;
}

void Paint(const Ref<RepresentationItem>& item, const SeenBody& body) {
  if (body.color) SetColor(*item, *body.color, body.alpha);
  if (body.is_hidden) SetShow(*item, false);
}

Items MeshesOf(const DisplayedBody& body, const Source& source, const LoadOptions& options, double metre) try {
  Items items;
  ModelFile model;
  ReadJt(source.Piece("body.jt", std::string(body.file)), options, model);
  ForEachItem(model, [&](RepresentationItem& item, const Place&) {
    auto* const mesh = As<Tessellation3D>(item.tessellation());
    if (!mesh) return;
    for (float& value : mesh->coordinates) value *= static_cast<float>(metre);
    mesh->origin = mesh->origin * metre;
    items.push_back(&item);
  });
  return items;
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

Items ShownItems(const Items& items, std::vector<SeenBody> seen, const Source& source, const LoadOptions& options,
                 double unit) {
  const bool are_all_seen =
      std::erase_if(seen, [](const SeenBody& body) { return body.is_removed; }) == 0 && seen.size() == items.size();
  if (seen.empty()) return {};
  const double metre = 1000 / unit;
  const auto is_as_first = [&](const SeenBody& body) {
    return body.color == seen.front().color && body.alpha == seen.front().alpha &&
           body.is_hidden == seen.front().is_hidden;
  };
  if (are_all_seen && std::ranges::all_of(seen, is_as_first)) {
    for (const auto& item : items) Paint(item, seen.front());
    return items;
  }
  const std::vector<size_t> matches = Match(seen, items, metre);
  for (size_t i = 0; i < seen.size(); ++i)
    if (matches[i] < items.size()) Paint(items[matches[i]], seen[i]);
  if (are_all_seen) return items;

  // Meshes for the bodies that match no item, then the items that match one.
  Items shown;
  size_t lost = 0;
  for (size_t i = 0; i < seen.size(); ++i) {
    if (matches[i] < items.size()) continue;
    const Items meshes = MeshesOf(seen[i].mesh, source, options, metre);
    for (const auto& mesh : meshes) Paint(mesh, seen[i]);
    shown.insert(shown.end(), meshes.begin(), meshes.end());
    lost += meshes.empty();
  }
  if (lost > 0)
    Report(Severity::Warning, "Bodies that the file has as meshes only, which can't be read: " + std::to_string(lost));
  for (size_t i = 0; i < items.size(); ++i)
    if (std::ranges::find(matches, i) != matches.end()) shown.push_back(items[i]);
  return shown;
}

}  // namespace kvn::kernel::nx

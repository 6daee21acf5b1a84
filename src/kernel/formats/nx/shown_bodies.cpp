/*
 * Decides which bodies of a part become items, and how they are coloured and hidden. StoredBodies
 * collects what the objects say about bodies and their meshes. ReadSeen then has the bodies built
 * that are needed and matches them by number; ShownItems matches the rest by measures, paints them
 * and falls back on meshes. Both work on the same list of seen bodies, whose item is a place in
 * the vector that ReadSeen returns, so that vector must reach ShownItems in unchanged order.
 */
#include "kernel/formats/nx/shown_bodies.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/formats/nx/subjects.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel::nx {
namespace {

using Items = std::vector<Ref<RepresentationItem>>;

// How little two bodies look like each other: 0 for the same. Meshes lie within round bodies.
double DifferenceOfEnds(const DisplayedBody& a, const DisplayedBody& b) {
  // Relative to the first body, which is the mesh: with a diagonal of 100 and corners that are 2
  // and 5 away, the result is 0.05. The lower limit keeps a mesh without extent from dividing by
  // zero.
  const double size = std::max(a.box.Diagonal(), 1e-6);
  return std::max(Distance(a.box.min, b.box.min), Distance(a.box.max, b.box.max)) / size;
}
double Difference(const DisplayedBody& a, const DisplayedBody& b) {
  // The worse of both counts. Areas of 95 and 100 alone give 0.05.
  return std::max(DifferenceOfEnds(a, b), std::abs(a.area - b.area) / std::max({a.area, b.area, 1e-12}));
}

// With the metre in units of the part.
std::optional<DisplayedBody> MeasuresOf(const RepresentationItem& item, double metre) {
  constexpr double kRough = 0;  // others differ by more
  const auto* const body = As<BrepModel>(&item);
  const auto box = body && body->brep ? body->brep->BoundingBox() : std::nullopt;
  if (!box) return {};
  // Lengths are divided by the metre and areas by its square, as meshes are in metres. In a part
  // in millimetres the metre is 1000, so 250 becomes 0.25.
  DisplayedBody measures{{box->min * (1 / metre), box->max * (1 / metre)}};
  try {
    measures.area = PropertiesOf(*body->brep, {}, kRough).surface.mass / (metre * metre);
  } catch (const GeometryError&) {
    // Its ends tell it too.
  }
  return measures;
}

// Where the number of a body doesn't tell its item.
void FindByMeasures(const Items& items, double metre, std::vector<SeenBody>& seen) {
  // An item that a number has claimed gets no measures, and without them it counts as 1, too far
  // from any mesh.
  std::vector<bool> is_found(items.size());  // these show no other
  for (const SeenBody& body : seen)
    if (body.item) is_found[*body.item] = true;
  std::vector<std::optional<DisplayedBody>> measures(items.size());
  for (size_t i = 0; i < items.size(); ++i)
    if (!is_found[i]) measures[i] = MeasuresOf(*items[i], metre);
  // Where the areas differ, the body isn't quite as it should be, but still the one that is shown.
  for (const auto difference : {Difference, DifferenceOfEnds})
    for (SeenBody& body : seen) {
      // The strict comparison runs over all bodies before the loose one starts, so a body that
      // only roughly fits can't take an item from one that fits well.
      if (body.item) continue;
      // The least difference below a tenth wins; a body without one stays without an item.
      double least = 0.1;
      for (size_t i = 0; i < items.size(); ++i)
        if (const double now = measures[i] ? difference(body.mesh, *measures[i]) : 1; now < least)
          least = now, body.item = i;
      // Taken items lose their measures, so that no second body gets them.
      if (body.item) measures[*body.item].reset();
    }
}

void FindByNumber(const std::vector<TransmittedItem>& bodies, std::vector<SeenBody>& seen) {
  // A number that occurs twice keeps its entry but loses its place. Erasing it instead would let a
  // third body with that number pass as the only one.
  std::unordered_map<uint32_t, std::optional<size_t>> items;  // none for numbers that several have
  for (size_t i = 0; i < bodies.size(); ++i)
    if (Is<BrepModel>(bodies[i].item.get()))
      if (const auto [place, is_new] = items.emplace(NumberOf(bodies[i].item->attributes()), i); !is_new)
        place->second.reset();
  for (SeenBody& body : seen)
    if (const auto item = items.find(body.number); body.number != 0 && item != items.end()) body.item = item->second;
}

// Hiding works one way: an item that is already hidden isn't shown again here.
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
    // The mesh comes in metres. Coordinates and origin are stored apart, so both need the factor.
    for (float& value : mesh->coordinates) value *= static_cast<float>(metre);
    mesh->origin = mesh->origin * metre;
    items.push_back(&item);
  });
  return items;
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

// The first attribute of that title whose first value is a whole number decides; others of the
// same title are passed over. 0 also stands for none.
uint32_t NumberOf(const std::vector<Ref<Attribute>>& attributes) {
  for (const Ref<Attribute>& attribute : attributes)
    if (TextOf(attribute->title) == "body_id" && !attribute->values.empty())
      if (const auto* const number = std::get_if<int32_t>(&attribute->values[0].value))
        return static_cast<uint32_t>(*number);
  return 0;
}

StoredBodies::StoredBodies(const ObjectStore& store) {
  // Bodies need a walk of their own before the meshes, which link to them by object and may stand
  // before them in the store.
  std::unordered_map<size_t, StoredPiece> bodies;  // by their objects
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      if (store.KindOf(i) != "Solid::Body") continue;
      const auto body = PieceOf(store, i);
      if (!body) throw ReadFailure{};
      // This is no failure, so knows_all() stays true.
      if (body->body == 0) continue;  // it was removed
      bodies.emplace(i, *body);
      looks_.emplace(body->body, body->look);
    } catch (const ReadFailure&) {
      knows_all_ = false;
    }
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      if (store.KindOf(i) != "Facet::JT::Body") continue;
      StoredInput in(store, i);
      const Record record = ReadRecord(in);
      // The entry is made before anything else can fail. It then holds the look of the linked body
      // until the mesh's own look has been read, and that replaces all but whether it is hidden.
      Mesh& mesh = meshes_[store.objects()[i].number];
      for (const size_t link : record.links)
        if (const auto body = bodies.find(link); body != bodies.end()) mesh = {body->second.look, body->second.body};
      if (!record.is_whole) continue;
      const bool is_hidden = mesh.look.is_hidden;  // which only the body tells
      mesh.look = ReadLook(in), mesh.look.alpha = record.alpha, mesh.look.is_hidden = is_hidden;
    } catch (const ReadFailure&) {  // it is seen
    }
}

std::vector<TransmittedItem> ReadSeen(std::vector<SeenBody>& seen, const ReadBodies& read) {
  std::unordered_map<uint32_t, bool> is_wanted;
  // A number is wanted as soon as one of its bodies isn't left out. Those left out are entered
  // too, with false, so that the second reading below can skip them.
  for (const SeenBody& body : seen)
    if (body.number != 0) is_wanted[body.number] |= !body.is_left_out;
  std::vector<TransmittedItem> bodies;
  if (!is_wanted.empty())
    bodies = read([&](uint32_t number) { return is_wanted.contains(number) && is_wanted.at(number); });
  FindByNumber(bodies, seen);

  // Numbers that lead to some bodies are right for all: the others exist as meshes only, or have no number.
  bool is_any_left = false, is_any_found = false, are_all_numbered = true;
  for (const SeenBody& body : seen) {
    if (body.is_left_out) continue;
    (body.item ? is_any_found : is_any_left) = true;
    are_all_numbered &= body.number != 0;
  }
  // Say 5 and 7 are seen and only 5 is found: the second reading asks just for bodies without a
  // number. If neither is found, it asks for all numbers but 5 and 7, which were asked for before.
  const bool are_numbers_enough = is_any_found && are_all_numbered;
  // The new bodies go behind the others, which keeps the places that FindByNumber has set.
  if (is_any_left)
    std::ranges::move(
        read([&](uint32_t number) { return number == 0 || !(are_numbers_enough || is_wanted.contains(number)); }),
        std::back_inserter(bodies));
  return bodies;
}

Items ShownItems(const std::vector<TransmittedItem>& bodies, std::vector<SeenBody> seen, const Source& source,
                 const LoadOptions& options, double unit) {
  Items items;
  for (const TransmittedItem& body : bodies) items.push_back(body.item);
  const auto has_item = [](const SeenBody& body) { return body.item.has_value(); };
  // Removing those left out must stay first in this chain, as later terms may be skipped and the
  // code below relies on a list without them.
  const bool are_all_seen = std::erase_if(seen, [](const SeenBody& body) { return body.is_left_out; }) == 0 &&
                            seen.size() == items.size() && std::ranges::none_of(seen, has_item);
  if (seen.empty()) return {};
  const double metre = 1000 / unit;
  const auto is_as_first = [&](const SeenBody& body) {
    return body.color == seen.front().color && body.alpha == seen.front().alpha &&
           body.is_hidden == seen.front().is_hidden;
  };
  // Where all look alike, it doesn't matter which is which, and the costly measuring is spared.
  if (are_all_seen && std::ranges::all_of(seen, is_as_first)) {
    for (const auto& item : items) Paint(item, seen.front());
    return items;
  }
  if (!std::ranges::all_of(seen, has_item)) FindByMeasures(items, metre, seen);
  for (const SeenBody& body : seen)
    if (body.item) Paint(items[*body.item], body);
  if (are_all_seen) return items;

  // Meshes for the bodies that match no item, then the items that match one.
  Items shown;
  size_t lost = 0;
  std::vector<bool> is_shown(items.size());
  for (const SeenBody& body : seen) {
    if (body.item) {
      is_shown[*body.item] = true;
      continue;
    }
    const Items meshes = MeshesOf(body.mesh, source, options, metre);
    for (const auto& mesh : meshes) Paint(mesh, body);
    shown.insert(shown.end(), meshes.begin(), meshes.end());
    lost += meshes.empty();
  }
  if (lost > 0)
    Report(Severity::Warning, "Bodies that the file has as meshes only, which can't be read: " + std::to_string(lost));
  // Walking the items rather than the bodies adds an item once, even if several bodies have led to
  // it.
  for (size_t i = 0; i < items.size(); ++i)
    if (is_shown[i]) shown.push_back(items[i]);
  return shown;
}

}  // namespace kvn::kernel::nx

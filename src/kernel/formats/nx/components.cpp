/*
 * Builds the components of an assembly, each with its name, placement and file. ReadStructure goes
 * through the stream field by field; PlacesOf then tries the objects it found as tables of
 * placements, and ReferencesOf searches behind the part already read for the files. ReadComponents
 * joins these lists by the index of the component, which counts from 0, while the numbers stored
 * in them count from 1.
 */
#include "kernel/formats/nx/components.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/nx/objects.h"
#include "kernel/formats/nx/references.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/placement.h"

namespace kvn::kernel::nx {
namespace {

using std::string_view_literals::operator""sv;

// The length of name_of is the number of components. Nine numbers in places make one placement:
// two axes and an origin.
struct Structure {
  double unit = 1;  // in millimetres
  std::vector<double> places;
  std::vector<std::string> names;
  std::vector<uint32_t> identifiers, name_of;  // of the components: objects, and places in the names from 1 on
  std::vector<ObjectPlace> objects;
  size_t end = 0;  // of what was read
};

// With nothing but the unit, where no more is asked for.
Structure ReadStructure(std::string_view bytes, bool only_unit = false) {
  constexpr uint64_t kIsInInches = 1 << 30;
  Structure structure;
  structure.objects = ObjectsIn(bytes);
  if (structure.objects.size() < 2) throw ReadFailure{};
  ObjectInput in(bytes, structure.objects[1].at + 2, 1);  // behind the root
  in.Mask();
  if (in.Mask() & kIsInInches) structure.unit = 25.4;
  if (only_unit) return structure;
  in.Mask();
  // The value itself tells whether the byte is there; no version is looked up.
  if (in.at() < bytes.size() && bytes[in.at()] == 2) in.Byte();  // since 2019
  structure.identifiers = in.List(&ObjectInput::Object);
  // The lists without a use are read only to get past them. The order of calls is the layout, so
  // leaving one out would shift everything behind it.
  for (int i = 0; i < 3; ++i) in.List(&ObjectInput::Text);  // arrangements and reference sets
  in.List(&ObjectInput::Object);
  structure.places = in.List(&ObjectInput::Number);
  for (int i = 0; i < 2; ++i) in.List(&ObjectInput::Object);
  in.List(&ObjectInput::Text);
  for (int i = 0; i < 2; ++i) in.List(&ObjectInput::Whole);
  in.List(&ObjectInput::Object);
  for (int i = 0; i < 3; ++i) in.Object();
  structure.names = in.List(&ObjectInput::Text);
  structure.name_of = in.List(&ObjectInput::Whole);
  structure.end = in.at();
  return structure;
}

// A table from components to numbers, as it lies in memory: keys and values with gaps. Nothing where the object is
// something else, or doesn't know all components.
std::optional<std::vector<uint32_t>> ReadTable(std::string_view bytes, size_t at, size_t component_count) try {
  ObjectInput in(bytes, at);
  const uint32_t count = in.Whole(), size = in.Whole();
  // For three components the number 4 has to stand both before and behind the size.
  if (count != component_count + 1 || in.Whole() != count || !size) return {};
  const std::vector<uint32_t> keys = in.List(&ObjectInput::Whole), states = in.List(&ObjectInput::Whole),
                              values = in.List(&ObjectInput::Whole);
  // A state takes two bits, so one number covers 16 keys: 20 keys need two numbers.
  if (keys.size() != size - 1 || values.size() != keys.size() || states.size() * 16 < keys.size()) return {};
  std::vector<uint32_t> table(component_count);
  size_t found = 0;
  for (size_t i = 0; i < keys.size(); ++i) {
    constexpr uint32_t kIsUsed = 2;
    // The shift binds tighter than the mask. Key 17 has its state in the second number, two bits
    // up.
    if ((states[i / 16] >> 2 * (i % 16) & 3) != kIsUsed) continue;
    if (keys[i] < 1 || keys[i] > component_count) return {};
    table[keys[i] - 1] = values[i], ++found;
  }
  if (found != component_count) return {};
  return table;
} catch (const ReadFailure&) {
  return {};
}

// Which place each component has, from 1 on; 0 for the origin. The tables have no names: it is the first one that uses
// all places.
std::vector<uint32_t> PlacesOf(std::string_view bytes, const Structure& structure) {
  const size_t place_count = structure.places.size() / 9;
  std::optional<std::vector<uint32_t>> best;
  for (const ObjectPlace& object : structure.objects) {
    const auto table = ReadTable(bytes, object.at, structure.name_of.size());
    if (!table) continue;
    // Slot 0 stands for the origin and isn't among those that have to be used. With two places,
    // {1, 2, 1} passes, {1, 1, 1} leaves one unused and {1, 3, 2} goes too far. The table has
    // entries, as ReadComponents stops early without components.
    std::vector<bool> is_used(place_count + 1);
    for (const uint32_t place : *table)
      if (place <= place_count) is_used[place] = true;
    if (*std::ranges::max_element(*table) > place_count ||
        std::count(is_used.begin() + 1, is_used.end(), true) != static_cast<ptrdiff_t>(place_count))
      continue;
    // Marks of components look like a single place that all have.
    if (!best || (place_count == 1 && is_used[0] && std::ranges::find(*best, 0u) == best->end())) best = table;
  }
  if (!best) throw ReadFailure{};
  return *best;
}

// The index counts from 0. Only the origin is scaled: 2 inches become 50.8, while the axes have no
// unit.
Matrix4x4 PlaceAt(const Structure& structure, size_t index) {
  constexpr double kMostSkew = 1e-3;
  const double* const n = structure.places.data() + 9 * index;
  const Vec3 x{n[0], n[1], n[2]}, y{n[3], n[4], n[5]};
  if (std::abs(Length(x) - 1) > kMostSkew || std::abs(Length(y) - 1) > kMostSkew || std::abs(Dot(x, y)) > kMostSkew)
    throw ReadFailure{};
  // Small skew is allowed above, so y is built anew from the other two axes to make the matrix a
  // clean rotation.
  const Vec3 z = Normalized(Cross(x, y)), along_x = Normalized(x), along_y = Cross(z, along_x);
  const Vec3 origin = Vec3{n[6], n[7], n[8]} * structure.unit;
  return MatrixOf(along_x, along_y, z, origin);
}

// The reference that each component has, from 1 on. Nothing in files before 2020.
std::optional<std::vector<uint32_t>> ReferencesOf(std::string_view bytes, const Structure& structure) try {
  // Behind the list of all references, which are numbered from 0 on.
  constexpr std::string_view kFirst = "\xF0\0"sv;
  for (size_t at = bytes.find(kFirst, structure.end); at != bytes.npos; at = bytes.find(kFirst, at + 1)) {
    // A list is a 1, its count and then the entries. The count takes one byte or two, which
    // decides how far back the 1 is; reading the count has to end exactly at the match.
    const size_t list = at - (bytes[at - 2] == 1 ? 2 : 3);
    ObjectInput in(bytes, list + 1);
    const uint32_t count = in.Whole();
    if (bytes[list] != 1 || in.at() != at) continue;
    // The count is one more than the entries: with 5, entries 0 to 3 are read and next ends at 4.
    // The references behind them may then be 1 to 4.
    uint32_t next = 0;
    while (next + 1 < count && in.Byte() == 0xF0 && in.Whole() == next) ++next;
    if (next + 1 != count || in.at() >= bytes.size() || bytes[in.at()] != 1) continue;
    std::vector<uint32_t> references = in.List(&ObjectInput::Whole);
    if (references.size() == structure.name_of.size() && *std::ranges::max_element(references) <= next &&
        *std::ranges::min_element(references) > 0)
      return references;
  }
  return {};
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

double UnitOf(std::string_view structure) { return ReadStructure(structure, true).unit; }

ProductStructure ReadComponents(std::string_view structure, std::string_view references, LoadBudget& budget) {
  const Structure all = ReadStructure(structure);
  ProductStructure components;
  // PlaceAt has already turned the origins into millimetres.
  components.unit = 1;
  if (all.name_of.empty()) return components;
  const std::vector<uint32_t> places = PlacesOf(structure, all);
  const References files = ReadReferences(references, budget);
  const auto reference_of = ReferencesOf(structure, all);
  const std::vector<std::string> named = FilesNamed(all.names, files);
  for (size_t i = 0; i < all.name_of.size(); ++i) {
    ProductStructure::Use& use = components.roots.emplace_back();
    // 0 means that the component has no name.
    if (all.name_of[i] > all.names.size()) throw ReadFailure{};
    if (all.name_of[i]) use.name = ToUtf8(all.names[all.name_of[i] - 1]);
    if (places[i]) use.place = PlaceAt(all, places[i] - 1);
    UnigraphicsInformation information;
    information.name = use.name;
    if (all.identifiers.size() == all.name_of.size()) information.instance_tag = all.identifiers[i];
    // A stored reference goes before a match by name, which is used only where there is no
    // reference or it points past the known files.
    if (reference_of && (*reference_of)[i] <= files.files.size())
      information.instance_file = ToUtf8(files.files[(*reference_of)[i] - 1]);
    else if (all.name_of[i]) information.instance_file = named[all.name_of[i] - 1];
    TakeCopy(use.name, budget), TakeCopy(information.instance_file, budget);
    use.product = components.ProductIn(information.instance_file);
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
  }
  return components;
}

}  // namespace kvn::kernel::nx

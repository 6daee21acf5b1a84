#include "kernel/formats/nx/components.h"

#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/nx/objects.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/placement.h"

namespace kvn::kernel::nx {
namespace {

using std::string_view_literals::operator""sv;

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
  if (in.at() < bytes.size() && bytes[in.at()] == 2) in.Byte();  // since 2019
  structure.identifiers = in.List(&ObjectInput::Object);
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
  if (count != component_count + 1 || in.Whole() != count || !size) return {};
  const std::vector<uint32_t> keys = in.List(&ObjectInput::Whole), states = in.List(&ObjectInput::Whole),
                              values = in.List(&ObjectInput::Whole);
  if (keys.size() != size - 1 || values.size() != keys.size() || states.size() * 16 < keys.size()) return {};
  std::vector<uint32_t> table(component_count);
  size_t found = 0;
  for (size_t i = 0; i < keys.size(); ++i) {
    constexpr uint32_t kIsUsed = 2;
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

Matrix4x4 PlaceAt(const Structure& structure, size_t index) {
  constexpr double kMostSkew = 1e-3;
  const double* const n = structure.places.data() + 9 * index;
  const Vec3 x{n[0], n[1], n[2]}, y{n[3], n[4], n[5]};
  if (std::abs(Length(x) - 1) > kMostSkew || std::abs(Length(y) - 1) > kMostSkew || std::abs(Dot(x, y)) > kMostSkew)
    throw ReadFailure{};
  const Vec3 z = Normalized(Cross(x, y)), along_x = Normalized(x), along_y = Cross(z, along_x);
  const Vec3 origin = Vec3{n[6], n[7], n[8]} * structure.unit;
  return MatrixOf(along_x, along_y, z, origin);
}

struct References {
  std::vector<std::string> texts;
  std::vector<std::string> files;  // with their folders, in the order that objects refer to
};

// Those of a section; without a number, those of the last one, which lists the files of the components.
References ReadReferences(std::string_view bytes, LoadBudget& budget, uint32_t section = 0) {
  constexpr size_t kVersionAt = 12, kTextsAt = 16, kSections = 21, kSectionSize = 8;
  References references;
  size_t at = LittleEndian<uint32_t>(bytes, kTextsAt);
  const auto count = LittleEndian<uint32_t>(bytes, at);
  at += 4;
  for (uint32_t i = 0; i < count && at + 2 <= bytes.size(); ++i) {
    const size_t size = LittleEndian<uint16_t>(bytes, at);
    references.texts.emplace_back(bytes.substr(at + 2, size));
    at += 2 + size;
  }
  const auto section_count = LittleEndian<uint32_t>(bytes, kSections);
  if (!section_count || section_count > bytes.size() / kSectionSize) return references;
  size_t entry = kSections + kSectionSize * section_count;
  for (uint32_t i = 0; section && i < section_count; ++i)
    if (const size_t place = kSections + 4 + kSectionSize * i; LittleEndian<uint32_t>(bytes, place) == section)
      entry = place + 4;
  constexpr size_t kHeader = 5;
  ObjectInput in(bytes, LittleEndian<uint32_t>(bytes, entry) + kHeader);
  const bool has_long_numbers = LittleEndian<uint32_t>(bytes, kVersionAt) < 2;
  const auto count_of = [&] {
    if (!has_long_numbers) return in.Whole();
    const auto number = LittleEndian<uint32_t>(bytes, in.at());
    for (int i = 0; i < 4; ++i) in.Byte();
    return number + 1;
  };
  for (uint32_t left = count_of(); left > 1; --left) {
    in.Byte();
    const auto name = LittleEndian<uint32_t>(bytes, in.at()), folder = LittleEndian<uint32_t>(bytes, in.at() + 8);
    if (name >= references.texts.size() || folder >= references.texts.size()) throw ReadFailure{};
    references.files.push_back(references.texts[folder] + '\\' + references.texts[name]);
    TakeCopy(references.files.back(), budget);
    for (int i = 0; i < (has_long_numbers ? 18 : 17); ++i) in.Byte();
    for (int i = 0; i < 2; ++i)  // the times when it was saved, and who did
      for (uint32_t saves = count_of(); saves > 1; --saves) has_long_numbers ? count_of() : in.Whole();
  }
  return references;
}

// The reference that each component has, from 1 on. Nothing in files before 2020.
std::optional<std::vector<uint32_t>> ReferencesOf(std::string_view bytes, const Structure& structure) try {
  // Behind the list of all references, which are numbered from 0 on.
  constexpr std::string_view kFirst = "\xF0\0"sv;
  for (size_t at = bytes.find(kFirst, structure.end); at != bytes.npos; at = bytes.find(kFirst, at + 1)) {
    const size_t list = at - (bytes[at - 2] == 1 ? 2 : 3);
    ObjectInput in(bytes, list + 1);
    const uint32_t count = in.Whole();
    if (bytes[list] != 1 || in.at() != at) continue;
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

// In small letters: Latin, Greek and Cyrillic. Many stand right behind their capital ones.
std::u16string Small(std::string_view text) {
  std::u16string letters = Utf8ToUtf16(text).value_or(u"");
  for (char16_t& c : letters) {
    const auto is_within = [&](char16_t first, char16_t last) { return c >= first && c <= last; };
    if (is_within(u'A', u'Z') || is_within(0xC0, 0xDE) || is_within(0x391, 0x3A9) || is_within(0x410, 0x42F)) c += 32;
    else if (is_within(0x400, 0x40F)) c += 80;
    else if (is_within(0x139, 0x148) || is_within(0x179, 0x17E)) c += c & 1;
    else if (is_within(0x100, 0x177) || is_within(0x460, 0x52F)) c |= 1;
  }
  return letters;
}

// The files that names of components mean: they are called after them, in capital letters, unless somebody renames
// them. Where one name and one file are left over, they belong together.
std::vector<std::string> FilesNamed(const std::vector<std::string>& names, const References& references) {
  std::unordered_map<std::u16string, std::string_view> texts;
  for (const std::string& text : references.texts) texts.try_emplace(Small(text), text);
  std::set<std::string> left;
  for (const std::string& file : references.files) left.insert(file.substr(file.rfind('\\') + 1));
  if (!references.texts.empty()) left.erase(references.texts.front());  // the assembly itself
  std::vector<std::string> files;
  std::vector<size_t> renamed;
  for (const std::string& name : names) {
    files.push_back(ToUtf8(name) + ".prt");
    const auto text = texts.find(Small(files.back()));
    if (text == texts.end()) renamed.push_back(files.size() - 1);
    else left.erase(files.back() = text->second);
  }
  if (renamed.size() == 1 && left.size() == 1) files[renamed.front()] = *left.begin();
  return files;
}

}  // namespace

std::vector<std::string> FilesOfForeign(std::string_view references, LoadBudget& budget) {
  constexpr uint32_t kComponents = 6;
  return ReadReferences(references, budget, kComponents).files;
}

bool NamesOtherParts(std::string_view references, LoadBudget& budget) try {
  const std::vector<std::string> texts = ReadReferences(references, budget).texts;
  return std::ranges::count_if(texts, [](const std::string& text) { return Lower(text).ends_with(".prt"); }) > 1;
} catch (const ReadFailure&) {
  return false;
}

double UnitOf(std::string_view structure) { return ReadStructure(structure, true).unit; }

ProductStructure ReadComponents(std::string_view structure, std::string_view references, LoadBudget& budget) {
  const Structure all = ReadStructure(structure);
  ProductStructure components;
  components.unit = 1;
  if (all.name_of.empty()) return components;
  const std::vector<uint32_t> places = PlacesOf(structure, all);
  const References files = ReadReferences(references, budget);
  const auto reference_of = ReferencesOf(structure, all);
  const std::vector<std::string> named = FilesNamed(all.names, files);
  for (size_t i = 0; i < all.name_of.size(); ++i) {
    ProductStructure::Use& use = components.roots.emplace_back();
    if (all.name_of[i] > all.names.size()) throw ReadFailure{};
    if (all.name_of[i]) use.name = ToUtf8(all.names[all.name_of[i] - 1]);
    if (places[i]) use.place = PlaceAt(all, places[i] - 1);
    UnigraphicsInformation information;
    information.name = use.name;
    if (all.identifiers.size() == all.name_of.size()) information.instance_tag = all.identifiers[i];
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

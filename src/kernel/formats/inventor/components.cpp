#include "kernel/formats/inventor/components.h"

#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "base/lower_case.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/inventor/fields.h"
#include "kernel/formats/inventor/references.h"

namespace kvn::kernel::inventor {
namespace {

// Row by row. What is 1, 0 or -1 has two bits instead of a number.
Matrix4x4 MatrixAt(std::string_view bytes, size_t& at) {
  const uint32_t bits = Whole(bytes, at);
  at += 4;
  Matrix4x4 matrix;
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column) {
      const int i = 4 * row + column;
      const bool is_one = bits >> i & 1, is_zero = bits >> (16 + i) & 1;
      double& value = matrix.m[4 * column + row];
      if (is_one || is_zero) value = !is_zero ? 1 : is_one ? -1 : 0;
      else value = LittleEndian<double>(bytes, at), at += 8;
      if (!std::isfinite(value)) value = 0;
    }
  return matrix;
}

// By the numbers of the components; those that aren't loaded have none.
std::map<uint32_t, Matrix4x4> PlacesIn(const Segment& shown) {
  constexpr uint32_t kShown = 0xCA7163A2, kShownToo = 0xB9D0D007;  // what tells them apart isn't known
  constexpr size_t kMatrix = 15, kPlaces = 8;
  std::map<uint32_t, Matrix4x4> places;
  for (const Block& block : shown.blocks()) {
    if (block.kind != kShown && block.kind != kShownToo) continue;
    size_t at = kMatrix + (block.HasPlaces() ? kPlaces : 0);
    const Matrix4x4 place = MatrixAt(block.data, at);
    places.emplace(Whole(block.data, at + 2), place);
  }
  return places;
}

// By the numbers of the components.
std::unordered_map<uint32_t, uint32_t> NumbersOfPlaces(const Segment& relations) {
  constexpr uint32_t kPlaced = 0x232792BC;
  constexpr size_t kSize = 12;  // of both numbers at the end, with another between them
  std::unordered_map<uint32_t, uint32_t> numbers;
  for (const Block& block : relations.blocks())
    if (block.kind == kPlaced && block.data.size() > kSize)
      numbers[Whole(block.data, block.data.size() - kSize)] = Whole(block.data, block.data.size() - 4);
  return numbers;
}

Moves MovesIn(const Segment& relations, std::unordered_map<uint32_t, uint32_t>& places) {
  constexpr uint32_t kChanged = 0xF17A4562, kMoved = 0x2238DCC5;
  constexpr size_t kComponent = 6, kListHead = 16, kPlace = 6, kMatrix = 14;
  Moves moves;
  for (const Block& block : relations.blocks()) {
    if (block.kind != kChanged) continue;
    Fields fields(block.data, kComponent);
    const std::vector<uint32_t> component = fields.List();
    if (component.size() != 1 || !places.contains(component[0])) continue;
    for (size_t at = fields.position() + kListHead; at < block.data.size(); at += 4) {
      const Block* const moved = relations.At(block, at);
      if (!moved || moved->kind != kMoved) continue;
      size_t matrix = kMatrix;
      const Matrix4x4 place = MatrixAt(moved->data, matrix);
      if (std::abs(place.Determinant() - 1) < 1e-6)
        moves.emplace(std::vector{places[component[0]], Whole(moved->data, kPlace)}, place);
    }
  }
  return moves;
}

}  // namespace

std::shared_ptr<const ModellerInformation> InformationOf(FileKind kind, uint32_t number, uint32_t place) {
  InventorInformation information;
  information.file_type = static_cast<uint32_t>(kind);
  information.node = number;
  information.place = place;
  return std::make_shared<ModellerInformation>(std::move(information));
}

std::unordered_map<uint32_t, std::vector<uint32_t>> OwnersOfBodies(const CompoundFile& file, Allowance& allowance) {
  constexpr uint32_t kBody = 0x1F4A6D7D;
  constexpr size_t kComponent = 14, kObject = 18, kPath = 6;
  std::unordered_map<uint32_t, std::vector<uint32_t>> owners;
  const std::unique_ptr<Segment> references = FindSegment(file, "AmRxSegment", allowance);
  if (!references) return owners;
  for (const Block& block : references->blocks()) {
    const Block* const component = block.kind == kBody ? references->At(block, kComponent) : nullptr;
    if (!component) continue;
    std::vector<uint32_t> path = Fields(component->data, kPath).List();
    if (!path.empty()) owners.emplace(LittleEndian<uint32_t>(block.data, kObject), std::move(path));
  }
  return owners;
}

std::optional<Assembly> ReadAssembly(const CompoundFile& file, Allowance& allowance) {
  const std::unique_ptr<Segment> shown = FindSegment(file, "AmGraphicsSegment", allowance);
  if (!shown) return {};
  Assembly assembly;
  const std::unique_ptr<Segment> views = FindSegment(file, "DesignViewSegment", allowance),
                                 styles = FindSegment(file, "AmAppSegment", allowance);
  if (views && styles) assembly.changes = ReadChanges(*views, *styles);
  const std::map<uint32_t, Matrix4x4> places = PlacesIn(*shown);
  std::unordered_map<uint32_t, uint32_t> numbers_of_places;
  if (const std::unique_ptr<Segment> relations = FindSegment(file, "AmRxSegment", allowance)) {
    numbers_of_places = NumbersOfPlaces(*relations);
    assembly.moves = MovesIn(*relations, numbers_of_places);
  }
  ProductStructure& components = assembly.components;
  components.unit = kStoredUnit;
  const References references = ReadReferences(file.Read("UFRxDoc").value_or(""), allowance);
  std::unordered_set<uint32_t> known;
  for (const Reference& component : references.uses) {
    known.insert(component.number);
    ProductStructure::Use& use = components.roots.emplace_back();
    use.product = components.ProductIn(component.file);
    use.name = component.name;
    use.specific = InformationOf(Lower(component.file).ends_with(".iam") ? FileKind::Assembly : FileKind::Part,
                                 component.number, numbers_of_places[component.number]);
    if (const auto change = assembly.changes.find({component.number}); change != assembly.changes.end())
      use.look = change->second;
    const auto place = places.find(component.number);
    use.is_suppressed = place == places.end();
    if (!use.is_suppressed) use.place = place->second;
  }
  // Hosts have to hear of what is placed, though nothing tells which file it has.
  for (const auto& [number, place] : places) {
    if (references.is_whole || components.roots.empty() || known.contains(number)) continue;
    ProductStructure::Use& use = components.roots.emplace_back();
    use.product = components.ProductIn("Component " + std::to_string(number));
    use.specific = InformationOf(FileKind::Part, number);
    use.place = place;
  }
  if (components.roots.empty() && !places.empty()) throw ReadFailure{};  // an empty one places nothing
  return assembly;
}

}  // namespace kvn::kernel::inventor

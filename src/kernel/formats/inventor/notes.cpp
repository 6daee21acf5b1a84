/*
 * Gathers what lies beside the ACIS bodies from the blocks of several segments. For colours,
 * LookReader follows references: a face or a group leads to a block of styles, and one of these
 * holds the colour. Names and hidden bodies need the map of NumbersOf first, because their blocks
 * know a body by its object, while AcisData wants its number. Meshes don't pass through AcisData
 * but become items of the part at once.
 */
#include "kernel/formats/inventor/notes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "kernel/formats/inventor/fields.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel::inventor {

std::optional<Look> LookAt(const Block& block, size_t position) {
  std::array<float, 4> parts{};
  for (size_t i = 0; i < parts.size(); ++i) {
    parts[i] = LittleEndian<float>(block.data, position + 4 * i);
    // Written as a negation so that NaN fails too. One value out of range, such as 1.5, rejects
    // the whole look.
    if (!(parts[i] >= 0 && parts[i] <= 1)) return {};
  }
  Look look;
  look.color = Color{parts[0], parts[1], parts[2]};
  look.alpha = parts[3];
  return look;
}

namespace {

class LookReader {
 public:
  explicit LookReader(const Segment& segment) : segment_(segment) {}

  // The look of the first group is taken for that of the part.
  void AddTo(AcisData& data) const {
    constexpr uint32_t kFace = 0x5194E9A3;
    constexpr size_t kSize = 100, kGroup = 18, kNumberFromEnd = 12;
    size_t count = 0;
    for (const Block& block : segment_.blocks()) {
      // The least size also keeps the subtraction for the number of the face from wrapping.
      if (block.kind != kFace || block.data.size() < kSize) continue;
      const Block* const group = segment_.At(block, kGroup + (block.HasPlaces() ? 4 : 0));
      if (!group || !StyleOf(*group, Filled)) continue;  // edges have groups too
      std::optional<Look> look = LookOf(*group);
      if (look && !data.look.color) data.look = *look;
      // The colour of the face itself goes before that of its group.
      if (const std::optional<Look> own = LookOf(block)) look = own;
      // Faces that look like the part get no entry, which the comparison with the count below
      // relies on.
      if (look && !IsSame(*look, data.look))
        data.looks_of_faces.try_emplace(LittleEndian<int32_t>(block.data, block.data.size() - kNumberFromEnd), *look);
      // Counts filled faces with and without a colour.
      ++count;
    }
    // Designers paint whole parts face by face too.
    auto& faces = data.looks_of_faces;
    const auto is_like_first = [&](const auto& face) { return IsSame(face.second, faces.begin()->second); };
    // Six red faces on a grey part give six entries for a count of six, so the part turns red and
    // the entries go. If one of them is grey, five is less than six and all stays as it is.
    if (faces.empty() || faces.size() < count || !std::ranges::all_of(faces, is_like_first)) return;
    // The look has to be copied before the entries are cleared, as it lies in one of them.
    data.look = faces.begin()->second;
    faces.clear();
  }

  // A group has triangles, and may have their edges, which have no normals.
  void AddMeshes(double unit, Quota& corners_left, PartDefinition& part) const {
    constexpr uint32_t kGroup = 0xA79EACCF, kMesh = 0xE1EB685C;
    constexpr size_t kMembers = 42, kPoints = 26, kCorners = 30, kNormals = 34, kList = 6;
    // Each four bytes from 42 on are tried as a reference; those that lead to no mesh are passed
    // over.
    for (const Block& group : segment_.blocks())
      for (size_t at = kMembers; group.kind == kGroup && at < group.data.size(); at += 4) {
        const Block* const shape = segment_.At(group, at);
        if (!shape || shape->kind != kMesh || !segment_.At(*shape, kNormals)) continue;
        const Block *const points = segment_.At(*shape, kPoints), *const corners = segment_.At(*shape, kCorners);
        if (!points || !corners) continue;
        // Taken before the lists are unpacked, by their stored size: 1200 bytes of points and 600
        // of corners count as 450.
        corners_left.Take((points->data.size() + corners->data.size()) / sizeof(uint32_t));
        SceneBody body;
        SceneMesh& mesh = body.meshes.emplace_back();
        // Three numbers for each point, which are the bits of floats. Behind the mark, the count
        // and two more numbers, the first stands at byte 6 + 16 = 22.
        for (const uint32_t bits : Fields(points->data, kList).List(3))
          mesh.points.push_back(unit * std::bit_cast<float>(bits));
        mesh.indexes = Fields(corners->data, kList).List();
        for (const Ref<RepresentationItem>& item : ItemsOf(body, {})) {
          ApplyLook(*item, LookOf(group).value_or(Look()));
          part.items.push_back(item);
        }
      }
  }

 private:
  static bool IsSame(const Look& a, const Look& b) { return a.color == b.color && a.alpha == b.alpha; }

  // The values are kinds of blocks. Filled only tells faces from edges here; colours are read from
  // the other two.
  enum Style : uint32_t { Filled = 0xB32BF6A6, Plain = 0x48EB8608, Own = 0xAF48560F };

  std::optional<Look> LookOf(const Block& block) const {
    constexpr size_t kColor = 36, kColorAmongPlaces = 52;  // behind two others
    // The first of the two that exists decides, even if LookAt finds no colour in it.
    for (const Style kind : {Own, Plain})
      if (const Block* const style = StyleOf(block, kind))
        return LookAt(*style, block.HasPlaces() ? kColorAmongPlaces : kColor);
    return {};
  }

  const Block* StyleOf(const Block& block, Style kind) const {
    constexpr uint32_t kStyles = 0x48EB8607;
    constexpr size_t kStylesAt = 10;
    const Block* const styles = segment_.At(block, kStylesAt + (block.HasPlaces() ? 4 : 0));
    if (!styles || styles->kind != kStyles) return nullptr;
    // The references stand at the end of the block and are read from the last one backwards. The
    // limit keeps the offset from wrapping: 30 bytes allow 7 at most, the lowest at byte 2.
    const size_t count = std::min<size_t>(LittleEndian<uint32_t>(styles->data, 4), styles->data.size() / 4);
    for (size_t i = 1; i <= count; ++i)
      if (const Block* const style = segment_.At(*styles, styles->data.size() - 4 * i); style && style->kind == kind)
        return style;
    return nullptr;
  }

  const Segment& segment_;
};

// A body counts as shown unless a style says otherwise: without styles, without one for
// visibility, or with one that is too short, the answer is false.
bool IsHidden(const Segment& shown, const Block& body) {
  constexpr uint32_t kVisibility = 0x189725D1;
  constexpr size_t kStyles = 10, kCount = 9, kIsShownFromEnd = 3;
  const Block* const styles = shown.At(body, kStyles);
  if (!styles) return false;
  const size_t size = styles->data.size(),
               count = std::min<size_t>(LittleEndian<uint32_t>(styles->data, kCount), size / 4);
  for (size_t i = 1; i <= count; ++i)
    if (const Block* const style = shown.At(*styles, size - 4 * i); style && style->kind == kVisibility)
      return style->data.size() > kIsShownFromEnd && style->data[style->data.size() - kIsShownFromEnd] == 0;
  return false;
}

}  // namespace

void AddLooks(const Segment& shown, AcisData& data) { LookReader(shown).AddTo(data); }

void AddMeshes(const Segment& shown, double unit, Quota& corners, PartDefinition& part) {
  LookReader(shown).AddMeshes(unit, corners, part);
}

BodyNumbers NumbersOf(const Segment& bodies) {
  constexpr uint32_t kBody = 0xCC0F7521;
  constexpr size_t kObject = 6, kNumber = 15;
  BodyNumbers numbers;
  for (const Block& block : bodies.blocks()) {
    // With places, four more bytes come before both fields: the object moves from 6 to 10 and the
    // number from 15 to 19.
    const size_t more = block.HasPlaces() ? 4 : 0;
    if (block.kind == kBody)
      numbers.emplace(Whole(block.data, kObject + more), LittleEndian<int32_t>(block.data, kNumber + more));
  }
  return numbers;
}

void AddNames(const BodyNumbers& numbers, const Segment& browser, AcisData& data) {
  constexpr uint32_t kEntry = 0xDD1ADF96;
  constexpr size_t kObjectFromEnd = 12;
  for (const Block& block : browser.blocks()) {
    if (block.kind != kEntry || block.data.size() < kObjectFromEnd) continue;
    const auto number = numbers.find(LittleEndian<uint32_t>(block.data, block.data.size() - kObjectFromEnd));
    // The browser has entries for other objects too; they aren't in the map and are passed over.
    if (number != numbers.end()) data.names_of_bodies.emplace(number->second, Fields(block.data, 0).Text());
  }
}

void AddHidden(const BodyNumbers& numbers, const Segment& shown, AcisData& data) {
  constexpr uint32_t kBody = 0x9A676A50;
  constexpr size_t kObject = 19;
  for (const Block& block : shown.blocks()) {
    if (block.kind != kBody || !IsHidden(shown, block)) continue;
    const auto number = numbers.find(LittleEndian<uint32_t>(block.data, kObject));
    if (number != numbers.end()) data.hidden_bodies.insert(number->second);
  }
}

}  // namespace kvn::kernel::inventor

// Product manufacturing information: markups, their leaders and positions, and the entities that arrange them in a
// tree.
//
// A kind of markup with a meaning of its own (text, dimension, datum, ...) derives from Markup and adds its members.
#pragma once

#include <optional>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/model/references.h"

namespace kvn::kernel {

class TessellationMarkup;

// --- where a markup stands

class MarkupPosition : public Of<Entity, Kind::MarkupPosition> {};

class MarkupPosition3D final : public Of<MarkupPosition, Kind::MarkupPosition3D> {
 public:
  Vec3 point;
};

class MarkupPosition2D final : public Of<MarkupPosition, Kind::MarkupPosition2D> {
 public:
  Vec2 point;
  double value = 0;
};

// A place beside another entity.
class MarkupPositionReference final : public Of<MarkupPosition, Kind::MarkupPositionReference> {
 public:
  Target reference;
  uint32_t code = 0;
  Vec2 offset;
};

// --- leaders

class LeaderSymbol final : public Of<Entity, Kind::LeaderSymbol> {
 public:
  uint32_t code = 0;
  double value1 = 0, value2 = 0;
};

class LeaderStub final : public Of<Entity, Kind::LeaderStub> {
 public:
  std::vector<double> values;
  std::vector<uint32_t> codes;  // one for each value
};

// The line from a markup to what it is about.
class Leader final : public Of<GraphicEntity, Kind::Leader> {
 public:
  Leader();
  ~Leader() override;

  Ref<MarkupLinkedItem> linked_item;
  Ref<TessellationMarkup> tessellation;

  std::vector<Target> entities;  // positions, symbols, stubs along the line
  std::vector<std::pair<double, double>> values;
  Target entity;
  uint32_t code = 0;
  double value1 = 0, value2 = 0;

  // Both are kept in one word, the lower in its last five bits: a lower one above 31 runs over into the upper one.
  void SetCodes(int32_t lower, int32_t upper) { codes_ = (lower == -1 ? kNoCode : lower) + 32 * int64_t{upper}; }
  int32_t lower_code() const { return (codes_ & kNoCode) == kNoCode ? -1 : static_cast<int32_t>(codes_ & kNoCode); }
  int32_t upper_code() const { return static_cast<int32_t>(codes_ >> 5); }

 private:
  static constexpr int64_t kNoCode = 31;
  int64_t codes_ = 11;
};

// --- markups

enum class MarkupType : uint32_t {
  Unknown,
  Text,
  Dimension,
  Arrow,
  Balloon,
  CircleCenter,
  Coordinate,
  Datum,
  Fastener,
  Gdt,
  Locator,
  MeasurementPoint,
  Roughness,
  Welding,
  Table,
  Other
};

// Bits of a linked item's tags.
enum LinkTag : uint32_t {
  LinkMarkupReference = 0x01,
  LinkDatumReference = 0x04,  // from a tolerance to the datum that it refers to
  LinkDatumOwner = 0x10,      // from a datum target to its datum
  LinkAdditionalMarkupReference = 0x20
};

class Markup : public Of<GraphicEntity, Kind::Markup> {
 public:
  Markup();
  ~Markup() override;

  // A subtype that the type doesn't know becomes the type's default; an unknown type changes nothing.
  void SetType(MarkupType type, uint32_t subtype = 0);
  MarkupType type() const { return type_; }
  uint32_t subtype() const { return subtype_; }

  std::vector<Ref<Leader>> leaders;
  std::vector<Ref<MarkupLinkedItem>> linked_items;
  Ref<TessellationMarkup> tessellation;

  Ref<MarkupPosition> position;
  uint32_t definition_code = kNoDefinition;
  double definition_value = 0;
  bool definition_flag1 = false, definition_flag2 = false, definition_flag3 = false;
  bool is_on_screen = false;          // stands on the screen, not in the model
  std::optional<Vec2> screen_offset;  // of its anchor
  std::optional<Placement> reading;   // the plane of its texts, which run along x; nothing where no file tells

  static constexpr uint32_t kNoDefinition = 0xffffffff;

  // Where it stays on the screen while the model turns; null for all that moves with the model.
  const MarkupPosition2D* ScreenPosition() const;

 private:
  MarkupType type_ = MarkupType::Unknown;
  uint32_t subtype_ = 0;
};

// The base of a kind of markup with a meaning of its own; it begins with the type that goes with it.
template <Kind K, MarkupType Type, uint32_t Subtype = 0>
class MarkupOf : public Of<Markup, K> {
 protected:
  MarkupOf() { this->SetType(Type, Subtype); }
};

// What files and scenes call an object: they know markups, but not those with a meaning of their own.
inline const KindInfo& StoredInfoOf(const Object& object) {
  return InfoOf(Is<Markup>(&object) ? Kind::Markup : object.kind());
}

// --- the annotation tree

class AnnotationEntity : public Of<GraphicEntity, Kind::AnnotationEntity> {};

class AnnotationItem final : public Of<AnnotationEntity, Kind::AnnotationItem> {
 public:
  Ref<Markup> markup;
};

class AnnotationSet final : public Of<AnnotationEntity, Kind::AnnotationSet> {
 public:
  // False, and nothing changes, when the annotation holds this set.
  bool Add(AnnotationEntity* annotation);
  const std::vector<Ref<AnnotationEntity>>& annotations() const { return annotations_; }

 private:
  friend struct LinkList;

  std::vector<Ref<AnnotationEntity>> annotations_;
};

// The markups of the items, also within sets.
std::vector<const Markup*> MarkupsOf(const std::vector<Ref<AnnotationEntity>>& annotations);

class AnnotationReference final : public Of<AnnotationEntity, Kind::AnnotationReference> {
 public:
  std::vector<Ref<MarkupLinkedItem>> linked_items;
};

}  // namespace kvn::kernel

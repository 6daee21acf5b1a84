#include "kernel/markup/markup.h"

#include <algorithm>

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {
namespace {

struct Subtypes {
  uint32_t first, last, otherwise;
};

Subtypes SubtypesOf(MarkupType type) {
  switch (type) {
    case MarkupType::Dimension:
      return {1, 19, 0};
    case MarkupType::Datum:
      return {1, 2, 1};
    case MarkupType::Gdt:
      return {0, 1, 0};
    case MarkupType::Welding:
      return {1, 2, 1};
    case MarkupType::Other:
      return {1, 5, 0};
    default:
      return {0, 0, 0};
  }
}

// Annotations hold each other only through sets.
bool Holds(const AnnotationEntity& annotation, const AnnotationSet& set) {
  if (&annotation == &set) return true;
  const auto* holder = As<AnnotationSet>(&annotation);
  return holder && std::any_of(holder->annotations().begin(), holder->annotations().end(),
                               [&](const auto& element) { return Holds(*element, set); });
}

void Collect(const std::vector<Ref<AnnotationEntity>>& annotations, std::vector<const Markup*>& markups) {
  for (const auto& annotation : annotations) {
    if (const auto* item = As<AnnotationItem>(annotation.get()); item && item->markup)
      markups.push_back(item->markup.get());
    if (const auto* set = As<AnnotationSet>(annotation.get())) Collect(set->annotations(), markups);
  }
}

}  // namespace

Leader::Leader() = default;
Leader::~Leader() = default;

Markup::Markup() = default;
Markup::~Markup() = default;

void Markup::SetType(MarkupType type, uint32_t subtype) {
  if (type > MarkupType::Other) return;
  const auto [first, last, otherwise] = SubtypesOf(type);
  type_ = type;
  subtype_ = subtype >= first && subtype <= last ? subtype : otherwise;
}

const MarkupPosition2D* Markup::ScreenPosition() const {
  constexpr uint8_t kFlat = 0x20 | 0x08;  // of a drawing's behaviour
  return tessellation && (tessellation->behaviour & kFlat) == kFlat ? As<MarkupPosition2D>(position.get()) : nullptr;
}

std::vector<const Markup*> MarkupsOf(const std::vector<Ref<AnnotationEntity>>& annotations) {
  std::vector<const Markup*> markups;
  Collect(annotations, markups);
  return markups;
}

bool AnnotationSet::Add(AnnotationEntity* annotation) {
  if (!annotation || Holds(*annotation, *this)) return false;
  annotations_.emplace_back(annotation);
  return true;
}

}  // namespace kvn::kernel

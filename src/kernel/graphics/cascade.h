// How an entity looks at its place in the model: its own graphics together with those of everything above it.
//
// One rule, for the walk, for drawing and for every format we write:
// - An entity's own value holds, unless something above it imposes the value it has (the property's father-herit bit)
//   and the entity does not insist (its son-herit bit). Without a value of its own it takes the one from above.
// - A hidden entity hides everything below it, except what insists on being shown (the show son-herit bit).
// - What is removed stays removed, with everything below it. So does what a filter leaves out.
//
// The properties are show, layer, colour or material, transparency, line pattern, line width.
//
//   Appearance root;
//   Appearance part = root.Below(occurrence);
//   Appearance face = part.Below(item).Below(face_graphics);
#pragma once

#include <memory>
#include <span>

#include "kernel/graphics/style.h"
#include "kernel/model/filtering.h"

namespace kvn::kernel {

class BrepData;
class EntityReference;
class RepresentationItem;

struct Appearance {
  bool show = true;
  bool removed = false;
  uint16_t layer = Graphics::kNone;
  uint16_t imposed = 0;  // the father-herit bits in force
  Style style;           // its bits are always 0

  bool IsVisible() const { return show && !removed; }
  bool IsLeftOut() const { return is_left_out_; }  // by a filter
  // Equal appearances give everything below equal looks.
  bool operator==(const Appearance&) const = default;

  // The appearance of something below that has these graphics, or none (null).
  Appearance Below(const Graphics* own) const;
  // The appearance of an entity below, with what references collected above say about it.
  Appearance Below(const GraphicEntity& entity) const;
  // Of a face of an item's tessellation, which has graphics but is no entity. This is the item's appearance.
  Appearance BelowFace(const RepresentationItem& item, uint32_t face, const Graphics& own) const;

  // The references of an occurrence change how single entities look in this occurrence only: what they say goes before
  // what the entities say themselves, and the outermost occurrence has the last word. To be called on the appearance of
  // the occurrence.
  void Collect(std::span<const Ref<EntityReference>> references);

  // What filters leave of the things below. To be added to on the appearance of the occurrence that has them.
  Filtering filtering;

 private:
  struct Overrides;
  Appearance Cascaded(const GraphicEntity& entity) const;
  Appearance With(const Graphics* own, const Object* entity, uint32_t face) const;

  bool is_left_out_ = false;
  std::shared_ptr<const Overrides> overrides_;
  const BrepData* brep_ = nullptr;  // the body that this is inside of; known only where there are overrides
};

// An appearance that a host holds.
class CascadedAttributes final : public Of<Object, Kind::CascadedAttributes> {
 public:
  Appearance appearance;
};

}  // namespace kvn::kernel

// How an entity looks at its place in the model: its own graphics together with those of everything above it.
//
// One rule, for the walk, for drawing and for every format we write:
// - An entity's own value holds, unless something above it imposes its own (the property's father-herit bit) and the
//   entity does not insist (its son-herit bit). Without a value of its own an entity takes the one from above.
// - A hidden entity hides everything below it, except what insists on being shown (the show son-herit bit).
// - What is removed stays removed, with everything below it.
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

namespace kvn::kernel {

class EntityReference;

struct Appearance {
  bool show = true;
  bool removed = false;
  uint16_t layer = Graphics::kNone;
  uint16_t imposed = 0;  // the father-herit bits in force
  Style style;           // its bits are always 0

  bool IsVisible() const { return show && !removed; }

  // Of something below that has these graphics, or none (null).
  Appearance Below(const Graphics* own) const;
  // Of an entity below. Graphics that a reference collected above gives to the entity take the place of its own.
  Appearance Below(const GraphicEntity& entity) const;
  // Of a face of an item's tessellation; the face has graphics, but is no entity.
  Appearance BelowFace(const GraphicEntity& item, uint32_t face, const Graphics& own) const;

  // An occurrence's references change how single entities look in this occurrence. To be called on its appearance.
  void Collect(std::span<const Ref<EntityReference>> references);

 private:
  struct Overrides;
  std::shared_ptr<const Overrides> overrides_;
};

// An appearance that a host holds.
class CascadedAttributes final : public Of<Object, Kind::CascadedAttributes> {
 public:
  Appearance appearance;
};

}  // namespace kvn::kernel

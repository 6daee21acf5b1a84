/*
 * Keeps what most entities lack in a block made on first need, so that setters which are given
 * nothing leave a bare entity bare.
 */
#include "kernel/object/entity.h"

namespace kvn::kernel {

const std::string Entity::kNoName;
const std::vector<Ref<Attribute>> Entity::kNoAttributes;

Entity::Entity(const Entity& other) : Of(other) { CopyDetails(other); }

void Entity::CopyDetails(const Entity& from) {
  details_ = from.details_ ? std::make_unique<MoreDetails>(*from.details_) : nullptr;
  if (!details_) return;
  // The copied block still shares its attributes with the source. Graphics need no such step,
  // since copying an Owned clones its object.
  for (Ref<Attribute>& attribute : details_->attributes) attribute = Make<Attribute>(*attribute);
}

Entity::MoreDetails& Entity::Details() {
  if (!details_) details_ = std::make_unique<MoreDetails>();
  return *details_;
}

void Entity::set_name(std::string name) {
  // Once there are details, an empty name must be stored too, as it may replace another.
  if (details_ || !name.empty()) Details().name = std::move(name);
}

void Entity::set_ids(uint32_t persistent, uint32_t non_persistent) {
  if (!details_ && !persistent && !non_persistent) return;
  Details().persistent_id = persistent;
  Details().non_persistent_id = non_persistent;
}

void Entity::set_persistent_id_text(std::string text) {
  if (details_ || !text.empty()) Details().persistent_id_text = std::move(text);
}

Graphics& GraphicEntity::EditGraphics() {
  Owned<GraphicsRecord>& graphics = Details().graphics;
  if (!graphics) graphics.Reset(new GraphicsRecord);
  return *graphics;
}

}  // namespace kvn::kernel

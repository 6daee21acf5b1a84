// Entities: objects with a name and attributes. Graphic entities can be drawn, so they have graphics too.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/object/attribute.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

// Bits of Graphics::behaviour. Father-herit makes the value win over everything below, son-herit protects from that.
enum GraphicsBehaviour : uint16_t {
  GraphicsBehaviourShow = 0x0001,
  GraphicsBehaviourShowSonHerit = 0x0002,
  GraphicsBehaviourShowFatherHerit = 0x0004,
  GraphicsBehaviourColorSonHerit = 0x0008,
  GraphicsBehaviourColorFatherHerit = 0x0010,
  GraphicsBehaviourLayerSonHerit = 0x0020,
  GraphicsBehaviourLayerFatherHerit = 0x0040,
  GraphicsBehaviourTransparencySonHerit = 0x0080,
  GraphicsBehaviourTransparencyFatherHerit = 0x0100,
  GraphicsBehaviourLinePatternSonHerit = 0x0200,
  GraphicsBehaviourLinePatternFatherHerit = 0x0400,
  GraphicsBehaviourLineWidthSonHerit = 0x0800,
  GraphicsBehaviourLineWidthFatherHerit = 0x1000,
  GraphicsBehaviourRemoved = 0x2000
};

struct Graphics {
  static constexpr uint16_t kNone = 0xffff;
  uint16_t layer = kNone;
  uint16_t style = kNone;  // index into the global style table
  uint16_t behaviour = GraphicsBehaviourShow;
  uint16_t physical_material = kNone;
  bool operator==(const Graphics&) const = default;
};

// Graphics that a host can hold a handle to: an entity's own, or free-standing ones to be copied to entities.
class GraphicsRecord final : public Of<Object, Kind::GraphicsRecord>, public Graphics {
 public:
  explicit GraphicsRecord(const Graphics& graphics = {}) : Graphics(graphics) {}
  GraphicsRecord* Clone() const { return new GraphicsRecord(*this); }
};

class Entity : public Of<Object, Kind::Entity> {
 public:
  Entity() = default;
  Entity(const Entity& other);  // attributes are copied, not shared
  Entity& operator=(const Entity&) = delete;
  bool HasDetails() const { return details_ != nullptr; }  // a name, attributes, identifiers or graphics
  void CopyDetails(const Entity& from);                    // all of them, in place of its own

  const std::string& name() const { return details_ ? details_->name : kNoName; }
  void set_name(std::string name);

  const std::vector<Ref<Attribute>>& attributes() const { return details_ ? details_->attributes : kNoAttributes; }
  std::vector<Ref<Attribute>>& EditAttributes() { return Details().attributes; }
  template <class... Args>
  Attribute& AddAttribute(Args&&... args) {
    return *EditAttributes().emplace_back(Make<Attribute>(std::forward<Args>(args)...));
  }

  // Identifiers that the source system gave; 0 for none.
  uint32_t persistent_id() const { return details_ ? details_->persistent_id : 0; }
  uint32_t non_persistent_id() const { return details_ ? details_->non_persistent_id : 0; }
  void set_ids(uint32_t persistent, uint32_t non_persistent);
  const std::string& persistent_id_text() const { return details_ ? details_->persistent_id_text : kNoName; }
  void set_persistent_id_text(std::string text);

 protected:
  // Most entities of a large model have none of this: it costs them one pointer.
  struct MoreDetails {
    std::string name;
    std::vector<Ref<Attribute>> attributes;
    uint32_t persistent_id = 0, non_persistent_id = 0;
    std::string persistent_id_text;
    Owned<GraphicsRecord> graphics;
  };
  MoreDetails& Details();
  std::unique_ptr<MoreDetails> details_;

 private:
  static const std::string kNoName;
  static const std::vector<Ref<Attribute>> kNoAttributes;
};

class GraphicEntity : public Of<Entity, Kind::GraphicEntity> {
 public:
  // Null while the entity has no graphics of its own.
  const GraphicsRecord* graphics() const { return details_ ? details_->graphics.get() : nullptr; }
  Graphics& EditGraphics();  // makes them on first need
};

}  // namespace kvn::kernel

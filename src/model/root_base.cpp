// Names, identifiers, attributes and graphics of any entity.
#include <kvnlibs/root_base.h>

#include "frame/convert.h"
#include "kernel/object/entity.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNRootBaseData>{&KVNRootBaseData::m_pcName, &KVNRootBaseData::m_pcPersistentId,
                                                        &KVNRootBaseData::m_ppAttributes};

namespace {

using kernel::Attribute;
using kernel::Entity;
using kernel::GraphicEntity;
using kernel::GraphicsRecord;
using kernel::Ref;
using kernel::TextOf;

// Older hosts don't know the members with the numbers.
bool HostKnowsIdentifiers() { return GetCallerInterfaceVersion() > 20001; }

Entity& NeedEntity(KVNEntityHandle entity) {
  return Need<Entity>(entity, KVN_INVALID_ENTITY_NULL, KVN_BASE_BAD_ENTITY_TYPE);
}

void AppendCopy(Entity& entity, const Attribute& attribute) { entity.AddAttribute(attribute); }

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNRootBaseGet(KVNEntityHandle entity, KVNRootBaseData* data) {
  return Get<Entity>(
      entity, data,
      [](const Entity& entity, KVNRootBaseData& data) {
        data.m_pcName = CopyNonEmptyText(entity.name());
        data.m_pcPersistentId = CopyNonEmptyText(entity.persistent_id_text());
        if (HostKnowsIdentifiers()) {
          data.m_uiPersistentId = entity.persistent_id();
          data.m_uiNonPersistentId = entity.non_persistent_id();
        }
        std::vector<const Attribute*> listed;
        for (const Ref<Attribute>& attribute : entity.attributes()) {
          if (attribute->IsListed()) listed.push_back(attribute.get());
        }
        CopyHandles(listed, data.m_ppAttributes, data.m_uiAttributesSize);
      },
      KVN_BASE_BAD_ENTITY_TYPE);
}

KVNResultCode KVNRootBaseSet(KVNEntityHandle handle, const KVNRootBaseData* data) {
  return Enter([&] {
    CheckData(data);
    if (!handle) return;
    Entity& entity = NeedEntity(handle);
    const auto attributes = ObjectsOf<Attribute>(data->m_ppAttributes, data->m_uiAttributesSize);

    if (data->m_pcName && *data->m_pcName) entity.set_name(TextFromHost(data->m_pcName));
    if (HostKnowsIdentifiers()) {
      entity.set_ids(data->m_uiPersistentId, data->m_uiNonPersistentId);
      if (auto* graphic = kernel::As<GraphicEntity>(&entity)) graphic->EditGraphics();
    }
    for (const Attribute* attribute : attributes) AppendCopy(entity, *attribute);
  });
}

KVNResultCode KVNMiscRootBaseSetName(KVNEntityHandle entity, const char* name) {
  return Enter([&] {
    Entity& named = NeedEntity(entity);
    if (name && *name) named.set_name(TextFromHost(name));
  });
}

KVNResultCode KVNRootBaseAttributeAdd(KVNEntityHandle entity, const char* title, const char* value) {
  return Enter([&] {
    Require(title && *title && value && *value, KVN_INVALID_ENTITY_NULL);
    NeedEntity(entity).AddAttribute(TextFromHost(title), TextFromHost(value));
  });
}

KVNResultCode KVNRootBaseAttributeAppend(KVNEntityHandle handle, uint32_t count, const KVNEntityHandle* attributes) {
  return Enter([&] {
    Entity& entity = NeedEntity(handle);
    for (KVNEntityHandle attribute : ArrayOf(attributes, count)) AppendCopy(entity, Need<Attribute>(attribute));
  });
}

KVNResultCode KVNMiscRootBaseInsertAttribute(KVNEntityHandle entity, KVNEntityHandle attribute) {
  return Enter([&] {
    Require(attribute, KVN_INVALID_ENTITY_NULL);
    AppendCopy(NeedEntity(entity), Need<Attribute>(attribute));
  });
}

KVNResultCode KVNRootBaseAttributeRemove(KVNEntityHandle entity, const char* title) {
  return Enter([&] {
    Require(title, KVN_INVALID_ENTITY_NULL);
    auto& attributes = NeedEntity(entity).EditAttributes();
    if (!*title) return;
    const auto found = std::ranges::find_if(attributes, [&](const Ref<Attribute>& attribute) {
      return attribute->IsListed() && TextOf(attribute->title).starts_with(title);
    });
    if (found != attributes.end()) attributes.erase(found);
  });
}

KVNResultCode KVNRootBaseAttributeRemoveAt(KVNEntityHandle entity, uint32_t index) {
  return Enter([&] {
    auto& attributes = NeedEntity(entity).EditAttributes();
    Require(index < attributes.size(), KVN_INVALID_ENTITY_NULL);
    const auto found = std::ranges::find_if(
        attributes, [&](const Ref<Attribute>& attribute) { return attribute->IsListed() && index-- == 0; });
    if (found != attributes.end()) attributes.erase(found);
  });
}

KVNResultCode KVNRootBaseAttributeRemoveAll(KVNEntityHandle entity) {
  return Enter([&] {
    std::erase_if(NeedEntity(entity).EditAttributes(),
                  [](const Ref<Attribute>& attribute) { return attribute->IsListed(); });
  });
}

KVNResultCode KVNRootBaseWithGraphicsGet(KVNEntityHandle entity, KVNRootBaseWithGraphicsData* data) {
  return Get<GraphicEntity>(
      entity, data,
      [](const GraphicEntity& entity, KVNRootBaseWithGraphicsData& data) {
        data.m_pGraphics = HandleOf(entity.graphics());
      },
      KVN_BASEWITHGRAPHICS_BAD_ENTITY_TYPE);
}

KVNResultCode KVNRootBaseWithGraphicsSet(KVNEntityHandle entity, const KVNRootBaseWithGraphicsData* data) {
  return Enter([&] {
    CheckData(data);
    Require(data->m_pGraphics, KVN_BASEWITHGRAPHICS_INCONSISTENT_EMPTY);
    if (!entity) return;
    auto& graphic = Need<GraphicEntity>(entity, KVN_INVALID_ENTITY_NULL, KVN_BASEWITHGRAPHICS_BAD_ENTITY_TYPE);
    const auto& given = Need<GraphicsRecord>(data->m_pGraphics);
    kernel::Graphics& own = graphic.EditGraphics();
    own.layer = given.layer;
    own.style = given.style;
    own.behaviour = given.behaviour;
  });
}

// Filters.
#include "kernel/model/filter.h"

#include <kvnlibs/assembly.h>

#include "frame/convert.h"

using namespace kvn;
using kernel::Filter;

template <>
inline constexpr std::tuple kvn::kAllocated<KVNAsmLayerFilterItemData>{&KVNAsmLayerFilterItemData::m_puiLayerIndexes};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNAsmEntityFilterItemData>{&KVNAsmEntityFilterItemData::m_ppEntities};

KVNResultCode KVNAsmFilterGet(KVNEntityHandle filter, KVNAsmFilterData* data) {
  return Get<Filter>(filter, data, [](const Filter& filter, KVNAsmFilterData& data) {
    data.m_bIsActive = filter.active;
    auto& layers = data.m_sLayerItem;
    layers.m_bIsInclusive = filter.includes_layers;
    CopyArray(filter.layers, layers.m_puiLayerIndexes, layers.m_uiLayerIndexesSize);
    auto& entities = data.m_sEntityItem;
    entities.m_bIsInclusive = filter.includes_entities;
    // An entry in filter.entities can be empty, so only those that still yield an object are
    // gathered. The host's count follows this list and not the filter's: three entries with one
    // empty give m_uiEntitiesSize 2.
    std::vector<kernel::Object*> alive;
    for (const kernel::Target& entity : filter.entities)
      if (entity.get()) alive.push_back(entity.get());
    CopyHandles(alive, entities.m_ppEntities, entities.m_uiEntitiesSize);
  });
}

KVNResultCode KVNAsmFilterCreate(const KVNAsmFilterData* data, KVNEntityHandle* filter) {
  return Create(data, filter, [](const KVNAsmFilterData& data) {
    // std::tie makes a tuple of references, so both names refer to the host's own nested
    // structures and nothing is copied.
    const auto& [layers, entities] = std::tie(data.m_sLayerItem, data.m_sEntityItem);
    // The handles are turned into objects before the filter is made, so the filter is built from
    // objects and not from raw handles.
    const auto objects = ObjectsOf<kernel::Object>(entities.m_ppEntities, entities.m_uiEntitiesSize);
    auto filter = kernel::Make<Filter>();
    filter->active = data.m_bIsActive;
    filter->includes_layers = layers.m_bIsInclusive;
    // The host passes 32-bit layer numbers and the filter keeps 16 bits. Up to 65535 they survive
    // as they are; 65537 would be stored as 1.
    for (uint32_t layer : ArrayOf(layers.m_puiLayerIndexes, layers.m_uiLayerIndexesSize))
      filter->layers.push_back(static_cast<uint16_t>(layer));
    filter->includes_entities = entities.m_bIsInclusive;
    filter->entities.assign(objects.begin(), objects.end());
    return filter;
  });
}

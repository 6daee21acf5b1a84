// Where markups stand, and the lines that lead from them.
#include <kvnlibs/markup.h>

#include "frame/fields.h"
#include "kernel/markup/markup.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMDMarkupLeaderStubData>{&KVNMDMarkupLeaderStubData::m_pdValues,
                                                                  &KVNMDMarkupLeaderStubData::m_puiCodes};
template <>
inline constexpr std::tuple kAllocated<KVNMDLeaderDefinitionData>{&KVNMDLeaderDefinitionData::m_ppEntities,
                                                                  &KVNMDLeaderDefinitionData::m_pdPairValues};

namespace {

using kernel::Leader;
using kernel::LeaderStub;
using kernel::LeaderSymbol;
using kernel::Markup;
using kernel::MarkupPosition2D;
using kernel::MarkupPosition3D;
using kernel::MarkupPositionReference;

constexpr Record kDefinition{Link{&KVNMarkupDefinitionData::m_pPosition, &Markup::position},
                             Value{&KVNMarkupDefinitionData::m_uiDefinitionCode, &Markup::definition_code},
                             Value{&KVNMarkupDefinitionData::m_dDefinitionValue, &Markup::definition_value},
                             Value{&KVNMarkupDefinitionData::m_bDefinitionFlag1, &Markup::definition_flag1},
                             Value{&KVNMarkupDefinitionData::m_bDefinitionFlag2, &Markup::definition_flag2},
                             Value{&KVNMarkupDefinitionData::m_bDefinitionFlag3, &Markup::definition_flag3}};

constexpr Record kPosition3D{Geometry{&KVNMDPosition3DData::m_sPoint, &MarkupPosition3D::point}};

constexpr Record kPosition2D{Geometry{&KVNMDPosition2DData::m_sPoint, &MarkupPosition2D::point},
                             Value{&KVNMDPosition2DData::m_dPositionValue, &MarkupPosition2D::value}};

constexpr Record kLeader{Link{&KVNMkpLeaderData::m_pLinkedItem, &Leader::linked_item},
                         Link{&KVNMkpLeaderData::m_pTessellation, &Leader::tessellation}};

constexpr Record kLeaderSymbol{Value{&KVNMDLeaderSymbolData::m_uiSymbolCode, &LeaderSymbol::code},
                               Value{&KVNMDLeaderSymbolData::m_dSymbolValue1, &LeaderSymbol::value1},
                               Value{&KVNMDLeaderSymbolData::m_dSymbolValue2, &LeaderSymbol::value2}};

constexpr Record kLeaderStub{
    Values{&KVNMDMarkupLeaderStubData::m_uiValuesSize, &KVNMDMarkupLeaderStubData::m_pdValues, &LeaderStub::values},
    Values{&KVNMDMarkupLeaderStubData::m_uiValuesSize, &KVNMDMarkupLeaderStubData::m_puiCodes, &LeaderStub::codes}};

void Fill(const Leader& leader, KVNMDLeaderDefinitionData& data) {
  CopyArray(leader.entities, data.m_ppEntities, data.m_uiEntitiesSize,
            [](const kernel::Target& entity) { return HandleOf(entity.get()); });
  std::vector<double> values;
  for (const auto& [first, second] : leader.values) values.insert(values.end(), {first, second});
  CopyArray(values, data.m_pdPairValues, data.m_uiPairValuesSize);
  data.m_pEntity = HandleOf(leader.entity.get());
  data.m_uiLeaderCode = leader.code;
  data.m_dLeaderValue1 = leader.value1;
  data.m_dLeaderValue2 = leader.value2;
  data.m_iLowerCode = leader.lower_code();
  data.m_iUpperCode = leader.upper_code();
}

}  // namespace
}  // namespace kvn

using namespace kvn;

// --- positions

KVNResultCode KVNMarkupDefinitionGet(KVNEntityHandle markup, KVNMarkupDefinitionData* data) {
  return Get<Markup>(markup, data, kDefinition);
}

KVNResultCode KVNMarkupDefinitionSet(const KVNMarkupDefinitionData* data, KVNEntityHandle markup) {
  return Enter([&] {
    CheckData(data);
    auto& object = Need<Markup>(markup);
    auto* const position = NeedOrNull<kernel::MarkupPosition>(data->m_pPosition);
    if (position) object.position = position;
    object.definition_code = data->m_uiDefinitionCode;
    object.definition_value = data->m_dDefinitionValue;
    object.definition_flag1 |= data->m_bDefinitionFlag1 == 1;
    object.definition_flag2 |= data->m_bDefinitionFlag2 == 1;
    object.definition_flag3 |= data->m_bDefinitionFlag3 == 1;
  });
}

KVNResultCode KVNMarkupPositionIsScreenLocation(KVNEntityHandle markup, uint8_t* on_screen,
                                                KVNMDPosition2DData* position, KVNVector2dData* offset) {
  return Enter([&] {
    Require(on_screen && position && offset, KVN_INVALID_ENTITY_NULL);
    CheckData(position);
    CheckData(offset);
    const auto& object = Need<Markup>(markup);
    *on_screen = false;
    const auto* anchor = kernel::As<MarkupPosition2D>(object.position.get());
    if (!object.is_on_screen || !anchor) return;
    *on_screen = true;
    kPosition2D(*anchor, *position);
    *offset = ToHost(object.screen_offset.value_or(kernel::Vec2{}));
  });
}

KVNResultCode KVNMDPosition3DGet(KVNEntityHandle position, KVNMDPosition3DData* data) {
  return Get<MarkupPosition3D>(position, data, kPosition3D);
}

KVNResultCode KVNMDPosition2DGet(KVNEntityHandle position, KVNMDPosition2DData* data) {
  return Get<MarkupPosition2D>(position, data, kPosition2D);
}

KVNResultCode KVNMDPositionReferenceGet(KVNEntityHandle position, KVNMDPositionReferenceData* data) {
  return Get<MarkupPositionReference>(position, data,
                                      [](const MarkupPositionReference& position, KVNMDPositionReferenceData& data) {
                                        data.m_pReference = HandleOf(position.reference.get());
                                        data.m_uiReferenceCode = position.code;
                                        data.m_sOffset = ToHost(position.offset);
                                      });
}

// --- leaders

KVNResultCode KVNMkpLeaderGet(KVNEntityHandle leader, KVNMkpLeaderData* data) {
  return Get<Leader>(leader, data, kLeader);
}
KVNResultCode KVNMkpLeaderCreate(const KVNMkpLeaderData* data, KVNEntityHandle* leader) {
  return Create(data, leader, kLeader.Builds<Leader>());
}

KVNResultCode KVNMDLeaderSymbolGet(KVNEntityHandle symbol, KVNMDLeaderSymbolData* data) {
  return Get<LeaderSymbol>(symbol, data, kLeaderSymbol);
}

KVNResultCode KVNMDMarkupLeaderStubGet(KVNEntityHandle stub, KVNMDMarkupLeaderStubData* data) {
  return Get<LeaderStub>(stub, data, [](const LeaderStub& stub, KVNMDMarkupLeaderStubData& data) {
    Require(stub.values.size() == stub.codes.size(), KVN_ERROR);
    kLeaderStub(stub, data);
  });
}

KVNResultCode KVNMDLeaderDefinitionGet(KVNEntityHandle leader, KVNMDLeaderDefinitionData* data) {
  return Get<Leader>(leader, data, [](const Leader& leader, auto& data) { Fill(leader, data); });
}

KVNResultCode KVNMDLeaderDefinitionSet(KVNEntityHandle leader, const KVNMDLeaderDefinitionData* data) {
  return Enter([&] {
    CheckData(data);
    auto& object = Need<Leader>(leader);
    const auto entities = ObjectsOf<kernel::Object>(data->m_ppEntities, data->m_uiEntitiesSize);
    const auto values = ArrayOf(data->m_pdPairValues, data->m_uiPairValuesSize);
    auto* const entity = NeedOrNull<kernel::Object>(data->m_pEntity);
    object.entities.insert(object.entities.end(), entities.begin(), entities.end());
    for (size_t i = 1; i < values.size(); i += 2) object.values.emplace_back(values[i - 1], values[i]);
    object.entity = entity;
    object.code = data->m_uiLeaderCode;
    object.SetCodes(data->m_iLowerCode, data->m_iUpperCode);
  });
}

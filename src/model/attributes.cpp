// Attributes as the host sees them, and the units of their values and of lengths.
#include <cstring>

#include <kvnlibs/root_base.h>

#include "frame/convert.h"
#include "kernel/model/units.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMiscSingleAttributeData>{&KVNMiscSingleAttributeData::m_pcTitle,
                                                                   &KVNMiscSingleAttributeData::m_pData};
template <>
inline constexpr std::tuple kAllocated<KVNMiscAttributeData>{
    &KVNMiscAttributeData::m_pcTitle,
    Elements{&KVNMiscAttributeData::m_uiSingleAttributesSize, &KVNMiscAttributeData::m_asSingleAttributes}};
template <>
inline constexpr std::tuple kAllocated<KVNGlobalUnitData>{
    &KVNGlobalUnitData::m_pcName, Elements{&KVNGlobalUnitData::m_uiItemsSize, &KVNGlobalUnitData::m_ppItems}};

namespace {

using kernel::Attribute;
using kernel::AttributeValue;
using kernel::Measure;
using kernel::RealValue;
using kernel::TextOf;
using kernel::TimeValue;

template <class T>
void CopyValue(T value, uint32_t type, KVNMiscSingleAttributeData& data) {
  data.m_eType = type;
  data.m_pData = AllocateArray<T>(1);
  std::memcpy(data.m_pData, &value, sizeof value);
}

void FillSingle(const AttributeValue& single, KVNMiscSingleAttributeData& data) {
  Reset(data);
  data.m_usUnit = RealValue::kNoUnit;
  data.m_pcTitle = CopyNonEmptyText(TextOf(single.title));
  if (const auto* integer = std::get_if<int32_t>(&single.value)) {
    CopyValue(*integer, kKVNAttributeValueInteger, data);
  } else if (const auto* real = std::get_if<RealValue>(&single.value)) {
    CopyValue(real->value, kKVNAttributeValueReal, data);
    data.m_usUnit = real->unit;
  } else if (const auto* time = std::get_if<TimeValue>(&single.value)) {
    CopyValue(time->seconds, kKVNAttributeValueTime, data);
  } else if (const auto* text = std::get_if<std::string>(&single.value)) {
    data.m_eType = kKVNAttributeValueText;
    data.m_pData = CopyNonEmptyText(*text);
  }
}

template <class T>
T Read(const void* value) {
  Require(value, KVN_INVALID_DATA);
  T copy;
  std::memcpy(&copy, value, sizeof copy);
  return copy;
}

template <class D>
kernel::Title TitleFrom(const D& data) {
  if (data.m_bTitleIsInt) return Read<uint32_t>(data.m_pcTitle);
  return TextFromHost(data.m_pcTitle);
}

AttributeValue SingleFrom(const KVNMiscSingleAttributeData& data) {
  AttributeValue single{TitleFrom(data), {}};
  switch (data.m_eType) {
    case kKVNAttributeValueNone:
      throw Refused{KVN_INVALID_ENTITY_NULL};
    case kKVNAttributeValueInteger:
      single.value = Read<int32_t>(data.m_pData);
      break;
    case kKVNAttributeValueReal:
      single.value = RealValue{Read<double>(data.m_pData), data.m_usUnit};
      break;
    case kKVNAttributeValueTime:
      single.value = TimeValue{Read<uint32_t>(data.m_pData)};
      break;
    case kKVNAttributeValueText:
      single.value = TextFromHost(static_cast<const char*>(data.m_pData));
      break;
  }
  return single;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMiscAttributeGet(KVNEntityHandle attribute, KVNMiscAttributeData* data) {
  return Get<Attribute>(attribute, data, [](const Attribute& attribute, KVNMiscAttributeData& data) {
    data.m_pcTitle = CopyNonEmptyText(TextOf(attribute.title));
    data.m_asSingleAttributes = AllocateArray<KVNMiscSingleAttributeData>(attribute.values.size());
    for (const AttributeValue& value : attribute.values) {
      FillSingle(value, data.m_asSingleAttributes[data.m_uiSingleAttributesSize++]);
    }
  });
}

KVNResultCode KVNMiscAttributeCreate(const KVNMiscAttributeData* data, KVNEntityHandle* attribute) {
  return Create(data, attribute, [](const KVNMiscAttributeData& data) {
    auto attribute = kernel::Make<Attribute>(TitleFrom(data));
    for (const auto& single : ArrayOf(data.m_asSingleAttributes, data.m_uiSingleAttributesSize)) {
      attribute->values.push_back(SingleFrom(single));
    }
    return attribute;
  });
}

KVNResultCode KVNGlobalGetUnit(uint32_t index, KVNEntityHandle* unit) {
  return Enter([&] {
    Require(unit, KVN_INVALID_ENTITY_NULL);
    *unit = nullptr;
    Require(index < kernel::Measures().size(), KVN_INVALID_UNIT_INDEX);
    *unit = HandleOf(kernel::Measures()[index]);
  });
}

KVNResultCode KVNGlobalGetUnitData(KVNEntityHandle unit, KVNGlobalUnitData* data) {
  return Enter([&] {
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    if (!unit) return Release(*data);
    const auto& measure = Need<Measure>(unit);
    data->m_pcName = CopyNonEmptyText(measure.name);
    CopyArray(measure.terms, data->m_ppItems, data->m_uiItemsSize, [](const kernel::MeasureTerm& term) {
      auto* item = AllocateArray<KVNGlobalUnitItemData>(1);
      item->m_uiCode = term.unit;
      item->m_iValue = term.exponent;
      item->m_dValue = term.factor;
      return item;
    });
  });
}

double KVNUnitGetFromEnum(int32_t unit) { return MillimetresPer(kernel::LengthUnitOf(static_cast<uint32_t>(unit))); }

int32_t KVNUnitGetFromValue(double millimetres) { return static_cast<int32_t>(kernel::LengthUnitOf(millimetres)); }

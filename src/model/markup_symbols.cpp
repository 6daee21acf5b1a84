// Symbols of markups: balloons, roughness, fasteners, locators, measurement points and weldings.
#include <kvnlibs/markup_symbols.h>

#include "frame/fields.h"
#include "kernel/markup/symbols.h"

namespace kvn {

using BalloonData = KVNMarkupBalloonData;
using RoughnessData = KVNMarkupRoughnessData;
using FastenerData = KVNMarkupFastenerData;
using LocatorData = KVNMarkupLocatorData;
using PointData = KVNMarkupMeasurementPointData;
using SpotData = KVNMarkupSpotWeldingData;
using LineData = KVNMarkupLineWeldingData;

namespace {

using kernel::BalloonMarkup;
using kernel::FastenerMarkup;
using kernel::LineWeldingMarkup;
using kernel::LocatorMarkup;
using kernel::MeasurementPointMarkup;
using kernel::RoughnessMarkup;
using kernel::SpotWeldingMarkup;
using kernel::TextWithFont;

// Texts with their fonts: two arrays with one count.
template <class D, class K>
struct TextsWithFonts {
  uint32_t D::*count;
  char **D::*fonts, **D::*texts;
  std::vector<TextWithFont> K::*kernel;
  constexpr auto Allocated() const { return std::tuple{Elements{count, fonts}, Elements{count, texts}}; }
  void Get(const K& k, D& d) const {
    CopyArray(k.*kernel, d.*fonts, d.*count, [](const TextWithFont& text) { return CopyText(text.font); });
    CopyArray(k.*kernel, d.*texts, d.*count, [](const TextWithFont& text) { return CopyText(text.text); });
  }
  void Check(const D& d) const { ArrayOf(d.*fonts, d.*count), ArrayOf(d.*texts, d.*count); }
  void Put(const D& d, K& k) const {
    for (uint32_t i = 0; i < d.*count; ++i)
      (k.*kernel).push_back({TextFromHost((d.*fonts)[i]), TextFromHost((d.*texts)[i])});
  }
};
template <class D, class K>
TextsWithFonts(uint32_t D::*, char** D::*, char** D::*, std::vector<TextWithFont> K::*) -> TextsWithFonts<D, K>;

constexpr Record kBalloon{
    Numbered{&BalloonMarkup::texts, &BalloonData::m_pcText1, &BalloonData::m_pcText2},
    Value{&BalloonData::m_uiBalloonCode, &BalloonMarkup::code},
    Value{&BalloonData::m_dBalloonValue, &BalloonMarkup::value},
    Texts{&BalloonData::m_uiAdditionalTextsSize, &BalloonData::m_ppcAdditionalTexts, &BalloonMarkup::more_texts},
    Link{&BalloonData::m_pTextProperties, &BalloonMarkup::text_properties}};

constexpr Record kRoughness{
    Numbered{&RoughnessMarkup::texts, &RoughnessData::m_pcText1, &RoughnessData::m_pcText2, &RoughnessData::m_pcText3,
             &RoughnessData::m_pcText4, &RoughnessData::m_pcText5, &RoughnessData::m_pcText6, &RoughnessData::m_pcText7,
             &RoughnessData::m_pcText8, &RoughnessData::m_pcText9},
    Value{&RoughnessData::m_uiRoughnessType, &RoughnessMarkup::roughness_type},
    Numbered{&RoughnessMarkup::codes, &RoughnessData::m_uiRoughnessCode1, &RoughnessData::m_uiRoughnessCode2},
    Link{&RoughnessData::m_pTextProperties, &RoughnessMarkup::text_properties}};

constexpr Record kFastener{
    Numbered{&FastenerMarkup::values, &FastenerData::m_dPairA1, &FastenerData::m_dPairA2, &FastenerData::m_dPairB1,
             &FastenerData::m_dPairB2, &FastenerData::m_dPairC1, &FastenerData::m_dPairC2, &FastenerData::m_dPairD1,
             &FastenerData::m_dPairD2},
    Numbered{&FastenerMarkup::texts, &FastenerData::m_pcText1, &FastenerData::m_pcText2, &FastenerData::m_pcText3,
             &FastenerData::m_pcText4},
    Texts{&FastenerData::m_uiTextList1Size, &FastenerData::m_ppcTextList1, &FastenerMarkup::text_list1},
    Texts{&FastenerData::m_uiTextList2Size, &FastenerData::m_ppcTextList2, &FastenerMarkup::text_list2},
    Numbered{&FastenerMarkup::vectors, &FastenerData::m_sVector1, &FastenerData::m_sVector2, &FastenerData::m_sVector3},
    Link{&FastenerData::m_pTextProperties, &FastenerMarkup::text_properties}};

constexpr Record kLocator{
    Numbered{&LocatorMarkup::codes, &LocatorData::m_uiLocatorCode1, &LocatorData::m_uiLocatorCode2,
             &LocatorData::m_uiLocatorCode3, &LocatorData::m_uiLocatorCode4, &LocatorData::m_uiLocatorCode5,
             &LocatorData::m_uiLocatorCode6},
    Numbered{&LocatorMarkup::fonts, &LocatorData::m_pcFont1, &LocatorData::m_pcFont2},
    Numbered{&LocatorMarkup::texts, &LocatorData::m_pcText1, &LocatorData::m_pcText2},
    TextsWithFonts{&LocatorData::m_uiTextsSize, &LocatorData::m_ppcFonts, &LocatorData::m_ppcTexts,
                   &LocatorMarkup::more_texts},
    Numbered{&LocatorMarkup::vectors, &LocatorData::m_sVector1, &LocatorData::m_sVector2, &LocatorData::m_sVector3,
             &LocatorData::m_sVector4},
    Value{&LocatorData::m_dLocatorValue, &LocatorMarkup::value},
    Value{&LocatorData::m_usLocatorFlags, &LocatorMarkup::flags},
    Link{&LocatorData::m_pTextProperties, &LocatorMarkup::text_properties}};

constexpr Record kMeasurementPoint{Text{&PointData::m_pcText, &MeasurementPointMarkup::text},
                                   Numbered{&MeasurementPointMarkup::vectors, &PointData::m_sVector1,
                                            &PointData::m_sVector2, &PointData::m_sVector3, &PointData::m_sVector4},
                                   TextsWithFonts{&PointData::m_uiTextsSize, &PointData::m_ppcFonts,
                                                  &PointData::m_ppcTexts, &MeasurementPointMarkup::more_texts},
                                   GetOnly{Value{&PointData::m_uiMeasurementCode, &MeasurementPointMarkup::code}},
                                   Link{&PointData::m_pTextProperties, &MeasurementPointMarkup::text_properties}};

constexpr Record kSpotWelding{
    Numbered{&SpotWeldingMarkup::codes, &SpotData::m_uiWeldingCode1, &SpotData::m_uiWeldingCode2},
    Value{&SpotData::m_bWeldingFlag, &SpotWeldingMarkup::flag},
    Value{&SpotData::m_dWeldingValue, &SpotWeldingMarkup::value},
    Numbered{&SpotWeldingMarkup::texts, &SpotData::m_pcText1, &SpotData::m_pcText2, &SpotData::m_pcText3},
    Texts{&SpotData::m_uiTextsSize, &SpotData::m_ppcTexts, &SpotWeldingMarkup::more_texts},
    Numbered{&SpotWeldingMarkup::vectors, &SpotData::m_sVector1, &SpotData::m_sVector2, &SpotData::m_sVector3},
    Link{&SpotData::m_pTextProperties, &SpotWeldingMarkup::text_properties}};

constexpr Record kLineWelding{
    Value{&LineData::m_uiWeldingCode, &LineWeldingMarkup::code},
    Numbered{&LineWeldingMarkup::codes1, &LineData::m_uiGroup1Code1, &LineData::m_uiGroup1Code2},
    Numbered{&LineWeldingMarkup::texts1, &LineData::m_pcGroup1Text1, &LineData::m_pcGroup1Text2,
             &LineData::m_pcGroup1Text3, &LineData::m_pcGroup1Text4, &LineData::m_pcGroup1Text5,
             &LineData::m_pcGroup1Text6, &LineData::m_pcGroup1Text7},
    Numbered{&LineWeldingMarkup::codes2, &LineData::m_uiGroup2Code1, &LineData::m_uiGroup2Code2},
    Numbered{&LineWeldingMarkup::texts2, &LineData::m_pcGroup2Text1, &LineData::m_pcGroup2Text2,
             &LineData::m_pcGroup2Text3, &LineData::m_pcGroup2Text4, &LineData::m_pcGroup2Text5,
             &LineData::m_pcGroup2Text6, &LineData::m_pcGroup2Text7},
    Texts{&LineData::m_uiTextList1Size, &LineData::m_ppcTextList1, &LineWeldingMarkup::text_list1},
    Texts{&LineData::m_uiTextList2Size, &LineData::m_ppcTextList2, &LineWeldingMarkup::text_list2},
    Link{&LineData::m_pTextProperties, &LineWeldingMarkup::text_properties}};

}  // namespace

template <>
inline constexpr std::tuple kAllocated<BalloonData> = kBalloon.Allocated();
template <>
inline constexpr std::tuple kAllocated<RoughnessData> = kRoughness.Allocated();
template <>
inline constexpr std::tuple kAllocated<FastenerData> = kFastener.Allocated();
template <>
inline constexpr std::tuple kAllocated<LocatorData> = kLocator.Allocated();
template <>
inline constexpr std::tuple kAllocated<PointData> = kMeasurementPoint.Allocated();
template <>
inline constexpr std::tuple kAllocated<SpotData> = kSpotWelding.Allocated();
template <>
inline constexpr std::tuple kAllocated<LineData> = kLineWelding.Allocated();

namespace {

constexpr uint8_t kLocatorFlags = 0x1f;

// What a locator keeps as its second code: it follows from both, and is 0 for codes that don't go together.
uint32_t SecondLocatorCode(uint32_t first, uint32_t second) {
  struct Row {
    uint32_t code;
    std::initializer_list<uint32_t> seconds;
  };
  static const Row rows[] = {{3, {0, 1, 2, 10}},
                             {8, {0, 1, 2, 3, 4, 5, 6, 7, 8}},
                             {8, {0, 1, 2, 3, 7, 8, 9, 10, 11}},
                             {7, {0, 1, 2, 3, 5, 6, 7, 8}}};  // for 3, 4 and 5
  if (first > 5) return 0;
  const Row& row = rows[std::min(first, 3u)];
  return std::count(row.seconds.begin(), row.seconds.end(), second) ? row.code : 0;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMarkupBalloonGet(KVNEntityHandle balloon, KVNMarkupBalloonData* data) {
  return Get<BalloonMarkup>(balloon, data, kBalloon);
}
KVNResultCode KVNMarkupBalloonCreate(const KVNMarkupBalloonData* data, KVNEntityHandle* balloon) {
  return CreateOrLeave(data, balloon, kBalloon.Builds<BalloonMarkup>());
}

KVNResultCode KVNMarkupRoughnessGet(KVNEntityHandle roughness, KVNMarkupRoughnessData* data) {
  return Get<RoughnessMarkup>(roughness, data, kRoughness);
}
KVNResultCode KVNMarkupRoughnessCreate(const KVNMarkupRoughnessData* data, KVNEntityHandle* roughness) {
  return CreateOrLeave(data, roughness, kRoughness.Builds<RoughnessMarkup>());
}

KVNResultCode KVNMarkupFastenerGet(KVNEntityHandle fastener, KVNMarkupFastenerData* data) {
  return Get<FastenerMarkup>(fastener, data, kFastener);
}
KVNResultCode KVNMarkupFastenerCreate(const KVNMarkupFastenerData* data, KVNEntityHandle* fastener) {
  return CreateOrLeave(data, fastener, kFastener.Builds<FastenerMarkup>());
}

KVNResultCode KVNMarkupLocatorGet(KVNEntityHandle locator, KVNMarkupLocatorData* data) {
  return Get<LocatorMarkup>(locator, data, kLocator);
}
KVNResultCode KVNMarkupLocatorCreate(const KVNMarkupLocatorData* data, KVNEntityHandle* locator) {
  return CreateOrLeave(data, locator, [](const LocatorData& data) {
    auto locator = kLocator.Builds<LocatorMarkup>()(data);
    locator->codes[1] = SecondLocatorCode(data.m_uiLocatorCode1, data.m_uiLocatorCode2);
    locator->flags &= kLocatorFlags;
    return locator;
  });
}

KVNResultCode KVNMarkupMeasurementPointGet(KVNEntityHandle point, KVNMarkupMeasurementPointData* data) {
  return Get<MeasurementPointMarkup>(point, data, kMeasurementPoint);
}
KVNResultCode KVNMarkupMeasurementPointCreate(const KVNMarkupMeasurementPointData* data, KVNEntityHandle* point) {
  return CreateOrLeave(data, point, kMeasurementPoint.Builds<MeasurementPointMarkup>());
}

KVNResultCode KVNMarkupSpotWeldingGet(KVNEntityHandle welding, KVNMarkupSpotWeldingData* data) {
  return Get<SpotWeldingMarkup>(welding, data, kSpotWelding);
}

KVNResultCode KVNMarkupLineWeldingGet(KVNEntityHandle welding, KVNMarkupLineWeldingData* data) {
  return Get<LineWeldingMarkup>(welding, data, [](const LineWeldingMarkup& welding, LineData& data) {
    kLineWelding(welding, data);
    data.m_uiGroup2Code0 = data.m_uiGroup1Code1;
  });
}

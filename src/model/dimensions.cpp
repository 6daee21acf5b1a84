// Dimensions of markups, their values, formats and lines, and the sizes of tolerances.
#include <kvnlibs/dimension.h>

#include <charconv>

#include "frame/fields.h"
#include "kernel/markup/dimension.h"

namespace kvn {

using DimensionData = KVNMarkupDimensionData;
using ValueData = KVNMDDimensionValueData;
using ValueFormatData = KVNMDDimensionValueFormatData;
using SimpleFormatData = KVNMDDimensionSimpleToleranceFormatData;
using CombinedFormatData = KVNMDDimensionCombinedToleranceFormatData;
using SizeData = KVNMDToleranceSizeData;
using SizeValueData = KVNMDToleranceSizeValueData;
using LineData = KVNMDDimensionLineData;
using LineSymbolData = KVNMDDimensionLineSymbolData;
using SecondPartData = KVNMDDimensionSecondPartData;
using ForeshortenedData = KVNMDDimensionForeshortenedData;
using FunnelData = KVNMDDimensionFunnelData;
using ExtremityData = KVNMDDimensionExtremityData;
using ExtensionLineData = KVNMDDimensionExtentionLineData;

namespace {

using kernel::CombinedToleranceFormat;
using kernel::DimensionExtensionLine;
using kernel::DimensionExtremity;
using kernel::DimensionForeshortened;
using kernel::DimensionFunnel;
using kernel::DimensionLine;
using kernel::DimensionLineSymbol;
using kernel::DimensionMarkup;
using kernel::DimensionSecondPart;
using kernel::DimensionValue;
using kernel::DimensionValueFormat;
using kernel::SimpleToleranceFormat;
using kernel::ToleranceSize;
using kernel::ToleranceSizeValue;

// --- values

constexpr Record kValue{
    Value{&ValueData::m_uiValueCode, &DimensionValue::code},
    ExactFlag{&ValueData::m_bValueFlag, &DimensionValue::flag},
    Value{&ValueData::m_dValue, &DimensionValue::value},
    Value{&ValueData::m_dUpperTolerance, &DimensionValue::upper_tolerance},
    Value{&ValueData::m_dLowerTolerance, &DimensionValue::lower_tolerance},
    Numbered{&DimensionValue::texts, &ValueData::m_pcText1, &ValueData::m_pcText2, &ValueData::m_pcText3,
             &ValueData::m_pcText4, &ValueData::m_pcText5, &ValueData::m_pcText6, &ValueData::m_pcText7},
    Value{&ValueData::m_usValueCode, &DimensionValue::short_code},
    Link{&ValueData::m_pValueFormat, &DimensionValue::format},
    Link{&ValueData::m_pToleranceFormat, &DimensionValue::tolerance_format},
    Value{&ValueData::m_uiValueFlags, &DimensionValue::flags},
    Value{&ValueData::m_dFlagValue, &DimensionValue::flag_value},
    Link{&ValueData::m_pSecondDimensionValue, &DimensionValue::second}};

// Tested by KVNMDDimensionValueCreate: the flag value is kept only if at least one of these two
// bits is set.
constexpr uint32_t kFlagsWithValue = 0x03;  // of a dimension value
// Keeps the lowest six bits; KVNMDToleranceSizeValueGet clears the rest.
constexpr uint32_t kFlagsOfSizes = 0x3f;    // that the value of a tolerance size has too

// The second value is optional in the entity but not in the structure, so the main value stands in
// when it is missing: a value of 10 without a second one reads as 10 and 10.
// KVNMDDimensionValueCreate reverses this. The size value getter uses this overload too, for the
// dimension value embedded in its structure.
void Fill(const DimensionValue& value, ValueData& data) {
  kValue(value, data);
  data.m_dSecondValue = value.second_value.value_or(value.value);
}

// A Numbered entry ties one array of the entity to a row of separately named fields, matched by
// position. The order of the fields in the list is therefore part of the mapping: swapping two of
// them would swap their contents without any error from the compiler, as they have the same type.
// The getter and the creator share this record, so both directions stay in step.
constexpr Record kValueFormat{
    Text{&ValueFormatData::m_pcName, &DimensionValueFormat::name},
    Value{&ValueFormatData::m_uiValueKind, &DimensionValueFormat::kind_of_value},
    Value{&ValueFormatData::m_uiUnitCode, &DimensionValueFormat::unit},
    Numbered{&DimensionValueFormat::codes, &ValueFormatData::m_uiFormatCode1, &ValueFormatData::m_uiFormatCode2,
             &ValueFormatData::m_uiFormatCode3, &ValueFormatData::m_uiFormatCode4, &ValueFormatData::m_uiFormatCode5,
             &ValueFormatData::m_uiFormatCode6, &ValueFormatData::m_uiFormatCode7, &ValueFormatData::m_uiFormatCode8,
             &ValueFormatData::m_uiFormatCode9, &ValueFormatData::m_uiFormatCode10},
    Numbered{&DimensionValueFormat::values, &ValueFormatData::m_dFormatValue1, &ValueFormatData::m_dFormatValue2,
             &ValueFormatData::m_dFormatValue3, &ValueFormatData::m_dFormatValue4, &ValueFormatData::m_dFormatValue5,
             &ValueFormatData::m_dFormatValue6, &ValueFormatData::m_dFormatValue7, &ValueFormatData::m_dFormatValue8,
             &ValueFormatData::m_dFormatValue9, &ValueFormatData::m_dFormatValue10, &ValueFormatData::m_dFormatValue11,
             &ValueFormatData::m_dFormatValue12, &ValueFormatData::m_dFormatValue13,
             &ValueFormatData::m_dFormatValue14},
    Numbered{&DimensionValueFormat::texts, &ValueFormatData::m_pcText1, &ValueFormatData::m_pcText2,
             &ValueFormatData::m_pcText3}};

// Holds no links to other entities: the name, twelve codes and six values are the whole format. It
// is used on its own by the simple format functions.
constexpr Record kSimpleFormat{Text{&SimpleFormatData::m_pcName, &SimpleToleranceFormat::name},
                               Numbered{&SimpleToleranceFormat::codes, &SimpleFormatData::m_uiToleranceCode1,
                                        &SimpleFormatData::m_uiToleranceCode2, &SimpleFormatData::m_uiToleranceCode3,
                                        &SimpleFormatData::m_uiToleranceCode4, &SimpleFormatData::m_uiToleranceCode5,
                                        &SimpleFormatData::m_uiToleranceCode6, &SimpleFormatData::m_uiToleranceCode7,
                                        &SimpleFormatData::m_uiToleranceCode8, &SimpleFormatData::m_uiToleranceCode9,
                                        &SimpleFormatData::m_uiToleranceCode10, &SimpleFormatData::m_uiToleranceCode11,
                                        &SimpleFormatData::m_uiToleranceCode12},
                               Numbered{&SimpleToleranceFormat::values, &SimpleFormatData::m_dToleranceValue1,
                                        &SimpleFormatData::m_dToleranceValue2, &SimpleFormatData::m_dToleranceValue3,
                                        &SimpleFormatData::m_dToleranceValue4, &SimpleFormatData::m_dToleranceValue5,
                                        &SimpleFormatData::m_dToleranceValue6}};

// The first code has its own member in the entity, so the array starts one later than the field
// numbers suggest: codes[0] belongs to m_uiToleranceCode2 and codes[5] to m_uiToleranceCode7. The
// values are not shifted: values[0] belongs to m_dToleranceValue1.
constexpr Record kCombinedFormat{
    Text{&CombinedFormatData::m_pcName, &CombinedToleranceFormat::name},
    GetOnly{Value{&CombinedFormatData::m_uiToleranceCode1, &CombinedToleranceFormat::code}},
    Link{&CombinedFormatData::m_pFirstFormat, &CombinedToleranceFormat::first},
    Link{&CombinedFormatData::m_pSecondFormat, &CombinedToleranceFormat::second},
    Numbered{&CombinedToleranceFormat::codes, &CombinedFormatData::m_uiToleranceCode2,
             &CombinedFormatData::m_uiToleranceCode3, &CombinedFormatData::m_uiToleranceCode4,
             &CombinedFormatData::m_uiToleranceCode5, &CombinedFormatData::m_uiToleranceCode6,
             &CombinedFormatData::m_uiToleranceCode7},
    Numbered{&CombinedToleranceFormat::values, &CombinedFormatData::m_dToleranceValue1,
             &CombinedFormatData::m_dToleranceValue2, &CombinedFormatData::m_dToleranceValue3,
             &CombinedFormatData::m_dToleranceValue4}};

// A size owns no numbers itself. It only lists its values, whose handles are then read one at a
// time with KVNMDToleranceSizeValueGet.
constexpr Record kSize{Links{&SizeData::m_uiValuesSize, &SizeData::m_ppValues, &ToleranceSize::values}};

// Covers only what a size value adds to a dimension value. The inherited part goes into the
// embedded m_sDimensionValue and is filled separately by Fill, which is why the getter needs two
// steps.
constexpr Record kSizeValue{Value{&SizeValueData::m_uiSizeValueCode, &ToleranceSizeValue::size_code1},
                            Value{&SizeValueData::m_uiSizeValueCode2, &ToleranceSizeValue::size_code2},
                            Link{&SizeValueData::m_pSizeValueHandle, &ToleranceSizeValue::reference},
                            Value{&SizeValueData::m_dSizeValue, &ToleranceSizeValue::size},
                            Text{&SizeValueData::m_pcSizeValueText, &ToleranceSizeValue::size_text}};

// --- lines

constexpr Record kLine{Link{&LineData::m_pLinePart1, &DimensionLine::first_symbol},
                       Link{&LineData::m_pLinePart2, &DimensionLine::second_symbol},
                       Link{&LineData::m_pLinePart3, &DimensionLine::second_part},
                       Link{&LineData::m_pLinePart4, &DimensionLine::foreshortened},
                       Numbered{&DimensionLine::codes, &LineData::m_uiLineCode1, &LineData::m_uiLineCode2,
                                &LineData::m_uiLineCode4, &LineData::m_uiLineCode5},
                       Numbered{&DimensionLine::values, &LineData::m_dLineValue1, &LineData::m_dLineValue2,
                                &LineData::m_dLineValue3, &LineData::m_dLineValue4}};

// The five codes are a plain row of numbers, so nothing in this structure is allocated and it has
// no kAllocated entry below. The same holds for the other records of this section.
constexpr Record kLineSymbol{Numbered{&DimensionLineSymbol::codes, &LineSymbolData::m_uiSymbolCode1,
                                      &LineSymbolData::m_uiSymbolCode2, &LineSymbolData::m_uiSymbolCode3,
                                      &LineSymbolData::m_uiSymbolCode4, &LineSymbolData::m_uiSymbolCode5}};

// One code and two values, copied as they are stored. Its getter hands the record straight to Get.
constexpr Record kSecondPart{
    Value{&SecondPartData::m_uiPartCode, &DimensionSecondPart::code},
    Numbered{&DimensionSecondPart::values, &SecondPartData::m_dPartValue1, &SecondPartData::m_dPartValue2}};

// The two flags are one array in the entity, while the code and the short code are separate
// members with separate fields, and must not be taken for one another.
constexpr Record kForeshortened{Numbered{&DimensionForeshortened::flags, &ForeshortenedData::m_ucForeshortened1,
                                         &ForeshortenedData::m_ucForeshortened2},
                                Value{&ForeshortenedData::m_dForeshortenedValue, &DimensionForeshortened::value},
                                Value{&ForeshortenedData::m_uiForeshortenedCode, &DimensionForeshortened::code},
                                Value{&ForeshortenedData::m_usForeshortenedCode, &DimensionForeshortened::short_code}};

// The code and the flag go to narrow fields while the three values form an array. An extension
// line refers to a funnel by handle, so this record is reached through a getter call of its own.
constexpr Record kFunnel{Value{&FunnelData::m_usFunnelCode, &DimensionFunnel::code},
                         Value{&FunnelData::m_ucFunnelFlag, &DimensionFunnel::flag},
                         Numbered{&DimensionFunnel::values, &FunnelData::m_dFunnelValue1, &FunnelData::m_dFunnelValue2,
                                  &FunnelData::m_dFunnelValue3}};

// Used in two ways: by the extremity's own getter, and by the extension line getter for the two
// structures embedded there. Changes here show up in both.
constexpr Record kExtremity{
    Value{&ExtremityData::m_bExtremityFlag, &DimensionExtremity::flag},
    Numbered{&DimensionExtremity::values, &ExtremityData::m_dExtremityValue1, &ExtremityData::m_dExtremityValue2}};

// The two extremities are missing from this record because they are embedded structures and not
// handles; KVNMDDimensionExtentionLineGet fills them after running it.
constexpr Record kExtensionLine{Link{&ExtensionLineData::m_pExtensionPart, &DimensionExtensionLine::funnel},
                                Value{&ExtensionLineData::m_dExtensionValue, &DimensionExtensionLine::value},
                                Numbered{&DimensionExtensionLine::codes, &ExtensionLineData::m_uiExtensionCode1,
                                         &ExtensionLineData::m_uiExtensionCode2}};

// --- the markup

constexpr Record kDimension{
    Value{&DimensionData::m_eDimensionType, &DimensionMarkup::dimension_type},
    Link{&DimensionData::m_pDimensionValue, &DimensionMarkup::first_value},
    Link{&DimensionData::m_pDimensionValue2, &DimensionMarkup::second_value},
    Value{&DimensionData::m_uiDimensionCode, &DimensionMarkup::code},
    Value{&DimensionData::m_dValue, &DimensionMarkup::value},
    Value{&DimensionData::m_eSymbol, &DimensionMarkup::symbol},
    Value{&DimensionData::m_eAdditionalSymbol, &DimensionMarkup::additional_symbol},
    Text{&DimensionData::m_pcSuffix, &DimensionMarkup::suffix},
    Text{&DimensionData::m_pcPrefix, &DimensionMarkup::prefix},
    Link{&DimensionData::m_pExtensionLine, &DimensionMarkup::extension_line},
    Link{&DimensionData::m_pDimensionLine, &DimensionMarkup::line},
    Value{&DimensionData::m_uiPlacementCode, &DimensionMarkup::placement_code},
    Numbered{&DimensionMarkup::display_codes, &DimensionData::m_uiDisplayCode1, &DimensionData::m_uiDisplayCode2},
    Numbered{&DimensionMarkup::display_parts, &DimensionData::m_usDisplayCode1A, &DimensionData::m_usDisplayCode1B,
             &DimensionData::m_usDisplayCode2A, &DimensionData::m_usDisplayCode2B},
    Link{&DimensionData::m_pTextProperties, &DimensionMarkup::text_properties}};

}  // namespace

// These lists stand outside the unnamed namespace because a specialisation has to be declared in a
// namespace that encloses its template. They also have to come before the functions that use them,
// since a template must be specialised before its first implicit use. Taking each list from its
// record means that a new text or array in the record needs no second edit here.
template <>
inline constexpr std::tuple kAllocated<DimensionData> = kDimension.Allocated();
// Goes by the record alone. The second value that Fill adds is a plain number and needs no entry.
template <>
inline constexpr std::tuple kAllocated<ValueData> = kValue.Allocated();
template <>
inline constexpr std::tuple kAllocated<ValueFormatData> = kValueFormat.Allocated();
template <>
inline constexpr std::tuple kAllocated<SimpleFormatData> = kSimpleFormat.Allocated();
template <>
inline constexpr std::tuple kAllocated<CombinedFormatData> = kCombinedFormat.Allocated();
template <>
inline constexpr std::tuple kAllocated<SizeData> = kSize.Allocated();
template <>
inline constexpr std::tuple kAllocated<SizeValueData> = kSizeValue.Allocated();

namespace {

// Stored codes may carry an offset.
uint32_t WithoutOffset(uint32_t code) { return code > 2000 ? code - 2000 : code > 1000 ? code - 1000 : code; }

// The number that a text begins with, 0 when there is none.
double LeadingNumber(std::string_view text) {
  // from_chars accepts neither leading blanks nor a plus sign, so these are cut off first. The min
  // covers a text with nothing else in it, where the search returns npos and remove_prefix would
  // otherwise go past the end.
  text.remove_prefix(std::min(text.find_first_not_of(" \t+"), text.size()));
  double number = 0;
  // The result code is ignored on purpose of the zero above: when no number is found, from_chars
  // leaves its argument unchanged. Reading stops at the first character that does not fit, so "
  // +2.5 x 45" gives 2.5. The decimal sign is a point whatever the locale, so "2,5" gives 2.
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// The chamfer size is not stored as a number; it is read from the first text of the second value
// that hangs on the dimension's first value. If either of the two values is missing, or the text
// does not start with a number, the result is 0.
double ChamferOf(const DimensionMarkup& dimension) {
  const DimensionValue* const second = dimension.first_value ? dimension.first_value->second.get() : nullptr;
  return second ? LeadingNumber(second->texts[0]) : 0;
}

// The lines and symbols of a dimension have nothing to release: a null entity is refused.
template <class T, class D, class Fill>
KVNResultCode GetPresent(KVNEntityHandle entity, D* data, Fill&& fill) {
  // The structure is checked before the entity, so when both are bad the caller hears about the
  // structure. A null entity never gets as far as Get, whose own handling of null is thereby
  // bypassed for these types. The code that Get returns is passed on through Enter.
  return Enter([&] {
    CheckData(data);
    Require(entity, KVN_INVALID_ENTITY_NULL);
    return Get<T>(entity, data, fill);
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMarkupDimensionGet(KVNEntityHandle dimension, KVNMarkupDimensionData* data) {
  // The caller's code is an input here as well as an output, so it has to be saved before Get is
  // given the structure. It is read only if the pointer is not null and the size field matches;
  // otherwise 0 is used and Get deals with the bad structure.
  const uint32_t given_code = data && data->m_usDataSize == sizeof *data ? data->m_uiDimensionCode : 0;
  return Get<DimensionMarkup>(dimension, data, [&](const DimensionMarkup& dimension, DimensionData& data) {
    kDimension(dimension, data);
    // Replaces the raw code that the record has just written, so it must come after it. Stored
    // codes 1005 and 2005 both come out as 5, and 5 stays 5. A stored 0 counts as no code, and the
    // caller gets back the one passed in.
    data.m_uiDimensionCode = dimension.code ? WithoutOffset(dimension.code) : given_code;
    // The entity keeps only x and y, while the structure wants three coordinates, so z is given as
    // 0.
    data.m_sPlacementVector = ToHost(kernel::Vec3{dimension.placement.x, dimension.placement.y, 0});
    // Written for chamfers alone; for any other type the field is not touched here.
    if (dimension.dimension_type == kernel::DimensionType::Chamfer) data.m_dChamferValue = ChamferOf(dimension);
  });
}

KVNResultCode KVNMarkupDimensionCreate(const KVNMarkupDimensionData* data, KVNEntityHandle* dimension) {
  // The record cannot carry the placement, whose shapes differ on the two sides, so it is copied
  // by hand after the build. Only x and y are taken, and a z given by the caller is dropped. The
  // chamfer value is not read either, as it belongs to the texts of the second value.
  return CreateOrLeave(data, dimension, [](const DimensionData& data) {
    auto dimension = kDimension.Builds<DimensionMarkup>()(data);
    dimension->placement = {data.m_sPlacementVector.m_dX, data.m_sPlacementVector.m_dY};
    return dimension;
  });
}

// --- values

KVNResultCode KVNMDDimensionValueGet(KVNEntityHandle value, KVNMDDimensionValueData* data) {
  // The call goes through a lambda because Fill is overloaded in other places of the library's
  // namespace, and because the record alone would miss the second value.
  return Get<DimensionValue>(value, data, [](const DimensionValue& value, ValueData& data) { Fill(value, data); });
}

KVNResultCode KVNMDDimensionValueCreate(const KVNMDDimensionValueData* data, KVNEntityHandle* value) {
  return CreateOrLeave(data, value, [](const ValueData& data) {
    auto value = kValue.Builds<DimensionValue>()(data);
    // Stored only when it differs, so that Fill's fallback gives the same number back: 10 and 10
    // stores nothing, 10 and 12 stores 12. The comparison is exact. Equal numbers therefore cannot
    // be told apart later from a second value that was never given.
    if (data.m_dSecondValue != data.m_dValue) value->second_value = data.m_dSecondValue;
    // Drops a flag value that no flag calls for, so that a leftover number in the structure does
    // not reach the entity. With flags 4 the value becomes 0; with flags 5 the lowest bit is set
    // and it is kept.
    if (!(data.m_uiValueFlags & kFlagsWithValue)) value->flag_value = 0;
    return value;
  });
}

KVNResultCode KVNMDDimensionValueFormatGet(KVNEntityHandle format, KVNMDDimensionValueFormatData* data) {
  return Get<DimensionValueFormat>(format, data, kValueFormat);
}
KVNResultCode KVNMDDimensionValueFormatCreate(const KVNMDDimensionValueFormatData* data, KVNEntityHandle* format) {
  // Builds turns the record round, reading the same fields that the getter writes. Nothing needs
  // adjusting afterwards, so the builder is passed on as it is.
  return CreateOrLeave(data, format, kValueFormat.Builds<DimensionValueFormat>());
}

KVNResultCode KVNMDDimensionSimpleToleranceFormatGet(KVNEntityHandle format,
                                                     KVNMDDimensionSimpleToleranceFormatData* data) {
  return Get<SimpleToleranceFormat>(format, data, kSimpleFormat);
}
KVNResultCode KVNMDDimensionSimpleToleranceFormatCreate(const KVNMDDimensionSimpleToleranceFormatData* data,
                                                        KVNEntityHandle* format) {
  return CreateOrLeave(data, format, kSimpleFormat.Builds<SimpleToleranceFormat>());
}

KVNResultCode KVNMDDimensionCombinedToleranceFormatGet(KVNEntityHandle format,
                                                       KVNMDDimensionCombinedToleranceFormatData* data) {
  return Get<CombinedToleranceFormat>(format, data, kCombinedFormat);
}
KVNResultCode KVNMDDimensionCombinedToleranceFormatCreate(const KVNMDDimensionCombinedToleranceFormatData* data,
                                                          KVNEntityHandle* format) {
  // The two part formats are links, so they have to be created first and their handles put into
  // the structure.
  return CreateOrLeave(data, format, kCombinedFormat.Builds<CombinedToleranceFormat>());
}

KVNResultCode KVNMDToleranceSizeGet(KVNEntityHandle size, KVNMDToleranceSizeData* data) {
  return Get<ToleranceSize>(size, data, kSize);
}

KVNResultCode KVNMDToleranceSizeValueGet(KVNEntityHandle value, KVNMDToleranceSizeValueData* data) {
  // The order matters: the size's own fields come from the record, then Fill writes the embedded
  // dimension value including all its flags, and only then can the flags be cut down. Flags 0x47,
  // for example, come out as 0x07.
  return Get<ToleranceSizeValue>(value, data, [](const ToleranceSizeValue& value, SizeValueData& data) {
    kSizeValue(value, data);
    Fill(value, data.m_sDimensionValue);
    data.m_sDimensionValue.m_uiValueFlags &= kFlagsOfSizes;
  });
}

// --- lines

KVNResultCode KVNMDDimensionLineGet(KVNEntityHandle line, KVNMDDimensionLineData* data) {
  // The record itself serves as the callback, as it can be called with an entity and a structure.
  // The symbols, the second part and the foreshortening come back as handles, to be read with
  // their own getters.
  return GetPresent<DimensionLine>(line, data, kLine);
}

KVNResultCode KVNMDDimensionLineSymbolGet(KVNEntityHandle symbol, KVNMDDimensionLineSymbolData* data) {
  return GetPresent<DimensionLineSymbol>(symbol, data, kLineSymbol);
}

KVNResultCode KVNMDDimensionSecondPartGet(KVNEntityHandle part, KVNMDDimensionSecondPartData* data) {
  // Unlike the line and the line symbol, this goes to Get directly, so a null entity is left to
  // Get and not refused beforehand. The foreshortened and extremity getters do the same.
  return Get<DimensionSecondPart>(part, data, kSecondPart);
}

KVNResultCode KVNMDDimensionForeshortenedGet(KVNEntityHandle foreshortened, KVNMDDimensionForeshortenedData* data) {
  return Get<DimensionForeshortened>(foreshortened, data, kForeshortened);
}

KVNResultCode KVNMDDimensionFunnelGet(KVNEntityHandle funnel, KVNMDDimensionFunnelData* data) {
  return GetPresent<DimensionFunnel>(funnel, data, kFunnel);
}

KVNResultCode KVNMDDimensionExtentionLineGet(KVNEntityHandle line, KVNMDDimensionExtentionLineData* data) {
  return GetPresent<DimensionExtensionLine>(line, data, [](const DimensionExtensionLine& line, auto& data) {
    kExtensionLine(line, data);
    // Each end is optional, and a missing one leaves its embedded structure as it came. The values
    // are passed on as stored, while KVNMDDimensionExtremityGet turns them into 0 or 1, so the two
    // routes can show different numbers for the same extremity.
    if (line.first_extremity) kExtremity(*line.first_extremity, data.m_sExtremity1);
    if (line.second_extremity) kExtremity(*line.second_extremity, data.m_sExtremity2);
  });
}

KVNResultCode KVNMDDimensionExtremityGet(KVNEntityHandle extremity, KVNMDDimensionExtremityData* data) {
  return Get<DimensionExtremity>(extremity, data, [](const DimensionExtremity& extremity, ExtremityData& data) {
    kExtremity(extremity, data);
    // Turns each number into a yes or no, written as 1 or 0. Only an exact 1 counts: 0.5 and 2
    // both become 0. This runs after the record, whose raw values it replaces.
    data.m_dExtremityValue1 = data.m_dExtremityValue1 == 1;
    data.m_dExtremityValue2 = data.m_dExtremityValue2 == 1;
  });
}

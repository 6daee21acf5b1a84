// Datums, and the frames, rows and values that state tolerances.
#include <kvnlibs/gdt.h>

#include "frame/fields.h"
#include "kernel/markup/gdt.h"

namespace kvn {
namespace {

using kernel::DatumMarkup;
using kernel::DraftingIndicator;
using kernel::DraftingRow;
using kernel::DrawingRow;
using kernel::FeatureControlFrame;
using kernel::FrameIndicator;
using kernel::FrameRow;
using kernel::FrameValue;
using kernel::GdtMarkup;
using kernel::NumberOrText;
using kernel::ProjectedZone;
using kernel::RowDatum;
using kernel::TolerancePerUnit;
using kernel::ToleranceValue;

// --- fields that only these structures have

void Fill(const NumberOrText& value, KVNMDFCValueData& data) {
  // get_if gives null when the variant holds a number, and the flag follows from that. Only the
  // field that matches the flag is written; the other keeps what it had, so readers must look at
  // m_bIsText first.
  const auto* const text = std::get_if<std::string>(&value);
  data.m_bIsText = text != nullptr;
  if (text) data.m_pcValue = CopyNonEmptyText(*text);
  else data.m_dValue = std::get<double>(value);
}

// The reverse of Fill. The flag alone decides which field is read: with m_bIsText set, m_dValue is
// ignored even if the host filled it in.
NumberOrText FromHost(const KVNMDFCValueData& data) {
  if (data.m_bIsText) return TextFromHost(data.m_pcValue);
  return data.m_dValue;
}

// Ties a KVNMDFCValueData that sits by value inside a larger structure to a number-or-text member
// of the entity. The structure and entity types are deduced from the two member pointers, and the
// work is left to Fill and FromHost, so nested values follow the same rules as stand-alone ones.
template <class D, class K>
struct EmbeddedValue : Unchecked {
  constexpr EmbeddedValue(KVNMDFCValueData D::*data, NumberOrText K::*kernel) : data(data), kernel(kernel) {}
  KVNMDFCValueData D::*data;
  NumberOrText K::*kernel;
  void Get(const K& k, D& d) const { Fill(k.*kernel, d.*data); }
  void Put(const D& d, K& k) const { k.*kernel = FromHost(d.*data); }
};

// The host sees the entity's own number, or null.
template <class D, class K>
struct OptionalNumber : Unchecked {
  // Get hands out the address of the number inside the entity and copies nothing, so the pointer
  // is good only while the entity lives and its optional keeps a value. Put does copy, so the
  // host's variable may go away after the create call. A null pointer leaves the optional
  // untouched.
  constexpr OptionalNumber(const double* D::*data, std::optional<double> K::*kernel) : data(data), kernel(kernel) {}
  const double* D::*data;
  std::optional<double> K::*kernel;
  void Get(const K& k, D& d) const { d.*data = k.*kernel ? &*(k.*kernel) : nullptr; }
  void Put(const D& d, K& k) const {
    if (d.*data) k.*kernel = *(d.*data);
  }
};

// --- markups

constexpr Record kDatum{
    Text{&KVNMarkupDatumData::m_pcUpperText, &DatumMarkup::upper_text},
    Text{&KVNMarkupDatumData::m_pcLowerText, &DatumMarkup::lower_text},
    Link{&KVNMarkupDatumData::m_pTextProperties, &DatumMarkup::text_properties},
    GetOnly{Numbered{&DatumMarkup::more_texts, &KVNMarkupDatumData::m_pcAdditionalText1,
                     &KVNMarkupDatumData::m_pcAdditionalText2, &KVNMarkupDatumData::m_pcAdditionalText3,
                     &KVNMarkupDatumData::m_pcAdditionalText4}}};

// One record serves three purposes: called with an entity and a structure it fills the structure,
// Builds gives the function that makes an entity from a structure, and Allocated names its fields
// for kAllocated. Unlike the additional texts in kDatum, these four are not wrapped in GetOnly.
constexpr Record kGdt{
    Numbered{&GdtMarkup::texts, &KVNMarkupGDTData::m_pcText1, &KVNMarkupGDTData::m_pcText2,
             &KVNMarkupGDTData::m_pcText3, &KVNMarkupGDTData::m_pcText4},
    Links{&KVNMarkupGDTData::m_uiToleranceSize, &KVNMarkupGDTData::m_ppTolerances, &GdtMarkup::tolerances},
    Link{&KVNMarkupGDTData::m_pTextProperties, &GdtMarkup::text_properties}};

// --- frames and rows

constexpr Record kFrame{Links{&KVNMDFeatureControlFrameData::m_uiRowsSize, &KVNMDFeatureControlFrameData::m_ppRows,
                              &FeatureControlFrame::rows},
                        GetOnly{Links{&KVNMDFeatureControlFrameData::m_uiSecondListSize,
                                      &KVNMDFeatureControlFrameData::m_ppSecondList, &FeatureControlFrame::entries}}};

// Besides drawing rows, this record also reads the semantic form of other rows:
// KVNMDFCFSemanticRowGet applies it to whatever DrawingRow the row supplies. A change here
// therefore shows in both calls.
constexpr Record kDrawingRow{Value{&KVNMDFCFDrawingRowData::m_eGeometricCharacteristic, &DrawingRow::characteristic},
                             Text{&KVNMDFCFDrawingRowData::m_pcToleranceText, &DrawingRow::text},
                             Link{&KVNMDFCFDrawingRowData::m_pToleranceValue, &DrawingRow::value},
                             Link{&KVNMDFCFDrawingRowData::m_pPrimaryRef, &DrawingRow::primary},
                             Link{&KVNMDFCFDrawingRowData::m_pSecondaryRef, &DrawingRow::secondary},
                             Link{&KVNMDFCFDrawingRowData::m_pTertiaryRef, &DrawingRow::tertiary}};

// Serves reading only; no create function calls Builds on it. The same holds for kIndicator and
// kDraftingIndicator below.
constexpr Record kDraftingRow{
    Value{&KVNMDFCFDraftingRowData::m_eGeometricCharacteristic, &DraftingRow::characteristic},
    Texts{&KVNMDFCFDraftingRowData::m_uiTextsSize, &KVNMDFCFDraftingRowData::m_ppcTexts, &DraftingRow::texts},
    Links{&KVNMDFCFDraftingRowData::m_uiEntriesSize, &KVNMDFCFDraftingRowData::m_ppEntries, &DraftingRow::entries}};

// Creating a row datum takes one step beyond this record: KVNMDFCFRowDatumCreate also tags the
// linked item.
constexpr Record kRowDatum{Text{&KVNMDFCFRowDatumData::m_pcDatum, &RowDatum::label},
                           Value{&KVNMDFCFRowDatumData::m_eModifier, &RowDatum::modifier},
                           Link{&KVNMDFCFRowDatumData::m_pNextDatum, &RowDatum::next},
                           Link{&KVNMDFCFRowDatumData::m_pLinkedItem, &RowDatum::linked_item}};

// The two codes are one numbered member in the kernel but two separate fields for the host, in the
// order given here.
constexpr Record kIndicator{
    Numbered{&FrameIndicator::codes, &KVNMDFCFIndicatorData::m_uiIndicatorCode1,
             &KVNMDFCFIndicatorData::m_uiIndicatorCode2},
    Value{&KVNMDFCFIndicatorData::m_dIndicatorValue, &FrameIndicator::value},
    Text{&KVNMDFCFIndicatorData::m_pcIndicatorText, &FrameIndicator::text},
    Links{&KVNMDFCFIndicatorData::m_uiEntriesSize, &KVNMDFCFIndicatorData::m_ppEntries, &FrameIndicator::entries}};

constexpr Record kDraftingIndicator{Value{&KVNMDFCFDraftingIndicatorData::m_uiIndicatorCode, &DraftingIndicator::code},
                                    Texts{&KVNMDFCFDraftingIndicatorData::m_uiTextsSize,
                                          &KVNMDFCFDraftingIndicatorData::m_ppcTexts, &DraftingIndicator::texts}};

// --- tolerance values

constexpr Record kTolerancePerUnit{
    Value{&KVNMDFCTolerancePerUnitData::m_dUnitLengthOrAreaFirstValue, &TolerancePerUnit::first_length},
    OptionalNumber{&KVNMDFCTolerancePerUnitData::m_pdUnitAreaSecondLength, &TolerancePerUnit::second_length},
    Link{&KVNMDFCTolerancePerUnitData::m_pRefinementZone, &TolerancePerUnit::refinement_zone}};

// The two numbers travel differently: the length is a nested structure that may hold text, while
// the position is a pointer whose null means that there is none.
constexpr Record kProjectedZone{EmbeddedValue{&KVNMDFCProjectedZoneData::m_sLength, &ProjectedZone::length},
                                OptionalNumber{&KVNMDFCProjectedZoneData::m_pdPosition, &ProjectedZone::position}};

// The main value is embedded and arrives with this structure, while the parts below it, from the
// per-unit tolerance to the additional value, are links to entities of their own. The host reads
// those with further calls on the handles.
constexpr Record kToleranceValue{
    EmbeddedValue{&KVNMDFCFToleranceValueData::m_sValue, &ToleranceValue::value},
    Value{&KVNMDFCFToleranceValueData::m_eZoneShape, &ToleranceValue::zone_shape},
    Value{&KVNMDFCFToleranceValueData::m_eFeatureModifier, &ToleranceValue::modifier},
    Value{&KVNMDFCFToleranceValueData::m_bFreeState, &ToleranceValue::is_free_state},
    Value{&KVNMDFCFToleranceValueData::m_bStatistical, &ToleranceValue::is_statistical},
    Link{&KVNMDFCFToleranceValueData::m_pTolerancePerUnit, &ToleranceValue::per_unit},
    Link{&KVNMDFCFToleranceValueData::m_pProjectedZone, &ToleranceValue::projected_zone},
    Link{&KVNMDFCFToleranceValueData::m_pProfileTolerance, &ToleranceValue::profile_tolerance},
    Link{&KVNMDFCFToleranceValueData::m_pMaximumBonus, &ToleranceValue::maximum_bonus},
    Link{&KVNMDFCFToleranceValueData::m_pAdditionalToleranceValue, &ToleranceValue::additional}};

}  // namespace

// Each list below is taken from the record that fills the structure, so the two stay in step when
// a field is added to the record. The records must therefore be defined above this point.
template <>
inline constexpr std::tuple kAllocated<KVNMarkupDatumData> = kDatum.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMarkupGDTData> = kGdt.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFeatureControlFrameData> = kFrame.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFCFDrawingRowData> = kDrawingRow.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFCFDraftingRowData> = kDraftingRow.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFCFRowDatumData> = kRowDatum.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFCFIndicatorData> = kIndicator.Allocated();
template <>
inline constexpr std::tuple kAllocated<KVNMDFCFDraftingIndicatorData> = kDraftingIndicator.Allocated();
// Named by hand, as this structure has no record: Fill writes it directly, and the text is its one
// field that CopyNonEmptyText fills.
template <>
inline constexpr std::tuple kAllocated<KVNMDFCValueData>{&KVNMDFCValueData::m_pcValue};

}  // namespace kvn

using namespace kvn;

// --- markups

KVNResultCode KVNMarkupDatumGet(KVNEntityHandle datum, KVNMarkupDatumData* data) {
  // Target and diameter are answered by functions of the datum and not by plain members, so they
  // are set by hand. The record then fills in the texts and the link.
  return Get<DatumMarkup>(datum, data, [](const DatumMarkup& datum, KVNMarkupDatumData& data) {
    data.m_bTarget = datum.is_target();
    data.m_bDiameter = datum.has_diameter();
    data.m_bIndividual = datum.is_individual;
    kDatum(datum, data);
  });
}

KVNResultCode KVNMarkupDatumCreate(const KVNMarkupDatumData* data, KVNEntityHandle* datum) {
  return Create(data, datum, [](const KVNMarkupDatumData& data) {
    auto datum = kDatum.Builds<DatumMarkup>()(data);
    // The diameter counts only for a target and the individual flag only for a plain datum. With
    // target, diameter and individual all 1, the result is a target with a diameter, and
    // is_individual is not touched. Any nonzero m_bTarget selects the first branch, but the other
    // two flags must be exactly 1.
    if (data.m_bTarget) datum->MakeTarget(data.m_bDiameter == 1);
    else datum->is_individual = data.m_bIndividual == 1;
    return datum;
  });
}

KVNResultCode KVNMarkupGDTGet(KVNEntityHandle gdt, KVNMarkupGDTData* data) { return Get<GdtMarkup>(gdt, data, kGdt); }

KVNResultCode KVNMarkupGDTCreate(const KVNMarkupGDTData* data, KVNEntityHandle* gdt) {
  return Create(data, gdt, [](const KVNMarkupGDTData& data) {
    auto gdt = kGdt.Builds<GdtMarkup>()(data);
    // DatumLinks is asked of the finished markup, so this has to follow the build, which puts the
    // tolerances in place. The host does not pass these items itself.
    gdt->linked_items = RefsTo(gdt->DatumLinks());
    return gdt;
  });
}

// --- frames

KVNResultCode KVNMDFeatureControlFrameGet(KVNEntityHandle frame, KVNMDFeatureControlFrameData* data) {
  return Get<FeatureControlFrame>(frame, data, kFrame);
}

// Reads the semantic form of a frame into the same structure as the plain call. A separate
// semantic frame takes precedence; otherwise the frame itself is given, provided that its first
// row has a semantic form.
KVNResultCode KVNMDSemanticFeatureControlFrameGet(KVNEntityHandle frame, KVNMDFeatureControlFrameData* data) {
  return Get<FeatureControlFrame>(frame, data,
                                  [](const FeatureControlFrame& frame, KVNMDFeatureControlFrameData& data) {
                                    if (frame.semantic) return kFrame(*frame.semantic, data);
                                    // Keeps rows[0] on the next line from reading an empty list.
                                    Require(!frame.rows.empty(), KVN_INVALID_DATA_STRUCT_NULL);
                                    // Only the first row is checked. A later one may still lack a
                                    // semantic form, which the host learns when it passes that row
                                    // to KVNMDFCFSemanticRowGet.
                                    Require(frame.rows[0]->Semantic(), KVN_MARKUP_SEMANTIC_DEFINITION_NOT_SET);
                                    kFrame(frame, data);
                                  });
}

KVNResultCode KVNMDFeatureControlFrameCreate(const KVNMDFeatureControlFrameData* data, KVNEntityHandle* frame) {
  return Create(data, frame, kFrame.Builds<FeatureControlFrame>());
}

// --- rows

KVNResultCode KVNMDFCFDrawingRowGet(KVNEntityHandle row, KVNMDFCFDrawingRowData* data) {
  return Get<DrawingRow>(row, data, kDrawingRow);
}

// Accepts any FrameRow and fills in the drawing row that Semantic supplies for it. A row without a
// tolerance value is still written out in full, and the lack is told through the return code
// alone, so that code does not mean that the structure is empty.
KVNResultCode KVNMDFCFSemanticRowGet(KVNEntityHandle row, KVNMDFCFDrawingRowData* data) {
  // Starts as true so that a call which ends before the lambda sets it keeps the code that Get
  // returned.
  bool has_value = true;
  const KVNResultCode code = Get<FrameRow>(row, data, [&](const FrameRow& row, KVNMDFCFDrawingRowData& data) {
    const DrawingRow* const semantic = row.Semantic();
    Require(semantic, KVN_MARKUP_SEMANTIC_DEFINITION_NOT_SET);
    kDrawingRow(*semantic, data);
    has_value = bool(semantic->value);
  });
  // Only a success is replaced; an error from Get goes to the host unchanged.
  return code == KVN_SUCCESS && !has_value ? KVN_MARKUP_SEMANTIC_TOL_VALUE_NOT_SET : code;
}

KVNResultCode KVNMDFCFDrawingRowCreate(const KVNMDFCFDrawingRowData* data, KVNEntityHandle* row) {
  return Create(data, row, kDrawingRow.Builds<DrawingRow>());
}

KVNResultCode KVNMDFCFDraftingRowGet(KVNEntityHandle row, KVNMDFCFDraftingRowData* data) {
  return Get<DraftingRow>(row, data, kDraftingRow);
}

KVNResultCode KVNMDFCFRowDatumGet(KVNEntityHandle datum, KVNMDFCFRowDatumData* data) {
  return Get<RowDatum>(datum, data, kRowDatum);
}

KVNResultCode KVNMDFCFRowDatumCreate(const KVNMDFCFRowDatumData* data, KVNEntityHandle* datum) {
  return Create(data, datum, [](const KVNMDFCFRowDatumData& data) {
    auto datum = kRowDatum.Builds<RowDatum>()(data);
    // This changes the linked item and not just the new datum. The bit is added with |=, so the
    // item's other tags stay.
    if (datum->linked_item) datum->linked_item->tags |= kernel::LinkDatumReference;
    return datum;
  });
}

KVNResultCode KVNMDFCFIndicatorGet(KVNEntityHandle indicator, KVNMDFCFIndicatorData* data) {
  return Get<FrameIndicator>(indicator, data, kIndicator);
}

KVNResultCode KVNMDFCFDraftingIndicatorGet(KVNEntityHandle indicator, KVNMDFCFDraftingIndicatorData* data) {
  return Get<DraftingIndicator>(indicator, data, kDraftingIndicator);
}

// --- tolerance values

KVNResultCode KVNMDFCValueGet(KVNEntityHandle value, KVNMDFCValueData* data) {
  // FrameValue is just a number or text, so Fill does here for a whole entity what EmbeddedValue
  // does for a nested structure.
  return Get<FrameValue>(value, data, [](const FrameValue& value, auto& data) { Fill(value.value, data); });
}

KVNResultCode KVNMDFCValueCreate(const KVNMDFCValueData* data, KVNEntityHandle* value) {
  return Create(data, value, [](const KVNMDFCValueData& data) {
    // Made by hand because there is no record for this type; FromHost picks the number or the text
    // by the flag.
    auto value = kernel::Make<FrameValue>();
    value->value = FromHost(data);
    return value;
  });
}

// m_pdUnitAreaSecondLength points into the entity, or is null when it has no second length. The
// host must not free it, nor use it once the entity is gone.
KVNResultCode KVNMDFCTolerancePerUnitGet(KVNEntityHandle tolerance, KVNMDFCTolerancePerUnitData* data) {
  return Get<TolerancePerUnit>(tolerance, data, kTolerancePerUnit);
}

KVNResultCode KVNMDFCTolerancePerUnitCreate(const KVNMDFCTolerancePerUnitData* data, KVNEntityHandle* tolerance) {
  return Create(data, tolerance, kTolerancePerUnit.Builds<TolerancePerUnit>());
}

// The length is filled in as a nested value, but m_pdPosition points at the entity's own number
// and shares its lifetime.
KVNResultCode KVNMDFCProjectedZoneGet(KVNEntityHandle zone, KVNMDFCProjectedZoneData* data) {
  return Get<ProjectedZone>(zone, data, kProjectedZone);
}

KVNResultCode KVNMDFCProjectedZoneCreate(const KVNMDFCProjectedZoneData* data, KVNEntityHandle* zone) {
  return Create(data, zone, kProjectedZone.Builds<ProjectedZone>());
}

KVNResultCode KVNMDFCFToleranceValueGet(KVNEntityHandle value, KVNMDFCFToleranceValueData* data) {
  return Get<ToleranceValue>(value, data, kToleranceValue);
}

// The main value is read straight from the nested m_sValue, so the host needs no
// KVNMDFCValueCreate call for it. The linked parts must exist beforehand, as they are passed by
// handle.
KVNResultCode KVNMDFCFToleranceValueCreate(const KVNMDFCFToleranceValueData* data, KVNEntityHandle* value) {
  return Create(data, value, kToleranceValue.Builds<ToleranceValue>());
}

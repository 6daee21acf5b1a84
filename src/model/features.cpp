// Feature trees.
#include "kernel/features/feature.h"

#include <kvnlibs/features.h>

#include "frame/fields.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"

using namespace kvn;
using kernel::Feature;
using kernel::FeatureLinkedItem;
using kernel::FeatureParameter;
using kernel::FeatureTree;
using kernel::FeatureType;

using FeatureData = KVNFRMFeatureData;
using TreeData = KVNFRMTreeData;

// The three arrays that KVNFRMTreeGet allocates.
template <>
inline constexpr std::tuple kvn::kAllocated<TreeData>{&TreeData::m_ppParameters, &TreeData::m_ppInternalGeoms,
                                                      &TreeData::m_ppOtherEntities};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNFRMParameterData>{&KVNFRMParameterData::m_ppFeatures};
template <>
inline constexpr std::tuple kvn::kAllocated<FeatureData>{&FeatureData::m_ppParameters, &FeatureData::m_ppLinkedItems};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNFRMIntegerData>{&KVNFRMIntegerData::m_piValues};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNFRMDoubleData>{&KVNFRMDoubleData::m_pdValues};
// The array is listed together with its count, because each element is a text of its own and not a
// plain value.
template <>
inline constexpr std::tuple kvn::kAllocated<KVNFRMStringData>{
    Elements{&KVNFRMStringData::m_uiValuesSize, &KVNFRMStringData::m_ppcValues}};

namespace {

// --- from the numbers of models to those of the interface

struct Family {
  // The number in the interface. The number in models is the position of the row in kFamilies.
  uint32_t family;
  // Of a family that counts its types otherwise: the types in models from first to last are 1, 2, ... here.
  uint16_t first = 0, last = 0;
};
// The order of the rows matters, since the family number of a model is the index. Family 8 finds
// {10, 2, 8}, so its type 5 becomes family 10, type 5 - 2 + 1 = 4, and its type 9, outside 2 to 8,
// becomes 0.
constexpr Family kFamilies[] = {{0}, {1},        {2},         {3}, {0}, {4}, {8},
                                {9}, {10, 2, 8}, {11, 2, 11}, {6}, {5}, {7}, {12, 1, 2}};
// Indexed by the sub-kind of the model. Several of them share a result (1, 3 and 4 all give 2), so
// the mapping can't be reversed.
constexpr uint32_t kSubKinds[] = {0, 2, 1, 2, 2, 1};

void Fill(const FeatureType& type, KVNFRMTypeData& data) {
  // A family beyond the table becomes 0, and its type number then passes through unchanged because
  // first is 0.
  const Family family = type.family < std::size(kFamilies) ? kFamilies[type.family] : Family{0};
  data.m_eFamily = family.family;
  data.m_uiType = type.type;
  if (family.first)
    data.m_uiType = type.type >= family.first && type.type <= family.last ? type.type - family.first + 1 : 0;
  data.m_eSubKind = type.sub_kind < std::size(kSubKinds) ? kSubKinds[type.sub_kind] : 0;
}

// For an enumeration given by kind, stored is the number found in models, value the number handed
// to the caller, and name its text.
struct Word {
  int32_t kind, stored, value;
  const char* name;
};
// The macro list is expanded with KVN_WORD, which puts the arguments into the order of Word and
// turns the name into a string. The enumeration argument isn't used.
constexpr Word kVocabulary[] = {
#define KVN_WORD(enumeration, value, name, kind, stored) {kind, stored, value, #name},
    KVN_FEATURE_VOCABULARY(KVN_WORD)
#undef KVN_WORD
};
// The highest kind that KVNFRMEnumDataGet accepts; the lowest is 1.
constexpr int32_t kEnumerationCount = 14;

const Word* FindWord(int32_t kind, int32_t stored) {
  constexpr int32_t kNever = -1;  // what the vocabulary has for words that no model stores
  for (const Word& word : kVocabulary)
    if (word.kind == kind && word.stored == stored && stored != kNever) return &word;
  return nullptr;
}

// Values that nobody knows stay what they are in some enumerations, and are 0 in the others.
int32_t UnknownValue(int32_t kind, int32_t stored) {
  // For a number missing from the vocabulary, say 77, kind 4 gives 77 back and kind 3 gives 0.
  constexpr int32_t kOpen[] = {4, 5, 6, 13, 14};
  return std::ranges::find(kOpen, kind) != std::end(kOpen) ? stored : 0;
}

// --- the patterns of the functions that don't clear what they fill

// When filling fails, the structure holds what was allocated until then, and the caller releases it.
template <class D, class Fill>
KVNResultCode Complete(KVNEntityHandle feature, D* data, Fill&& fill) {
  return Enter([&] {
    CheckData(data);
    // A null feature is the request to release: the arrays in the structure are freed and nothing
    // is filled.
    if (!feature) return Release(*data);
    fill(Need<Feature>(feature));
  });
}

template <class T>
const T& NeedValues(const Feature& feature) {
  // The values are a variant, and get_if returns null when it holds another alternative. Asking a
  // feature with doubles for integers therefore ends in KVN_INVALID_ENTITY_TYPE.
  const T* const values = std::get_if<T>(&feature.values);
  Require(values, KVN_INVALID_ENTITY_TYPE);
  return *values;
}

// A list that is empty leaves the array as it was.
template <class T, class Range>
void CopyUnlessEmpty(const Range& range, T*& array, uint32_t& count) {
  // The count is reset before the test, so an empty list reports 0 even though the pointer keeps
  // its former value.
  count = 0;
  if (range.empty()) return;
  // The copy is chosen at compile time by element type: texts and handles need their own
  // conversion, and other values are copied as they are.
  if constexpr (std::is_same_v<T, char*>) CopyTexts(range, array, count);
  else if constexpr (std::is_same_v<T, KVNEntityHandle>) CopyHandles(range, array, count);
  else CopyArray(range, array, count);
}

// Targets that no longer give an object are dropped, so the result can be shorter than the list
// and positions don't correspond.
std::vector<kernel::Object*> Alive(const std::vector<kernel::Target>& targets) {
  std::vector<kernel::Object*> alive;
  for (const kernel::Target& target : targets)
    if (target.get()) alive.push_back(target.get());
  return alive;
}

template <class T>
void ReleaseOutput(T** output) {
  // The caller's pointer is set to null as its memory is handed over for freeing, so a repeated
  // release doesn't see the old address. A null output is ignored.
  if (output) FreeAllocated(std::exchange(*output, nullptr));
}

}  // namespace

KVNResultCode KVNFRMTreeGet(KVNEntityHandle tree, TreeData* data) {
  return Get<FeatureTree>(tree, data, [](const FeatureTree& tree, TreeData& data) {
    CopyHandles(tree.parameters, data.m_ppParameters, data.m_uiParametersSize);
    CopyHandles(tree.internal_geometry, data.m_ppInternalGeoms, data.m_uiInternalGeomsSize);
    // The other entities are held as targets that may be empty, so they are filtered, unlike the
    // two lists above.
    CopyHandles(Alive(tree.others), data.m_ppOtherEntities, data.m_uiOtherEntitiesSize);
  });
}

KVNResultCode KVNFRMParameterGet(KVNEntityHandle parameter, KVNFRMParameterData* data) {
  return Get<FeatureParameter>(parameter, data, [](const FeatureParameter& parameter, KVNFRMParameterData& data) {
    data.m_eType = parameter.type <= kKVNFRMParameterData ? parameter.type : 0;
    CopyHandles(parameter.features, data.m_ppFeatures, data.m_uiFeaturesSize);
  });
}

KVNResultCode KVNFRMFeatureGet(KVNEntityHandle feature, FeatureData* data) {
  return Complete(feature, data, [&](const Feature& feature) {
    // The flags are only ever set to 1 here. When the condition fails, the field keeps what the
    // caller put there, so the structure should arrive initialized.
    if (!feature.geometry.empty()) data->m_bHasGeomEntities = 1;
    if (feature.geometry_status) data->m_bGeomStatus = 1;
    CopyUnlessEmpty(feature.parameters, data->m_ppParameters, data->m_uiParametersSize);
    CopyUnlessEmpty(feature.linked_items, data->m_ppLinkedItems, data->m_uiLinkedItemsSize);
    if (!feature.type_text.empty()) Fill(feature.type, data->m_sType);
    // The position of the alternative in the variant is the data type in the interface. Reordering
    // the alternatives would change what callers receive.
    data->m_eDataType = static_cast<uint32_t>(feature.values.index());
  });
}

KVNResultCode KVNFRMLinkedItemGet(KVNEntityHandle linked_item, KVNFRMLinkedItemData* data) {
  return Get<FeatureLinkedItem>(linked_item, data, [](const FeatureLinkedItem& item, KVNFRMLinkedItemData& data) {
    // Without a target, the occurrence and the type are left alone too.
    if (!item.target()) return;
    data.m_pReference = HandleOf(item.target());
    data.m_pTargetProductOccurrence = HandleOf(item.occurrence);
    // The lowest of the four flag bits decides. Flags 6 (binary 110) have bit 1 as the lowest, so
    // the type is 2; the loop stops as soon as the type isn't 0.
    for (uint32_t bit = 0; bit < 4 && !data.m_eType; ++bit)
      if (item.flags >> bit & 1) data.m_eType = bit + 1;
  });
}

KVNResultCode KVNFRMIntegerDataGet(KVNEntityHandle feature, KVNFRMIntegerData* data) {
  return Complete(feature, data, [&](const Feature& feature) {
    // A list of integers is a different alternative from the single int32_t that an enumeration
    // holds, so features of that sort are refused here.
    CopyUnlessEmpty(NeedValues<std::vector<int32_t>>(feature), data->m_piValues, data->m_uiValuesSize);
  });
}

KVNResultCode KVNFRMDoubleDataGet(KVNEntityHandle feature, KVNFRMDoubleData* data) {
  return Complete(feature, data, [&](const Feature& feature) {
    CopyUnlessEmpty(NeedValues<std::vector<double>>(feature), data->m_pdValues, data->m_uiValuesSize);
  });
}

KVNResultCode KVNFRMStringDataGet(KVNEntityHandle feature, KVNFRMStringData* data) {
  return Complete(feature, data, [&](const Feature& feature) {
    CopyUnlessEmpty(NeedValues<std::vector<std::string>>(feature), data->m_ppcValues, data->m_uiValuesSize);
  });
}

KVNResultCode KVNFRMEnumDataGet(KVNEntityHandle feature, int32_t* value, char** name) {
  return Enter([&] {
    // As in Complete, a null feature asks for the release of an earlier result, here the name.
    if (!feature) return ReleaseOutput(name);
    const auto& object = Need<Feature>(feature);
    const auto* const stored = std::get_if<int32_t>(&object.values);
    const int32_t kind = object.type.type;
    // An enumeration needs a single stored integer, a type text, the enumeration family and a kind
    // from 1 to 14. Failing one of these gives the same KVN_ERROR.
    Require(stored && !object.type_text.empty() && object.type.family == FeatureType::kEnumeration && kind >= 1 &&
                kind <= kEnumerationCount,
            KVN_ERROR);
    const Word* const word = FindWord(kind, *stored);
    // Both outputs are optional. For a number without a word, the value comes from UnknownValue
    // and the name isn't written.
    if (value) *value = word ? word->value : UnknownValue(kind, *stored);
    if (word && name) *name = CopyText(word->name);
  });
}

KVNResultCode KVNFRMFeatureGetTypeAsString(KVNEntityHandle feature, char** text) {
  return Enter([&] {
    if (!feature) return ReleaseOutput(text);
    const auto& object = Need<Feature>(feature);
    Require(object.type != FeatureType(), KVN_INVALID_ENTITY_NULL);
    Require(text, KVN_INVALID_DATA_STRUCT_NULL);
    // An earlier text is freed before the new one is stored, so on entry the pointer must be null
    // or come from a previous call.
    ReleaseOutput(text);
    *text = CopyNonEmptyText(object.type_text);
  });
}

KVNResultCode KVNFRMGetSpecificNodes(KVNEntityHandle tree, uint32_t feature_type, uint32_t* count,
                                     KVNEntityHandle** nodes) {
  return Enter([&] {
    if (!tree) return ReleaseOutput(nodes);
    Require(count, KVN_ERROR);
    // Type numbers above KVNEFRMFeatureType_SYMMETRY are searched for as type 0.
    const bool is_known = feature_type <= KVNEFRMFeatureType_SYMMETRY;
    const auto found = Need<FeatureTree>(tree).FeaturesOfType(is_known ? static_cast<int32_t>(feature_type) : 0);
    // Without a place for the nodes, the call only reports how many there are.
    if (nodes) CopyHandles(found, *nodes, *count);
    else *count = static_cast<uint32_t>(found.size());
  });
}

KVNResultCode KVNFRMGeomEntitiesExtract(KVNEntityHandle feature, KVNFRMGeomEntitiesData* data) {
  return Enter([&] {
    Require(data, KVN_ERROR);
    if (!feature) return ReleaseOutput(&data->m_ppEntities);
    const auto& object = Need<Feature>(feature);
    Require(!object.geometry.empty(), KVN_INVALID_ENTITY_TYPE);
    // The test above looks at the stored list, not at the living targets. If none of them is
    // alive, the call succeeds with a count of 0 and leaves the array pointer as it was.
    CopyUnlessEmpty(Alive(object.geometry), data->m_ppEntities, data->m_uiEntitiesSize);
  });
}

KVNResultCode KVNFRMFeatureValidation(KVNEntityHandle feature, uint8_t* valid) {
  return Enter([&] {
    Require(feature && valid, KVN_INVALID_ENTITY_NULL);
    *valid = 1;
  });
}

KVNResultCode KVNAsmPartDefinitionFeatureTreesGet(KVNEntityHandle part, uint32_t* count, KVNEntityHandle** trees) {
  return Enter([&] {
    // The count is cleared first, so it is 0 after a release and when the part turns out to be
    // invalid.
    if (count) *count = 0;
    // Either a missing count or a missing part turns the call into a release of the trees.
    if (!count || !part) return ReleaseOutput(trees);
    const auto& found = Need<kernel::PartDefinition>(part).feature_trees;
    if (trees) CopyHandles(found, *trees, *count);
    else *count = static_cast<uint32_t>(found.size());
  });
}

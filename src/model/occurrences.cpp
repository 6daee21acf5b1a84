// Product occurrences: reading, building and changing them.
#include <kvnlibs/assembly.h>
#include <kvnlibs/load.h>

#include "frame/fields.h"
#include "kernel/features/feature.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/view.h"
#include "kernel/model/constraint.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/publication.h"
#include "model/graphics_data.h"
#include "model/product_flags.h"

using namespace kvn;
using kernel::PartDefinition;
using kernel::ProductInformation;
using kernel::ProductOccurrence;

using Data = KVNAsmProductOccurrenceData;
using RecordData = KVNAsmProductOccurrenceRecordData;

template <>
inline constexpr std::tuple kvn::kAllocated<RecordData>{Elements{&RecordData::m_uiNamesSize, &RecordData::m_ppcNames},
                                                        &RecordData::m_pMaterial, &RecordData::m_pTransformation};
template <>
inline constexpr std::tuple kvn::kAllocated<Data>{
    &Data::m_ppChildren,
    &Data::m_ppEntityReferences,
    &Data::m_ppAnnotations,
    &Data::m_ppViews,
    &Data::m_ppDisplayFilters,
    Elements{&Data::m_uiSceneDisplayParametersSize, &Data::m_psSceneDisplayParameters},
    Elements{&Data::m_uiRecordsSize, &Data::m_psRecords},
    &Data::m_ppLeaders,
    &Data::m_ppFeatureTrees,
    &Data::m_ppConstraints};

namespace {

bool HostKnowsProductInformation() { return GetCallerInterfaceVersion() > 20000; }

template <class T>
void AddOnce(std::vector<kernel::Ref<T>>& list, T& object) {
  if (std::ranges::find(list, &object, &kernel::Ref<T>::get) == list.end()) list.emplace_back(&object);
}

// Links of which each is listed once.
template <class D, class K, class Count, class T>
struct UniqueLinks : Links<D, K, Count, T> {
  using Links<D, K, Count, T>::Links;
  void Put(const D& d, K& k) const {
    const auto old = std::exchange(k.*this->kernel, {});
    for (KVNEntityHandle handle : ArrayOf(d.*this->array, d.*this->count)) AddOnce(k.*this->kernel, Need<T>(handle));
  }
};
template <class D, class K, class Count, class T>
UniqueLinks(Count D::*, KVNEntityHandle* D::*, std::vector<kernel::Ref<T>> K::*) -> UniqueLinks<D, K, Count, T>;

constexpr Record kLists{
    Links{&Data::m_uiEntityReferencesSize, &Data::m_ppEntityReferences, &ProductOccurrence::entity_references},
    UniqueLinks{&Data::m_uiLeadersSize, &Data::m_ppLeaders, &ProductOccurrence::leaders},
    UniqueLinks{&Data::m_uiViewsSize, &Data::m_ppViews, &ProductOccurrence::views},
    Links{&Data::m_uiAnnotationsSize, &Data::m_ppAnnotations, &ProductOccurrence::annotations},
    Links{&Data::m_uiDisplayFiltersSize, &Data::m_ppDisplayFilters, &ProductOccurrence::display_filters},
    Links{&Data::m_uiFeatureTreesSize, &Data::m_ppFeatureTrees, &ProductOccurrence::feature_trees},
};

void GetRecord(const kernel::ProductRecord& record, RecordData& data) {
  CopyTexts(record.names, data.m_ppcNames, data.m_uiNamesSize);
  if (record.material) {
    data.m_pMaterial = AllocateArray<KVNGraphMaterialData>(1);
    *data.m_pMaterial = ToHost(*record.material);
  }
  if (record.transformation) {
    data.m_pTransformation = AllocateArray<KVNMiscCartesianTransformationData>(1);
    *data.m_pTransformation = ToHost(*record.transformation);
  }
  data.m_bFlag = record.flag;
  data.m_usValueA = record.value_a;
  data.m_usValueB = record.value_b;
  data.m_ucValueC = record.value_c;
}

std::vector<kernel::ProductRecord> RecordsFromHost(const Data& data) {
  std::vector<kernel::ProductRecord> records;
  for (const RecordData& source : ArrayOf(data.m_psRecords, data.m_uiRecordsSize)) {
    kernel::ProductRecord& record = records.emplace_back();
    for (const char* name : ArrayOf(source.m_ppcNames, source.m_uiNamesSize))
      record.names.push_back(TextFromHost(name));
    if (source.m_pMaterial) record.material = FromHost(*source.m_pMaterial);
    if (source.m_pTransformation) record.transformation = TransformationFromHost(*source.m_pTransformation);
    record.flag = static_cast<int8_t>(source.m_bFlag) > 0;
    record.value_a = source.m_usValueA;
    record.value_b = source.m_usValueB;
    record.value_c = source.m_ucValueC;
  }
  return records;
}

std::vector<kernel::Ref<kernel::SceneDisplayParameters>> SceneParametersFromHost(
    const KVNGraphSceneDisplayParametersData* parameters, uint32_t count) {
  std::vector<kernel::Ref<kernel::SceneDisplayParameters>> converted;
  try {
    for (const auto& each : ArrayOf(parameters, count)) converted.push_back(FromHost(each));
  } catch (...) {
    // The host keeps what those before the wrong one have taken.
    for (const auto& each : converted) {
      each->camera.Release();
      for (auto& light : each->lights) light.Release();
      for (auto& plane : each->clipping_planes) plane.Release();
    }
    throw;
  }
  return converted;
}

void GetInformation(const ProductOccurrence& occurrence, Data& data) {
  static const ProductInformation kNone;
  const ProductInformation& information = occurrence.information() ? *occurrence.information() : kNone;
  data.m_eProductLoadStatus = static_cast<uint32_t>(occurrence.load_status);
  data.m_uiProductFlags = FlagsForHost(occurrence);
  data.m_bUnitFromCAD = information.unit_from_cad;
  data.m_dUnit = information.unit;
  data.m_dDensityVolumeUnit = information.density_volume_unit;
  data.m_dDensityMassUnit = information.density_mass_unit;
  data.m_eModellerType = information.modeller;
}

// Takes the location, whose translation follows when the occurrence's unit changes.
void EditLocation(ProductOccurrence& occurrence, const Data& data) {
  occurrence.location.Reset(NeedOrNull<kernel::Transformation>(data.m_pLocation));
  const double unit = occurrence.information() ? occurrence.information()->unit : 1;
  auto* const location = kernel::As<kernel::CartesianTransformation>(occurrence.location.get());
  if (!location || !(data.m_dUnit > 0) || std::abs(data.m_dUnit - unit) <= 1e-12) return;
  if (unit > 1e-12) location->frame.placement.origin = location->frame.placement.origin * (data.m_dUnit / unit);
  occurrence.EditInformation().unit = data.m_dUnit;
}

void EditPrototype(ProductOccurrence& occurrence, KVNEntityHandle prototype) {
  if (prototype) {
    Require(occurrence.SetPrototype(&Need<ProductOccurrence>(prototype)), KVN_INVALID_DATA);
  } else if (occurrence.prototype() && occurrence.prototype()->graphics()) {
    occurrence.prototype()->EditGraphics().behaviour |= kernel::GraphicsBehaviourRemoved;
  }
}

bool KeepsUnit(uint32_t modeller) {
  constexpr uint32_t kModellers[] = {kKVNFormatCatia, kKVNFormatCatiaV5, kKVNFormatUnigraphics,
                                     kKVNFormatProE,  kKVNFormatStep,    kKVNFormatU3d};
  return std::ranges::find(kModellers, modeller) != std::end(kModellers);
}

// The pattern of the functions that attach one entity to another.
template <class T, class Attach>
KVNResultCode Insert(KVNEntityHandle occurrence, KVNEntityHandle inserted, const Attach& attach) {
  return Enter([&] {
    auto& object = Need<ProductOccurrence>(occurrence);
    attach(object, Need<T>(inserted));
  });
}

}  // namespace

KVNResultCode KVNAsmProductOccurrenceGet(KVNEntityHandle occurrence, Data* data) {
  return Get<ProductOccurrence>(occurrence, data, [](const ProductOccurrence& occurrence, Data& data) {
    CopyHandles(occurrence.InheritedChildren(), data.m_ppChildren, data.m_uiChildrenSize);
    data.m_pPartDefinition = HandleOf(occurrence.part);
    data.m_pPrototype = HandleOf(occurrence.prototype());
    data.m_pExternalData = HandleOf(occurrence.external_data());
    data.m_bOccurrenceFlag = occurrence.occurrence_flag;
    data.m_pLocation = HandleOf(occurrence.location);
    data.m_pEntityFilter = HandleOf(occurrence.entity_filter);
    kLists(occurrence, data);
    CopyHandles(occurrence.constraints, data.m_ppConstraints, data.m_uiConstraintsSize);
    data.m_pAuxiliaryData = HandleOf(occurrence.publications);
    FillArray(occurrence.scene_display_parameters, data.m_psSceneDisplayParameters, data.m_uiSceneDisplayParametersSize,
              [](const auto& parameters, auto& data) { Fill(*parameters, data); });
    if (HostKnowsProductInformation()) GetInformation(occurrence, data);
    data.m_bMarked = occurrence.marked;
    if (!occurrence.information()) return;
    FillArray(occurrence.information()->records, data.m_psRecords, data.m_uiRecordsSize, GetRecord);
  });
}

KVNResultCode KVNAsmProductOccurrenceCreate(const Data* data, KVNEntityHandle* occurrence) {
  if (!occurrence) return Enter([&] { return CheckData(data), KVN_INVALID_OUTPUT_NULL; });
  const auto build = [](const Data& data) {
    // Whatever can be refused comes first: a failure must not take the host's entities with it.
    const auto children = ObjectsOf<ProductOccurrence>(data.m_ppChildren, data.m_uiChildrenSize);
    kLists.Check(data);
    auto records = RecordsFromHost(data);
    auto* const filter = NeedOrNull<kernel::Filter>(data.m_pEntityFilter);
    auto* const external_data = NeedOrNull<ProductOccurrence>(data.m_pExternalData);
    auto* const prototype = NeedOrNull<ProductOccurrence>(data.m_pPrototype);
    auto* const part = NeedOrNull<PartDefinition>(data.m_pPartDefinition);
    auto* const location = NeedOrNull<kernel::Transformation>(data.m_pLocation);
    auto scene = SceneParametersFromHost(data.m_psSceneDisplayParameters, data.m_uiSceneDisplayParametersSize);

    auto occurrence = kernel::Make<ProductOccurrence>();
    ProductInformation& information = occurrence->EditInformation();
    information.records = std::move(records);
    if (HostKnowsProductInformation()) {
      if (data.m_dUnit > 0) information.unit = data.m_dUnit;
      information.unit_from_cad = data.m_bUnitFromCAD;
      occurrence->flags = data.m_uiProductFlags;
      occurrence->load_status = static_cast<kernel::ProductStatus>(data.m_eProductLoadStatus);
      if (occurrence->load_status == kernel::ProductStatus::Unloadable) occurrence->flags |= kernel::ProductUnloadable;
    }
    occurrence->occurrence_flag = data.m_bOccurrenceFlag == 1;
    occurrence->marked = data.m_bMarked;
    occurrence->location.Reset(location);
    occurrence->entity_filter.Reset(filter);
    occurrence->scene_display_parameters = std::move(scene);
    kLists.PutEach(data, *occurrence);
    occurrence->part = part;
    // Nothing leads to the new occurrence yet, so no link can close a cycle.
    occurrence->SetChildren(children);
    occurrence->SetExternalData(external_data);
    occurrence->SetPrototype(prototype);
    return occurrence;
  };
  return Create(data, occurrence, build);
}

KVNResultCode KVNAsmProductOccurrenceEdit(const Data* data, KVNEntityHandle occurrence) {
  return Enter([&] {
    CheckData(data);
    auto& object = Need<ProductOccurrence>(occurrence);
    // Children that Get found at the prototype stay there.
    const auto children = ObjectsOf<ProductOccurrence>(data->m_ppChildren, data->m_uiChildrenSize);
    if (!std::ranges::equal(children, object.InheritedChildren(), {}, {}, &kernel::Ref<ProductOccurrence>::get))
      Require(object.SetChildren(children), KVN_INVALID_DATA);
    object.occurrence_flag = data->m_bOccurrenceFlag == 1;
    kLists.PutEach(*data, object);
    object.scene_display_parameters =
        SceneParametersFromHost(data->m_psSceneDisplayParameters, data->m_uiSceneDisplayParametersSize);
    if (object.information()) object.information()->records = RecordsFromHost(*data);
    object.entity_filter.Reset(NeedOrNull<kernel::Filter>(data->m_pEntityFilter));
    if (auto* part = NeedOrNull<PartDefinition>(data->m_pPartDefinition)) object.part = part;
    if (HostKnowsProductInformation()) EditLocation(object, *data);
    if (auto* external_data = NeedOrNull<ProductOccurrence>(data->m_pExternalData))
      Require(object.SetExternalData(external_data), KVN_INVALID_DATA);
    EditPrototype(object, data->m_pPrototype);
    ProductInformation* const information = object.information();
    if (HostKnowsProductInformation() && information && data->m_dUnit > 0 && KeepsUnit(information->modeller))
      information->unit = data->m_dUnit;
  });
}

KVNResultCode KVNAsmProductOccurrenceInsertProductOccurrence(KVNEntityHandle occurrence, KVNEntityHandle child) {
  return Insert<ProductOccurrence>(occurrence, child, [](ProductOccurrence& occurrence, ProductOccurrence& child) {
    Require(occurrence.AddChild(&child), KVN_INVALID_DATA);
  });
}

KVNResultCode KVNAsmProductOccurrenceInsertProductPrototype(KVNEntityHandle occurrence, KVNEntityHandle prototype) {
  return Insert<ProductOccurrence>(occurrence, prototype, [](ProductOccurrence& occurrence, auto& prototype) {
    Require(occurrence.SetPrototype(&prototype), KVN_INVALID_DATA);
  });
}

KVNResultCode KVNAsmProductOccurrenceSetProductPrototype(KVNEntityHandle occurrence, KVNEntityHandle prototype) {
  return KVNAsmProductOccurrenceInsertProductPrototype(occurrence, prototype);
}

KVNResultCode KVNAsmProductOccurrenceInsertPartDefinition(KVNEntityHandle occurrence, KVNEntityHandle part) {
  return Insert<PartDefinition>(occurrence, part, [](auto& occurrence, auto& part) { occurrence.part = &part; });
}

KVNResultCode KVNAsmProductOccurrenceInsertDisplayFilter(KVNEntityHandle occurrence, KVNEntityHandle filter) {
  return Insert<kernel::Filter>(
      occurrence, filter, [](auto& occurrence, auto& filter) { occurrence.display_filters.emplace_back(&filter); });
}

KVNResultCode KVNAsmProductOccurrenceInsertView(KVNEntityHandle occurrence, KVNEntityHandle view) {
  return Insert<kernel::View>(occurrence, view, [](auto& occurrence, auto& view) { AddOnce(occurrence.views, view); });
}

KVNResultCode KVNAsmProductOccurrenceInsertLocation(KVNEntityHandle occurrence, KVNEntityHandle location) {
  return Enter([&] {
    auto& object = Need<ProductOccurrence>(occurrence);
    object.location.Reset(NeedOrNull<kernel::Transformation>(location));
  });
}

KVNResultCode KVNAsmProductOccurrenceInsertSceneDisplayParameters(
    KVNEntityHandle occurrence, uint32_t count, const KVNGraphSceneDisplayParametersData* parameters) {
  return Enter([&] {
    auto& object = Need<ProductOccurrence>(occurrence);
    for (auto& each : SceneParametersFromHost(parameters, count))
      object.scene_display_parameters.push_back(std::move(each));
  });
}

KVNResultCode KVNAsmProductOccurrenceAddView(KVNEntityHandle occurrence, KVNEntityHandle view) {
  return RunGuarded([&] {
    auto& object = Need<ProductOccurrence>(occurrence, KVN_INVALID_DATA_STRUCT_NULL);
    auto& added = Need<kernel::View>(view);
    AddOnce(object.views, added);
    object.annotations.insert(object.annotations.end(), added.annotations.begin(), added.annotations.end());
  });
}

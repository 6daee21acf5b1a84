// What only one modeller knows of its occurrences.
#include <kvnlibs/assembly.h>

#include "frame/fields.h"
#include "kernel/model/product_occurrence.h"

using namespace kvn;
using namespace kvn::kernel;

using Slw = KVNAsmProductOccurrenceSLWData;
using Cat = KVNAsmProductOccurrenceCatData;
using Cv5 = KVNAsmProductOccurrenceCV5Data;
using Ug = KVNAsmProductOccurrenceUgData;
using Proe = KVNAsmProductOccurrenceProeData;
using Inv = KVNAsmProductOccurrenceInvData;
using Attachment = KVNAsmSLWAttachmentData;
using ReferenceSet = KVNAsmUgRefsetData;

template <>
inline constexpr std::tuple kvn::kAllocated<Attachment>{
    &Attachment::m_pcReplacedFilePath, Elements{&Attachment::m_uiPathInAssemblySize, &Attachment::m_ppcPathInAssembly}};
template <>
inline constexpr std::tuple kvn::kAllocated<Slw>{&Slw::m_pcNodeSlwID, &Slw::m_pcCfgName,
                                                 Elements{&Slw::m_uiAttachmentsSize, &Slw::m_psAttachments}};
template <>
inline constexpr std::tuple kvn::kAllocated<Cat>{&Cat::m_pcModelName, &Cat::m_pcUser,    &Cat::m_pcDatm,
                                                 &Cat::m_pcTimem,     &Cat::m_pcVersion, &Cat::m_pcRelease};
template <>
inline constexpr std::tuple kvn::kAllocated<Cv5>{&Cv5::m_pcRootFilePath, &Cv5::m_pcVersion, &Cv5::m_pcPartNumber};
template <>
inline constexpr std::tuple kvn::kAllocated<ReferenceSet>{&ReferenceSet::m_pcRefset, &ReferenceSet::m_puiIds};
template <>
inline constexpr std::tuple kvn::kAllocated<Ug>{&Ug::m_pcName,
                                                &Ug::m_pcFileName,
                                                &Ug::m_pcInstanceFileName,
                                                &Ug::m_pcRefSet,
                                                &Ug::m_pcPartUID,
                                                &Ug::m_psPromotedBodies,
                                                Elements{&Ug::m_uiChildrenByRefsetSize, &Ug::m_psChildrenByRefset},
                                                Elements{&Ug::m_uiSolidsByRefsetSize, &Ug::m_psSolidsByRefset}};
template <>
inline constexpr std::tuple kvn::kAllocated<Proe>{&Proe::m_pcPartName, &Proe::m_pTransformation,
                                                  &Proe::m_ppExplodedProducts};
template <>
inline constexpr std::tuple kvn::kAllocated<Inv>{&Inv::m_puiOccurrenceIDs, &Inv::m_puiFlexibleOccurrenceIDs};

namespace {

constexpr Record kSlw{
    Text{&Slw::m_pcNodeSlwID, &SolidWorksInformation::node},
    Value{&Slw::m_iIndexCfg, &SolidWorksInformation::configuration},
    Text{&Slw::m_pcCfgName, &SolidWorksInformation::configuration_name},
    Value{&Slw::m_uiValue, &SolidWorksInformation::value},
};
constexpr Record kAttachment{
    Value{&Attachment::m_iConfigID, &SolidWorksInformation::Attachment::configuration},
    Value{&Attachment::m_iRiIndex, &SolidWorksInformation::Attachment::item},
    Text{&Attachment::m_pcReplacedFilePath, &SolidWorksInformation::Attachment::replaced_file},
    Texts{&Attachment::m_uiPathInAssemblySize, &Attachment::m_ppcPathInAssembly,
          &SolidWorksInformation::Attachment::path},
};
constexpr Record kCat{
    Value{&Cat::m_eCatiaFileType, &Catia4Information::file_type},
    Value{&Cat::m_iModelNumber, &Catia4Information::model_number},
    Value{&Cat::m_uiWorkspace, &Catia4Information::workspace},
    Value{&Cat::m_iTypeWorkspace, &Catia4Information::workspace_type},
    Text{&Cat::m_pcModelName, &Catia4Information::model},
    Text{&Cat::m_pcUser, &Catia4Information::user},
    Text{&Cat::m_pcDatm, &Catia4Information::date},
    Text{&Cat::m_pcTimem, &Catia4Information::time},
    Text{&Cat::m_pcVersion, &Catia4Information::version},
    Text{&Cat::m_pcRelease, &Catia4Information::release},
};
constexpr Record kCv5{
    Text{&Cv5::m_pcRootFilePath, &Catia5Information::root_file},
    Value{&Cv5::m_iRootModificationTime, &Catia5Information::root_modification_time},
    Value{&Cv5::m_iRootUpdateIndex, &Catia5Information::root_update_index},
    Value{&Cv5::m_iCurrentAsmProductIdentifier, &Catia5Information::product_identifier},
    Value{&Cv5::m_iNotUpdatedAsmProductIdentifier, &Catia5Information::outdated_product_identifier},
    Value{&Cv5::m_bProductInError, &Catia5Information::in_error},
    Value{&Cv5::m_bHasCGMInformation, &Catia5Information::has_cgm},
    Value{&Cv5::m_bFromCATPart, &Catia5Information::from_part},
    Text{&Cv5::m_pcVersion, &Catia5Information::version},
    Text{&Cv5::m_pcPartNumber, &Catia5Information::part_number},
};
constexpr Record kUg{
    Text{&Ug::m_pcName, &UnigraphicsInformation::name},
    Text{&Ug::m_pcFileName, &UnigraphicsInformation::file},
    Text{&Ug::m_pcInstanceFileName, &UnigraphicsInformation::instance_file},
    Text{&Ug::m_pcRefSet, &UnigraphicsInformation::reference_set},
    Text{&Ug::m_pcPartUID, &UnigraphicsInformation::part_uid},
    Value{&Ug::m_uiInstanceTag, &UnigraphicsInformation::instance_tag},
};
constexpr Record kProe{
    Value{&Proe::m_dAccuracy, &ProEInformation::accuracy},
    Text{&Proe::m_pcPartName, &ProEInformation::part},
    Value{&Proe::m_uiProEMemberType, &ProEInformation::member_type},
    Value{&Proe::m_uiProEMemberId, &ProEInformation::member},
    Value{&Proe::m_bIsXprOrXas, &ProEInformation::is_external},
    Value{&Proe::m_bHasFamilyTable, &ProEInformation::has_family_table},
    Value{&Proe::m_bHasBooleanOperation, &ProEInformation::has_boolean_operation},
    Value{&Proe::m_bHasFlexibleComponent, &ProEInformation::has_flexible_component},
};
constexpr Record kInv{
    Value{&Inv::m_eType, &InventorInformation::file_type},
    Value{&Inv::m_uiNodeID, &InventorInformation::node},
    Values{&Inv::m_uiOccurrenceIDsSize, &Inv::m_puiOccurrenceIDs, &InventorInformation::occurrences},
    Values{&Inv::m_uiFlexibleOccurrenceIDsSize, &Inv::m_puiFlexibleOccurrenceIDs,
           &InventorInformation::flexible_occurrences},
    Value{&Inv::m_bIsSubstituted, &InventorInformation::is_substituted},
};

void GetReferenceSet(const UnigraphicsInformation::IdsByReferenceSet::value_type& set, ReferenceSet& data) {
  data.m_pcRefset = CopyText(set.first);
  CopyArray(set.second, data.m_puiIds, data.m_uiIdsSize);
}

// Leaves the structure zeroed when the occurrence comes from another modeller, or the host is too old to know these.
template <class Information, class D, class Fill>
KVNResultCode GetInformation(KVNEntityHandle occurrence, D* data, const Fill& fill) {
  return Get<ProductOccurrence>(occurrence, data, [&](const ProductOccurrence& occurrence, D& data) {
    if (GetCallerInterfaceVersion() <= 20000 || !occurrence.information()) return;
    if (const auto* found = occurrence.information()->Specific<Information>()) fill(*found, data);
  });
}

}  // namespace

KVNResultCode KVNAsmProductOccurrenceGetSLW(KVNEntityHandle occurrence, Slw* data) {
  return GetInformation<SolidWorksInformation>(occurrence, data, [](const auto& information, Slw& data) {
    kSlw(information, data);
    FillArray(information.attachments, data.m_psAttachments, data.m_uiAttachmentsSize, kAttachment);
  });
}

KVNResultCode KVNAsmProductOccurrenceGetCat(KVNEntityHandle occurrence, Cat* data) {
  return GetInformation<Catia4Information>(occurrence, data, kCat);
}

KVNResultCode KVNAsmProductOccurrenceGetCV5(KVNEntityHandle occurrence, Cv5* data) {
  return GetInformation<Catia5Information>(occurrence, data, [](const auto& information, Cv5& data) {
    kCv5(information, data);
    std::ranges::copy(information.class_id, data.m_auiClsid);
  });
}

KVNResultCode KVNAsmProductOccurrenceGetUg(KVNEntityHandle occurrence, Ug* data) {
  return GetInformation<UnigraphicsInformation>(occurrence, data, [](const auto& information, Ug& data) {
    kUg(information, data);
    CopyArray(information.promoted_bodies, data.m_psPromotedBodies, data.m_uiPromotedBodiesSize, [](const auto& entry) {
      return KVNAsmUgPromotedBodyData{entry.first, entry.second.base_tag, entry.second.body};
    });
    FillArray(information.children, data.m_psChildrenByRefset, data.m_uiChildrenByRefsetSize, GetReferenceSet);
    FillArray(information.solids, data.m_psSolidsByRefset, data.m_uiSolidsByRefsetSize, GetReferenceSet);
  });
}

KVNResultCode KVNAsmProductOccurrenceGetProe(KVNEntityHandle occurrence, Proe* data) {
  return GetInformation<ProEInformation>(occurrence, data, [](const auto& information, Proe& data) {
    kProe(information, data);
    if (information.transformation) {
      data.m_pTransformation = AllocateArray<KVNMiscCartesianTransformationData>(1);
      *data.m_pTransformation = ToHost(*information.transformation);
    }
    CopyHandles(information.exploded_products, data.m_ppExplodedProducts, data.m_uiExplodedProductsSize);
  });
}

KVNResultCode KVNAsmProductOccurrenceGetInv(KVNEntityHandle occurrence, Inv* data) {
  return GetInformation<InventorInformation>(occurrence, data, [](const auto& information, Inv& data) {
    kInv(information, data);
    std::ranges::copy(information.class_id, data.m_auiClsid);
  });
}

KVNResultCode KVNAsmProductOccurrenceGetJT(KVNEntityHandle occurrence, KVNAsmProductOccurrenceJTData* data) {
  return GetInformation<JtInformation>(
      occurrence, data, [](const auto& jt, auto& data) { data.m_usValidDisplayFields = jt.valid_display_fields; });
}

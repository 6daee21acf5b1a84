// Model files.
#include "kernel/model/model_file.h"

#include <kvnlibs/loader.h>

#include "frame/convert.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

using namespace kvn;
using kernel::ModelFile;
using kernel::ProductOccurrence;

template <>
inline constexpr std::tuple kvn::kAllocated<KVNAsmModelFileData>{&KVNAsmModelFileData::m_ppProductOccurrences};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNFileContextData>{
    &KVNFileContextData::m_pcFileName, Elements{&KVNFileContextData::m_uiPathsSize, &KVNFileContextData::m_ppcPaths}};

KVNResultCode KVNAsmModelFileGet(KVNEntityHandle model_file, KVNAsmModelFileData* data) {
  return Get<ModelFile>(model_file, data, [](const ModelFile& file, KVNAsmModelFileData& data) {
    data.m_dUnit = file.unit;
    data.m_bUnitFromCAD = file.unit_from_cad;
    data.m_eModellerType = file.modellers.empty() ? 0 : file.modellers.front();
    Require(!file.roots.empty(), KVN_MODELFILE_INCONSISTENT_EMPTY);
    CopyHandles(file.roots, data.m_ppProductOccurrences, data.m_uiProductOccurrencesSize);
    data.m_pBIMData = HandleOf(file.bim_data);
  });
}

KVNResultCode KVNAsmModelFileCreate(const KVNAsmModelFileData* data, KVNEntityHandle* model_file) {
  return Create(data, model_file, [](const KVNAsmModelFileData& data) {
    Require(data.m_dUnit > 0, KVN_MODELFILE_INCONSISTENT_UNIT);
    const auto roots = ObjectsOf<ProductOccurrence>(data.m_ppProductOccurrences, data.m_uiProductOccurrencesSize);
    auto file = kernel::Make<ModelFile>();
    file->unit = data.m_dUnit;
    file->roots.assign(roots.begin(), roots.end());
    if (roots.empty()) file->roots.push_back(kernel::Make<ProductOccurrence>());
    return file;
  });
}

KVNResultCode KVNAsmModelFileDelete(KVNEntityHandle model_file) {
  return Enter([&] {
    auto& file = Need<ModelFile>(model_file);
    if (file.IsFreeStanding()) delete &file;
    kernel::DropAbandonedMeshes();
    kernel::Tables().FreeUnused();
  });
}

KVNResultCode KVNAsmModelFileGetUnit(KVNEntityHandle model_file, double* unit) {
  return Enter([&] {
    Require(unit, KVN_INVALID_OUTPUT_NULL);
    *unit = 0;
    if (!model_file) return KVN_ERROR;
    const auto& file = Need<ModelFile>(model_file, KVN_INVALID_ENTITY_NULL, KVN_INVALID_ENTITY_NULL);
    Require(!file.roots.empty(), KVN_INVALID_ENTITY_NULL);
    const std::optional<double> found = file.UnitFromCad();
    *unit = found.value_or(0);
    return found ? KVN_SUCCESS : KVN_ERROR;
  });
}

KVNResultCode KVNAsmModelFileCollectAllParts(KVNEntityHandle model_file, uint32_t* count, KVNEntityHandle* parts) {
  return Enter([&] {
    const auto& file = Need<ModelFile>(model_file);
    Require(count, KVN_INVALID_OUTPUT_NULL);
    const auto found = file.Parts();
    *count = static_cast<uint32_t>(found.size());
    if (parts) std::ranges::transform(found, parts, [](const auto* part) { return HandleOf(part); });
  });
}

KVNResultCode KVNAsmModelFileInsertProductOccurrence(KVNEntityHandle model_file, KVNEntityHandle occurrence) {
  return Enter([&] {
    auto& file = Need<ModelFile>(model_file);
    file.roots.emplace_back(&Need<ProductOccurrence>(occurrence));
  });
}

KVNResultCode KVNFileContextDelete(KVNFileContextData* context) {
  return Enter([&] {
    CheckData(context);
    Release(*context);
  });
}

#include <kvnlibs/repair.h>

#include <map>

#include "kernel/engines/adaptation.h"
#include "kernel/engines/model_change.h"
#include "kernel/engines/simplification.h"
#include "kernel/model/model_file.h"
#include "tools/bodies.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNAdaptBrepFaultData>{&KVNAdaptBrepFaultData::m_puiFaults};

namespace {

using kernel::AdaptationFault;
using kernel::AdaptedModel;
using kernel::BrepModel;
using kernel::Kind;

// The kinds below a base that hosts call by these numbers.
std::set<Kind> KindsOf(Kind base, std::span<const uint32_t> types, KVNResultCode when_other) {
  std::set<Kind> kinds;
  for (const uint32_t type : types) {
    auto kind = static_cast<uint16_t>(base);
    const auto last = static_cast<uint16_t>(kernel::LastOf(base));
    do Require(++kind <= last, when_other);
    while (static_cast<uint32_t>(kernel::InfoOf(Kind(kind)).public_type) != type);
    kinds.insert(Kind(kind));
  }
  return kinds;
}

kernel::AdaptationOptions FromHost(const KVNCopyAndAdaptBrepModelData& data) {
  kernel::AdaptationOptions options;
  options.curves =
      KindsOf(Kind::Curve, ArrayOf(data.m_puiAllowedCurves, data.m_uiAllowedCurvesSize), KVN_CRV_INVALID_PARAMETER);
  options.surfaces = KindsOf(Kind::Surface, ArrayOf(data.m_puiAllowedSurfaces, data.m_uiAllowedSurfacesSize),
                             KVN_SRF_INVALID_PARAMETERS);
  options.tolerance = data.m_dTolerance;
  return options;
}

KVNResultCode CodeOf(const AdaptationFault& fault) {
  if (fault.kind == Kind::BrepData) return KVN_TOOLS_NURBSCONVERT_GENERAL_FAILURE;
  return fault.kind == Kind::Face ? KVN_TOOLS_NURBSCONVERT_SURFACE_FAILURE : KVN_TOOLS_NURBSCONVERT_3D_FAILURE;
}

uint32_t* CopyFaults(const std::vector<AdaptationFault>& faults) {
  std::vector<uint32_t> numbers;
  for (const AdaptationFault& fault : faults) {
    const auto type = static_cast<uint32_t>(kernel::InfoOf(fault.kind).public_type);
    numbers.insert(numbers.end(), {type, static_cast<uint32_t>(CodeOf(fault)), uint32_t(fault.way.size())});
    numbers.insert(numbers.end(), fault.way.begin(), fault.way.end());
  }
  uint32_t* array = nullptr;
  size_t size = 0;
  CopyArray(numbers, array, size);
  return array;
}

KVNResultCode CopyAndAdapt(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                           KVNEntityHandle* adapted, uint32_t* fault_count, uint32_t** faults,
                           bool refuses_parsed_data = true, bool has_unit_parameters = false) {
  return Enter([&] {
    Require(brep_model && data && adapted, KVN_INVALID_ENTITY_NULL);
    *adapted = nullptr;
    if (fault_count) *fault_count = 0;
    if (faults) *faults = nullptr;
    const auto* const model = kernel::As<BrepModel>(&Need<kernel::Object>(brep_model));
    Require(model, KVN_NOT_IMPLEMENTED);
    if (refuses_parsed_data) RefuseParsedData(*model);
    kernel::AdaptationOptions options = FromHost(*data);
    options.unit_parameters = has_unit_parameters;
    Require(model->brep.get(), KVN_TOOLS_NURBSCONVERT_GENERAL_FAILURE);

    AdaptedModel copy = Breakable([&] { return Adapt(*model, options); });
    const KVNResultCode code = copy.faults.empty() ? KVN_SUCCESS : CodeOf(copy.faults[0]);
    if (code != KVN_SUCCESS && data->m_bContinueOnError != 1) return code;
    if (fault_count && faults) *faults = CopyFaults(copy.faults), *fault_count = uint32_t(copy.faults.size());
    *adapted = HandleOf(copy.model.Release());
    return code;
  });
}

KVNResultCode AdaptAll(const char* title, KVNEntityHandle model_file, const KVNCopyAndAdaptBrepModelData* data,
                       uint32_t* fault_count, KVNAdaptBrepFaultData** faults) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    CheckData(data);
    RefuseParsedData(model);
    const kernel::AdaptationOptions options = FromHost(*data);

    std::map<const BrepModel*, AdaptedModel> copies;  // an item may stand in several parts
    const auto adapt = [&](const std::vector<BrepModel*>& bodies, ProgressScope&) {
      kernel::NewBodies made{{}, std::vector<bool>(bodies.size(), true), {}};
      for (size_t i = 0; i < bodies.size(); ++i) {
        auto& copy = copies[bodies[i]];
        if (!copy.model) {
          copy = Adapt(*bodies[i], options);
          Require(copy.faults.empty() || data->m_bContinueOnError == 1,
                  copy.faults.empty() ? KVN_SUCCESS : CodeOf(copy.faults[0]));
          made.histories.push_back(HistoryOfCopy(*bodies[i]->brep, *copy.model->brep));
        }
        made.items.push_back({copy.model, i});
      }
      return made;
    };
    ProgressScope shown(title, 100), progress(shown, 100, 1);
    Breakable([&] { ReplaceBodies(model, false, adapt, progress); });

    std::erase_if(copies, [](const auto& copy) { return copy.second.faults.empty(); });
    if (fault_count && faults) {
      FillArray(copies, *faults, *fault_count, [](const auto& copy, KVNAdaptBrepFaultData& data) {
        const AdaptedModel& adapted = copy.second;
        data = {HandleOf(adapted.model), uint32_t(adapted.faults.size()), CopyFaults(adapted.faults)};
      });
    }
    return copies.empty() ? KVN_SUCCESS : KVN_TOOLS_CONTINUE_ON_ERROR;
  });
}

KVNResultCode ReleaseFaults(uint32_t* count, KVNAdaptBrepFaultData** faults) {
  return Enter([&] {
    Require(count && faults, KVN_INVALID_ENTITY_NULL);
    for (uint32_t i = 0; *faults && i < *count; ++i) Release((*faults)[i]);
    FreeAllocated(std::exchange(*faults, nullptr));
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNCopyAndAdaptBrepModel(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                       KVNEntityHandle* adapted) {
  return CopyAndAdapt(brep_model, data, adapted, nullptr, nullptr);
}
KVNResultCode KVNCopyAndAdaptBrepModelAdvanced(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                               KVNEntityHandle* adapted, uint32_t* fault_count, uint32_t** faults) {
  return CopyAndAdapt(brep_model, data, adapted, fault_count, faults);
}
KVNResultCode KVNCopyAndAdaptBrepModelAdvancedForOCC(KVNEntityHandle brep_model,
                                                     const KVNCopyAndAdaptBrepModelData* data, KVNEntityHandle* adapted,
                                                     uint32_t* fault_count, uint32_t** faults) {
  return CopyAndAdapt(brep_model, data, adapted, fault_count, faults, false);
}
KVNResultCode KVNCopyAndAdaptBrepModelUnitize(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                              KVNEntityHandle* adapted) {
  return CopyAndAdapt(brep_model, data, adapted, nullptr, nullptr, false, true);
}

KVNResultCode KVNAdaptAndReplaceAllBrepInModelFile(KVNEntityHandle model_file,
                                                   const KVNCopyAndAdaptBrepModelData* data) {
  return AdaptAll("KVNAdaptAndReplaceAllBrepInModelFile", model_file, data, nullptr, nullptr);
}
KVNResultCode KVNAdaptAndReplaceAllBrepInModelFileAdvanced(KVNEntityHandle model_file,
                                                           const KVNCopyAndAdaptBrepModelData* data,
                                                           uint32_t* fault_count, KVNAdaptBrepFaultData** faults) {
  if (!model_file) return ReleaseFaults(fault_count, faults);
  return AdaptAll("KVNAdaptAndReplaceAllBrepInModelFileAdvanced", model_file, data, fault_count, faults);
}
KVNResultCode KVNAdaptAndReplaceAllBrepInModelFileAdvancedForOCC(KVNEntityHandle model_file,
                                                                 const KVNCopyAndAdaptBrepModelData* data,
                                                                 uint32_t* fault_count,
                                                                 KVNAdaptBrepFaultData** faults) {
  return KVNAdaptAndReplaceAllBrepInModelFileAdvanced(model_file, data, fault_count, faults);
}

KVNResultCode KVNSimplifyModelFileWithAnalytics(KVNEntityHandle model_file, double tolerance, uint32_t kind_count,
                                                const uint32_t* kinds) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    RefuseParsedData(model);
    kernel::SimplificationOptions options{tolerance, {}, {}};
    if (kinds) {
      const auto has = [&](uint32_t kind) { return std::find(kinds, kinds + kind_count, kind) != kinds + kind_count; };
      options.surfaces = {.plane = has(kKVNTypeSurfPlane),
                          .cylinder = has(kKVNTypeSurfCylinder),
                          .sphere = has(kKVNTypeSurfSphere),
                          .cone = has(kKVNTypeSurfCone),
                          .torus = has(kKVNTypeSurfTorus)};
      options.curves = {.circle = has(kKVNTypeCrvCircle), .line = has(kKVNTypeCrvLine)};
    }
    ProgressScope shown("KVNSimplifyModelFileWithAnalytics", 100), progress(shown, 100, 1);
    Breakable([&] { Simplify(model, options, progress); });
  });
}
KVNResultCode KVNSimplifyModelFileCurveAndSurfaceAsAnalytic(KVNEntityHandle model_file, double tolerance) {
  return KVNSimplifyModelFileWithAnalytics(model_file, tolerance, 0, nullptr);
}

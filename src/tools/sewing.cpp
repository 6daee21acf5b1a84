#include <kvnlibs/repair.h>

#include "base/report.h"
#include "kernel/engines/model_change.h"
#include "kernel/engines/sewing.h"
#include "kernel/geometry/error.h"
#include "kernel/model/model_file.h"
#include "tools/bodies.h"

using namespace kvn;

KVNResultCode KVNSewBrep(const KVNEntityHandle* const* brep_models, uint32_t count, double tolerance,
                         const KVNSewOptionsData* options, KVNEntityHandle** sewn, uint32_t* sewn_count) {
  return Enter([&] {
    if (brep_models && *brep_models) RefuseParsedData({*brep_models, count});
    Require(tolerance >= 0, KVN_INVALID_DATA);
    Require(brep_models && *brep_models, KVN_INVALID_ENTITY_NULL);
    Require(count > 0, KVN_INVALID_DATA);
    Require(sewn && sewn_count, KVN_INVALID_ENTITY_NULL);
    if (options) CheckData(options);
    const auto models = ObjectsOf<kernel::BrepModel>(*brep_models, count);
    for (const kernel::BrepModel* model : models) Require(model->brep.get(), KVN_BREPDATA_INCONSISTENT_DATA);

    ProgressScope shown("KVNSewBrep", 100), progress(shown, 100, 1);
    kernel::NewBodies bodies = kernel::Sew(models, {tolerance, options && options->m_bSewOption == 1}, progress, 1);
    std::vector<kernel::Ref<kernel::RepresentationItem>> results;
    for (size_t i = 0, next = 0; i < models.size(); ++i) {
      if (!bodies.replaced[i]) results.push_back(kernel::DeepCopy(*models[i]));
      for (; next < bodies.items.size() && bodies.items[next].place == i; ++next)
        results.push_back(std::move(bodies.items[next].model));  // nobody else may keep it
    }
    CopyHandles(results, *sewn, *sewn_count);
    for (auto& result : results) result.Release();
  });
}

KVNResultCode KVNAsmModelFileSew(const KVNEntityHandle* model_file, double tolerance,
                                 const KVNSewOptionsData* options) {
  return Enter([&] {
    Require(model_file, KVN_INVALID_ENTITY_NULL);
    auto& model = Need<kernel::ModelFile>(*model_file);
    RefuseParsedData(model);
    CheckData(options);
    Require(tolerance >= 0, KVN_INVALID_DATA);

    const kernel::SewingOptions sewing{tolerance / model.unit, options->m_bSewOption == 1};
    ProgressScope shown("KVNAsmModelFileSew", 100), progress(shown, 100, 1);
    const auto sew = [&](const std::vector<kernel::BrepModel*>& bodies, ProgressScope& phase) {
      try {
        return kernel::Sew(bodies, sewing, phase, 1);
      } catch (const kernel::GeometryError& error) {
        Report(Severity::Warning, std::string("bodies of a part stay as they are: ") + error.what());
        return kernel::NewBodies{{}, std::vector<bool>(bodies.size()), {}};
      }
    };
    Breakable([&] { kernel::ReplaceBodies(model, true, sew, progress); });
  });
}

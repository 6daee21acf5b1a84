#include <kvnlibs/point_cloud.h>

#include "kernel/engines/projection.h"
#include "kernel/geometry/error.h"
#include "kernel/model/model_file.h"
#include "tools/bodies.h"

namespace kvn {

namespace {

using kernel::PlacedBody;
using kernel::ProjectionEngine;

kernel::Ref<ProjectionEngine> EngineFor(const std::vector<PlacedBody>& bodies, bool is_exact) {
  ProgressScope progress("", 100);
  const auto source = is_exact ? kernel::PartMeshes::Exact : kernel::PartMeshes::Stored;
  try {
    auto engine = kernel::Make<ProjectionEngine>(kernel::MeshesOf(bodies, source, progress, 60));
    engine->has_geometry = is_exact;
    for (const PlacedBody& body : bodies) engine->items.emplace_back(body.item);
    return engine;
  } catch (const kernel::GeometryError&) {
    throw Refused{is_exact ? KVN_TOPO_GEOMETRY_MISSING : KVN_ERROR};
  }
}

std::vector<PlacedBody> BodiesOf(const KVNProjectPointCloudManagerData& data) {
  std::vector<PlacedBody> bodies;
  for (uint32_t i = 0; i < data.m_uiRepItemsSize; ++i) {
    auto& item = NeedBody(data.m_ppRepItems[i]);
    const auto* const model = kernel::As<kernel::BrepModel>(&item);
    Require(!data.m_bExactGeometry || !model || model->brep, KVN_BREPDATA_INCONSISTENT_DATA);
    const double* const numbers = data.m_ppdTransformations ? data.m_ppdTransformations[i] : nullptr;
    Require(numbers || !data.m_ppdTransformations, KVN_INVALID_DATA);
    bodies.push_back({&item, MatrixFromHost(numbers)});
  }
  return bodies;
}

void Fill(const ProjectionEngine& engine, const kernel::Projection::Place& place, double tolerance,
          KVNProjectPointCloudResultData& result) {
  const bool is_exact = engine.projection.is_exact && engine.projection.items()[place.item].part->exact;
  result.m_bFlag1 = true;
  result.m_dSignedDistance = place.distance;
  result.m_sProjectedPoint = ToHost(place.point);
  result.m_uiIndex1 = place.item, result.m_uiIndex2 = place.face;
  if (!is_exact) result.m_iIndex3 = int32_t(place.triangle);
  result.m_sParameter = ToHost(place.uv);
  result.m_pEngineValue = HandleOf(engine.items[place.item]);
  result.m_bFlag2 = std::abs(place.distance) <= tolerance;
}

struct FreeResults {
  void operator()(KVNProjectPointCloudResultData* results) const { FreeAllocated(results); }
};

KVNProjectPointCloudResultData* ProjectAll(ProjectionEngine& engine, std::span<const KVNVector3dData> points,
                                           const KVNProjectPointCloudOptionsData& options) {
  const bool in_pairs = options.m_bUseSecondValue && !options.m_bUseFirstValue;
  const size_t count = in_pairs ? points.size() / 2 : points.size();
  const double tolerance = options.m_dTolerance > 0 ? options.m_dTolerance : 0.001;
  engine.projection.is_exact = options.m_bExactGeometry;
  engine.projection.limit = options.m_bUseFirstValue ? options.m_dFirstValue : std::numeric_limits<double>::max();
  ProgressScope progress("", int32_t(std::min<size_t>(std::max<size_t>(count, 100), INT32_MAX)));
  std::unique_ptr<KVNProjectPointCloudResultData, FreeResults> results(
      AllocateArray<KVNProjectPointCloudResultData>(count));
  for (size_t i = 0; i < count; ++i) {
    const auto place =
        in_pairs ? engine.projection.Along(FromHost(points[2 * i]), FromHost(points[2 * i + 1]), options.m_dSecondValue)
                 : engine.projection.Project(FromHost(points[i]));
    KVNProjectPointCloudResultData& result = results.get()[i];
    SetSizes(result);
    result.m_iIndex3 = -1;
    if (place) Fill(engine, *place, tolerance, result);
    if (i % 1024 == 1023) kernel::StopIf(progress.Step(1024));
  }
  return results.release();
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNProjectPointCloudManagerCreateFromRI(const KVNProjectPointCloudManagerData* data,
                                                      KVNEntityHandle* manager) {
  return CreateOrLeave(data, manager, [](const KVNProjectPointCloudManagerData& data) {
    Require(data.m_uiRepItemsSize > 0 && data.m_ppRepItems, KVN_INVALID_DATA);
    return EngineFor(BodiesOf(data), data.m_bExactGeometry);
  });
}

KVNResultCode KVNProjectPointCloudManagerCreateFromModelFile(KVNEntityHandle model_file, KVNEntityHandle* manager) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    Require(manager, KVN_INVALID_ENTITY_NULL);
    const std::vector<PlacedBody> bodies = kernel::VisibleBodiesOf(model);
    Require(!bodies.empty(), KVN_MODELFILE_INCONSISTENT_EMPTY);
    *manager = HandleOf(EngineFor(bodies, true).Release());
  });
}

KVNResultCode KVNProjectPointCloudManagerDelete(KVNEntityHandle manager) {
  return Enter([&] {
    if (manager) delete &NeedEngine<ProjectionEngine>(manager);
  });
}

KVNResultCode KVNProjectPointCloud3(KVNEntityHandle manager, uint32_t point_count, const KVNVector3dData* points,
                                    const KVNProjectPointCloudOptionsData* options,
                                    KVNProjectPointCloudResultData** results) {
  return Enter([&] {
    if (!manager) {
      if (results) FreeAllocated(std::exchange(*results, nullptr));
      return;
    }
    auto& engine = NeedEngine<ProjectionEngine>(manager);
    Require(points, KVN_INVALID_ENTITY_NULL);
    Require(options, KVN_INVALID_DATA_STRUCT_NULL);
    Require(options->m_usDataSize <= sizeof *options, KVN_INVALID_DATA_STRUCT_SIZE);
    Require(results, KVN_INVALID_ENTITY_NULL);
    const bool in_pairs = options->m_bUseSecondValue && !options->m_bUseFirstValue;
    Require(options->m_dTolerance >= 0 && (!options->m_bUseFirstValue || options->m_dFirstValue > 0) &&
                (!options->m_bUseSecondValue || options->m_dSecondValue > 0) && !(in_pairs && point_count % 2),
            KVN_INVALID_DATA);
    *results = nullptr;
    Require(!options->m_bExactGeometry || engine.has_geometry, KVN_INVALID_DATA);
    *results = ProjectAll(engine, {points, point_count}, *options);
  });
}

KVNResultCode KVNProjectPointCloud2(KVNEntityHandle manager, uint32_t point_count, const KVNVector3dData* points,
                                    uint8_t exact, uint32_t engine_mode, double tolerance,
                                    KVNProjectPointCloudResultData** results) {
  auto options = Prepared<KVNProjectPointCloudOptionsData>();
  options.m_bExactGeometry = exact, options.m_uiEngineMode = engine_mode, options.m_dTolerance = tolerance;
  return KVNProjectPointCloud3(manager, point_count, points, &options, results);
}

KVNResultCode KVNProjectPointCloud(uint32_t item_count, const KVNEntityHandle* items, uint32_t point_count,
                                   const KVNVector3dData* points, uint8_t exact, uint32_t engine_mode,
                                   KVNProjectPointCloudResultData** results) {
  const KVNResultCode refusal = Enter([&] { RefuseParsedData(ArrayOf(items, item_count)); });
  if (refusal != KVN_SUCCESS) return refusal;
  auto data = Prepared<KVNProjectPointCloudManagerData>();
  data.m_uiRepItemsSize = item_count, data.m_ppRepItems = const_cast<KVNEntityHandle*>(items);
  data.m_bExactGeometry = exact;
  KVNEntityHandle manager = nullptr;
  if (const KVNResultCode code = KVNProjectPointCloudManagerCreateFromRI(&data, &manager); code != KVN_SUCCESS)
    return code;
  const KVNResultCode code = KVNProjectPointCloud2(manager, point_count, points, exact, engine_mode, 0, results);
  KVNProjectPointCloudManagerDelete(manager);
  return code;
}

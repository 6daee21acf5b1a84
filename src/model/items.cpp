// What all representation items have in common: tessellation, coordinate system, copies.
#include <kvnlibs/items.h>

#include "frame/entry.h"
#include "frame/mesh_parameters.h"
#include "kernel/drawing/block.h"
#include "kernel/model/items.h"
#include "kernel/model/mesh_check.h"
#include "kernel/model/model_file.h"

using namespace kvn;
using kernel::CoordinateSystem;
using kernel::RepresentationItem;
using kernel::Tessellation;

namespace {

// The kinds whose tessellation follows from exact geometry.
RepresentationItem& NeedMeshedItem(KVNEntityHandle handle) {
  auto& item = Need<RepresentationItem>(handle);
  Require(kernel::Is<kernel::BrepModel>(&item) || kernel::Is<kernel::CurveItem>(&item) ||
              kernel::Is<kernel::DrawingBlock>(&item),
          KVN_INVALID_ENTITY_TYPE);
  return item;
}

void PlaceItem(RepresentationItem& item, KVNEntityHandle coordinate_system) {
  if (!coordinate_system) return;
  Require(item.SetCoordinateSystem(&Need<CoordinateSystem>(coordinate_system)), KVN_INVALID_DATA);
}

}  // namespace

KVNResultCode KVNRiRepresentationItemGet(KVNEntityHandle item, KVNRiRepresentationItemData* data) {
  return Get<RepresentationItem>(item, data, [](RepresentationItem& item, KVNRiRepresentationItemData& data) {
    data.m_pTessBase = HandleOf(item.tessellation());
    data.m_pCoordinateSystem = HandleOf(item.coordinate_system());
  });
}

KVNResultCode KVNRiRepresentationItemSet(KVNEntityHandle handle, const KVNRiRepresentationItemData* data) {
  return Enter([&] {
    auto& item = Need<RepresentationItem>(handle);
    CheckData(data);
    PlaceItem(item, data->m_pCoordinateSystem);
    Tessellation* const tessellation = NeedOrNull<Tessellation>(data->m_pTessBase);
    Require(!kernel::Is<kernel::TessellationMarkup>(tessellation), KVN_RI_CANNOT_ATTACH_TESS);
    item.SetTessellation(tessellation);
  });
}

KVNResultCode KVNRiRepresentationItemEditCoordinateSystem(KVNEntityHandle coordinate_system, KVNEntityHandle item) {
  return Enter([&] { PlaceItem(Need<RepresentationItem>(item), coordinate_system); });
}

KVNResultCode KVNRiRepresentationItemDeepCopy(KVNEntityHandle item, KVNEntityHandle* copy) {
  return Enter([&] {
    const auto& original = Need<RepresentationItem>(item);
    Require(copy, KVN_INVALID_ENTITY_NULL);
    *copy = HandleOf(DeepCopy(original).Release());
  });
}

KVNResultCode KVNRiRepresentationItemComputeTessellation(KVNEntityHandle item,
                                                         const KVNRWParamsTessellationData* options) {
  return Enter([&] {
    Need<RepresentationItem>(item);
    CheckData(options);
    return NeedMeshedItem(item).Tessellate(FromHost(*options)) ? KVN_SUCCESS : KVN_ERROR;
  });
}

KVNResultCode KVNRiReleaseTessellation(KVNEntityHandle item) {
  return Enter([&] { NeedMeshedItem(item).SetTessellation(nullptr); });
}

KVNResultCode KVNAsmModelFileFindFreeEdgesInTessellation(KVNEntityHandle model_file, bool solids_only,
                                                         uint32_t* free_edges, uint32_t* thin_triangles) {
  return Enter([&] {
    const auto& model = Need<kernel::ModelFile>(model_file);
    Require(free_edges && thin_triangles, KVN_INVALID_ENTITY_NULL);
    const kernel::MeshFlaws flaws = FindMeshFlaws(model, solids_only);
    *free_edges = flaws.free_edges;
    *thin_triangles = flaws.thin_triangles;
    if (flaws.free_edges && flaws.thin_triangles) return KVN_TESSELLATION_FILIFORM_TRIS_FREE_EDGES;
    if (flaws.free_edges) return KVN_TESSELLATION_FREE_EDGES;
    return flaws.thin_triangles ? KVN_TESSELLATION_FILIFORM_TRIS : KVN_SUCCESS;
  });
}

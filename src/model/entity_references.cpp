// Entities made to point at something.
#include "kernel/model/references.h"

#include <kvnlibs/misc.h>

#include "frame/convert.h"
#include "kernel/model/items.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/topology.h"

using namespace kvn;
using kernel::CoordinateSystem;
using kernel::EntityReference;
using kernel::MarkupLinkedItem;
using kernel::ReferenceOnCsysItem;
using kernel::ReferenceOnTopology;

// Names the array that KVNMiscReferenceOnTopologyGet allocates through CopyArray.
template <>
inline constexpr std::tuple kvn::kAllocated<KVNMiscReferenceOnTopologyData>{
    &KVNMiscReferenceOnTopologyData::m_puiIndices};
template <>
inline constexpr std::tuple kvn::kAllocated<KVNMiscReferenceOnTessData>{&KVNMiscReferenceOnTessData::m_puiIndices};

namespace {

// Object for a type that no topology item has.
kernel::Kind TopologyKindOf(uint32_t type) {
  // The context is tested by itself, ahead of the search, which covers just the kinds that come
  // after TopologyItem.
  if (type == kKVNTypeTopoContext) return kernel::Kind::TopologyContext;
  // The search relies on the topology kinds standing in one unbroken run that ends at LastOf. A
  // kind added outside that run would not be found.
  const auto last = static_cast<uint16_t>(LastOf(kernel::Kind::TopologyItem));
  for (auto i = static_cast<uint16_t>(kernel::Kind::TopologyItem) + 1; i <= last; ++i) {
    const auto kind = static_cast<kernel::Kind>(i);
    // Body is passed over, so its public type number never selects it. If two kinds shared a
    // number, the first in the enumeration would win.
    if (kind != kernel::Kind::Body && kernel::InfoOf(kind).public_type == static_cast<int32_t>(type)) return kind;
  }
  return kernel::Kind::Object;
}

// One row ties a piece as a MarkupLinkedItem stores it to its type in the interface. The Get
// function searches by piece and the Create function by type, so both values must be unique among
// the rows.
struct MeshPiece {
  MarkupLinkedItem::MeshPiece piece;
  KVNEntityType type;
  uint32_t index_count;  // 0 for any number
};
constexpr MeshPiece kMeshPieces[] = {{MarkupLinkedItem::Face, kKVNTypeTessFace, 0},
                                     {MarkupLinkedItem::Edge, kKVNTypeTessEdge, 3},
                                     {MarkupLinkedItem::Vertex, kKVNTypeTessVertex, 4}};

}  // namespace

KVNResultCode KVNMiscReferenceOnTopologyGet(KVNEntityHandle reference, KVNMiscReferenceOnTopologyData* data) {
  return Get<ReferenceOnTopology>(reference, data, [](auto& reference, auto& data) {
    // The reverse of TopologyKindOf: the stored kind is turned back into its public type number.
    data.m_eTopoType = kernel::InfoOf(reference.item_kind).public_type;
    data.m_pBrepData = HandleOf(reference.brep);
    CopyArray(reference.indices, data.m_puiIndices, data.m_uiIndexCount);
  });
}

KVNResultCode KVNMiscReferenceOnTopologyCreate(const KVNMiscReferenceOnTopologyData* data, KVNEntityHandle* reference) {
  return Create(data, reference, [](const KVNMiscReferenceOnTopologyData& data) {
    auto reference = kernel::Make<ReferenceOnTopology>();
    reference->brep = &Need<kernel::BrepData>(data.m_pBrepData);
    reference->item_kind = TopologyKindOf(data.m_eTopoType);
    const auto indices = ArrayOf(data.m_puiIndices, data.m_uiIndexCount, KVN_INVALID_DATA_STRUCT_NULL);
    reference->indices.assign(indices.begin(), indices.end());
    return reference;
  });
}

KVNResultCode KVNMiscReferenceOnTessGet(KVNEntityHandle reference, KVNMiscReferenceOnTessData* data) {
  return Get<MarkupLinkedItem>(reference, data, [](auto& reference, auto& data) {
    // The target is tested for null before its type is asked, so a missing target and a target of
    // another type give different codes.
    Require(reference.target(), KVN_INVALID_ENTITY_NULL);
    Require(kernel::Is<kernel::PolyBrepModel>(reference.target()), KVN_INVALID_ENTITY_TYPE);
    // A piece that has no row assigns nothing here, so m_eTessType keeps the value it had.
    for (const MeshPiece& piece : kMeshPieces)
      if (piece.piece == reference.mesh_piece) data.m_eTessType = piece.type;
    data.m_pPolyBrepModel = HandleOf(reference.target());
    data.m_pProductOccurrence = HandleOf(reference.occurrence);
    CopyArray(reference.indices, data.m_puiIndices, data.m_uiIndexCount);
  });
}

KVNResultCode KVNMiscReferenceOnTessCreate(const KVNMiscReferenceOnTessData* data, KVNEntityHandle* reference) {
  return Create(data, reference, [](const KVNMiscReferenceOnTessData& data) {
    // The count is tested before the pointer, so a count of 0 gives the size error even if the
    // array is null too.
    Require(data.m_uiIndexCount, KVN_INVALID_DATA_STRUCT_SIZE);
    Require(data.m_puiIndices, KVN_INVALID_DATA_STRUCT_NULL);
    auto& model = Need<kernel::PolyBrepModel>(data.m_pPolyBrepModel);
    // The occurrence is optional, while the model above is required.
    auto* const occurrence = NeedOrNull<kernel::ProductOccurrence>(data.m_pProductOccurrence);
    const auto* const piece = std::ranges::find(kMeshPieces, data.m_eTessType, &MeshPiece::type);
    Require(piece != std::end(kMeshPieces), KVN_INVALID_ENTITY_TYPE);
    // An edge must come with exactly 3 indices and a vertex with 4, so an edge with 2 is refused
    // as inconsistent. A face takes any count, except the 0 already refused above.
    Require(piece->index_count == 0 || piece->index_count == data.m_uiIndexCount,
            KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE);
    // The object is made after the checks on the input, so refused data creates nothing.
    auto reference = kernel::Make<MarkupLinkedItem>();
    (void)reference->SetTarget(&model);
    reference->occurrence = occurrence;
    reference->mesh_piece = piece->piece;
    reference->indices.assign(data.m_puiIndices, data.m_puiIndices + data.m_uiIndexCount);
    return reference;
  });
}

KVNResultCode KVNMiscReferenceOnCsysItemGet(KVNEntityHandle reference, KVNMiscReferenceOnCsysItemData* data) {
  return Get<ReferenceOnCsysItem>(reference, data, [](auto& reference, auto& data) {
    data.m_pCoordinateSystem = HandleOf(reference.coordinate_system);
    data.m_usIndex = reference.index;
  });
}

KVNResultCode KVNMiscReferenceOnCsysItemCreate(const KVNMiscReferenceOnCsysItemData* data, KVNEntityHandle* reference) {
  return Create(data, reference, [](const KVNMiscReferenceOnCsysItemData& data) {
    auto reference = kernel::Make<ReferenceOnCsysItem>();
    reference->coordinate_system = &Need<CoordinateSystem>(data.m_pCoordinateSystem);
    // The index is stored as given. KVNMiscEntityReferenceCreate later tells apart 1 to 6, which
    // mean an item of the system, from the rest.
    reference->index = data.m_usIndex;
    return reference;
  });
}

KVNResultCode KVNMiscEntityReferenceGet(KVNEntityHandle reference, KVNMiscEntityReferenceData* data) {
  return Get<EntityReference>(reference, data, [](auto& reference, auto& data) {
    data.m_pEntity = HandleOf(reference.target());
    data.m_pCoordinateSystem = HandleOf(reference.coordinate_system);
  });
}

// A target that is a ReferenceOnCsysItem is kept when its index is 1 to 6. With index 0 or 7, the
// new reference points at the coordinate system of that item instead.
KVNResultCode KVNMiscEntityReferenceCreate(const KVNMiscEntityReferenceData* data, KVNEntityHandle* reference) {
  return Create(data, reference, [](const KVNMiscEntityReferenceData& data) {
    // A target is required here, whereas KVNMiscEntityReferenceSet also passes a null one on to
    // SetTarget.
    auto* target = &Need<kernel::Object>(data.m_pEntity, KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE);
    auto* const coordinate_system = NeedOrNull<CoordinateSystem>(data.m_pCoordinateSystem);
    // An item that no coordinate system has stands for the whole system.
    if (const auto* item = kernel::As<ReferenceOnCsysItem>(target); item && (item->index < 1 || item->index > 6))
      target = item->coordinate_system.get();
    auto reference = kernel::Make<EntityReference>();
    (void)reference->SetTarget(target);
    reference->coordinate_system = coordinate_system;
    return reference;
  });
}

KVNResultCode KVNMiscEntityReferenceSet(KVNEntityHandle reference, const KVNMiscEntityReferenceData* data) {
  return Enter([&] {
    CheckData(data);
    auto& object = Need<EntityReference>(reference, KVN_ENTITYREFERENCE_INCONSISTENT);
    // The result of SetTarget decides whether the change is accepted, and a refusal ends the call
    // before the coordinate system is touched.
    Require(object.SetTarget(NeedOrNull<kernel::Object>(data->m_pEntity)), KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE);
    // A null coordinate system means "keep the present one", so this function can replace the
    // system but not remove it.
    if (auto* system = NeedOrNull<CoordinateSystem>(data->m_pCoordinateSystem)) object.coordinate_system = system;
  });
}

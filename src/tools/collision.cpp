#include <kvnlibs/collision.h>

#include "kernel/engines/collision.h"
#include "tools/bodies.h"

namespace kvn {
namespace {

using kernel::Collision;

int32_t StatusOf(Collision::Relation relation) {
  switch (relation) {
    case Collision::TooNear:
      return kKVNCollisionTooNear;
    case Collision::EdgeContact:
      return kKVNCollisionContactAtEdge;
    case Collision::FaceContact:
      return kKVNCollisionContactAtFace;
    case Collision::Clash:
      return kKVNCollisionClash;
    case Collision::FirstInSecond:
      return kKVNCollisionFirstInSecond;
    case Collision::SecondInFirst:
      return kKVNCollisionSecondInFirst;
    default:
      return kKVNCollisionNear;
  }
}

void Check(const KVNCollisionParametersData& p) {
  Require(p.m_dUpperDistance == -1 || p.m_dUpperDistance > p.m_dDistance, KVN_INVALID_DATA);
  Require(p.m_dDistance == 0 || p.m_dDistance >= 0.1, KVN_INVALID_DATA);
  Require(p.m_dTolerance >= 0.01 && (p.m_dDistance == 0 || p.m_dTolerance <= p.m_dDistance), KVN_INVALID_DATA);
}

void Collect(const KVNCollisionGroupData& group, std::vector<kernel::PlacedBody>& bodies) {
  for (const KVNCollisionItemData& item : ArrayOf(group.m_pItems, group.m_uiItemsSize)) {
    Require(SizesMatch(item), KVN_INVALID_DATA_STRUCT_SIZE);
    bodies.push_back({&NeedBody(item.m_pEntity, KVN_INVALID_DATA), MatrixFromHost(item.m_pdMatrix)});
  }
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNCollisionCompute(const KVNCollisionGroupData* first, const KVNCollisionGroupData* second,
                                  const KVNCollisionParametersData* parameters, uint32_t* pair_count,
                                  KVNCollisionPairData** pairs) {
  return Enter([&] {
    if (!first && !second) {
      if (pairs) FreeAllocated(std::exchange(*pairs, nullptr));
      return;
    }
    CheckData(parameters);
    CheckData(first);
    Require(!second || SizesMatch(*second), KVN_INVALID_DATA_STRUCT_SIZE);
    Require(first->m_uiItemsSize >= (second ? 1 : 2) && (!second || second->m_uiItemsSize >= 1), KVN_INVALID_DATA);
    Check(*parameters);
    Require(pair_count && pairs, KVN_INVALID_ENTITY_NULL);
    std::vector<kernel::PlacedBody> bodies;
    Collect(*first, bodies);
    if (second) Collect(*second, bodies);

    ProgressScope progress("", 100);
    Collision collision;
    collision.distance = parameters->m_dDistance, collision.tolerance = parameters->m_dTolerance;
    collision.upper_distance = std::max(parameters->m_dUpperDistance, 0.);
    const uint32_t count = first->m_uiItemsSize;
    for (uint32_t i = 0; const auto& item : MeshesOf(bodies, kernel::PartMeshes::Exact, progress, 50))
      collision.Add(item, i++ >= count);
    const auto found = collision.Compute(second ? Collision::BetweenGroups : Collision::WithinGroups, progress, 50);
    CopyArray(found, *pairs, *pair_count, [&](const Collision::Pair& pair) {
      const uint32_t start = second ? count : 0;
      return KVNCollisionPairData{sizeof(KVNCollisionPairData), int32_t(pair.first), int32_t(pair.second - start),
                                  StatusOf(pair.relation)};
    });
  });
}

// Sewing and owners of topology as a host asks for them; what sewing does to bodies is tested with the engines.
#include <gmock/gmock.h>

#include "tools/scene.h"

namespace kvn::test {
namespace {

class RepairTest : public SceneTest {
 protected:
  static double VolumeOf(KVNEntityHandle model) {
    auto properties = Prepared<KVNPhysicalPropertiesData>();
    EXPECT_EQ(api.KVNComputeModelFilePhysicalProperties(model, &properties), KVN_SUCCESS);
    return properties.m_bClosed ? properties.m_dVolume : 0;
  }
  static KVNEntityHandle Load(const char* file) {
    const KVNRWParamsLoadData parameters = KVNReadEverything();
    KVNEntityHandle model = nullptr;
    EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(file, &parameters, &model), KVN_SUCCESS);
    return model;
  }
  static inline const KVNSewOptionsData kSewing{sizeof(KVNSewOptionsData), 0};
};

TEST_F(RepairTest, FacesOfAnIgesFileBecomeSolids) {
  const KVNEntityHandle model = Load(KVN_TEST_MODELS "/faces.igs");
  EXPECT_EQ(VolumeOf(model), 0);
  ASSERT_EQ(api.KVNAsmModelFileSew(&model, 0.01, &kSewing), KVN_SUCCESS);
  EXPECT_NEAR(VolumeOf(model), 6, 1e-6);
  EXPECT_EQ(api.KVNAsmModelFileSew(&model, -1, &kSewing), KVN_INVALID_DATA);
  const KVNSewOptionsData wrong{8, 0};
  EXPECT_EQ(api.KVNAsmModelFileSew(&model, -1, &wrong), KVN_INVALID_DATA_STRUCT_SIZE);
  EXPECT_EQ(api.KVNAsmModelFileSew(&model, -1, nullptr), KVN_INVALID_DATA_STRUCT_NULL);
  EXPECT_EQ(api.KVNAsmModelFileSew(nullptr, -1, nullptr), KVN_INVALID_ENTITY_NULL);
  api.KVNAsmModelFileDelete(model);
}

TEST_F(RepairTest, SewnModelsBelongToTheCaller) {
  Handles models = ItemsOf(KVN_TEST_MODELS "/faces.igs");  // they become one, the brick stays as it is
  models.push_back(Brick());
  const KVNEntityHandle* const given = models.data();
  KVNEntityHandle* sewn = nullptr;
  uint32_t count = 0;
  ASSERT_EQ(api.KVNSewBrep(&given, models.size(), 0.01, &kSewing, &sewn, &count), KVN_SUCCESS);
  ASSERT_EQ(count, 2u);
  for (KVNEntityHandle model : models) api.KVNEntityDelete(model);
  for (uint32_t i = 0; i < count; ++i) {
    EXPECT_TRUE(IsAlive(sewn[i]));
    api.KVNEntityDelete(sewn[i]);
  }
  KVNAllocateFunction allocate = nullptr;
  KVNReleaseFunction release = nullptr;
  api.KVNDllGetMemoryFunctions(&allocate, &release);
  release(sewn);
  EXPECT_EQ(api.KVNSewBrep(&given, 0, 0, &kSewing, &sewn, &count), KVN_INVALID_DATA);
  EXPECT_EQ(api.KVNSewBrep(nullptr, 1, 0, &kSewing, &sewn, &count), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNSewBrep(nullptr, 1, -1, &kSewing, &sewn, &count), KVN_INVALID_DATA);
}

TEST_F(RepairTest, AdaptationSaysWhatItCannotDo) {
  const KVNEntityHandle brick = Brick(), mesh = MeshedBrick();
  auto data = Prepared<KVNCopyAndAdaptBrepModelData>();
  KVNEntityHandle copy = nullptr;
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModel(brick, nullptr, &copy), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModel(mesh, &data, &copy), KVN_NOT_IMPLEMENTED);
  uint32_t curve = kKVNTypeCrvBase, surface = kKVNTypeSurfBase;
  data.m_puiAllowedSurfaces = &surface, data.m_uiAllowedSurfacesSize = 1;
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModel(brick, &data, &copy), KVN_SRF_INVALID_PARAMETERS);
  data.m_puiAllowedCurves = &curve, data.m_uiAllowedCurvesSize = 1;
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModel(brick, &data, &copy), KVN_CRV_INVALID_PARAMETER);
  curve = kKVNTypeCrvLine, surface = kKVNTypeSurfPlane;
  uint32_t count = 7, *faults = nullptr;
  ASSERT_EQ(api.KVNCopyAndAdaptBrepModelAdvanced(brick, &data, &copy, &count, &faults), KVN_SUCCESS);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(faults, nullptr);
  for (KVNEntityHandle item : {brick, mesh, copy}) api.KVNEntityDelete(item);
}

TEST_F(RepairTest, ModelsAreAdaptedAndSimplified) {
  const KVNEntityHandle brick = Brick();
  const KVNEntityHandle model = Model({Occurrence("brick", {.degrees = 30}, Part({brick}))});
  auto data = Prepared<KVNCopyAndAdaptBrepModelData>();
  uint32_t count = 7;
  KVNAdaptBrepFaultData* faults = nullptr;
  ASSERT_EQ(api.KVNAdaptAndReplaceAllBrepInModelFileAdvanced(model, &data, &count, &faults), KVN_SUCCESS);
  EXPECT_EQ(count, 0u);
  EXPECT_FALSE(IsAlive(brick));
  EXPECT_NEAR(VolumeOf(model), 6, 1e-6);
  EXPECT_EQ(api.KVNSimplifyModelFileCurveAndSurfaceAsAnalytic(model, 0.01), KVN_SUCCESS);
  EXPECT_NEAR(VolumeOf(model), 6, 1e-6);
  EXPECT_EQ(api.KVNAdaptAndReplaceAllBrepInModelFileAdvanced(nullptr, nullptr, &count, &faults), KVN_SUCCESS);
  data.m_usDataSize = 8;
  EXPECT_EQ(api.KVNAdaptAndReplaceAllBrepInModelFile(model, &data), KVN_INVALID_DATA_STRUCT_SIZE);
  EXPECT_EQ(api.KVNAdaptAndReplaceAllBrepInModelFile(nullptr, &data), KVN_INVALID_ENTITY_NULL);
  api.KVNAsmModelFileDelete(model);
}

TEST_F(RepairTest, TopologyKnowsItsOwners) {
  const KVNEntityHandle brick = Brick(), other = Brick();
  auto model = Prepared<KVNRiBrepModelData>();
  api.KVNRiBrepModelGet(brick, &model);
  uint32_t count = 0;
  KVNEntityHandle* faces = nullptr;
  ASSERT_EQ(api.KVNTopoBrepDataGetFaces(model.m_pBrepData, &count, &faces), KVN_SUCCESS);

  KVNTopoItemOwnersManager* manager = nullptr;
  ASSERT_EQ(api.KVNTopoItemOwnersManagerGet(brick, &manager), KVN_SUCCESS);
  auto* const first = manager;
  ASSERT_EQ(api.KVNTopoItemOwnersManagerGet(brick, &manager), KVN_SUCCESS);
  EXPECT_EQ(manager, first);
  const auto owners_of = [&](KVNEntityHandle item) {
    Handles owners;
    KVNTopoItemOwner* owner = nullptr;
    if (api.KVNTopoItemOwnersGet(manager, item, &owner) != KVN_SUCCESS) return owners;
    for (; owner; owner = owner->m_pNext) owners.push_back(owner->m_pOwner);
    return owners;
  };
  auto face = Prepared<KVNTopoFaceData>();
  api.KVNTopoFaceGet(faces[0], &face);
  auto loop = Prepared<KVNTopoLoopData>();
  api.KVNTopoLoopGet(face.m_ppLoops[0], &loop);
  auto coedge = Prepared<KVNTopoCoEdgeData>();
  api.KVNTopoCoEdgeGet(loop.m_ppCoEdges[1], &coedge);
  auto edge = Prepared<KVNTopoEdgeData>();
  api.KVNTopoEdgeGet(coedge.m_pEdge, &edge);
  EXPECT_EQ(owners_of(face.m_ppLoops[0]), Handles{faces[0]});
  EXPECT_EQ(owners_of(loop.m_ppCoEdges[1]), Handles{face.m_ppLoops[0]});
  EXPECT_THAT(owners_of(coedge.m_pEdge), testing::ElementsAre(loop.m_ppCoEdges[1], testing::_));
  EXPECT_EQ(owners_of(edge.m_pStartVertex).size(), 3u);
  const Handles shell = owners_of(faces[0]);
  ASSERT_EQ(shell.size(), 1u);
  const Handles connex = owners_of(shell[0]);
  ASSERT_EQ(connex.size(), 1u);
  KVNTopoItemOwner* owner = nullptr;
  EXPECT_EQ(api.KVNTopoItemOwnersGet(manager, connex[0], &owner), KVN_ERROR);
  EXPECT_EQ(api.KVNTopoItemOwnersGet(nullptr, faces[0], &owner), KVN_INVALID_ENTITY_NULL);

  ASSERT_EQ(api.KVNTopoItemOwnersManagerGet(other, &manager), KVN_SUCCESS);
  EXPECT_EQ(owners_of(faces[0]), Handles());
  EXPECT_EQ(api.KVNTopoItemOwnersManagerGet(nullptr, &manager), KVN_SUCCESS);
  EXPECT_EQ(manager, nullptr);
  EXPECT_EQ(api.KVNTopoItemOwnersManagerGet(nullptr, &manager), KVN_INVALID_ENTITY_NULL);

  api.KVNTopoEdgeGet(nullptr, &edge), api.KVNTopoCoEdgeGet(nullptr, &coedge);
  api.KVNTopoLoopGet(nullptr, &loop), api.KVNTopoFaceGet(nullptr, &face);
  api.KVNTopoBrepDataGetFaces(nullptr, &count, &faces);
  api.KVNRiBrepModelGet(nullptr, &model);
  for (KVNEntityHandle item : {brick, other}) api.KVNEntityDelete(item);
}

}  // namespace
}  // namespace kvn::test

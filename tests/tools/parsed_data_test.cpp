// Bodies that a CAD system's own data stand for: tools tell them from bodies with geometry.
#include "tools/scene.h"

namespace kvn::test {
namespace {

class ParsedDataTest : public SceneTest {
 protected:
  static void SetParsedData(KVNEntityHandle item) {
    struct {
      uint32_t code = 1, unused = 0;
      uint64_t size = 0;
      double value = 1;
    } block;
    EXPECT_EQ(api.KVNRiSetParsedData(item, sizeof block, reinterpret_cast<uint8_t*>(&block)), KVN_SUCCESS);
  }
  // Without geometry.
  static KVNEntityHandle Unread() {
    const auto nothing = Prepared<KVNTopoBrepDataData>();
    auto data = Prepared<KVNRiBrepModelData>();
    EXPECT_EQ(api.KVNTopoBrepDataCreate(&nothing, &data.m_pBrepData), KVN_SUCCESS);
    KVNEntityHandle item = nullptr;
    EXPECT_EQ(api.KVNRiBrepModelCreate(&data, &item), KVN_SUCCESS);
    SetParsedData(item);
    return item;
  }
};

TEST_F(ParsedDataTest, ToolsRefuseIt) {
  const KVNEntityHandle item = Unread();
  const KVNEntityHandle model = Model({Occurrence("", {}, Part({Brick(), Unread()}))});
  const KVNEntityHandle* const items = &item;
  KVNEntityHandle made = nullptr, *many = nullptr, *others = nullptr;
  uint32_t count = 0, *faults = nullptr;
  auto properties = Prepared<KVNPhysicalPropertiesData>();
  auto section = Prepared<KVNPlanarSectionData>();
  auto cut = Prepared<KVNMultiPlanarSectionData>();
  auto adaptation = Prepared<KVNCopyAndAdaptBrepModelData>();
  auto view = Prepared<KVNHLRViewPlaneData>();
  view.m_dXDirection[0] = view.m_dYDirection[1] = 1;
  auto sewing = Prepared<KVNSewOptionsData>();
  KVNHLRRepresentationItemData* lines = nullptr;
  KVNProjectPointCloudResultData* places = nullptr;
  const auto point = Prepared<KVNVector3dData>();
  const auto refusal = KVN_INCOMPATIBLE_FUNCTION_WITH_KEEP_PARSED_ENTITY_MODE;

  EXPECT_EQ(api.KVNSewBrep(&items, 1, -1, nullptr, &many, &count), refusal);
  EXPECT_EQ(api.KVNAsmModelFileSew(&model, 0.1, &sewing), refusal);
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModel(item, &adaptation, &made), refusal);
  EXPECT_EQ(api.KVNCopyAndAdaptBrepModelAdvanced(item, &adaptation, &made, &count, &faults), refusal);
  EXPECT_NE(api.KVNCopyAndAdaptBrepModelAdvancedForOCC(item, &adaptation, &made, &count, &faults), refusal);
  EXPECT_EQ(api.KVNAdaptAndReplaceAllBrepInModelFile(model, &adaptation), refusal);
  EXPECT_EQ(api.KVNSimplifyModelFileCurveAndSurfaceAsAnalytic(model, 0.1), refusal);
  EXPECT_EQ(api.KVNComputePhysicalProperties(item, nullptr, &properties), refusal);
  EXPECT_EQ(api.KVNComputeModelFilePhysicalProperties(model, &properties), refusal);
  EXPECT_EQ(api.KVNProjectPointCloud(1, items, 1, &point, 1, 0, &places), refusal);
  EXPECT_EQ(api.KVNComputePlanarSectionOnRepresentationItem(item, &section, &made), refusal);
  EXPECT_EQ(api.KVNComputePlanarSectionOnModelFile(model, &section, &count, &many), refusal);
  EXPECT_EQ(api.KVNCutWithMultiPlanarSectionOnRepresentationItems(1, items, nullptr, &cut, &count, &many, &others),
            refusal);
  EXPECT_EQ(api.KVNCutWithMultiPlanarSectionOnModelFile(model, nullptr, &cut, &count, &many, &others), refusal);
  EXPECT_EQ(api.KVNComputeOrthoHLROnRepresentationItems(1, items, nullptr, &view, &count, &lines), refusal);
  EXPECT_EQ(api.KVNComputeOrthoHLROnModelFile(model, nullptr, &view, &count, &lines), refusal);
  EXPECT_EQ(api.KVNComputeOrthoHLROnModelFile3(model, nullptr, &view, nullptr, &count, &many), refusal);
  for (KVNEntityHandle entity : {item, made}) api.KVNEntityDelete(entity);
  api.KVNAsmModelFileDelete(model);
}

TEST_F(ParsedDataTest, TheModellerTakesItAsItIs) {
  const KVNEntityHandle item = Unread();
  const auto parameters = Prepared<KVNRWParamsTranslateToPkPartsData>();
  uint32_t count = 0, size = 0;
  int32_t* parts = nullptr;
  ASSERT_EQ(api.KVNRepresentationItemTranslateToPkParts(item, &parameters, 1, &count, &parts), KVN_SUCCESS);
  EXPECT_EQ(api.KVNHealPkParts(&count, &parts, &parameters), KVN_SUCCESS);
  const KVNRWParamsLoadData loading = KVNReadEverything();
  KVNEntityHandle back = nullptr, mapper = nullptr, *found = nullptr;
  ASSERT_EQ(api.KVNPkPartsTranslateToKVNAsmModelFile(count, parts, &loading, &back, &mapper), KVN_SUCCESS);
  api.KVNMiscPKMapperGetKVNEntitiesFromPKEntity(mapper, parts[0], &size, &found);
  EXPECT_EQ(size, 1u);
  auto properties = Prepared<KVNPhysicalPropertiesData>();
  EXPECT_EQ(api.KVNComputeModelFilePhysicalProperties(back, &properties),
            KVN_INCOMPATIBLE_FUNCTION_WITH_KEEP_PARSED_ENTITY_MODE);
  for (KVNEntityHandle entity : {item, mapper}) api.KVNEntityDelete(entity);
  api.KVNAsmModelFileDelete(back);
  Free(parts);
}

TEST_F(ParsedDataTest, GeometryComesFirst) {
  const KVNEntityHandle brick = Brick();
  SetParsedData(brick);
  auto properties = Prepared<KVNPhysicalPropertiesData>();
  EXPECT_EQ(api.KVNComputePhysicalProperties(brick, nullptr, &properties), KVN_SUCCESS);
  EXPECT_NEAR(properties.m_dVolume, 6, 1e-9);
  api.KVNEntityDelete(brick);
}

}  // namespace
}  // namespace kvn::test

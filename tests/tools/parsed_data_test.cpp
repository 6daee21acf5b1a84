// Bodies that a CAD system's own data stand for: tools tell them from bodies with geometry.
#include <cstdio>
#include <fstream>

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

// What the modeller can read again: the file, or of several bodies each by itself.
TEST_F(ParsedDataTest, ParasolidFilesHaveItWhereItIsAskedFor) {
  const std::string path = testing::TempDir() + "bricks.x_t", piece = testing::TempDir() + "brick.x_t";
  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  KVNRWParamsLoadData parameters = KVNReadEverything();
  for (const Handles& bricks : {Handles{Brick()}, Handles{Brick(), Brick()}}) {
    const KVNEntityHandle model = Model({Occurrence("", {}, Part(bricks))});
    ASSERT_EQ(api.KVNAsmModelFileExportToParasolidFile(model, &data, path.c_str()), KVN_SUCCESS);
    for (const bool is_kept : {false, true}) {
      parameters.m_sSpecifics.m_sParasolid.m_bKeepParsedEntities = is_kept;
      const Handles items = ItemsOf(path.c_str(), parameters);
      EXPECT_EQ(items.size(), bricks.size());
      for (const KVNEntityHandle item : items) {
        uint32_t size = 0;
        uint8_t* block = nullptr;
        EXPECT_EQ(api.KVNRiGetParsedData(item, &size, &block), KVN_SUCCESS);
        api.KVNEntityDelete(item);
        constexpr uint32_t kHead = 24;
        ASSERT_EQ(size > kHead, is_kept);
        if (!is_kept) continue;
        std::ofstream(piece, std::ios::binary).write(reinterpret_cast<const char*>(block + kHead), size - kHead);
        Free(block);
        const Handles again = ItemsOf(piece.c_str());
        ASSERT_EQ(again.size(), 1u);
        auto properties = Prepared<KVNPhysicalPropertiesData>();
        EXPECT_EQ(api.KVNComputePhysicalProperties(again[0], nullptr, &properties), KVN_SUCCESS);
        EXPECT_NEAR(properties.m_dVolume, 6, 1e-9);
        api.KVNEntityDelete(again[0]);
      }
    }
    api.KVNAsmModelFileDelete(model);
  }
  for (const std::string& file : {path, piece}) std::remove(file.c_str());
}

}  // namespace
}  // namespace kvn::test

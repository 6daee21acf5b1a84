// Bodies on their way into the session of the solid modeller and back.
#include <gmock/gmock.h>

#include <set>
#include <thread>

#include "tools/scene.h"

namespace kvn::test {
namespace {

// Runs brick scenes through the translation into bodies of the modeller, which are known by
// integer tags, and back into models. The mapper made on the way links entities and tags;
// EntitiesOf and TagsOf ask it in either direction, and the tests use the answers to recognise a
// face or an item after a step. A translation has to fill mapper_ before it can be asked, and the
// tests that obtain a mapper delete it at their end.
class ModellerTest : public SceneTest {
 protected:
  // An unknown tag is answered with success and a count of 0, so it gives an empty list rather
  // than a failure.
  Handles EntitiesOf(int32_t tag) const {
    uint32_t count = 0;
    KVNEntityHandle* entities = nullptr;
    EXPECT_EQ(api.KVNMiscPKMapperGetKVNEntitiesFromPKEntity(mapper_, tag, &count, &entities), KVN_SUCCESS);
    return Handles(entities, entities + count);
  }
  // An entity has one tag for each body made from it, so a part that is placed twice gives two.
  // Without a second argument the fixture's own mapper is asked.
  std::vector<int32_t> TagsOf(KVNEntityHandle entity, KVNEntityHandle mapper = nullptr) const {
    uint32_t count = 0;
    int32_t* tags = nullptr;
    EXPECT_EQ(api.KVNMiscPKMapperGetPKEntitiesFromKVNEntity(mapper ? mapper : mapper_, entity, &count, &tags),
              KVN_SUCCESS);
    return std::vector(tags, tags + count);
  }
  // The handles are copied before the call with a null entity, after which the array is not read
  // again. The brep is handed out as well because the area of a face is computed with its brep.
  static Handles FacesOf(KVNEntityHandle item, KVNEntityHandle* brep = nullptr) {
    auto model = Prepared<KVNRiBrepModelData>();
    api.KVNRiBrepModelGet(item, &model);
    uint32_t count = 0;
    KVNEntityHandle* array = nullptr;
    EXPECT_EQ(api.KVNTopoBrepDataGetFaces(model.m_pBrepData, &count, &array), KVN_SUCCESS);
    const Handles faces(array, array + count);
    api.KVNTopoBrepDataGetFaces(nullptr, &count, &array);
    if (brep) *brep = model.m_pBrepData;
    return faces;
  }
  // Of a model with one part.
  static Handles ItemsOf(KVNEntityHandle model) {
    // Walks from the first occurrence to its part, so a model with other roots or with the part
    // further down does not fit. The items are copied out before the three structures are given
    // back, innermost first.
    auto file = Prepared<KVNAsmModelFileData>();
    EXPECT_EQ(api.KVNAsmModelFileGet(model, &file), KVN_SUCCESS);
    auto root = Prepared<KVNAsmProductOccurrenceData>();
    EXPECT_EQ(api.KVNAsmProductOccurrenceGet(file.m_ppProductOccurrences[0], &root), KVN_SUCCESS);
    auto part = Prepared<KVNAsmPartDefinitionData>();
    EXPECT_EQ(api.KVNAsmPartDefinitionGet(root.m_pPartDefinition, &part), KVN_SUCCESS);
    const Handles items(part.m_ppRepItems, part.m_ppRepItems + part.m_uiRepItemsSize);
    api.KVNAsmPartDefinitionGet(nullptr, &part);
    api.KVNAsmProductOccurrenceGet(nullptr, &root);
    api.KVNAsmModelFileGet(nullptr, &file);
    return items;
  }
  static double RedOf(KVNEntityHandle entity) {
    auto base = Prepared<KVNRootBaseWithGraphicsData>();
    api.KVNRootBaseWithGraphicsGet(entity, &base);
    auto graphics = Prepared<KVNGraphicsData>();
    api.KVNGraphicsGet(base.m_pGraphics, &graphics);
    auto style = Prepared<KVNGraphStyleData>();
    EXPECT_EQ(api.KVNGlobalGetGraphStyleData(graphics.m_uiStyleIndex, &style), KVN_SUCCESS);
    auto color = Prepared<KVNGraphRgbColorData>();
    EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(style.m_uiRgbColorIndex, &color), KVN_SUCCESS);
    return color.m_dRed;
  }
  // Points to the member itself, so a translation leaves its mapper in the fixture, and a later
  // one with the same parameters adds to that mapper. The data must not outlive the fixture.
  KVNRWParamsTranslateToPkPartsData Parameters() {
    auto data = Prepared<KVNRWParamsTranslateToPkPartsData>();
    data.m_ppMapper = &mapper_;
    return data;
  }
  KVNEntityHandle mapper_ = nullptr;
};

TEST_F(ModellerTest, FacesAreFoundOnBothSidesAllTheWayAndBack) {
  const KVNEntityHandle brick = Brick(), part = Part({brick, MeshedBrick()});
  const KVNEntityHandle model =
      Model({Occurrence("here", {}, part), Occurrence("there", {.x = 10, .scale = 2, .degrees = 30}, part)});
  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  const auto parameters = Parameters();
  uint32_t count = 0;
  int32_t* parts = nullptr;
  // The part has two bricks and two occurrences, hence four bodies, ordered by occurrence first:
  // those of the first brick are 0 and 2.
  ASSERT_EQ(api.KVNAsmModelFileTranslateToPkParts(model, &data, &parameters, &count, &parts), KVN_SUCCESS);
  ASSERT_EQ(count, 4u);
  KVNEntityType type{};
  EXPECT_EQ(api.KVNEntityGetType(mapper_, &type), KVN_SUCCESS);
  EXPECT_EQ(type, kKVNTypeMiscPKMapper);
  KVNEntityHandle brep = nullptr;
  const Handles faces = FacesOf(brick, &brep);
  EXPECT_THAT(TagsOf(brep), testing::ElementsAre(parts[0], parts[2]));
  const std::vector<int32_t> face = TagsOf(faces[3]);
  ASSERT_EQ(face.size(), 2u);
  EXPECT_EQ(EntitiesOf(face[1]), Handles{faces[3]});
  EXPECT_EQ(EntitiesOf(999999), Handles());

  // Healing keeps the array in place and the tags attached, so the faces of before still lead to
  // two bodies each.
  int32_t* const same = parts;
  ASSERT_EQ(api.KVNHealPkParts(&count, &parts, &parameters), KVN_SUCCESS);
  EXPECT_EQ(parts, same);
  for (KVNEntityHandle each : faces) EXPECT_EQ(TagsOf(each).size(), 2u);

  const KVNRWParamsLoadData loading = KVNReadEverything();
  KVNEntityHandle back = nullptr, way_back = nullptr;
  ASSERT_EQ(api.KVNPkPartsTranslateToKVNAsmModelFile(count, parts, &loading, &back, &way_back), KVN_SUCCESS);
  auto properties = Prepared<KVNPhysicalPropertiesData>();
  EXPECT_EQ(api.KVNComputeModelFilePhysicalProperties(back, &properties), KVN_SUCCESS);
  // Each occurrence holds two bricks of 6, and the scale of 2 makes one pair eight times as large:
  // 2 * (6 + 48) = 108.
  EXPECT_NEAR(properties.m_dVolume, 2 * (6 + 48), 1e-4);
  // A face of the first model leads to the same one of the second.
  const auto counterpart = [&](int32_t tag) {
    uint32_t found = 0;
    KVNEntityHandle* entities = nullptr;
    api.KVNMiscPKMapperGetKVNEntitiesFromPKEntity(way_back, tag, &found, &entities);
    return found == 1 ? entities[0] : nullptr;
  };
  for (KVNEntityHandle each : faces) {
    // Different starting values, so that two calls which fail cannot compare as equal.
    double area = 0, area_back = -1;
    api.KVNComputeFaceArea(each, brep, &area);
    // The first tag is that of the unscaled occurrence. The second would give an area four times
    // as large.
    api.KVNComputeFaceArea(counterpart(TagsOf(each)[0]), counterpart(parts[0]), &area_back);
    EXPECT_NEAR(area, area_back, 1e-9);
  }

  testing::internal::CaptureStdout();
  EXPECT_EQ(api.KVNMiscPKMapperDump(mapper_), KVN_SUCCESS);
  EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("######## 1 -> 2 ########\n"));

  for (KVNEntityHandle mapper : {mapper_, way_back}) api.KVNEntityDelete(mapper);
  for (KVNEntityHandle file : {model, back}) api.KVNAsmModelFileDelete(file);
  Free(parts);
}

TEST_F(ModellerTest, ItemsShareAMapper) {
  const Handles bricks{Brick(), Brick()};
  const auto parameters = Parameters();
  uint32_t count = 0, *counts = nullptr;
  int32_t *parts = nullptr, **all = nullptr;
  ASSERT_EQ(api.KVNRepresentationItemTranslateToPkParts(bricks[0], &parameters, 1, &count, &parts), KVN_SUCCESS);
  // The handle is kept to show that the second translation extends this mapper instead of making
  // another.
  const KVNEntityHandle mapper = mapper_;
  const double scales[] = {1, 2};
  ASSERT_EQ(
      api.KVNRepresentationItemsTranslateToPkPartsMultiProcess(4, &parameters, 2, bricks.data(), scales, &counts, &all),
      KVN_SUCCESS);
  EXPECT_EQ(mapper_, mapper);
  EXPECT_EQ(counts[1], 1u);
  EXPECT_THAT(TagsOf(FacesOf(bricks[0])[0]), testing::SizeIs(2));
  EXPECT_THAT(TagsOf(FacesOf(bricks[1])[0]), testing::SizeIs(1));
  const std::vector<int32_t> tags = TagsOf(FacesOf(bricks[0])[0]);
  // One good tag next to an unknown one makes the whole call fail. The extra pointer is needed
  // since the function takes the address of the array pointer.
  int32_t some[] = {all[0][0], 999999}, *with_unknown = some;
  count = 2;
  EXPECT_NE(api.KVNHealPkParts(&count, &with_unknown, &parameters), KVN_SUCCESS);
  EXPECT_EQ(TagsOf(FacesOf(bricks[0])[0]), tags) << "all parts stay as they were";
  // Null items succeed with no result, and the pointer left from the call above is cleared.
  EXPECT_EQ(
      api.KVNRepresentationItemsTranslateToPkPartsMultiProcess(4, &parameters, 2, nullptr, nullptr, &counts, &all),
      KVN_SUCCESS);
  EXPECT_EQ(all, nullptr);
  Free(parts);

  count = 0;
  EXPECT_EQ(api.KVNHealPkParts(&count, &parts, &parameters), KVN_ERROR);
  EXPECT_EQ(api.KVNHealPkParts(nullptr, &parts, &parameters), KVN_INVALID_ENTITY_NULL);
  for (KVNEntityHandle entity : {bricks[0], bricks[1], mapper}) api.KVNEntityDelete(entity);
}

// Bodies are often nameless in files, and coloured by what stands above them.
TEST_F(ModellerTest, BodiesKeepWhatTheyInherit) {
  const KVNEntityHandle part = Part({Brick(), MeshedBrick()}), bolt = Occurrence("bolt", {}, part);
  SetLook(bolt, 0.5);
  const KVNEntityHandle model = Model({bolt});
  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  const auto parameters = Prepared<KVNRWParamsTranslateToPkPartsData>();
  uint32_t count = 0;
  int32_t* parts = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileTranslateToPkParts(model, &data, &parameters, &count, &parts), KVN_SUCCESS);
  // Deleted before the way back, so the name and the colour can come from the bodies alone.
  api.KVNAsmModelFileDelete(model);

  const KVNRWParamsLoadData loading = KVNReadEverything();
  KVNEntityHandle back = nullptr;
  ASSERT_EQ(api.KVNPkPartsTranslateToKVNAsmModelFile(count, parts, &loading, &back, nullptr), KVN_SUCCESS);
  for (KVNEntityHandle item : ItemsOf(back)) {
    auto base = Prepared<KVNRootBaseData>();
    api.KVNRootBaseGet(item, &base);
    EXPECT_STREQ(base.m_pcName, "bolt");
    api.KVNRootBaseGet(nullptr, &base);
    EXPECT_NEAR(RedOf(item), 0.5, 1e-6);
  }
  double unit = 0;
  EXPECT_EQ(api.KVNAsmModelFileGetUnit(back, &unit), KVN_SUCCESS);
  EXPECT_EQ(unit, 1);
  api.KVNAsmModelFileDelete(back);
  Free(parts);
}

TEST_F(ModellerTest, MeshesComeBackWhereNoGeometryIsWanted) {
  const KVNEntityHandle brick = Brick();
  const auto parameters = Prepared<KVNRWParamsTranslateToPkPartsData>();
  uint32_t count = 0;
  int32_t* parts = nullptr;
  ASSERT_EQ(api.KVNRepresentationItemTranslateToPkParts(brick, &parameters, 1, &count, &parts), KVN_SUCCESS);
  KVNRWParamsLoadData loading = KVNReadEverything();
  // Asks for the mesh instead of the exact faces. The item still has to be in the mapper under the
  // tag of its body.
  loading.m_sGeneral.m_eReadGeomTessMode = kKVNReadTessellationOnly;
  KVNEntityHandle back = nullptr;
  // Here mapper_ takes the mapper of the way back, so TagsOf can be used on the items that were
  // read.
  ASSERT_EQ(api.KVNPkPartsTranslateToKVNAsmModelFile(count, parts, &loading, &back, &mapper_), KVN_SUCCESS);
  const Handles items = ItemsOf(back);
  ASSERT_EQ(items.size(), 1u);
  EXPECT_EQ(TagsOf(items[0]), std::vector{parts[0]});
  for (KVNEntityHandle entity : {brick, mapper_}) api.KVNEntityDelete(entity);
  api.KVNAsmModelFileDelete(back);
  Free(parts);
}

TEST_F(ModellerTest, AStopChangesNothing) {
  // Static because the library keeps the address: the flag is set to 1 further down and has to
  // take effect in calls made then.
  static int32_t flag = 0;
  ASSERT_EQ(api.KVNDllSetCallbacksProgress(nullptr, nullptr, nullptr, nullptr, nullptr, &flag), KVN_SUCCESS);
  const Handles bricks{Brick(), Brick()};
  const KVNEntityHandle model = Model({Occurrence("", {}, Part({Brick()}))});
  const auto parameters = Parameters();
  uint32_t count = 0;
  int32_t* parts = nullptr;
  ASSERT_EQ(api.KVNRepresentationItemTranslateToPkParts(bricks[0], &parameters, 1, &count, &parts), KVN_SUCCESS);
  const KVNEntityHandle face = FacesOf(bricks[0])[0], mapper = mapper_;
  const std::vector<int32_t> tags = TagsOf(face);

  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  const KVNRWParamsLoadData loading = KVNReadEverything();
  uint32_t new_count = 0, *counts = nullptr;
  int32_t *new_parts = nullptr, **all = nullptr;
  KVNEntityHandle back = nullptr, way_back = nullptr;
  flag = 1;
  EXPECT_EQ(api.KVNAsmModelFileTranslateToPkParts(model, &data, &parameters, &new_count, &new_parts), KVN_BREAK);
  EXPECT_EQ(api.KVNRepresentationItemTranslateToPkParts(bricks[0], &parameters, 1, &new_count, &new_parts), KVN_BREAK);
  EXPECT_EQ(api.KVNRepresentationItemsTranslateToPkPartsMultiProcess(1, &parameters, 2, bricks.data(), nullptr, &counts,
                                                                     &all),
            KVN_BREAK);
  EXPECT_EQ(api.KVNHealPkParts(&count, &parts, &parameters), KVN_BREAK);
  EXPECT_EQ(api.KVNPkPartsTranslateToKVNAsmModelFile(count, parts, &loading, &back, &way_back), KVN_BREAK);
  // Back to 0 before the cleanup, since the address stays with the library for later calls.
  flag = 0;
  // A stopped call hands out nothing, and the mapper keeps its old tags.
  EXPECT_FALSE(new_parts || counts || all || back || way_back);
  EXPECT_EQ(mapper_, mapper);
  EXPECT_EQ(TagsOf(face), tags);
  for (KVNEntityHandle entity : {bricks[0], bricks[1], mapper}) api.KVNEntityDelete(entity);
  api.KVNAsmModelFileDelete(model);
  Free(parts);
}

TEST_F(ModellerTest, ThreadsShareTheSession) {
  const Handles bricks{Brick(), Brick(), Brick(), Brick()};
  // Sized before the threads start, so each thread appends to a list of its own and the outer
  // vector never moves.
  std::vector<std::vector<int32_t>> made(bricks.size());
  std::vector<std::thread> threads;
  for (size_t i = 0; i < bricks.size(); ++i)
    threads.emplace_back([&, i] {
      const auto parameters = Prepared<KVNRWParamsTranslateToPkPartsData>();
      for (int round = 0; round < 3000; ++round) {
        uint32_t count = 0;
        int32_t* parts = nullptr;
        api.KVNRepresentationItemTranslateToPkParts(bricks[i], &parameters, 1, &count, &parts);
        made[i].insert(made[i].end(), parts, parts + count);
        Free(parts);
      }
    });
  for (std::thread& thread : threads) thread.join();
  std::set<int32_t> all;
  for (const std::vector<int32_t>& parts : made) all.insert(parts.begin(), parts.end());
  // The set drops duplicates, so a tag given twice or a call without a part makes it smaller than
  // 4 * 3000 = 12000.
  EXPECT_EQ(all.size(), 3000 * bricks.size());
  for (KVNEntityHandle brick : bricks) api.KVNEntityDelete(brick);
}

TEST_F(ModellerTest, FilesHaveThePartsOfTheMapper) {
  const KVNEntityHandle known = Brick(), model = Model({Occurrence("", {}, Part({known, Brick()}))});
  const auto parameters = Parameters();
  const auto data = Prepared<KVNRWParamsExportParasolidData>();
  uint32_t count = 0;
  int32_t* parts = nullptr;
  ASSERT_EQ(api.KVNRepresentationItemTranslateToPkParts(known, &parameters, 1, &count, &parts), KVN_SUCCESS);
  KVNChainedBuffer* buffer = nullptr;
  // The mapper is required: null is an error, and an entity of another type is refused as such.
  EXPECT_EQ(api.KVNAsmModelFileExportToParasolidBufferWithMapper(model, nullptr, &data, &buffer), KVN_ERROR);
  EXPECT_EQ(api.KVNAsmModelFileExportToParasolidBufferWithMapper(model, model, &data, &buffer),
            KVN_INVALID_ENTITY_TYPE);
  ASSERT_EQ(api.KVNAsmModelFileExportToParasolidBufferWithMapper(model, mapper_, &data, &buffer), KVN_SUCCESS);
  EXPECT_GT(buffer->uiSize, 0u);
  api.KVNChainedBufferFree(buffer);
  for (KVNEntityHandle item : ItemsOf(model)) {
    uint32_t size = 0;
    uint8_t* block = nullptr;
    EXPECT_EQ(api.KVNRiGetParsedData(item, &size, &block), KVN_SUCCESS);
    constexpr size_t kHead = 24;
    // A block no longer than the head gives an empty string, as the range would otherwise be empty
    // or run backwards. The rest is searched for the text.
    const std::string transmitted = size > kHead ? std::string(block + kHead, block + size) : "";
    // Checks both ways: the brick known to the mapper must hold the text after the export, and the
    // other one must not.
    EXPECT_EQ(transmitted.find("TRANSMIT FILE") != std::string::npos, item == known);
    std::free(block);
  }
  api.KVNEntityDelete(mapper_);
  api.KVNAsmModelFileDelete(model);
  Free(parts);
}

}  // namespace
}  // namespace kvn::test

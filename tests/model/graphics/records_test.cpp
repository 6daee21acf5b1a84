/*
 * Drives the graphics part of the C interface through the function table api and checks what a
 * host gets back. The tests fill a structure from Prepared, pass it to a Create or Insert function
 * and read it again with the matching Get, comparing fields or result codes. Entities are named by
 * handles and entries of the global tables by indexes; the two lifetime tests show how long such
 * entries last when models are deleted. Reinitialise changes the state that the later calls of a
 * test work on, so its place among the calls matters.
 */
#include "round_trip.h"

namespace kvn::test {

namespace {

class Graphics : public HostTest {};

// The colour is inserted while a model exists and read again after that model is deleted. Entries
// a host inserts itself hang on the session and not on a model, so the index must stay valid until
// the library is initialised again.
TEST_F(Graphics, ColoursOfTheHostOutliveTheLastModel) {
  auto file = Prepared<KVNAsmModelFileData>();
  file.m_dUnit = 1;
  KVNEntityHandle model;
  ASSERT_EQ(api.KVNAsmModelFileCreate(&file, &model), KVN_SUCCESS);
  auto color = Prepared<KVNGraphRgbColorData>();
  // 0.25 is exact in binary, so it can be compared without a tolerance after the trip through the
  // table.
  color.m_dRed = 0.25;
  uint32_t index;
  ASSERT_EQ(api.KVNGlobalInsertGraphRgbColor(&color, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmModelFileDelete(model), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphRgbColorData(index, &color), KVN_SUCCESS);
  EXPECT_EQ(color.m_dRed, 0.25);
  // Starting over empties the colour table. The index that was good two calls earlier must now be
  // refused, not answered with an old value.
  Reinitialise(24, 0);
  EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(index, &color), KVN_INVALID_COLOR_INDEX);
}

// Whatever was computed of it: a host that runs for weeks would fill its memory with looks of models that are gone.
TEST_F(Graphics, LooksOfFilesGoWithTheLastModel) {
  // Reads the present number of styles from the global entity, afresh at every call. The count is
  // copied out before the Get with a null handle, because that call resets the structure.
  const auto count_styles = [] {
    KVNEntityHandle global = nullptr;
    auto tables = Prepared<KVNGlobalData>();
    EXPECT_EQ(api.KVNGlobalGetPointer(&global), KVN_SUCCESS);
    EXPECT_EQ(api.KVNGlobalGet(global, &tables), KVN_SUCCESS);
    const uint32_t count = tables.m_uiStylesSize;
    EXPECT_EQ(api.KVNGlobalGet(nullptr, &tables), KVN_SUCCESS);
    return count;
  };
  const KVNRWParamsLoadData everything = KVNReadEverything();
  KVNEntityHandle model = nullptr, *sets = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/inches.stp", &everything, &model), KVN_SUCCESS);
  // Loading the file adds its styles to the global table. Without this check the zero expected at
  // the end would prove nothing.
  EXPECT_GT(count_styles(), 0u);
  auto plane = Prepared<KVNPlanarSectionData>();
  plane.m_sOrigin.m_dX = 0.1;
  plane.m_sDirection.m_dX = 1;
  uint32_t count = 0;
  // The section is computed so that the model has derived entities as well as loaded ones when it
  // goes; their looks must not keep table entries alive either.
  EXPECT_EQ(api.KVNComputePlanarSectionOnModelFile(model, &plane, &count, &sets), KVN_SUCCESS);
  EXPECT_GT(count, 0u);
  // The resulting sets are deleted one by one by the host. This has to come before the call with a
  // null model, which resets the array that the loop reads the handles from.
  for (uint32_t i = 0; i < count; ++i) api.KVNEntityDelete(sets[i]);
  EXPECT_EQ(api.KVNComputePlanarSectionOnModelFile(nullptr, &plane, &count, &sets), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmModelFileDelete(model), KVN_SUCCESS);
  EXPECT_EQ(count_styles(), 0u);

  // What a host inserted stays, and nothing else.
  const auto style = Prepared<KVNGraphStyleData>();
  // The second round starts from a table known to be empty, so the host's style is the single
  // entry before the file is loaded again.
  uint32_t index = 0;
  ASSERT_EQ(api.KVNGlobalInsertGraphStyle(&style, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/inches.stp", &everything, &model), KVN_SUCCESS);
  // More than one means the host's style plus at least one from the file. After the deletion the
  // count must fall back to exactly one: zero would mean the host's entry was lost, two or more
  // that something of the file stayed.
  EXPECT_GT(count_styles(), 1u);
  ASSERT_EQ(api.KVNAsmModelFileDelete(model), KVN_SUCCESS);
  EXPECT_EQ(count_styles(), 1u);
}

// Each call names a creating function, its reading counterpart and the members that have to
// survive the trip. A member that is not listed is not named to the helper, so a new field of a
// structure needs its own entry here.
TEST_F(Graphics, RecordsComeBackAsTheyWereGiven) {
  RoundTrip(api.KVNGraphAmbientLightCreate, api.KVNGraphAmbientLightGet,
            &KVNGraphAmbientLightData::m_uiAmbientColorIndex, &KVNGraphAmbientLightData::m_uiDiffuseColorIndex,
            &KVNGraphAmbientLightData::m_uiSpecularColorIndex);
  RoundTrip(api.KVNGraphPointLightCreate, api.KVNGraphPointLightGet, &KVNGraphPointLightData::m_uiAmbientColorIndex,
            &KVNGraphPointLightData::m_sLocation, &KVNGraphPointLightData::m_dConstantAttenuation,
            &KVNGraphPointLightData::m_dLinearAttenuation, &KVNGraphPointLightData::m_dQuadraticAttenuation);
  RoundTrip(api.KVNGraphSpotLightCreate, api.KVNGraphSpotLightGet, &KVNGraphSpotLightData::m_uiAmbientColorIndex,
            &KVNGraphSpotLightData::m_sDirection, &KVNGraphSpotLightData::m_dFallOffAngle,
            &KVNGraphSpotLightData::m_dFallOffExponent, &KVNGraphSpotLightData::m_sLocation,
            &KVNGraphSpotLightData::m_dConstantAttenuation, &KVNGraphSpotLightData::m_dLinearAttenuation,
            &KVNGraphSpotLightData::m_dQuadraticAttenuation);
  RoundTrip(api.KVNGraphDirectionalLightCreate, api.KVNGraphDirectionalLightGet,
            &KVNGraphDirectionalLightData::m_uiSpecularColorIndex, &KVNGraphDirectionalLightData::m_dIntensity,
            &KVNGraphDirectionalLightData::m_sDirection);
  RoundTrip(api.KVNGraphCameraCreate, api.KVNGraphCameraGet, &KVNGraphCameraData::m_bIsOrthographic,
            &KVNGraphCameraData::m_sLocation, &KVNGraphCameraData::m_sLookAt, &KVNGraphCameraData::m_sUp,
            &KVNGraphCameraData::m_dXFov, &KVNGraphCameraData::m_dYFov, &KVNGraphCameraData::m_dAspectRatio,
            &KVNGraphCameraData::m_dZNear, &KVNGraphCameraData::m_dZFar, &KVNGraphCameraData::m_dZoomFactor);
  RoundTrip(api.KVNGraphicsCreate, api.KVNGraphicsGet, &KVNGraphicsData::m_uiLayerIndex,
            &KVNGraphicsData::m_uiStyleIndex, &KVNGraphicsData::m_usBehaviour);
  // From here on the records are table entries: the creating function yields a 32-bit index
  // instead of a handle, and the same helper serves both.
  RoundTrip(api.KVNGlobalInsertGraphStyle, api.KVNGlobalGetGraphStyleData, &KVNGraphStyleData::m_dWidth,
            &KVNGraphStyleData::m_bVPicture, &KVNGraphStyleData::m_uiLinePatternIndex, &KVNGraphStyleData::m_bMaterial,
            &KVNGraphStyleData::m_uiRgbColorIndex, &KVNGraphStyleData::m_bIsTransparencyDefined,
            &KVNGraphStyleData::m_ucTransparency, &KVNGraphStyleData::m_bStyleBit2, &KVNGraphStyleData::m_bStyleBit8,
            &KVNGraphStyleData::m_bStyleBit1);
  RoundTrip(api.KVNGlobalInsertGraphMaterial, api.KVNGlobalGetGraphMaterialData, &KVNGraphMaterialData::m_uiAmbient,
            &KVNGraphMaterialData::m_uiDiffuse, &KVNGraphMaterialData::m_uiEmissive,
            &KVNGraphMaterialData::m_uiSpecular, &KVNGraphMaterialData::m_dAmbientAlpha,
            &KVNGraphMaterialData::m_dDiffuseAlpha, &KVNGraphMaterialData::m_dEmissiveAlpha,
            &KVNGraphMaterialData::m_dSpecularAlpha, &KVNGraphMaterialData::m_dShininess);
  RoundTrip(api.KVNGlobalInsertGraphDottingPattern, api.KVNGlobalGetGraphDottingPatternData,
            &KVNGraphDottingPatternData::m_dPitch, &KVNGraphDottingPatternData::m_bZigZag,
            &KVNGraphDottingPatternData::m_uiColorIndex, &KVNGraphDottingPatternData::m_uiNextPatternIndex);
  RoundTrip(api.KVNGlobalInsertGraphSolidPattern, api.KVNGlobalGetGraphSolidPatternData,
            &KVNGraphSolidPatternData::m_bMaterial, &KVNGraphSolidPatternData::m_uiRgbColorIndex,
            &KVNGraphSolidPatternData::m_uiNextPatternIndex);
}

// Hosts written for version 2.0 know neither location nor attenuation of a spot light.
TEST_F(Graphics, OldHostsGetOldSpotLights) {
  // The second structure is copied before any value is set, so a 1 found in it later can only have
  // come from Get.
  auto given = Prepared<KVNGraphSpotLightData>(), received = given;
  given.m_dFallOffAngle = 1;
  given.m_dConstantAttenuation = 2;
  KVNEntityHandle light;
  // Must precede both Create and Get, since the version the host was written for decides which
  // fields are exchanged.
  Reinitialise(2, 0);
  ASSERT_EQ(api.KVNGraphSpotLightCreate(&given, &light), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGraphSpotLightGet(light, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_dFallOffAngle, 1);
  // 2 was given and 0 comes back, although the fall-off angle of the same structure made the trip.
  EXPECT_EQ(received.m_dConstantAttenuation, 0);
}

TEST_F(Graphics, KindsAreNotMixedUp) {
  auto point = Prepared<KVNGraphPointLightData>();
  auto directional = Prepared<KVNGraphDirectionalLightData>();
  auto ambient = Prepared<KVNGraphAmbientLightData>();
  auto camera = Prepared<KVNGraphCameraData>();
  KVNEntityHandle light;
  ASSERT_EQ(api.KVNGraphPointLightCreate(&point, &light), KVN_SUCCESS);
  // A handle carries its kind, and a Get for another kind refuses it with a code instead of
  // reading the record as something else.
  EXPECT_EQ(api.KVNGraphDirectionalLightGet(light, &directional), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNGraphCameraGet(light, &camera), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNGraphAmbientLightGet(light, &ambient), KVN_SUCCESS)
      << "every light has the colours of an ambient one";

  auto scene = Prepared<KVNGraphSceneDisplayParametersData>();
  // A point light is put where a camera belongs, so Create has to check the kinds of the entities
  // it is given and not just that they exist.
  scene.m_pCamera = light;
  KVNEntityHandle parameters;
  EXPECT_EQ(api.KVNGraphSceneDisplayParametersCreate(&scene, &parameters), KVN_INVALID_ENTITY_TYPE);
  EXPECT_TRUE(IsAlive(light)) << "what a refused Create was given stays with the host";
}

TEST_F(Graphics, SceneDisplayParametersComeBack) {
  auto ambient = Prepared<KVNGraphAmbientLightData>();
  auto camera_data = Prepared<KVNGraphCameraData>();
  KVNEntityHandle lights[2], camera, parameters;
  for (KVNEntityHandle& light : lights) ASSERT_EQ(api.KVNGraphAmbientLightCreate(&ambient, &light), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGraphCameraCreate(&camera_data, &camera), KVN_SUCCESS);
  // The second index is wider than 16 bits on purpose: 0x10004 is 65536 + 4, and its low 16 bits
  // are 4. The types are larger than 65535 too, but must come back whole.
  uint32_t styles[] = {3, 0x10004}, types[] = {1000601, 1000050};

  auto given = Prepared<KVNGraphSceneDisplayParametersData>();
  given.m_bIsActive = 2;  // only 1 makes it active
  given.m_pCamera = camera;
  given.m_uiLightSize = 2;
  given.m_ppLights = lights;
  given.m_bHasRotationCenter = 1;
  given.m_sRotationCenter.m_dY = 7;
  // 65535 is the style index for none, and it has to come back as such.
  given.m_uiBackgroundStyleIndex = 65535;
  given.m_uiDefaultStyleIndex = 3;
  given.m_uiStylesPerTypeSize = 2;
  given.m_puiStylePerTypeIndexes = styles;
  given.m_puiStylePerTypeTypes = types;
  ASSERT_EQ(api.KVNGraphSceneDisplayParametersCreate(&given, &parameters), KVN_SUCCESS);

  auto received = Prepared<KVNGraphSceneDisplayParametersData>();
  ASSERT_EQ(api.KVNGraphSceneDisplayParametersGet(parameters, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_bIsActive, 0);
  // The camera and the lights are referred to, not copied: the handles read are the ones given.
  EXPECT_EQ(received.m_pCamera, camera);
  ASSERT_EQ(received.m_uiLightSize, 2u);
  EXPECT_EQ(received.m_ppLights[1], lights[1]);
  EXPECT_EQ(received.m_sRotationCenter.m_dY, 7);
  EXPECT_EQ(received.m_uiBackgroundStyleIndex, 65535u);
  EXPECT_EQ(received.m_uiDefaultStyleIndex, 3u);
  ASSERT_EQ(received.m_uiStylesPerTypeSize, 2u);
  EXPECT_EQ(received.m_puiStylePerTypeIndexes[1], 4u) << "indexes of styles have 16 bits";
  EXPECT_EQ(received.m_puiStylePerTypeTypes[1], 1000050u);
  // A Get with a null handle empties a structure that was filled before. The handles compared
  // above are not touched by it, but the arrays must not be read afterwards.
  EXPECT_EQ(api.KVNGraphSceneDisplayParametersGet(nullptr, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_ppLights, nullptr);
  EXPECT_EQ(received.m_puiStylePerTypeTypes, nullptr);
}

TEST_F(Graphics, NoGraphicsMeansShownWithoutStyle) {
  auto data = Prepared<KVNGraphicsData>();
  EXPECT_EQ(api.KVNGraphicsGet(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_uiLayerIndex, 65535u);
  EXPECT_EQ(data.m_uiStyleIndex, 65535u);
  EXPECT_EQ(data.m_usBehaviour, kKVNGraphicsShow);

  KVNEntityHandle graphics;
  // The defaults read for a null handle are themselves valid input for Create.
  ASSERT_EQ(api.KVNGraphicsCreate(&data, &graphics), KVN_SUCCESS);
  EXPECT_EQ(api.KVNGraphicsDelete(graphics), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(graphics));
  // Deleting twice is answered with a code, because the handle no longer names a living entity.
  EXPECT_EQ(api.KVNGraphicsDelete(graphics), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(Graphics, AttributesCascadeFromEntityToEntity) {
  // Markups serve as entities with graphics.
  const auto entity = [](uint32_t layer, uint16_t behaviour) {
    auto markup = Prepared<KVNMkpMarkupData>();
    auto graphics = Prepared<KVNGraphicsData>();
    graphics.m_uiLayerIndex = layer;
    graphics.m_uiStyleIndex = 65535;
    graphics.m_usBehaviour = behaviour;
    KVNEntityHandle handle, record;
    api.KVNMkpMarkupCreate(&markup, &handle);
    api.KVNGraphicsCreate(&graphics, &record);
    auto link = Prepared<KVNRootBaseWithGraphicsData>();
    link.m_pGraphics = record;
    EXPECT_EQ(api.KVNRootBaseWithGraphicsSet(handle, &link), KVN_SUCCESS);
    return handle;
  };
  // The father has layer 4 and the flag that makes his layer win; the son has layer 5 and no flags
  // at all, not even the one for being shown.
  const KVNEntityHandle father = entity(4, kKVNGraphicsShow | kKVNGraphicsLayerFatherHerit), son = entity(5, 0);
  KVNEntityHandle above, below;
  ASSERT_EQ(api.KVNMiscCascadedAttributesCreate(&above), KVN_SUCCESS);
  ASSERT_EQ(api.KVNMiscCascadedAttributesCreate(&below), KVN_SUCCESS);
  // The chain is built from the top: the father's attributes must be in place before they serve as
  // the parent of the son's. A null parent marks the start of the chain.
  ASSERT_EQ(api.KVNMiscCascadedAttributesPush(above, father, nullptr), KVN_SUCCESS);
  ASSERT_EQ(api.KVNMiscCascadedAttributesPush(below, son, above), KVN_SUCCESS);
  auto data = Prepared<KVNMiscCascadedAttributesData>();
  ASSERT_EQ(api.KVNMiscCascadedAttributesGet(below, &data), KVN_SUCCESS);
  // The father's flag overrides layer 5 with 4. It covers the layer alone, so the son stays hidden
  // although the father is shown.
  EXPECT_EQ(data.m_usLayer, 4);
  EXPECT_EQ(data.m_bShow, 0);
  EXPECT_EQ(data.m_sStyle.m_uiRgbColorIndex, 0xffffffff);
  EXPECT_EQ(data.m_sStyle.m_ucTransparency, 255);

  EXPECT_EQ(api.KVNMiscCascadedAttributesPush(nullptr, son, above), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMiscCascadedAttributesPush(below, nullptr, above), KVN_INVALID_ENTITY_NULL);
  // The last argument must be cascaded attributes. The son is a markup, so the code is the one for
  // a wrong type, not the one for null.
  EXPECT_EQ(api.KVNMiscCascadedAttributesPush(below, son, son), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNMiscCascadedAttributesDelete(below), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMiscCascadedAttributesGet(below, &data), KVN_INVALID_ENTITY_TYPE);
}

}  // namespace
}  // namespace kvn::test

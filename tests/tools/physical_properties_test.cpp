#include "tools/scene.h"

namespace kvn::test {
namespace {

class PhysicalPropertiesTest : public SceneTest {
 protected:
  // What stands in the centre and inertia of the volume.
  void ExpectVolume(double volume, KVNVector3dData center, std::array<double, 3> inertia) {
    EXPECT_TRUE(data.m_bClosed);
    EXPECT_NEAR(data.m_dVolume, volume, 1e-5 * volume);
    EXPECT_NEAR(data.m_sCenterOfVolume.m_dX, center.m_dX, 1e-5);
    EXPECT_NEAR(data.m_sCenterOfVolume.m_dY, center.m_dY, 1e-5);
    EXPECT_NEAR(data.m_sCenterOfVolume.m_dZ, center.m_dZ, 1e-5);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(data.m_adVolumeInertia[4 * i], inertia[i], 1e-5 * inertia[i]) << i;
  }
  static KVNVector3dData At(double x, double y, double z) { return {sizeof(KVNVector3dData), x, y, z}; }

  KVNPhysicalPropertiesData data = Prepared<KVNPhysicalPropertiesData>();
};

TEST_F(PhysicalPropertiesTest, OfOneBody) {
  const KVNEntityHandle exact = Brick(), meshed = MeshedBrick();
  const KVNVector3dData scale = At(2, 2, 2), stretch = At(1, 1, 2);
  const auto measure_exact = api.KVNComputePhysicalProperties, measure_mesh = api.KVNComputePolyBrepPhysicalProperties;
  for (const auto& [measure, item] : {std::pair{measure_exact, exact}, std::pair{measure_mesh, meshed}}) {
    data.m_dAccuracy = 3;
    ASSERT_EQ(measure(item, nullptr, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_dAccuracy, 1);
    EXPECT_NEAR(data.m_dArea, 22, 1e-9);
    ExpectVolume(6, At(0.5, 1, 1.5), {6.5, 5, 2.5});
    ASSERT_EQ(measure(item, &scale, &data), KVN_SUCCESS);
    EXPECT_NEAR(data.m_dArea, 88, 1e-9);
    ExpectVolume(48, At(1, 2, 3), {6.5 * 32, 5 * 32, 2.5 * 32});
    ASSERT_EQ(measure(item, &stretch, &data), KVN_SUCCESS);
    EXPECT_NEAR(data.m_dArea, 40, 1e-6);
    ExpectVolume(12, At(0.5, 1, 3), {40, 37, 5});
    EXPECT_EQ(measure(item, nullptr, nullptr), KVN_INVALID_ENTITY_NULL);
    --data.m_sCenterOfArea.m_usDataSize;
    EXPECT_EQ(measure(item, nullptr, &data), KVN_INVALID_DATA_STRUCT_SIZE);
    ++data.m_sCenterOfArea.m_usDataSize;
  }
  EXPECT_EQ(measure_exact(meshed, nullptr, &data), KVN_INVALID_ENTITY_TYPE);
  for (KVNEntityHandle item : {exact, meshed}) api.KVNEntityDelete(item);
}

TEST_F(PhysicalPropertiesTest, AnEmptyMeshLeavesTheResults) {
  const auto mesh = Prepared<KVNRiPolyBrepModelData>();
  KVNEntityHandle item;
  ASSERT_EQ(api.KVNRiPolyBrepModelCreate(&mesh, &item), KVN_SUCCESS);
  data.m_dArea = 7;
  EXPECT_EQ(api.KVNComputePolyBrepPhysicalProperties(item, nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_dArea, 7);
  api.KVNEntityDelete(item);
}

// Two bricks that meet in z = 0, one of them mirrored, and one of twice the size far away; what is hidden or suppressed
// doesn't count.
TEST_F(PhysicalPropertiesTest, OfAnAssembly) {
  const KVNEntityHandle part = Part({Brick()}), hidden = Occurrence("hidden", {.x = 50}, part);
  SetLook(hidden, -1, kHidden);
  const KVNEntityHandle pair =
      Occurrence("pair", {.x = 10}, nullptr, {Occurrence("up", {}, part), Occurrence("down", {.mirrors = true}, part)});
  const KVNEntityHandle suppressed = Occurrence("suppressed", {}, nullptr, {Occurrence("inside", {}, part)}, 0x40);
  const KVNEntityHandle model = Model({pair, suppressed, hidden});

  ASSERT_EQ(api.KVNComputeModelFilePhysicalProperties(model, &data), KVN_SUCCESS);
  EXPECT_NEAR(data.m_dArea, 44, 1e-9);
  ExpectVolume(12, At(10.5, 1, 0), {12 * (4 + 36) / 12., 12 * (1 + 36) / 12., 12 * (1 + 4) / 12.});
  data.m_bIncludeHidden = true;
  ASSERT_EQ(api.KVNComputeModelFilePhysicalProperties(model, &data), KVN_SUCCESS);
  EXPECT_NEAR(data.m_dVolume, 18, 1e-9);
  api.KVNAsmModelFileDelete(model);
}

TEST_F(PhysicalPropertiesTest, ScaledInstancesHaveTheirRightCentres) {
  const KVNEntityHandle part = Part({Brick(), MeshedBrick()});
  const KVNEntityHandle model = Model({Occurrence("large", {.x = 100, .scale = 2}, part)});
  ASSERT_EQ(api.KVNComputeModelFilePhysicalProperties(model, &data), KVN_SUCCESS);
  ExpectVolume(96, At(101, 2, 3), {2 * 6.5 * 32, 2 * 5 * 32, 2 * 2.5 * 32});
  api.KVNAsmModelFileDelete(model);
}

TEST_F(PhysicalPropertiesTest, OfFaces) {
  const KVNEntityHandle brick = Brick();
  auto model = Prepared<KVNRiBrepModelData>();
  api.KVNRiBrepModelGet(brick, &model);
  const KVNEntityHandle brep = model.m_pBrepData;
  auto data = Prepared<KVNTopoBrepDataData>();
  api.KVNTopoBrepDataGet(brep, &data);
  auto connex = Prepared<KVNTopoConnexData>();
  api.KVNTopoConnexGet(data.m_ppConnexes[0], &connex);
  auto shell = Prepared<KVNTopoShellData>();
  api.KVNTopoShellGet(connex.m_ppShells[0], &shell);
  double sum = 0;
  for (uint32_t i = 0; i < shell.m_uiFaceSize; ++i) {
    double area = 0;
    EXPECT_EQ(api.KVNComputeFaceArea(shell.m_ppFaces[i], brep, &area), KVN_SUCCESS);
    EXPECT_TRUE(std::abs(area - 2) < 1e-9 || std::abs(area - 3) < 1e-9 || std::abs(area - 6) < 1e-9) << area;
    sum += area;
  }
  EXPECT_NEAR(sum, 22, 1e-9);
  EXPECT_EQ(api.KVNComputeFaceArea(brick, brep, &sum), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNComputeFaceArea(shell.m_ppFaces[0], brep, nullptr), KVN_INVALID_ENTITY_NULL);
  api.KVNTopoShellGet(nullptr, &shell);
  api.KVNTopoConnexGet(nullptr, &connex);
  api.KVNTopoBrepDataGet(nullptr, &data);
  api.KVNEntityDelete(brick);
}

}  // namespace
}  // namespace kvn::test

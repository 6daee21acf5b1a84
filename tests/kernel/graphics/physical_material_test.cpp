/*
 * Sends a material through the host's C interface and reads it back: first for an entity without
 * one, then with one, then for no entity at all. The same struct is passed throughout, so later
 * answers must also overwrite earlier ones.
 */
#include <gmock/gmock.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/physical_material.h>

#include "frame/handles.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"

namespace kvn {
namespace {

// Only readers give entities a material, so the test does what they do.
TEST(PhysicalMaterial, ReachesTheHost) {
  KVNDllInitialize(24, 0);
  auto item = kernel::Make<kernel::ItemSet>();
  KVNMiscMaterialPropertiesData data{};
  data.m_usDataSize = sizeof data;
  data.m_sPhysicData.m_usDataSize = sizeof data.m_sPhysicData;
  EXPECT_EQ(KVNMiscGetMaterialProperties(HandleOf(item), &data), KVN_SUCCESS);
  // Without a material the call still succeeds and reports -1 as density.
  EXPECT_EQ(data.m_dDensity, -1);

  kernel::PhysicalMaterialValues steel{"Steel", 7850, kernel::PhysicalMaterialValues::Isotropic, {}};
  // Constants of 1 to 9 show their own position, so the eighth arrives as 8 and a ninth that
  // slipped through would show as 9.
  for (int i = 0; i < 9; ++i) steel.constants[i] = i + 1;
  SetPhysicalMaterial(*item, steel);
  EXPECT_EQ(KVNMiscGetMaterialProperties(HandleOf(item), &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_dDensity, 7850);
  EXPECT_STREQ(data.m_pcMaterialName, "Steel");
  EXPECT_EQ(data.m_ePhysicType, kKVNPhysicIsotropic);
  EXPECT_EQ(data.m_sPhysicData.m_usDataSize, 160);
  EXPECT_EQ(data.m_sPhysicData.m_sIsotropic.m_dYoungModulus, 1);
  EXPECT_EQ(data.m_sPhysicData.m_sIsotropic.m_dTensileStrength, 8);
  EXPECT_EQ(data.m_sPhysicData.m_sFiber.m_dTensileStressLimit_Y, 0) << "past the eight constants of this kind";
  EXPECT_EQ(KVNMiscGetMaterialProperties(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcMaterialName, nullptr);
  KVNDllTerminate();
}

}  // namespace
}  // namespace kvn

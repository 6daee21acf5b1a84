#include "kernel/model/units.h"

#include <gtest/gtest.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/root_base.h>

namespace kvn::kernel {
namespace {

TEST(Measures, EqualOnesShareAPlace) {
  const std::vector<MeasureTerm> density = {{2, 1, 1}, {0, -3, 0.001}};
  const uint16_t place = IndexOfMeasure("kg/m3", density);
  EXPECT_EQ(IndexOfMeasure("kg/m3", density), place);
  EXPECT_NE(IndexOfMeasure("kg/m3", {{2, 1, 1}}), place);
}

TEST(Measures, HostsReadThem) {
  KVNDllInitialize(24, 0);
  const uint16_t place = IndexOfMeasure("mm2", {{0, 2, 0.5}});
  KVNEntityHandle unit = nullptr;
  ASSERT_EQ(KVNGlobalGetUnit(place, &unit), KVN_SUCCESS);
  KVNGlobalUnitData data{};
  ASSERT_EQ(KVNGlobalGetUnitData(unit, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcName, "mm2");
  ASSERT_EQ(data.m_uiItemsSize, 1u);
  EXPECT_EQ(data.m_ppItems[0]->m_iValue, 2);
  EXPECT_EQ(data.m_ppItems[0]->m_dValue, 0.5);
  EXPECT_EQ(KVNGlobalGetUnitData(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(KVNGlobalGetUnitData(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_ppItems, nullptr);

  EXPECT_EQ(KVNGlobalGetUnit(static_cast<uint32_t>(Measures().size()), &unit), -2109);
  EXPECT_EQ(unit, nullptr);
  KVNDllTerminate();
}

}  // namespace
}  // namespace kvn::kernel

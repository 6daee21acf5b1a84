/*
 * Checks that a map of pointers keeps the last value set for a key and answers null for an unknown
 * one, and that a failed font lookup leaves the caller's pointer alone.
 */
#include "host.h"

namespace kvn::test {
namespace {

using SmallFunctionsTest = HostTest;

TEST_F(SmallFunctionsTest, PointerMaps) {
  int key, other, values[2];
  auto data = Prepared<KVNMiscMapPtrToPtrData>();
  KVNEntityHandle map = nullptr;
  ASSERT_EQ(api.KVNMiscMapPtrToPtrCreate(&data, &map), KVN_SUCCESS);
  for (int& value : values) {  // the last one holds
    data.m_pKey = &key, data.m_pValue = &value;
    EXPECT_EQ(api.KVNMiscMapPtrToPtrSetValueAt(map, &data), KVN_SUCCESS);
  }
  data.m_pValue = nullptr;
  EXPECT_EQ(api.KVNMiscMapPtrToPtrGetValueAt(map, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pValue, &values[1]);
  data.m_pKey = &other;
  EXPECT_EQ(api.KVNMiscMapPtrToPtrGetValueAt(map, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pValue, nullptr);
  // Creating from null data ends the map, so reading from the handle is refused afterwards; a
  // second time must succeed as well.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(api.KVNMiscMapPtrToPtrCreate(nullptr, &map), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMiscMapPtrToPtrGetValueAt(map, &data), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(SmallFunctionsTest, UnknownFontsHaveNoEnglishName) {
  char *const before = reinterpret_cast<char*>(1), *name = before;
  EXPECT_EQ(api.KVNMiscGetEnglishFontNameFromLocalFontName(u"no such font", name), KVN_ERROR);
  EXPECT_EQ(name, before);
}

}  // namespace
}  // namespace kvn::test

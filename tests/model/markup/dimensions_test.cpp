/*
 * Checks how dimension data changes between writing and reading. Entities are created from filled
 * structures and read back: plain fields come through as given, while flags are masked, codes lose
 * an offset and a chamfer's number is picked out of a text. A second value belongs to one owner,
 * so a later owner receives a copy. `ValueWith` builds such chains from the inside out, and `Read`
 * returns the structure even when its Get has failed, after reporting that.
 */
#include "round_trip.h"

namespace kvn::test {
namespace {

class Dimensions : public HostTest {
 protected:
  static KVNEntityHandle ValueWith(double value, const char* text = nullptr, KVNEntityHandle second = nullptr) {
    auto data = Prepared<KVNMDDimensionValueData>();
    // Both numbers get the same value, so a test that reads m_dValue needs to give only one.
    data.m_dValue = data.m_dSecondValue = value;
    // The field is a plain char pointer, so the cast lets string literals in; nothing may write
    // through it.
    data.m_pcText1 = const_cast<char*>(text);
    data.m_pSecondDimensionValue = second;
    return Make(api.KVNMDDimensionValueCreate, data);
  }
  template <class D>
  static D Read(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
    // The check below is an EXPECT because a fatal ASSERT can only be used in a function that
    // returns void.
    D data = Prepared<D>();
    EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
    return data;
  }
};

TEST_F(Dimensions, RecordsComeBackAsTheyWereGiven) {
  using Value = KVNMDDimensionValueData;
  // The lists name numbers and flags only. Second values, which may be copied, and the chamfer
  // value, which is derived, have tests of their own.
  RoundTrip(api.KVNMDDimensionValueCreate, api.KVNMDDimensionValueGet, &Value::m_uiValueCode, &Value::m_bValueFlag,
            &Value::m_dValue, &Value::m_dSecondValue, &Value::m_dUpperTolerance, &Value::m_dLowerTolerance,
            &Value::m_usValueCode, &Value::m_uiValueFlags, &Value::m_dFlagValue);
  using Dimension = KVNMarkupDimensionData;
  RoundTrip(api.KVNMarkupDimensionCreate, api.KVNMarkupDimensionGet, &Dimension::m_eDimensionType, &Dimension::m_dValue,
            &Dimension::m_uiDimensionCode, &Dimension::m_eSymbol, &Dimension::m_eAdditionalSymbol,
            &Dimension::m_uiPlacementCode, &Dimension::m_uiDisplayCode1, &Dimension::m_usDisplayCode1A,
            &Dimension::m_usDisplayCode1B, &Dimension::m_uiDisplayCode2, &Dimension::m_usDisplayCode2A,
            &Dimension::m_usDisplayCode2B);
}

TEST_F(Dimensions, AFlagValueNeedsItsFlag) {
  auto data = Prepared<KVNMDDimensionValueData>();
  data.m_dFlagValue = 0.5;
  // The value is kept only if bit 0 is set: 0x3f and 0x01 have it, while 0x1fc does not and reads
  // 0. Flags are cut to the low eight bits, so 0x1fc comes back as 0xfc.
  const struct {
    uint32_t flags, flags_read;
    double read;
  } cases[] = {{0x3f, 0x3f, 0.5}, {0x01, 0x01, 0.5}, {0x1fc, 0xfc, 0}};
  for (const auto& test : cases) {
    data.m_uiValueFlags = test.flags;
    const auto received = Read(api.KVNMDDimensionValueGet, Make(api.KVNMDDimensionValueCreate, data));
    EXPECT_EQ(received.m_uiValueFlags, test.flags_read);
    EXPECT_EQ(received.m_dFlagValue, test.read) << test.flags;
  }
}

TEST_F(Dimensions, EachValueOwnsItsSecondValue) {
  const KVNEntityHandle second = ValueWith(2);
  // `first_owner` is created first and keeps the original handle. `other_owner` then gets a copy,
  // which is a different entity holding the same number 2.
  const KVNEntityHandle first_owner = ValueWith(1, nullptr, second), other_owner = ValueWith(1, nullptr, second);
  EXPECT_EQ(Read(api.KVNMDDimensionValueGet, first_owner).m_pSecondDimensionValue, second);
  const KVNEntityHandle copy = Read(api.KVNMDDimensionValueGet, other_owner).m_pSecondDimensionValue;
  EXPECT_NE(copy, second);
  EXPECT_EQ(Read(api.KVNMDDimensionValueGet, copy).m_dValue, 2);
}

TEST_F(Dimensions, CombinedFormatsKeepTheirOrder) {
  auto simple = Prepared<KVNMDDimensionSimpleToleranceFormatData>();
  auto data = Prepared<KVNMDDimensionCombinedToleranceFormatData>();
  data.m_pFirstFormat = Make(api.KVNMDDimensionSimpleToleranceFormatCreate, simple);
  // Both formats come from the same data but are separate entities, so only their handles tell
  // whether the order was kept.
  data.m_pSecondFormat = Make(api.KVNMDDimensionSimpleToleranceFormatCreate, simple);
  const auto received =
      Read(api.KVNMDDimensionCombinedToleranceFormatGet, Make(api.KVNMDDimensionCombinedToleranceFormatCreate, data));
  EXPECT_EQ(received.m_pFirstFormat, data.m_pFirstFormat);
  EXPECT_EQ(received.m_pSecondFormat, data.m_pSecondFormat);

  data.m_pSecondFormat = ValueWith(1);
  // Seeded with a known handle to show that this refusal leaves the output alone, where a refused
  // annotation set writes null.
  KVNEntityHandle untouched = data.m_pFirstFormat;
  EXPECT_EQ(api.KVNMDDimensionCombinedToleranceFormatCreate(&data, &untouched), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(untouched, data.m_pFirstFormat);
}

TEST_F(Dimensions, CodesComeWithoutTheirOffset) {
  // Codes up to and including 1000 stay as they are. Above that 1000 is taken off, so 1500 gives
  // 500 and 2000 gives 1000; above 2000 it is 2000, so 2005 gives 5.
  const uint32_t cases[][2] = {{0, 0}, {999, 999}, {1000, 1000}, {1500, 500}, {2000, 1000}, {2005, 5}};
  for (const auto& [stored, read] : cases) {
    auto data = Prepared<KVNMarkupDimensionData>();
    data.m_uiDimensionCode = stored;
    const KVNEntityHandle dimension = Make(api.KVNMarkupDimensionCreate, data);
    EXPECT_EQ(Read(api.KVNMarkupDimensionGet, dimension).m_uiDimensionCode, read);
  }
}

TEST_F(Dimensions, AChamferTellsItsSecondNumber) {
  // The number comes from the start of the second value's text. Leading blanks and a plus sign are
  // accepted and what follows is ignored, so " +2 x" gives 2. A text without a number, a missing
  // second value, a missing value or another dimension type gives 0.
  const struct {
    KVNDimensionType type;
    KVNEntityHandle value;
    double read;
  } cases[] = {{kKVNDimensionChamfer, ValueWith(1, nullptr, ValueWith(0, "45.5\u00b0")), 45.5},
               {kKVNDimensionChamfer, ValueWith(1, nullptr, ValueWith(0, " +2 x")), 2},
               {kKVNDimensionChamfer, ValueWith(1, nullptr, ValueWith(0, "wide")), 0},
               {kKVNDimensionChamfer, ValueWith(1), 0},
               {kKVNDimensionChamfer, nullptr, 0},
               {kKVNDimensionSlope, ValueWith(1, nullptr, ValueWith(0, "45.5")), 0}};
  for (const auto& test : cases) {
    auto data = Prepared<KVNMarkupDimensionData>();
    data.m_eDimensionType = test.type;
    data.m_pDimensionValue = test.value;
    // The third component is 7 here but is expected back as 0: the placement keeps only its first
    // two components.
    data.m_sPlacementVector = {sizeof(KVNVector3dData), 3, 4, 7};
    const auto received = Read(api.KVNMarkupDimensionGet, Make(api.KVNMarkupDimensionCreate, data));
    // Prints the row's index. This works because `test` is a reference into the array; a copy
    // would have an unrelated address.
    EXPECT_EQ(received.m_dChamferValue, test.read) << &test - cases;
    ExpectSame(received.m_sPlacementVector, {sizeof(KVNVector3dData), 3, 4, 0});
  }
}

TEST_F(Dimensions, LinesRefuseANullEntity) {
  auto line = Prepared<KVNMDDimensionLineData>();
  auto symbol = Prepared<KVNMDDimensionLineSymbolData>();
  auto funnel = Prepared<KVNMDDimensionFunnelData>();
  auto extension = Prepared<KVNMDDimensionExtentionLineData>();
  // For these four calls a null handle is an error, not a request to reset the structure.
  EXPECT_EQ(api.KVNMDDimensionLineGet(nullptr, &line), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMDDimensionLineSymbolGet(nullptr, &symbol), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMDDimensionFunnelGet(nullptr, &funnel), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMDDimensionExtentionLineGet(nullptr, &extension), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMDDimensionLineGet(ValueWith(1), &line), KVN_INVALID_ENTITY_TYPE);
  // Handle and nested size are both wrong now. The size is what gets reported, so the structure is
  // checked before the handle.
  extension.m_sExtremity2.m_usDataSize = 0;
  EXPECT_EQ(api.KVNMDDimensionExtentionLineGet(nullptr, &extension), KVN_INVALID_DATA_STRUCT_SIZE);
}

}  // namespace
}  // namespace kvn::test

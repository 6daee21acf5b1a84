// Names, attributes and graphics that any entity can carry, here on a poly wire.
#include <gmock/gmock.h>

#include "host.h"

namespace kvn::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Has a fresh poly wire for each test. Append and Titles are the two ends of most tests here: one
// adds attributes through the api, the other reads back what a host would see.
class RootBase : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    auto data = Prepared<KVNRiPolyWireData>();
    ASSERT_EQ(api.KVNRiPolyWireCreate(&data, &entity), KVN_SUCCESS);
  }

  // Titles are what the host sees; an attribute without values.
  KVNEntityHandle MakeAttribute(std::string title) {
    auto data = Prepared<KVNMiscAttributeData>();
    // The title is taken by value because the structure wants a char pointer that is not const;
    // the copy lives until Create has returned.
    data.m_pcTitle = title.data();
    KVNEntityHandle attribute = nullptr;
    EXPECT_EQ(api.KVNMiscAttributeCreate(&data, &attribute), KVN_SUCCESS);
    return attribute;
  }
  void Append(std::vector<std::string> titles) {
    for (const std::string& title : titles) {
      EXPECT_EQ(api.KVNMiscRootBaseInsertAttribute(entity, MakeAttribute(title)), KVN_SUCCESS);
    }
  }
  std::vector<std::string> Titles() {
    std::vector<std::string> titles;
    auto data = Prepared<KVNRootBaseData>();
    EXPECT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
    for (uint32_t i = 0; i < data.m_uiAttributesSize; ++i) {
      auto attribute = Prepared<KVNMiscAttributeData>();
      EXPECT_EQ(api.KVNMiscAttributeGet(data.m_ppAttributes[i], &attribute), KVN_SUCCESS);
      // Copies the text, since the structure is used for another call right after.
      titles.push_back(attribute.m_pcTitle);
      api.KVNMiscAttributeGet(nullptr, &attribute);
    }
    api.KVNRootBaseGet(nullptr, &data);
    return titles;
  }

  // The wire from SetUp. Tests that start the library again put a new one here.
  KVNEntityHandle entity = nullptr;
};

// The marker stands in the middle on purpose: a title is hidden if it contains it, not only if it
// starts with it.
const std::string kReserved = "a __PRC_RESERVED_ATTRIBUTE b";

TEST_F(RootBase, ValuesOfEveryTypeComeBack) {
  char title[] = "Säge", text[] = "Stahl";
  int32_t integer = -7;
  double real = 2.5;
  uint32_t code = 42, time = 4000000000;
  // One value for each case: integer, real, time, text, text without data, and an unknown type.
  // Title and unit are set on some only, so that the defaults can be seen on the rest.
  KVNMiscSingleAttributeData singles[6];
  for (auto& single : singles) single = Prepared<KVNMiscSingleAttributeData>();
  singles[0].m_eType = kKVNAttributeValueInteger, singles[0].m_pData = &integer, singles[0].m_pcTitle = title;
  singles[1].m_eType = kKVNAttributeValueReal, singles[1].m_pData = &real, singles[1].m_usUnit = 3;
  singles[2].m_eType = kKVNAttributeValueTime, singles[2].m_pData = &time;
  // With this flag the title pointer leads to a number instead of a text. It is read back as the
  // text "42" and, for the attribute as a whole, with the flag cleared.
  singles[2].m_bTitleIsInt = 1, singles[2].m_pcTitle = reinterpret_cast<char*>(&code);
  singles[3].m_eType = kKVNAttributeValueText, singles[3].m_pData = text;
  singles[4].m_eType = kKVNAttributeValueText;
  // An unknown type is no error: the value is kept and read back with the type None.
  singles[5].m_eType = 99;
  auto data = Prepared<KVNMiscAttributeData>();
  data.m_bTitleIsInt = 1, data.m_pcTitle = reinterpret_cast<char*>(&code);
  data.m_uiSingleAttributesSize = 6, data.m_asSingleAttributes = singles;
  KVNEntityHandle attribute = nullptr;
  ASSERT_EQ(api.KVNMiscAttributeCreate(&data, &attribute), KVN_SUCCESS);

  auto got = Prepared<KVNMiscAttributeData>();
  ASSERT_EQ(api.KVNMiscAttributeGet(attribute, &got), KVN_SUCCESS);
  EXPECT_EQ(got.m_bTitleIsInt, 0);
  EXPECT_STREQ(got.m_pcTitle, "42");
  ASSERT_EQ(got.m_uiSingleAttributesSize, 6u);
  const KVNMiscSingleAttributeData* values = got.m_asSingleAttributes;
  EXPECT_STREQ(values[0].m_pcTitle, title);
  EXPECT_EQ(*static_cast<int32_t*>(values[0].m_pData), integer);
  // No unit was given for this one, and 65535 says so.
  EXPECT_EQ(values[0].m_usUnit, 65535);
  EXPECT_EQ(*static_cast<double*>(values[1].m_pData), real);
  EXPECT_EQ(values[1].m_usUnit, 3);
  EXPECT_STREQ(values[2].m_pcTitle, "42");
  EXPECT_EQ(*static_cast<uint32_t*>(values[2].m_pData), time);
  EXPECT_STREQ(static_cast<char*>(values[3].m_pData), text);
  EXPECT_EQ(values[4].m_eType, uint32_t{kKVNAttributeValueText});
  EXPECT_EQ(values[4].m_pData, nullptr);
  EXPECT_EQ(values[5].m_eType, uint32_t{kKVNAttributeValueNone});
  api.KVNMiscAttributeGet(nullptr, &got);

  // An explicit None, in contrast to the unknown 99, makes the whole attribute fail. The handle
  // from the first Create is overwritten with null.
  singles[1].m_eType = kKVNAttributeValueNone;
  EXPECT_EQ(api.KVNMiscAttributeCreate(&data, &attribute), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(attribute, nullptr);
}

TEST_F(RootBase, WhatWasReadCanBeChangedAndSetAgain) {
  Append({"Material", "Mass"});
  auto data = Prepared<KVNRootBaseData>();
  ASSERT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcName, nullptr);

  char name[] = "Welle \xC3\xA4";
  // A shallow copy: it points at the same attributes as data, which is what a host does that
  // reads, changes a little and sets again.
  auto changed = data;
  changed.m_pcName = name;
  changed.m_uiPersistentId = 4;
  changed.m_uiNonPersistentId = 5;
  EXPECT_EQ(api.KVNRootBaseSet(entity, &changed), KVN_SUCCESS);
  // Set appends the attributes it gets, even those the entity already has, so two become four.
  EXPECT_THAT(Titles(), ElementsAre("Material", "Mass", "Material", "Mass"));
  // The handles that Get gave out are still valid after the Set.
  for (uint32_t i = 0; i < data.m_uiAttributesSize; ++i) EXPECT_TRUE(IsAlive(data.m_ppAttributes[i]));
  api.KVNRootBaseGet(nullptr, &data);

  // The structure still points at this buffer, so cutting it here makes the name in changed empty.
  name[0] = '\0';  // an empty name changes nothing
  // Without this the Set would append the attributes once more.
  changed.m_ppAttributes = nullptr, changed.m_uiAttributesSize = 0;
  EXPECT_EQ(api.KVNRootBaseSet(entity, &changed), KVN_SUCCESS);
  ASSERT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcName, "Welle ä");
  EXPECT_EQ(data.m_uiPersistentId, 4u);
  EXPECT_EQ(data.m_uiNonPersistentId, 5u);
  api.KVNRootBaseGet(nullptr, &data);
}

TEST_F(RootBase, ARefusedSetChangesNothing) {
  // The first entry is good in all the attempts below, so if Set stored as it went, the attribute
  // would be found at the end.
  KVNEntityHandle attributes[] = {MakeAttribute("a"), nullptr};
  char name[] = "new";
  auto data = Prepared<KVNRootBaseData>();
  data.m_pcName = name, data.m_uiAttributesSize = 2;
  // A count of 2 without an array.
  EXPECT_EQ(api.KVNRootBaseSet(entity, &data), KVN_INVALID_DATA);
  data.m_ppAttributes = attributes;
  EXPECT_EQ(api.KVNRootBaseSet(entity, &data), KVN_INVALID_ENTITY_NULL);
  attributes[1] = entity;
  EXPECT_EQ(api.KVNRootBaseSet(entity, &data), KVN_INVALID_ENTITY_TYPE);
  // The entity is judged before the content: the same bad list gives another code when the target
  // is an attribute.
  EXPECT_EQ(api.KVNRootBaseSet(attributes[0], &data), KVN_BASE_BAD_ENTITY_TYPE);

  data = Prepared<KVNRootBaseData>();
  ASSERT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcName, nullptr);
  EXPECT_EQ(data.m_uiAttributesSize, 0u);
}

TEST_F(RootBase, AttributesAreRemovedByTitleAndByTheIndexThatGetGives) {
  // The empty title and the reserved one are stored, but Get leaves them out.
  Append({"", kReserved, "Colour", "Material", "Mass"});
  EXPECT_THAT(Titles(), ElementsAre("Colour", "Material", "Mass"));

  // A title that is not found is no error.
  EXPECT_EQ(api.KVNRootBaseAttributeRemove(entity, "Other"), KVN_SUCCESS);
  // This is the beginning of the reserved title, yet it removes nothing: the count at the end
  // still includes that attribute.
  EXPECT_EQ(api.KVNRootBaseAttributeRemove(entity, "a __PRC"), KVN_SUCCESS);
  // Part of a title is enough: "Mat" takes away "Material" and leaves "Mass".
  EXPECT_EQ(api.KVNRootBaseAttributeRemove(entity, "Mat"), KVN_SUCCESS);
  EXPECT_THAT(Titles(), ElementsAre("Colour", "Mass"));

  // The index counts only what Get shows. At 1 stands "Mass", although two hidden attributes were
  // appended before it.
  EXPECT_EQ(api.KVNRootBaseAttributeRemoveAt(entity, 1), KVN_SUCCESS);
  EXPECT_THAT(Titles(), ElementsAre("Colour"));
  // One visible and two hidden attributes are left, so 3 is the first index out of range.
  EXPECT_EQ(api.KVNRootBaseAttributeRemoveAt(entity, 3), KVN_INVALID_ENTITY_NULL);

  // Takes away the visible ones only.
  EXPECT_EQ(api.KVNRootBaseAttributeRemoveAll(entity), KVN_SUCCESS);
  EXPECT_THAT(Titles(), IsEmpty());
  // Those that nobody sees are still there: they count for the limit of the index.
  EXPECT_EQ(api.KVNRootBaseAttributeRemoveAt(entity, 1), KVN_SUCCESS);
  // Two hidden ones remain. Index 1 is therefore accepted, with nothing visible there, and 2 is
  // not.
  EXPECT_EQ(api.KVNRootBaseAttributeRemoveAt(entity, 2), KVN_INVALID_ENTITY_NULL);
}

TEST_F(RootBase, AddsATextWithItsTitle) {
  // The value must not be empty.
  EXPECT_EQ(api.KVNRootBaseAttributeAdd(entity, "Material", ""), KVN_INVALID_ENTITY_NULL);
  ASSERT_EQ(api.KVNRootBaseAttributeAdd(entity, "Material", "Stahl"), KVN_SUCCESS);
  auto data = Prepared<KVNRootBaseData>();
  ASSERT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  ASSERT_EQ(data.m_uiAttributesSize, 1u);
  auto attribute = Prepared<KVNMiscAttributeData>();
  ASSERT_EQ(api.KVNMiscAttributeGet(data.m_ppAttributes[0], &attribute), KVN_SUCCESS);
  ASSERT_EQ(attribute.m_uiSingleAttributesSize, 1u);
  // The title belongs to the attribute; its single value has none.
  EXPECT_EQ(attribute.m_asSingleAttributes[0].m_pcTitle, nullptr);
  EXPECT_STREQ(static_cast<char*>(attribute.m_asSingleAttributes[0].m_pData), "Stahl");
  api.KVNMiscAttributeGet(nullptr, &attribute);
  api.KVNRootBaseGet(nullptr, &data);
}

TEST_F(RootBase, TakesTheValuesOfGivenGraphics) {
  auto graphics = Prepared<KVNGraphicsData>();
  graphics.m_uiLayerIndex = 5, graphics.m_uiStyleIndex = 65535, graphics.m_usBehaviour = 9;
  auto data = Prepared<KVNRootBaseWithGraphicsData>();
  ASSERT_EQ(api.KVNRootBaseWithGraphicsGet(entity, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pGraphics, nullptr);
  // The entity has no graphics and gets none, which Set refuses instead of taking it as nothing to
  // do.
  EXPECT_EQ(api.KVNRootBaseWithGraphicsSet(entity, &data), KVN_BASEWITHGRAPHICS_INCONSISTENT_EMPTY);
  KVNEntityHandle given = nullptr;
  ASSERT_EQ(api.KVNGraphicsCreate(&graphics, &given), KVN_SUCCESS);
  data.m_pGraphics = given;
  ASSERT_EQ(api.KVNRootBaseWithGraphicsSet(entity, &data), KVN_SUCCESS);

  ASSERT_EQ(api.KVNRootBaseWithGraphicsGet(entity, &data), KVN_SUCCESS);
  // The entity has graphics of its own with the same values, so the given ones are not shared with
  // it.
  EXPECT_NE(data.m_pGraphics, given);
  ASSERT_EQ(api.KVNGraphicsGet(data.m_pGraphics, &graphics), KVN_SUCCESS);
  EXPECT_EQ(graphics.m_uiLayerIndex, 5u);
  EXPECT_EQ(graphics.m_usBehaviour, 9u);
}

TEST_F(RootBase, NamesBecomeUtf8) {
  // A lone E4 is "ä" in Latin-1. It cannot be UTF-8, where it would need two more bytes of its
  // sequence and not an "l", so the name is converted.
  EXPECT_EQ(api.KVNMiscRootBaseSetName(entity, "W\xE4lle"), KVN_SUCCESS);
  auto data = Prepared<KVNRootBaseData>();
  ASSERT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcName, "Wälle");
  api.KVNRootBaseGet(nullptr, &data);
}

TEST_F(RootBase, OlderHostsSeeNoIdentifiers) {
  Reinitialise(2, 1);
  auto wire = Prepared<KVNRiPolyWireData>();
  // The wire from SetUp belongs to the time before the library was started again, so a new one
  // takes its place.
  ASSERT_EQ(api.KVNRiPolyWireCreate(&wire, &entity), KVN_SUCCESS);
  auto data = Prepared<KVNRootBaseData>();
  data.m_uiPersistentId = 4;
  // Set accepts the identifier without complaint; it just reads as 0 afterwards.
  EXPECT_EQ(api.KVNRootBaseSet(entity, &data), KVN_SUCCESS);
  EXPECT_EQ(api.KVNRootBaseGet(entity, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_uiPersistentId, 0u);
}

TEST_F(RootBase, KnowsUnitsOfLengthBeforeTheLibraryIsInitialised) {
  // SetUp has initialised the library, so it has to be shut down first for the test to mean
  // anything.
  api.KVNDllTerminate();
  for (int32_t unit = 0; unit < 10; ++unit) {
    // There and back: the factor of each unit must be found again as the same unit, so no two of
    // these ten may share one.
    EXPECT_EQ(api.KVNUnitGetFromValue(api.KVNUnitGetFromEnum(unit)), unit);
  }
  EXPECT_EQ(api.KVNUnitGetFromEnum(1), 25.4);
  // Unit 26 is what unknown ones fall back to, in both directions: the number 1000 gets its
  // factor, and the factor 123, which fits no unit, gives 26.
  EXPECT_EQ(api.KVNUnitGetFromEnum(1000), api.KVNUnitGetFromEnum(26));
  EXPECT_EQ(api.KVNUnitGetFromValue(123), 26);
  // Leaves the library initialised, as the test found it.
  api.KVNDllInitialize(24, 0);
}

}  // namespace
}  // namespace kvn::test

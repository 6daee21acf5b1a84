/*
 * Checks what markups do with the texts, positions and coordinates given to them, mostly where the
 * answer differs from what went in. Make turns a filled structure into an entity, and the matching
 * Get often writes its answer into that same structure, so whatever is still needed from the input
 * has to be used before the Get. Texts are added up by Set, text positions are not shared between
 * markups, and flat coordinates lose their third number.
 */
#include <gmock/gmock.h>

#include "round_trip.h"

namespace kvn::test {
namespace {

class MarkupTexts : public HostTest {};

TEST_F(MarkupTexts, PropertiesKeepTheLowBytesOfTheirCodes) {
  auto data = Prepared<KVNMDTextPropertiesData>();
  char font[] = "Größe";
  data.m_pcFont = font;
  // Two different bytes, so that the cut shows: 0x0102 is read back as 2.
  data.m_usFontCode1 = 0x0102;
  data.m_bFontFlag = 2;  // only 1 is true
  data.m_dTextValue3 = 1.5;
  data.m_uiTextCode3 = 7;
  const KVNEntityHandle properties = Make(api.KVNMDTextPropertiesCreate, data);
  ASSERT_EQ(api.KVNMDTextPropertiesGet(properties, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcFont, "Größe");
  EXPECT_EQ(data.m_usFontCode1, 2);
  EXPECT_EQ(data.m_bFontFlag, 0);
  EXPECT_EQ(data.m_dTextValue3, 1.5);
  EXPECT_EQ(data.m_uiTextCode3, 7u);
  api.KVNMDTextPropertiesGet(nullptr, &data);
}

TEST_F(MarkupTexts, EachMarkupOwnsItsTextPosition) {
  auto place = Prepared<KVNMDTextPositionData>();
  place.m_sVector2.m_dY = 4;
  const KVNEntityHandle position = Make(api.KVNMDTextPositionCreate, place);
  auto data = Prepared<KVNMarkupCoordinateData>();
  data.m_pTextPosition = position;
  const KVNEntityHandle first = Make(api.KVNMarkupCoordinateCreate, data);
  // Both markups are made before the first Get, which overwrites data. The first one keeps the
  // position it was given; the second gets another entity with the same content, hence the
  // comparison of m_dY further down.
  const KVNEntityHandle second = Make(api.KVNMarkupCoordinateCreate, data);

  ASSERT_EQ(api.KVNMarkupCoordinateGet(first, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pTextPosition, position);
  ASSERT_EQ(api.KVNMarkupCoordinateGet(second, &data), KVN_SUCCESS);
  EXPECT_NE(data.m_pTextPosition, position);
  ASSERT_EQ(api.KVNMDTextPositionGet(data.m_pTextPosition, &place), KVN_SUCCESS);
  EXPECT_EQ(place.m_sVector2.m_dY, 4);
}

TEST_F(MarkupTexts, SettingATextMarkupAddsTexts) {
  char one[] = "one", two[] = "two", nothing[] = "";
  char* texts[] = {one, nothing, two};
  auto data = Prepared<KVNMarkupTextData>();
  data.m_uiTextsSize = 3;
  data.m_ppcTexts = texts;
  data.m_eFrameType = kKVNFrameFixedCircle;
  const KVNEntityHandle markup = Make(api.KVNMarkupTextCreate, data);
  // The pointer to the texts is still the one from above, so a size of 1 hands over "one" again.
  // Set appends it to "one" and "two", the empty text having been dropped at creation, which makes
  // three.
  data.m_uiTextsSize = 1;
  // A markup may be attached to itself.
  data.m_pAttachedEntity = markup;
  ASSERT_EQ(api.KVNMarkupTextSet(&data, markup), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMarkupTextSet(&data, nullptr), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNMarkupTextSet(&data, Make(api.KVNMkpMarkupCreate, Prepared<KVNMkpMarkupData>())),
            KVN_INVALID_ENTITY_TYPE);

  ASSERT_EQ(api.KVNMarkupTextGet(markup, &data), KVN_SUCCESS);
  EXPECT_THAT(std::vector<std::string>(data.m_ppcTexts, data.m_ppcTexts + data.m_uiTextsSize),
              testing::ElementsAre("one", "two", "one"));
  EXPECT_EQ(data.m_eFrameType, uint32_t{kKVNFrameFixedCircle});
  EXPECT_EQ(data.m_pAttachedEntity, markup);
  api.KVNMarkupTextGet(nullptr, &data);
}

TEST_F(MarkupTexts, RichTextsCountTheirEnd) {
  char rtf[] = "abc and more";
  auto data = Prepared<KVNMarkupRichTextData>();
  data.m_pcRichText = rtf;
  // Three letters and the terminating zero make 4; what follows in the buffer is not taken.
  data.m_uiRichTextSize = 4;
  const KVNEntityHandle markup = Make(api.KVNMarkupRichTextCreate, data);
  ASSERT_EQ(api.KVNMarkupRichTextGet(markup, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcRichText, "abc");
  EXPECT_EQ(data.m_uiRichTextSize, 4u);
  api.KVNMarkupRichTextGet(nullptr, &data);

  data.m_uiRichTextSize = 0;  // and no text at all
  ASSERT_EQ(api.KVNMarkupRichTextGet(Make(api.KVNMarkupRichTextCreate, data), &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcRichText, nullptr);
}

TEST_F(MarkupTexts, FlatCoordinatesHaveNoZ) {
  for (uint8_t is_3d : {0, 1}) {
    auto data = Prepared<KVNMarkupCoordinateData>();
    data.m_dCoordinateY = 2;
    data.m_dCoordinateZ = 3;
    data.m_bIs3D = is_3d;
    // The argument is evaluated first, so Make has read data before Get overwrites it. For a flat
    // coordinate the given 3 comes back as 0.
    ASSERT_EQ(api.KVNMarkupCoordinateGet(Make(api.KVNMarkupCoordinateCreate, data), &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_bIs3D, is_3d);
    EXPECT_EQ(data.m_dCoordinateY, 2);
    EXPECT_EQ(data.m_dCoordinateZ, is_3d ? 3 : 0);
  }
}

}  // namespace
}  // namespace kvn::test

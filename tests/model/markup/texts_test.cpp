#include <gmock/gmock.h>

#include "round_trip.h"

namespace kvn::test {
namespace {

class MarkupTexts : public HostTest {};

TEST_F(MarkupTexts, PropertiesKeepTheLowBytesOfTheirCodes) {
  auto data = Prepared<KVNMDTextPropertiesData>();
  char font[] = "Größe";
  data.m_pcFont = font;
  data.m_usFontCode1 = 0x0102;
  data.m_bFontFlag = 2;  // only 1 is true
  data.m_dTextValue3 = 1.5;
  data.m_uiTextCode3 = 7;
  const KVNEntityHandle properties = Make(kvn.KVNMDTextPropertiesCreate, data);
  ASSERT_EQ(kvn.KVNMDTextPropertiesGet(properties, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcFont, "Größe");
  EXPECT_EQ(data.m_usFontCode1, 2);
  EXPECT_EQ(data.m_bFontFlag, 0);
  EXPECT_EQ(data.m_dTextValue3, 1.5);
  EXPECT_EQ(data.m_uiTextCode3, 7u);
  kvn.KVNMDTextPropertiesGet(nullptr, &data);
}

TEST_F(MarkupTexts, EachMarkupOwnsItsTextPosition) {
  auto place = Prepared<KVNMDTextPositionData>();
  place.m_sVector2.m_dY = 4;
  const KVNEntityHandle position = Make(kvn.KVNMDTextPositionCreate, place);
  auto data = Prepared<KVNMarkupCoordinateData>();
  data.m_pTextPosition = position;
  const KVNEntityHandle first = Make(kvn.KVNMarkupCoordinateCreate, data);
  const KVNEntityHandle second = Make(kvn.KVNMarkupCoordinateCreate, data);

  ASSERT_EQ(kvn.KVNMarkupCoordinateGet(first, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pTextPosition, position);
  ASSERT_EQ(kvn.KVNMarkupCoordinateGet(second, &data), KVN_SUCCESS);
  EXPECT_NE(data.m_pTextPosition, position);
  ASSERT_EQ(kvn.KVNMDTextPositionGet(data.m_pTextPosition, &place), KVN_SUCCESS);
  EXPECT_EQ(place.m_sVector2.m_dY, 4);
}

TEST_F(MarkupTexts, SettingATextMarkupAddsTexts) {
  char one[] = "one", two[] = "two", nothing[] = "";
  char* texts[] = {one, nothing, two};
  auto data = Prepared<KVNMarkupTextData>();
  data.m_uiTextsSize = 3;
  data.m_ppcTexts = texts;
  data.m_eFrameType = kKVNFrameFixedCircle;
  const KVNEntityHandle markup = Make(kvn.KVNMarkupTextCreate, data);
  data.m_uiTextsSize = 1;
  data.m_pAttachedEntity = markup;
  ASSERT_EQ(kvn.KVNMarkupTextSet(&data, markup), KVN_SUCCESS);
  EXPECT_EQ(kvn.KVNMarkupTextSet(&data, nullptr), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(kvn.KVNMarkupTextSet(&data, Make(kvn.KVNMkpMarkupCreate, Prepared<KVNMkpMarkupData>())),
            KVN_INVALID_ENTITY_TYPE);

  ASSERT_EQ(kvn.KVNMarkupTextGet(markup, &data), KVN_SUCCESS);
  EXPECT_THAT(std::vector<std::string>(data.m_ppcTexts, data.m_ppcTexts + data.m_uiTextsSize),
              testing::ElementsAre("one", "two", "one"));
  EXPECT_EQ(data.m_eFrameType, uint32_t{kKVNFrameFixedCircle});
  EXPECT_EQ(data.m_pAttachedEntity, markup);
  kvn.KVNMarkupTextGet(nullptr, &data);
}

TEST_F(MarkupTexts, RichTextsCountTheirEnd) {
  char rtf[] = "abc and more";
  auto data = Prepared<KVNMarkupRichTextData>();
  data.m_pcRichText = rtf;
  data.m_uiRichTextSize = 4;
  const KVNEntityHandle markup = Make(kvn.KVNMarkupRichTextCreate, data);
  ASSERT_EQ(kvn.KVNMarkupRichTextGet(markup, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcRichText, "abc");
  EXPECT_EQ(data.m_uiRichTextSize, 4u);
  kvn.KVNMarkupRichTextGet(nullptr, &data);

  data.m_uiRichTextSize = 0;  // and no text at all
  ASSERT_EQ(kvn.KVNMarkupRichTextGet(Make(kvn.KVNMarkupRichTextCreate, data), &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcRichText, nullptr);
}

TEST_F(MarkupTexts, FlatCoordinatesHaveNoZ) {
  for (uint8_t is_3d : {0, 1}) {
    auto data = Prepared<KVNMarkupCoordinateData>();
    data.m_dCoordinateY = 2;
    data.m_dCoordinateZ = 3;
    data.m_bIs3D = is_3d;
    ASSERT_EQ(kvn.KVNMarkupCoordinateGet(Make(kvn.KVNMarkupCoordinateCreate, data), &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_bIs3D, is_3d);
    EXPECT_EQ(data.m_dCoordinateY, 2);
    EXPECT_EQ(data.m_dCoordinateZ, is_3d ? 3 : 0);
  }
}

}  // namespace
}  // namespace kvn::test

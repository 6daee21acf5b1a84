/*
 * Creates markup symbols through the api functions and reads them back, to pin down which values
 * survive and which are changed on the way. The plain symbols go through RoundTrip, which takes a
 * create function, a get function and the members in question. Locators are filled by hand, since
 * their fonts, flags and second code do not simply come back as given.
 */
#include "round_trip.h"

namespace kvn::test {
namespace {

class Symbols : public HostTest {};

TEST_F(Symbols, ComeBackAsTheyWereGiven) {
  using Fastener = KVNMarkupFastenerData;
  RoundTrip(api.KVNMarkupFastenerCreate, api.KVNMarkupFastenerGet, &Fastener::m_dPairA1, &Fastener::m_dPairD2,
            &Fastener::m_sVector1, &Fastener::m_sVector3);
  using Point = KVNMarkupMeasurementPointData;
  RoundTrip(api.KVNMarkupMeasurementPointCreate, api.KVNMarkupMeasurementPointGet, &Point::m_sVector1,
            &Point::m_sVector2, &Point::m_sVector3, &Point::m_sVector4);
  using Roughness = KVNMarkupRoughnessData;
  RoundTrip(api.KVNMarkupRoughnessCreate, api.KVNMarkupRoughnessGet, &Roughness::m_uiRoughnessType,
            &Roughness::m_uiRoughnessCode1, &Roughness::m_uiRoughnessCode2);
  using Balloon = KVNMarkupBalloonData;
  RoundTrip(api.KVNMarkupBalloonCreate, api.KVNMarkupBalloonGet, &Balloon::m_uiBalloonCode, &Balloon::m_dBalloonValue);
}

TEST_F(Symbols, TextsKeepTheirFonts) {
  char first[] = "first", second[] = "zweites \u2300", font[] = "Courier";
  char *texts[] = {first, second}, *fonts[] = {font, nullptr};
  // The first text stays unset, so that its null can be told from the second text after reading.
  auto data = Prepared<KVNMarkupLocatorData>();
  data.m_pcText2 = second;
  data.m_pcFont2 = font;
  data.m_uiTextsSize = 2;
  data.m_ppcTexts = texts;
  // The array of fonts has to be there when there are texts, but an entry in it may be null:
  // fonts[1] is read back as an empty string.
  data.m_ppcFonts = fonts;
  KVNEntityHandle locator;
  ASSERT_EQ(api.KVNMarkupLocatorCreate(&data, &locator), KVN_SUCCESS);
  auto received = Prepared<KVNMarkupLocatorData>();
  ASSERT_EQ(api.KVNMarkupLocatorGet(locator, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pcText1, nullptr);
  EXPECT_STREQ(received.m_pcText2, second);
  EXPECT_STREQ(received.m_pcFont2, font);
  ASSERT_EQ(received.m_uiTextsSize, 2u);
  EXPECT_STREQ(received.m_ppcTexts[1], second);
  EXPECT_STREQ(received.m_ppcFonts[0], font);
  EXPECT_STREQ(received.m_ppcFonts[1], "");
  api.KVNMarkupLocatorGet(nullptr, &received);

  data.m_ppcFonts = nullptr;
  EXPECT_EQ(api.KVNMarkupLocatorCreate(&data, &locator), KVN_INVALID_DATA) << "texts without their fonts";
}

TEST_F(Symbols, LocatorsDeriveTheirSecondCode) {
  // First code, given second code, second code as read: 0 with 10 gives 3, but 0 with 3 gives 0.
  const uint32_t cases[][3] = {{0, 10, 3}, {0, 3, 0}, {1, 8, 8}, {2, 4, 0},
                               {2, 11, 8}, {4, 4, 0}, {5, 8, 7}, {6, 0, 0}};
  for (const auto& [first, second, derived] : cases) {
    auto data = Prepared<KVNMarkupLocatorData>();
    data.m_uiLocatorCode1 = first;
    data.m_uiLocatorCode2 = second;
    // Six bits go in and five come out: 0x3f loses 0x20 and is read as 0x1f.
    data.m_usLocatorFlags = 0x3f;
    KVNEntityHandle locator;
    ASSERT_EQ(api.KVNMarkupLocatorCreate(&data, &locator), KVN_SUCCESS);
    auto received = Prepared<KVNMarkupLocatorData>();
    ASSERT_EQ(api.KVNMarkupLocatorGet(locator, &received), KVN_SUCCESS);
    EXPECT_EQ(received.m_uiLocatorCode2, derived) << first << " " << second;
    EXPECT_EQ(received.m_usLocatorFlags, 0x1f);
  }
}

}  // namespace
}  // namespace kvn::test

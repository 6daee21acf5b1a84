/* Symbols of markups: balloons, roughness, fasteners, locators, measurement points and weldings.
   Numbered members carry what the source system gave; they are kept as they are. */
#ifndef KVNLIBS_MARKUP_SYMBOLS_H
#define KVNLIBS_MARKUP_SYMBOLS_H

#include <kvnlibs/shared.h>

/* Exchanges symbol data with the library through plain C structures. A Get call takes the handle
   of a symbol and fills the caller's structure; a Create call reads such a structure and hands
   back a new handle through its last argument. Each structure starts with its size member and ends
   with a handle for text properties, and an array of texts is preceded by its count. The two
   welding structures have a Get but no Create. */
KVN_BEGIN

typedef struct KVNMarkupBalloonData {
  uint16_t m_usDataSize;
  char *m_pcText1, *m_pcText2;
  uint32_t m_uiBalloonCode;
  double m_dBalloonValue;
  uint32_t m_uiAdditionalTextsSize;
  char** m_ppcAdditionalTexts;
  KVNEntityHandle m_pTextProperties;
} KVNMarkupBalloonData;
/* The layout is part of the binary interface, so a new, moved or retyped member breaks callers
   built earlier. Padding counts: the code ends at byte 28 and the double starts at 32. */
KVN_ASSERT_SIZE(KVNMarkupBalloonData, 64);

typedef struct KVNMarkupRoughnessData {
  uint16_t m_usDataSize;
  char *m_pcText1, *m_pcText2, *m_pcText3, *m_pcText4, *m_pcText5, *m_pcText6, *m_pcText7, *m_pcText8, *m_pcText9;
  uint32_t m_uiRoughnessType, m_uiRoughnessCode1, m_uiRoughnessCode2;
  KVNEntityHandle m_pTextProperties;
} KVNMarkupRoughnessData;
KVN_ASSERT_SIZE(KVNMarkupRoughnessData, 104);

typedef struct KVNMarkupFastenerData {
  uint16_t m_usDataSize;
  double m_dPairA1, m_dPairA2, m_dPairB1, m_dPairB2, m_dPairC1, m_dPairC2, m_dPairD1, m_dPairD2;
  char *m_pcText1, *m_pcText2, *m_pcText3;
  /* Counts m_ppcTextList1 alone; the second list has its own count. */
  uint32_t m_uiTextList1Size;
  char** m_ppcTextList1;
  KVNVector3dData m_sVector1, m_sVector2, m_sVector3;
  uint32_t m_uiTextList2Size;
  char** m_ppcTextList2;
  char* m_pcText4;
  KVNEntityHandle m_pTextProperties;
} KVNMarkupFastenerData;
/* With 8-byte pointers the vectors start at byte 112 and take 32 bytes each, 112 + 3 * 32 = 208,
   and the second list, the last text and the handle fill the rest up to 240. */
KVN_ASSERT_SIZE(KVNMarkupFastenerData, 240);

typedef struct KVNMarkupLocatorData {
  uint16_t m_usDataSize;
  uint32_t m_uiLocatorCode1;
  /* A value given to Create may therefore differ from what Get reports afterwards, so don't
     compare the two to check a round trip. */
  uint32_t m_uiLocatorCode2; /* Create derives the code that Get returns from this one and the first */
  uint32_t m_uiLocatorCode3, m_uiLocatorCode4, m_uiLocatorCode5;
  char *m_pcFont1, *m_pcText1, *m_pcFont2, *m_pcText2;
  /* One count for both arrays below: with 3 here, m_ppcFonts and m_ppcTexts need 3 entries each. */
  uint32_t m_uiTextsSize;
  char **m_ppcFonts, **m_ppcTexts;
  KVNVector3dData m_sVector1, m_sVector2, m_sVector3, m_sVector4;
  uint32_t m_uiLocatorCode6;
  double m_dLocatorValue;
  uint16_t m_usLocatorFlags; /* five bits */
  KVNEntityHandle m_pTextProperties;
} KVNMarkupLocatorData;
KVN_ASSERT_SIZE(KVNMarkupLocatorData, 240);

typedef struct KVNMarkupMeasurementPointData {
  uint16_t m_usDataSize;
  char* m_pcText;
  KVNVector3dData m_sVector1, m_sVector2, m_sVector3, m_sVector4;
  /* Holds for the fonts as well as the texts, as in the locator. */
  uint32_t m_uiTextsSize;
  char **m_ppcFonts, **m_ppcTexts;
  /* A structure filled by Get and passed on to Create doesn't carry this code into the new symbol. */
  uint32_t m_uiMeasurementCode; /* read by Get only */
  KVNEntityHandle m_pTextProperties;
} KVNMarkupMeasurementPointData;
KVN_ASSERT_SIZE(KVNMarkupMeasurementPointData, 184);

/* The const in the Create calls covers the members of the structure, not the texts and arrays they
   point to. */
KVNResultCode KVNMarkupBalloonGet(KVNEntityHandle balloon, KVNMarkupBalloonData* data);
KVNResultCode KVNMarkupBalloonCreate(const KVNMarkupBalloonData* data, KVNEntityHandle* balloon);
KVNResultCode KVNMarkupRoughnessGet(KVNEntityHandle roughness, KVNMarkupRoughnessData* data);
KVNResultCode KVNMarkupRoughnessCreate(const KVNMarkupRoughnessData* data, KVNEntityHandle* roughness);
KVNResultCode KVNMarkupFastenerGet(KVNEntityHandle fastener, KVNMarkupFastenerData* data);
KVNResultCode KVNMarkupFastenerCreate(const KVNMarkupFastenerData* data, KVNEntityHandle* fastener);
KVNResultCode KVNMarkupLocatorGet(KVNEntityHandle locator, KVNMarkupLocatorData* data);
KVNResultCode KVNMarkupLocatorCreate(const KVNMarkupLocatorData* data, KVNEntityHandle* locator);
KVNResultCode KVNMarkupMeasurementPointGet(KVNEntityHandle point, KVNMarkupMeasurementPointData* data);
KVNResultCode KVNMarkupMeasurementPointCreate(const KVNMarkupMeasurementPointData* data, KVNEntityHandle* point);

/* --- weldings; they come from loaded models only */

typedef struct KVNMarkupSpotWeldingData {
  uint16_t m_usDataSize;
  uint32_t m_uiWeldingCode1, m_uiWeldingCode2;
  uint8_t m_bWeldingFlag;
  double m_dWeldingValue;
  char *m_pcText1, *m_pcText2, *m_pcText3;
  uint32_t m_uiTextsSize;
  char** m_ppcTexts;
  KVNVector3dData m_sVector1, m_sVector2, m_sVector3;
  KVNEntityHandle m_pTextProperties;
} KVNMarkupSpotWeldingData;
KVN_ASSERT_SIZE(KVNMarkupSpotWeldingData, 168);

typedef struct KVNMarkupLineWeldingData {
  uint16_t m_usDataSize;
  uint32_t m_uiWeldingCode;
  uint32_t m_uiGroup1Code1;
  char *m_pcGroup1Text1, *m_pcGroup1Text2, *m_pcGroup1Text3;
  uint32_t m_uiGroup1Code2;
  char *m_pcGroup1Text4, *m_pcGroup1Text5, *m_pcGroup1Text6, *m_pcGroup1Text7;
  uint32_t m_uiGroup2Code1;
  /* Stands after m_uiGroup2Code1 despite its number; the order of the members fixes their offsets,
     so keep it. */
  uint32_t m_uiGroup2Code0; /* the same as m_uiGroup1Code1 */
  char *m_pcGroup2Text1, *m_pcGroup2Text2, *m_pcGroup2Text3;
  uint32_t m_uiGroup2Code2;
  char *m_pcGroup2Text4, *m_pcGroup2Text5, *m_pcGroup2Text6, *m_pcGroup2Text7;
  /* The two lists are counted separately and may differ in length. */
  uint32_t m_uiTextList1Size;
  char** m_ppcTextList1;
  uint32_t m_uiTextList2Size;
  char** m_ppcTextList2;
  KVNEntityHandle m_pTextProperties;
} KVNMarkupLineWeldingData;
KVN_ASSERT_SIZE(KVNMarkupLineWeldingData, 192);

KVNResultCode KVNMarkupSpotWeldingGet(KVNEntityHandle welding, KVNMarkupSpotWeldingData* data);
KVNResultCode KVNMarkupLineWeldingGet(KVNEntityHandle welding, KVNMarkupLineWeldingData* data);

KVN_END

#endif

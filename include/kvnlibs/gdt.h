/* Geometric dimensioning and tolerancing: datums, and tolerances with the frames, rows and values that state them. */
#ifndef KVNLIBS_GDT_H
#define KVNLIBS_GDT_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* --- markups */

typedef struct KVNMarkupDatumData {
  uint16_t m_usDataSize;
  char *m_pcUpperText, *m_pcLowerText; /* the lower one of targets */
  uint8_t m_bTarget;                   /* of a datum, rather than a feature */
  uint8_t m_bDiameter;                 /* the upper text of the target is one */
  uint8_t m_bIndividual;               /* of features */
  KVNEntityHandle m_pTextProperties;
  char *m_pcAdditionalText1, *m_pcAdditionalText2, *m_pcAdditionalText3, *m_pcAdditionalText4; /* read by Get only */
} KVNMarkupDatumData;
KVN_ASSERT_SIZE(KVNMarkupDatumData, 72);

typedef struct KVNMarkupGDTData {
  uint16_t m_usDataSize;
  char *m_pcText1, *m_pcText2, *m_pcText3, *m_pcText4;
  uint32_t m_uiToleranceSize;
  KVNEntityHandle* m_ppTolerances; /* such as feature control frames */
  KVNEntityHandle m_pTextProperties;
} KVNMarkupGDTData;
KVN_ASSERT_SIZE(KVNMarkupGDTData, 64);

KVNResultCode KVNMarkupDatumGet(KVNEntityHandle datum, KVNMarkupDatumData* data);
KVNResultCode KVNMarkupDatumCreate(const KVNMarkupDatumData* data, KVNEntityHandle* datum);
KVNResultCode KVNMarkupGDTGet(KVNEntityHandle gdt, KVNMarkupGDTData* data);
/* The markup also gets the links of the datums that its tolerances refer to. */
KVNResultCode KVNMarkupGDTCreate(const KVNMarkupGDTData* data, KVNEntityHandle* gdt);

/* --- feature control frames */

typedef struct KVNMDFeatureControlFrameData {
  uint16_t m_usDataSize;
  uint32_t m_uiRowsSize;
  KVNEntityHandle* m_ppRows;
  uint32_t m_uiSecondListSize; /* read by Get only */
  KVNEntityHandle* m_ppSecondList;
} KVNMDFeatureControlFrameData;
KVN_ASSERT_SIZE(KVNMDFeatureControlFrameData, 32);

KVNResultCode KVNMDFeatureControlFrameGet(KVNEntityHandle frame, KVNMDFeatureControlFrameData* data);
/* The rows of the frame that states this one as data. KVN_MARKUP_SEMANTIC_DEFINITION_NOT_SET when there is none. */
KVNResultCode KVNMDSemanticFeatureControlFrameGet(KVNEntityHandle frame, KVNMDFeatureControlFrameData* data);
KVNResultCode KVNMDFeatureControlFrameCreate(const KVNMDFeatureControlFrameData* data, KVNEntityHandle* frame);

/* --- rows. The geometric characteristic: 0 none, 1 straightness, 2 flatness, 3 circularity, 4 cylindricity, 5 line
   profile, 6 surface profile, 7 angularity, 8 perpendicularity, 9 parallelism, 10 position, 11 concentricity,
   12 symmetry, 13 circular runout, 14 total runout */

/* States a tolerance as data. */
typedef struct KVNMDFCFDrawingRowData {
  uint16_t m_usDataSize;
  uint32_t m_eGeometricCharacteristic;
  char* m_pcToleranceText;
  KVNEntityHandle m_pToleranceValue;
  KVNEntityHandle m_pPrimaryRef, m_pSecondaryRef, m_pTertiaryRef; /* row datums */
} KVNMDFCFDrawingRowData;
KVN_ASSERT_SIZE(KVNMDFCFDrawingRowData, 48);

/* Keeps a tolerance as it was drawn. */
typedef struct KVNMDFCFDraftingRowData {
  uint16_t m_usDataSize;
  uint32_t m_eGeometricCharacteristic;
  uint32_t m_uiTextsSize;
  char** m_ppcTexts;
  uint32_t m_uiEntriesSize;
  KVNEntityHandle* m_ppEntries;
} KVNMDFCFDraftingRowData;
KVN_ASSERT_SIZE(KVNMDFCFDraftingRowData, 40);

typedef struct KVNMDFCFRowDatumData {
  uint16_t m_usDataSize;
  char* m_pcDatum;              /* its label */
  uint32_t m_eModifier;         /* as the feature modifier of a tolerance value */
  KVNEntityHandle m_pNextDatum; /* of a combined reference */
  KVNEntityHandle m_pLinkedItem;
} KVNMDFCFRowDatumData;
KVN_ASSERT_SIZE(KVNMDFCFRowDatumData, 40);

typedef struct KVNMDFCFIndicatorData {
  uint16_t m_usDataSize;
  uint32_t m_uiIndicatorCode1, m_uiIndicatorCode2;
  double m_dIndicatorValue;
  char* m_pcIndicatorText;
  uint32_t m_uiEntriesSize;
  KVNEntityHandle* m_ppEntries;
} KVNMDFCFIndicatorData;
KVN_ASSERT_SIZE(KVNMDFCFIndicatorData, 48);

typedef struct KVNMDFCFDraftingIndicatorData {
  uint16_t m_usDataSize;
  uint32_t m_uiIndicatorCode;
  uint32_t m_uiTextsSize;
  char** m_ppcTexts;
} KVNMDFCFDraftingIndicatorData;
KVN_ASSERT_SIZE(KVNMDFCFDraftingIndicatorData, 24);

KVNResultCode KVNMDFCFDrawingRowGet(KVNEntityHandle row, KVNMDFCFDrawingRowData* data);
/* Of any row, the drawing row that states it. KVN_MARKUP_SEMANTIC_DEFINITION_NOT_SET when there is none. One without a
   tolerance value fills the structure too, and answers KVN_MARKUP_SEMANTIC_TOL_VALUE_NOT_SET. */
KVNResultCode KVNMDFCFSemanticRowGet(KVNEntityHandle row, KVNMDFCFDrawingRowData* data);
KVNResultCode KVNMDFCFDrawingRowCreate(const KVNMDFCFDrawingRowData* data, KVNEntityHandle* row);
KVNResultCode KVNMDFCFDraftingRowGet(KVNEntityHandle row, KVNMDFCFDraftingRowData* data);
KVNResultCode KVNMDFCFRowDatumGet(KVNEntityHandle datum, KVNMDFCFRowDatumData* data);
KVNResultCode KVNMDFCFRowDatumCreate(const KVNMDFCFRowDatumData* data, KVNEntityHandle* datum);
KVNResultCode KVNMDFCFIndicatorGet(KVNEntityHandle indicator, KVNMDFCFIndicatorData* data);
KVNResultCode KVNMDFCFDraftingIndicatorGet(KVNEntityHandle indicator, KVNMDFCFDraftingIndicatorData* data);

/* --- tolerance values. Pointers to numbers that a Get returns lead into the entity. */

typedef struct KVNMDFCValueData {
  uint16_t m_usDataSize;
  double m_dValue;
  char* m_pcValue;
  uint8_t m_bIsText; /* the text counts, and not the number */
} KVNMDFCValueData;
KVN_ASSERT_SIZE(KVNMDFCValueData, 32);

typedef struct KVNMDFCTolerancePerUnitData {
  uint16_t m_usDataSize;
  double m_dUnitLengthOrAreaFirstValue;
  const double* m_pdUnitAreaSecondLength; /* null for a length */
  KVNEntityHandle m_pRefinementZone;      /* a value */
} KVNMDFCTolerancePerUnitData;
KVN_ASSERT_SIZE(KVNMDFCTolerancePerUnitData, 32);

typedef struct KVNMDFCProjectedZoneData {
  uint16_t m_usDataSize;
  KVNMDFCValueData m_sLength;
  const double* m_pdPosition;
} KVNMDFCProjectedZoneData;
KVN_ASSERT_SIZE(KVNMDFCProjectedZoneData, 48);

typedef struct KVNMDFCFToleranceValueData {
  uint16_t m_usDataSize;
  KVNMDFCValueData m_sValue;
  KVNEntityHandle m_pTolerancePerUnit, m_pProjectedZone;
  KVNEntityHandle m_pProfileTolerance, m_pMaximumBonus; /* values */
  uint32_t m_eZoneShape;                                /* 0 none, 1 diameter, 2 radius, 3 spherical */
  /* 0 none, 1 maximum material condition, 2 least material condition, 3 projected tolerance zone, 4 free state,
     5 regardless of feature size, 6 tangent plane, 8 statistical */
  uint32_t m_eFeatureModifier;
  uint8_t m_bFreeState, m_bStatistical;
  KVNEntityHandle m_pAdditionalToleranceValue;
} KVNMDFCFToleranceValueData;
KVN_ASSERT_SIZE(KVNMDFCFToleranceValueData, 96);

KVNResultCode KVNMDFCValueGet(KVNEntityHandle value, KVNMDFCValueData* data);
KVNResultCode KVNMDFCValueCreate(const KVNMDFCValueData* data, KVNEntityHandle* value);
KVNResultCode KVNMDFCTolerancePerUnitGet(KVNEntityHandle tolerance, KVNMDFCTolerancePerUnitData* data);
KVNResultCode KVNMDFCTolerancePerUnitCreate(const KVNMDFCTolerancePerUnitData* data, KVNEntityHandle* tolerance);
KVNResultCode KVNMDFCProjectedZoneGet(KVNEntityHandle zone, KVNMDFCProjectedZoneData* data);
KVNResultCode KVNMDFCProjectedZoneCreate(const KVNMDFCProjectedZoneData* data, KVNEntityHandle* zone);
KVNResultCode KVNMDFCFToleranceValueGet(KVNEntityHandle value, KVNMDFCFToleranceValueData* data);
KVNResultCode KVNMDFCFToleranceValueCreate(const KVNMDFCFToleranceValueData* data, KVNEntityHandle* value);

KVN_END

#endif

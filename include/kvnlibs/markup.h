/* Product manufacturing information: views, the tree of annotations, markups with their leaders and links. */
#ifndef KVNLIBS_MARKUP_H
#define KVNLIBS_MARKUP_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* --- the annotation tree */

typedef struct KVNMkpAnnotationItemData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pMarkup;
} KVNMkpAnnotationItemData;
KVN_ASSERT_SIZE(KVNMkpAnnotationItemData, 16);

typedef struct KVNMkpAnnotationSetData {
  uint16_t m_usDataSize;
  uint32_t m_uiAnnotationsSize;
  KVNEntityHandle* m_ppAnnotations; /* items, sets and references */
} KVNMkpAnnotationSetData;
KVN_ASSERT_SIZE(KVNMkpAnnotationSetData, 16);

typedef struct KVNMkpAnnotationReferenceData {
  uint16_t m_usDataSize;
  uint32_t m_uiLinkedItemsSize;
  KVNEntityHandle* m_ppLinkedItems;
} KVNMkpAnnotationReferenceData;
KVN_ASSERT_SIZE(KVNMkpAnnotationReferenceData, 16);

KVNResultCode KVNMkpAnnotationItemGet(KVNEntityHandle item, KVNMkpAnnotationItemData* data);
KVNResultCode KVNMkpAnnotationItemCreate(const KVNMkpAnnotationItemData* data, KVNEntityHandle* item);
KVNResultCode KVNMkpAnnotationSetGet(KVNEntityHandle set, KVNMkpAnnotationSetData* data);
/* Null elements are left out: the set is made all the same, and KVN_ANNOTATIONSET_WITH_NULL_ELEMENT answered. */
KVNResultCode KVNMkpAnnotationSetCreate(const KVNMkpAnnotationSetData* data, KVNEntityHandle* set);
KVNResultCode KVNMkpAnnotationSetInsertAnnotationEntity(KVNEntityHandle set, KVNEntityHandle annotation);
KVNResultCode KVNMkpAnnotationReferenceGet(KVNEntityHandle reference, KVNMkpAnnotationReferenceData* data);
KVNResultCode KVNMkpAnnotationReferenceCreate(const KVNMkpAnnotationReferenceData* data, KVNEntityHandle* reference);

/* --- views */

typedef struct KVNMkpViewData {
  uint16_t m_usDataSize;
  uint32_t m_uiAnnotationsSize;
  KVNEntityHandle* m_ppAnnotations;
  KVNEntityHandle m_pPlane;
  KVNEntityHandle m_pSceneDisplayParameters; /* the view's own; one that has an owner already is copied */
  uint8_t m_bIsAnnotationView, m_bIsDefaultView;
  uint32_t m_uiLinkedItemsSize;
  KVNEntityHandle* m_ppLinkedItems;
  uint32_t m_uiDisplayFiltersSize;
  KVNEntityHandle* m_ppDisplayFilters;
} KVNMkpViewData;
KVN_ASSERT_SIZE(KVNMkpViewData, 64);

/* Which parts of the view are to be used. The size member is neither read nor written. */
typedef struct KVNMkpViewFlagsData {
  uint16_t m_usDataSize;
  uint8_t m_bViewFlag1; /* the camera of the scene display parameters */
  uint8_t m_bViewFlag2; /* visibility of the linked items */
  uint8_t m_bViewFlag3; /* colours of the linked items */
  uint8_t m_bViewFlag4; /* the clipping plane */
  uint8_t m_bViewFlag5; /* placements of the linked items */
  uint8_t m_bViewFlag6; /* the annotations */
} KVNMkpViewFlagsData;
KVN_ASSERT_SIZE(KVNMkpViewFlagsData, 8);

KVNResultCode KVNMkpViewGet(KVNEntityHandle view, KVNMkpViewData* data);
KVNResultCode KVNMkpViewCreate(const KVNMkpViewData* data, KVNEntityHandle* view);
KVNResultCode KVNMkpViewGetFlags(KVNEntityHandle view, KVNMkpViewFlagsData* flags);

/* --- links to what a markup, a leader or a view is about */

typedef struct KVNMiscMarkupLinkedItemData {
  uint16_t m_usDataSize;
  uint8_t m_bLinkFlag1, m_bLinkFlag2, m_bLinkFlag3, m_bLinkFlag4;
  KVNEntityHandle m_pTarget;    /* the product occurrence in which the entity stands, or null */
  KVNEntityHandle m_pReference; /* the entity, or a reference on a part of it; for interface versions above 2.1 */
} KVNMiscMarkupLinkedItemData;
KVN_ASSERT_SIZE(KVNMiscMarkupLinkedItemData, 24);

KVNResultCode KVNMiscMarkupLinkedItemGet(KVNEntityHandle item, KVNMiscMarkupLinkedItemData* data);
KVNResultCode KVNMiscMarkupLinkedItemCreate(const KVNMiscMarkupLinkedItemData* data, KVNEntityHandle* item);

/* --- markups */

typedef enum KVNMarkupType KVN_UNDERLYING(uint32_t){
    kKVNMarkupUnknown,   kKVNMarkupText,         kKVNMarkupDimension,  kKVNMarkupArrow,
    kKVNMarkupBalloon,   kKVNMarkupCircleCenter, kKVNMarkupCoordinate, kKVNMarkupDatum,
    kKVNMarkupFastener,  kKVNMarkupGdt,          kKVNMarkupLocator,    kKVNMarkupMeasurementPoint,
    kKVNMarkupRoughness, kKVNMarkupWelding,      kKVNMarkupTable,      kKVNMarkupOther} KVNMarkupType;

typedef struct KVNMkpMarkupData {
  uint16_t m_usDataSize;
  uint32_t m_eType; /* KVNMarkupType */
  uint32_t m_eSubType;
  uint32_t m_uiLeadersSize;
  KVNEntityHandle* m_ppLeaders;
  uint32_t m_uiLinkedItemsSize;
  KVNEntityHandle* m_ppLinkedItems;
  KVNEntityHandle m_pTessellation; /* a markup tessellation */
} KVNMkpMarkupData;
KVN_ASSERT_SIZE(KVNMkpMarkupData, 48);

KVNResultCode KVNMkpMarkupGet(KVNEntityHandle markup, KVNMkpMarkupData* data);
KVNResultCode KVNMkpMarkupCreate(const KVNMkpMarkupData* data, KVNEntityHandle* markup);
/* Adds leaders and linked items to those that are there, and replaces the tessellation when one is given. */
KVNResultCode KVNMkpMarkupSet(KVNEntityHandle markup, const KVNMkpMarkupData* data);

/* Linked items by their tag. A null markup releases the array. */
KVNResultCode KVNMkpLinkForMarkupReferenceGet(KVNEntityHandle markup, uint32_t* count, KVNEntityHandle** items);
KVNResultCode KVNMkpLinkForAdditionalMarkupReferenceGet(KVNEntityHandle markup, uint32_t* count,
                                                        KVNEntityHandle** items);
/* Tags a linked item as one of the former, or of the latter when the flag is 0. */
KVNResultCode KVNMkpAddMarkupLinkedItemTag(KVNEntityHandle item, uint8_t markup_reference);
KVNResultCode KVNMkpDatumTargetSetDatumOwner(KVNEntityHandle datum_target, KVNEntityHandle datum);

/* --- where a markup stands */

typedef struct KVNMarkupDefinitionData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pPosition;
  uint32_t m_uiDefinitionCode; /* -1 for none */
  double m_dDefinitionValue;
  uint8_t m_bDefinitionFlag1, m_bDefinitionFlag2, m_bDefinitionFlag3; /* Set raises flags, and never clears one */
} KVNMarkupDefinitionData;
KVN_ASSERT_SIZE(KVNMarkupDefinitionData, 40);

typedef struct KVNMDPosition3DData {
  uint16_t m_usDataSize;
  KVNVector3dData m_sPoint;
} KVNMDPosition3DData;
KVN_ASSERT_SIZE(KVNMDPosition3DData, 40);

typedef struct KVNMDPosition2DData {
  uint16_t m_usDataSize;
  KVNVector2dData m_sPoint;
  double m_dPositionValue;
  void* m_pPositionData;
} KVNMDPosition2DData;
KVN_ASSERT_SIZE(KVNMDPosition2DData, 48);

typedef struct KVNMDPositionReferenceData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pReference;
  uint32_t m_uiReferenceCode;
  KVNVector2dData m_sOffset;
} KVNMDPositionReferenceData;
KVN_ASSERT_SIZE(KVNMDPositionReferenceData, 48);

KVNResultCode KVNMarkupDefinitionGet(KVNEntityHandle markup, KVNMarkupDefinitionData* data);
KVNResultCode KVNMarkupDefinitionSet(const KVNMarkupDefinitionData* data, KVNEntityHandle markup);
/* The position and the offset are written only when the markup stands on the screen. */
KVNResultCode KVNMarkupPositionIsScreenLocation(KVNEntityHandle markup, uint8_t* on_screen,
                                                KVNMDPosition2DData* position, KVNVector2dData* offset);
KVNResultCode KVNMDPosition3DGet(KVNEntityHandle position, KVNMDPosition3DData* data);
KVNResultCode KVNMDPosition2DGet(KVNEntityHandle position, KVNMDPosition2DData* data);
KVNResultCode KVNMDPositionReferenceGet(KVNEntityHandle position, KVNMDPositionReferenceData* data);

/* --- leaders */

typedef struct KVNMkpLeaderData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pLinkedItem;
  KVNEntityHandle m_pTessellation; /* a markup tessellation */
} KVNMkpLeaderData;
KVN_ASSERT_SIZE(KVNMkpLeaderData, 24);

typedef struct KVNMDLeaderSymbolData {
  uint16_t m_usDataSize;
  uint32_t m_uiSymbolCode;
  double m_dSymbolValue1, m_dSymbolValue2;
} KVNMDLeaderSymbolData;
KVN_ASSERT_SIZE(KVNMDLeaderSymbolData, 24);

typedef struct KVNMDMarkupLeaderStubData {
  uint16_t m_usDataSize;
  uint32_t m_uiValuesSize;
  double* m_pdValues;
  uint32_t* m_puiCodes; /* one for each value */
} KVNMDMarkupLeaderStubData;
KVN_ASSERT_SIZE(KVNMDMarkupLeaderStubData, 24);

typedef struct KVNMDLeaderDefinitionData {
  uint16_t m_usDataSize;
  uint32_t m_uiEntitiesSize;
  KVNEntityHandle* m_ppEntities;
  uint32_t m_uiPairValuesSize; /* two for each pair */
  double* m_pdPairValues;
  KVNEntityHandle m_pEntity;
  uint32_t m_uiLeaderCode;
  double m_dLeaderValue1; /* read by Get only */
  int32_t m_iUpperCode;
  int32_t m_iLowerCode;   /* 0 to 30, -1 for none */
  double m_dLeaderValue2; /* read by Get only */
} KVNMDLeaderDefinitionData;
KVN_ASSERT_SIZE(KVNMDLeaderDefinitionData, 72);

KVNResultCode KVNMkpLeaderGet(KVNEntityHandle leader, KVNMkpLeaderData* data);
KVNResultCode KVNMkpLeaderCreate(const KVNMkpLeaderData* data, KVNEntityHandle* leader);
KVNResultCode KVNMDLeaderSymbolGet(KVNEntityHandle symbol, KVNMDLeaderSymbolData* data);
KVNResultCode KVNMDMarkupLeaderStubGet(KVNEntityHandle stub, KVNMDMarkupLeaderStubData* data);
KVNResultCode KVNMDLeaderDefinitionGet(KVNEntityHandle leader, KVNMDLeaderDefinitionData* data);
/* Adds entities and pairs to those that are there, and replaces the rest. */
KVNResultCode KVNMDLeaderDefinitionSet(KVNEntityHandle leader, const KVNMDLeaderDefinitionData* data);

KVN_END

#endif

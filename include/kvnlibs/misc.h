/* Names of codes and types, and what fits no family: texts, transformations, references, boxes. */
#ifndef KVNLIBS_MISC_H
#define KVNLIBS_MISC_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* Static texts, never to be released; both answer at any time, before the library is initialised too. */
const char* KVNMiscGetErrorMsg(KVNResultCode code);
const char* KVNMiscGetEntityTypeMsg(KVNEntityType type);

KVNResultCode KVNEntityGetType(KVNEntityHandle entity, KVNEntityType* type);
uint8_t KVNEntityIsBaseType(KVNEntityHandle entity);             /* has a name and attributes */
uint8_t KVNEntityIsBaseWithGraphicsType(KVNEntityHandle entity); /* has graphics too */

/* Deletes what the host made or was given to keep. What a model or another entity holds stays, which is no failure. */
KVNResultCode KVNEntityDelete(KVNEntityHandle entity);

/* Texts between encodings. The caller's buffer must hold the whole result with its terminating zero; malformed text gives
   KVN_ERROR and an empty buffer. The two functions of each direction are the same. */
KVNResultCode KVNMiscUTF8ToUnicode(const char* utf8, uint16_t* utf16);
KVNResultCode KVNMiscUTF8ToUTF16(const char* utf8, uint16_t* utf16);
KVNResultCode KVNMiscUnicodeToUTF8(const uint16_t* utf16, char* utf8);
KVNResultCode KVNMiscUTF16ToUTF8(const uint16_t* utf16, char* utf8);

/* --- transformations */

KVNResultCode KVNMiscCartesianTransformationGet(KVNEntityHandle transformation,
                                                KVNMiscCartesianTransformationData* data);
/* Axes that aren't orthogonal and of unit length give KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT. The mirror bit alone says
   whether the transformation mirrors; a mirroring one has scale factors of opposite signs on X and Z. */
KVNResultCode KVNMiscCartesianTransformationCreate(const KVNMiscCartesianTransformationData* data,
                                                   KVNEntityHandle* transformation);
/* Makes the axes of the structure orthogonal and of unit length. The X axis keeps its direction. */
KVNResultCode KVNMiscCartesianTransformationValidate(KVNMiscCartesianTransformationData* data);

typedef struct KVNMiscGeneralTransformationData {
  uint16_t m_usDataSize;
  double m_adCoeff[16]; /* images of the X, Y and Z axis and the translation, four numbers each; the last number is 1 */
} KVNMiscGeneralTransformationData;
KVN_ASSERT_SIZE(KVNMiscGeneralTransformationData, 136);

KVNResultCode KVNMiscGeneralTransformationGet(KVNEntityHandle transformation, KVNMiscGeneralTransformationData* data);
KVNResultCode KVNMiscGeneralTransformationCreate(const KVNMiscGeneralTransformationData* data,
                                                 KVNEntityHandle* transformation);

/* --- references: entities made to point at something */

/* The positions that lead to the item: a face has one, an edge three (face, loop, co-edge), a vertex four (face, loop,
   co-edge, end of it). */
typedef struct KVNMiscReferenceOnTopologyData {
  uint16_t m_usDataSize;
  uint32_t m_eTopoType; /* KVNEntityType of the item */
  KVNEntityHandle m_pBrepData;
  uint32_t m_uiIndexCount;
  uint32_t* m_puiIndices;
} KVNMiscReferenceOnTopologyData;
KVN_ASSERT_SIZE(KVNMiscReferenceOnTopologyData, 32);

KVNResultCode KVNMiscReferenceOnTopologyGet(KVNEntityHandle reference, KVNMiscReferenceOnTopologyData* data);
KVNResultCode KVNMiscReferenceOnTopologyCreate(const KVNMiscReferenceOnTopologyData* data, KVNEntityHandle* reference);

/* A piece of the mesh of a polygonal model: faces by their indices, an edge by three, a vertex by four. The reference is a
   markup linked item. */
typedef struct KVNMiscReferenceOnTessData {
  uint16_t m_usDataSize;
  uint32_t m_eTessType; /* kKVNTypeTessFace, kKVNTypeTessEdge or kKVNTypeTessVertex */
  KVNEntityHandle m_pPolyBrepModel;
  uint32_t m_uiIndexCount;
  uint32_t* m_puiIndices;
  KVNEntityHandle m_pProductOccurrence; /* in which the reference applies, or null */
} KVNMiscReferenceOnTessData;
KVN_ASSERT_SIZE(KVNMiscReferenceOnTessData, 40);

KVNResultCode KVNMiscReferenceOnTessGet(KVNEntityHandle reference, KVNMiscReferenceOnTessData* data);
KVNResultCode KVNMiscReferenceOnTessCreate(const KVNMiscReferenceOnTessData* data, KVNEntityHandle* reference);

typedef struct KVNMiscReferenceOnCsysItemData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pCoordinateSystem;
  uint16_t m_usIndex; /* 1 to 6 */
} KVNMiscReferenceOnCsysItemData;
KVN_ASSERT_SIZE(KVNMiscReferenceOnCsysItemData, 24);

KVNResultCode KVNMiscReferenceOnCsysItemGet(KVNEntityHandle reference, KVNMiscReferenceOnCsysItemData* data);
KVNResultCode KVNMiscReferenceOnCsysItemCreate(const KVNMiscReferenceOnCsysItemData* data, KVNEntityHandle* reference);

/* Points at any entity, which it doesn't keep alive; a reference that it points at does live as long as it. */
typedef struct KVNMiscEntityReferenceData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pEntity;
  KVNEntityHandle m_pCoordinateSystem; /* or null; Set then leaves the one that is there */
} KVNMiscEntityReferenceData;
KVN_ASSERT_SIZE(KVNMiscEntityReferenceData, 24);

KVNResultCode KVNMiscEntityReferenceGet(KVNEntityHandle reference, KVNMiscEntityReferenceData* data);
KVNResultCode KVNMiscEntityReferenceCreate(const KVNMiscEntityReferenceData* data, KVNEntityHandle* reference);
KVNResultCode KVNMiscEntityReferenceSet(KVNEntityHandle reference, const KVNMiscEntityReferenceData* data);

/* --- boxes */

/* As the source file gave it; zeros when it gave none. */
KVNResultCode KVNMiscGetBoundingBox(KVNEntityHandle entity, KVNBoundingBoxData* box);
/* Around what is shown of a model file, occurrence, part or representation item, without the occurrence's own location.
   Where there is nothing, the minimum is 1 and the maximum -1. The second argument isn't read. */
KVNResultCode KVNMiscComputeBoundingBox(KVNEntityHandle entity, void* reserved, KVNBoundingBoxData* box);

/* --- maps from one pointer of the host to another; the library never looks behind them */

typedef struct KVNMiscMapPtrToPtrData {
  uint16_t m_usDataSize;
  void* m_pKey;
  void* m_pValue; /* null for a key that was never set */
} KVNMiscMapPtrToPtrData;
KVN_ASSERT_SIZE(KVNMiscMapPtrToPtrData, 24);

/* With data, which isn't read, makes a new map; without, deletes the map that the handle names. */
KVNResultCode KVNMiscMapPtrToPtrCreate(const KVNMiscMapPtrToPtrData* data, KVNEntityHandle* map);
KVNResultCode KVNMiscMapPtrToPtrGetValueAt(KVNEntityHandle map, KVNMiscMapPtrToPtrData* data);
KVNResultCode KVNMiscMapPtrToPtrSetValueAt(KVNEntityHandle map, const KVNMiscMapPtrToPtrData* data);

KVN_END

#endif

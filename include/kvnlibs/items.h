/* Representation items: the geometric content of a part, of nine kinds. Edit takes the data first, then the item. */
#ifndef KVNLIBS_ITEMS_H
#define KVNLIBS_ITEMS_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* --- what all items have in common */

typedef struct KVNRiRepresentationItemData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pTessBase;         /* made by the first Get when loading left it for later */
  KVNEntityHandle m_pCoordinateSystem; /* where the item lies in its part; null for the part's own place */
} KVNRiRepresentationItemData;
KVN_ASSERT_SIZE(KVNRiRepresentationItemData, 24);

KVNResultCode KVNRiRepresentationItemGet(KVNEntityHandle item, KVNRiRepresentationItemData* data);
/* Without a tessellation the item loses its own; without a coordinate system it keeps its own. */
KVNResultCode KVNRiRepresentationItemSet(KVNEntityHandle item, const KVNRiRepresentationItemData* data);
KVNResultCode KVNRiRepresentationItemEditCoordinateSystem(KVNEntityHandle coordinate_system, KVNEntityHandle item);
/* The copy shares nothing with the item. */
KVNResultCode KVNRiRepresentationItemDeepCopy(KVNEntityHandle item, KVNEntityHandle* copy);

/* For B-rep models and curves. A tessellation that can't be made leaves the old one in place. */
struct KVNRWParamsTessellationData;
KVNResultCode KVNRiRepresentationItemComputeTessellation(KVNEntityHandle item,
                                                         const struct KVNRWParamsTessellationData* options);
KVNResultCode KVNRiReleaseTessellation(KVNEntityHandle item);

/* Looks for edges that belong to one triangle only and for triangles that are hardly more than a line, and counts them.
   KVN_SUCCESS when there are none, else KVN_TESSELLATION_FREE_EDGES, KVN_TESSELLATION_FILIFORM_TRIS or the code for
   both. Open bodies have free edges along their borders, unless only solids are looked at. */
KVNResultCode KVNAsmModelFileFindFreeEdgesInTessellation(KVNEntityHandle model_file, bool solids_only,
                                                         uint32_t* free_edges, uint32_t* thin_triangles);

/* --- B-rep models: exact geometry */

typedef struct KVNRiBrepModelData {
  uint16_t m_usDataSize;
  uint8_t m_bSolid;
  KVNEntityHandle m_pBrepData;
} KVNRiBrepModelData;
KVN_ASSERT_SIZE(KVNRiBrepModelData, 16);

KVNResultCode KVNRiBrepModelGet(KVNEntityHandle item, KVNRiBrepModelData* data);
KVNResultCode KVNRiBrepModelCreate(const KVNRiBrepModelData* data, KVNEntityHandle* item);
KVNResultCode KVNRiBrepModelEdit(const KVNRiBrepModelData* data, KVNEntityHandle item);

/* A block of the source modeller's own data that travels with the geometry: uint32_t code, 4 unused bytes, uint64_t
   number of payload bytes, double value, payload. Size is that of the whole block; the library allocator
   releases it. */
KVNResultCode KVNRiGetParsedData(KVNEntityHandle item, uint32_t* size, uint8_t** block);
KVNResultCode KVNRiSetParsedData(KVNEntityHandle item, uint32_t size, const uint8_t* block);

/* --- curves and planes */

typedef struct KVNRiCurveData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pBody; /* a single-wire body */
} KVNRiCurveData;
KVN_ASSERT_SIZE(KVNRiCurveData, 16);

KVNResultCode KVNRiCurveGet(KVNEntityHandle item, KVNRiCurveData* data);
KVNResultCode KVNRiCurveCreate(const KVNRiCurveData* data, KVNEntityHandle* item);
KVNResultCode KVNRiCurveEdit(const KVNRiCurveData* data, KVNEntityHandle item);

typedef struct KVNRiPlaneData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pBrepData; /* one face on a plane, without loops */
} KVNRiPlaneData;
KVN_ASSERT_SIZE(KVNRiPlaneData, 16);

KVNResultCode KVNRiPlaneGet(KVNEntityHandle item, KVNRiPlaneData* data);
KVNResultCode KVNRiPlaneCreate(const KVNRiPlaneData* data, KVNEntityHandle* item);
KVNResultCode KVNRiPlaneEdit(const KVNRiPlaneData* data, KVNEntityHandle item);

/* The one item that a curve or plane was built on; support stays as it is when there is none. */
KVNResultCode KVNRiCurveSupportGet(KVNEntityHandle item, KVNEntityHandle* support);
KVNResultCode KVNRiPlaneSupportGet(KVNEntityHandle item, KVNEntityHandle* support);

/* --- directions, points, coordinate systems */

typedef struct KVNRiDirectionData {
  uint16_t m_usDataSize;
  uint8_t m_bHasOrigin;
  KVNVector3dData m_sOrigin;
  KVNVector3dData m_sDirection;
} KVNRiDirectionData;
KVN_ASSERT_SIZE(KVNRiDirectionData, 72);

KVNResultCode KVNRiDirectionGet(KVNEntityHandle item, KVNRiDirectionData* data);
KVNResultCode KVNRiDirectionCreate(const KVNRiDirectionData* data, KVNEntityHandle* item);
KVNResultCode KVNRiDirectionEdit(const KVNRiDirectionData* data, KVNEntityHandle item);

typedef struct KVNRiPointSetData {
  uint16_t m_usDataSize;
  uint32_t m_uiPointsSize;
  KVNVector3dData* m_asPoints; /* their sizes are not checked */
} KVNRiPointSetData;
KVN_ASSERT_SIZE(KVNRiPointSetData, 16);

/* Any other item has no points. */
KVNResultCode KVNRiPointSetGet(KVNEntityHandle item, KVNRiPointSetData* data);
KVNResultCode KVNRiPointSetCreate(const KVNRiPointSetData* data, KVNEntityHandle* item);
KVNResultCode KVNRiPointSetEdit(const KVNRiPointSetData* data, KVNEntityHandle item);
KVNResultCode KVNRiPointSetInsertPoint(const KVNVector3dData* point, KVNEntityHandle item);

typedef struct KVNRiCoordinateSystemData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pTransformation;
} KVNRiCoordinateSystemData;
KVN_ASSERT_SIZE(KVNRiCoordinateSystemData, 16);

KVNResultCode KVNRiCoordinateSystemGet(KVNEntityHandle item, KVNRiCoordinateSystemData* data);
KVNResultCode KVNRiCoordinateSystemCreate(const KVNRiCoordinateSystemData* data, KVNEntityHandle* item);
KVNResultCode KVNRiCoordinateSystemEdit(const KVNRiCoordinateSystemData* data, KVNEntityHandle item);

/* --- items that have a tessellation and no exact geometry: see KVNRiRepresentationItemSet */

typedef struct KVNRiPolyBrepModelData {
  uint16_t m_usDataSize;
  uint8_t m_bIsClosed;
} KVNRiPolyBrepModelData;
KVN_ASSERT_SIZE(KVNRiPolyBrepModelData, 4);

KVNResultCode KVNRiPolyBrepModelGet(KVNEntityHandle item, KVNRiPolyBrepModelData* data);
KVNResultCode KVNRiPolyBrepModelCreate(const KVNRiPolyBrepModelData* data, KVNEntityHandle* item);
KVNResultCode KVNRiPolyBrepModelEdit(const KVNRiPolyBrepModelData* data, KVNEntityHandle item);

typedef struct KVNRiPolyWireData {
  uint16_t m_usDataSize;
} KVNRiPolyWireData;
KVN_ASSERT_SIZE(KVNRiPolyWireData, 2);

KVNResultCode KVNRiPolyWireGet(KVNEntityHandle item, KVNRiPolyWireData* data);
KVNResultCode KVNRiPolyWireCreate(const KVNRiPolyWireData* data, KVNEntityHandle* item);

/* --- sets of items */

typedef struct KVNRiSetData {
  uint16_t m_usDataSize;
  uint32_t m_uiRepItemsSize;
  KVNEntityHandle* m_ppRepItems; /* null handles are skipped */
} KVNRiSetData;
KVN_ASSERT_SIZE(KVNRiSetData, 16);

KVNResultCode KVNRiSetGet(KVNEntityHandle item, KVNRiSetData* data);
KVNResultCode KVNRiSetCreate(const KVNRiSetData* data, KVNEntityHandle* item);
KVNResultCode KVNRiSetEdit(const KVNRiSetData* data, KVNEntityHandle item);
/* KVN_INVALID_DATA when the new item contains the set. */
KVNResultCode KVNRiSetInsertRepresentationItem(KVNEntityHandle set, KVNEntityHandle item);

KVN_END

#endif

/* Point clouds, such as scans, projected onto bodies: the nearest place, how far away it is and on which side. */
#ifndef KVNLIBS_POINT_CLOUD_H
#define KVNLIBS_POINT_CLOUD_H

#include <kvnlibs/shared.h>

KVN_BEGIN

typedef struct KVNProjectPointCloudManagerData {
  uint16_t m_usDataSize;
  uint32_t m_uiRepItemsSize;
  KVNEntityHandle* m_ppRepItems; /* B-rep and poly B-rep models */
  double** m_ppdTransformations; /* 16 doubles for each item; or null */
  uint8_t m_bExactGeometry;      /* else onto the tessellations only */
} KVNProjectPointCloudManagerData;
KVN_ASSERT_SIZE(KVNProjectPointCloudManagerData, 32);

typedef struct KVNProjectPointCloudOptionsData {
  uint16_t m_usDataSize;
  uint8_t m_bExactGeometry; /* else onto the meshes, which is faster; the manager must have been made for it */
  uint32_t m_uiEngineMode;  /* of no effect: every mode finds the nearest place */
  double m_dTolerance;      /* how near a point must be to lie on the surface; 0 stands for 0.001 */
  uint8_t m_bUseFirstValue; /* nothing is found farther away than the first value */
  double m_dFirstValue;
  /* Without the first value, points come in pairs: from the first of them towards the second, and no farther than the
     second value, the place where a body is met. With the first value it has no effect. */
  uint8_t m_bUseSecondValue;
  double m_dSecondValue;
} KVNProjectPointCloudOptionsData;
KVN_ASSERT_SIZE(KVNProjectPointCloudOptionsData, 48);

typedef struct KVNProjectPointCloudResultData {
  uint16_t m_usDataSize;
  uint8_t m_bFlag1;         /* a place was found; else all the rest is 0 and -1 */
  double m_dSignedDistance; /* negative inside the material, or behind an open face */
  KVNVector3dData m_sProjectedPoint;
  uint32_t m_uiIndex1;            /* the item: its position in the list, or among those of the model that are shown */
  uint32_t m_uiIndex2;            /* the face: its position in the body or tessellation */
  int32_t m_iIndex3;              /* the triangle of a tessellation; -1 on exact geometry */
  KVNVector2dData m_sParameter;   /* on the surface of the face */
  KVNEntityHandle m_pEngineValue; /* the item itself; null once it is deleted */
  uint8_t m_bFlag2;               /* the point lies on the surface */
} KVNProjectPointCloudResultData;
KVN_ASSERT_SIZE(KVNProjectPointCloudResultData, 104);

/* A manager answers any number of projections, also when the items are gone. Where several faces are equally near, the
   result is one of them, and the side that of the body. */
KVNResultCode KVNProjectPointCloudManagerCreateFromRI(const KVNProjectPointCloudManagerData* data,
                                                      KVNEntityHandle* manager);
/* Of all bodies that are shown, at each of their places, with exact geometry. */
KVNResultCode KVNProjectPointCloudManagerCreateFromModelFile(KVNEntityHandle model_file, KVNEntityHandle* manager);
KVNResultCode KVNProjectPointCloudManagerDelete(KVNEntityHandle manager);

/* One result for each point, or for each pair. A null manager releases them. */
KVNResultCode KVNProjectPointCloud3(KVNEntityHandle manager, uint32_t point_count, const KVNVector3dData* points,
                                    const KVNProjectPointCloudOptionsData* options,
                                    KVNProjectPointCloudResultData** results);
KVNResultCode KVNProjectPointCloud2(KVNEntityHandle manager, uint32_t point_count, const KVNVector3dData* points,
                                    uint8_t exact, uint32_t engine_mode, double tolerance,
                                    KVNProjectPointCloudResultData** results);
/* Once, onto items in their own coordinates. */
KVNResultCode KVNProjectPointCloud(uint32_t item_count, const KVNEntityHandle* items, uint32_t point_count,
                                   const KVNVector3dData* points, uint8_t exact, uint32_t engine_mode,
                                   KVNProjectPointCloudResultData** results);

KVN_END

#endif

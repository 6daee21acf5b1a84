/* The small structures that many functions share. */
#ifndef KVNLIBS_SHARED_H
#define KVNLIBS_SHARED_H

#include <kvnlibs/base.h>

typedef struct KVNVector3dData {
  uint16_t m_usDataSize;
  double m_dX, m_dY, m_dZ;
} KVNVector3dData;
KVN_ASSERT_SIZE(KVNVector3dData, 32);

typedef struct KVNVector2dData {
  uint16_t m_usDataSize;
  double m_dX, m_dY;
} KVNVector2dData;
KVN_ASSERT_SIZE(KVNVector2dData, 24);

typedef struct KVNIntervalData {
  uint16_t m_usDataSize;
  double m_dMin, m_dMax;
} KVNIntervalData;
KVN_ASSERT_SIZE(KVNIntervalData, 24);

/* A rectangle of surface parameters: x is U, y is V. */
typedef struct KVNDomainData {
  uint16_t m_usDataSize;
  KVNVector2dData m_sMin, m_sMax;
} KVNDomainData;
KVN_ASSERT_SIZE(KVNDomainData, 56);

typedef struct KVNBoundingBoxData {
  uint16_t m_usDataSize;
  KVNVector3dData m_sMin, m_sMax;
} KVNBoundingBoxData;
KVN_ASSERT_SIZE(KVNBoundingBoxData, 72);

/* Bits of m_ucBehaviour; 0 stands for the identity. */
enum KVNTransformationBehaviour {
  kKVNTransformationTranslate = 1,
  kKVNTransformationRotate = 2,
  kKVNTransformationMirror = 4,
  kKVNTransformationScale = 8,
  kKVNTransformationNonUniformScale = 16
};

/* A placement with scale factors. The Z axis follows from X and Y, which are orthogonal and of unit length.
   A zeroed structure stands for the identity. */
typedef struct KVNMiscCartesianTransformationData {
  uint16_t m_usDataSize;
  KVNVector3dData m_sOrigin, m_sXAxis, m_sYAxis, m_sScale;
  uint8_t m_ucBehaviour; /* KVNTransformationBehaviour; Create reads the mirror bit only */
} KVNMiscCartesianTransformationData;
KVN_ASSERT_SIZE(KVNMiscCartesianTransformationData, 144);

#endif

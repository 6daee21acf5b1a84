/* The mesh of one representation item as flat arrays. */
#ifndef KVNLIBS_MESH_H
#define KVNLIBS_MESH_H

#include <kvnlibs/base.h>

KVN_BEGIN

/* Everything in it belongs to the caller until KVNRiComputeMesh is called with a null item. */
typedef struct KVNMeshData {
  uint16_t m_usDataSize;
  uint32_t m_uiCoordSize;
  double* m_pdCoords; /* three per point */
  uint32_t m_uiNormalSize;
  double* m_pdNormals;
  uint32_t m_uiTextureCoordSize;
  double* m_pdTextureCoords;
  uint32_t m_uiFacesSize;
  uint32_t* m_puiFaceCounts; /* of each face, how many of the indexes are its own: three for each triangle */
  uint32_t* m_puiIndexes;    /* positions of x, face after face; a point and its normal stand at the same position */
  uint32_t* m_puiFaceTextureCounts; /* null without texture coordinates, like the next */
  uint32_t* m_puiTextureIndexes;    /* positions of u */
  uint32_t m_uiStyleIndex;          /* of the whole mesh, or 4294967295 when the faces have their own */
  uint32_t* m_puiFaceStyleIndexes;
} KVNMeshData;
KVN_ASSERT_SIZE(KVNMeshData, 104);

typedef struct KVNMeshOptionsData {
  uint16_t m_usDataSize;
} KVNMeshOptionsData;

/* For B-rep models, planes and poly-B-rep models. The mesh comes in the space of the item's parent: its coordinate
   system is applied. The placement, sixteen numbers or null, is applied after that. */
KVNResultCode KVNRiComputeMesh(KVNEntityHandle item, const double* placement, KVNMeshData* data,
                               const KVNMeshOptionsData* options);

KVN_END

#endif

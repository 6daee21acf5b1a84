/* The topology of exact geometry: bodies, shells, faces, loops, edges and vertices.
 *
 * B-rep data holds connexes (a solid each, or an open shell), a connex shells, a shell faces, a face loops, a loop
 * co-edges. A co-edge is the use of an edge by one face: adjacent faces share the edge, and their co-edges on it are
 * neighbours. Curves and surfaces are entities of their own.
 *
 * Get functions fill their structure; with a null entity they release its arrays. Create functions take what they are
 * given into the new entity: build from the vertices up. */
#ifndef KVNLIBS_TOPOLOGY_H
#define KVNLIBS_TOPOLOGY_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* How an item runs along the one that holds it: members m_ucOrientation, m_ucUVOrientation, m_pucOrientations. */
enum KVNTopoOrientation {
  kKVNTopoOrientationReversed = 0,
  kKVNTopoOrientationSame = 1,
  kKVNTopoOrientationUnknown = 2
};

typedef struct KVNTopoBodyData {
  uint16_t m_usDataSize;
  uint8_t m_ucBehaviour; /* 0 */
  KVNEntityHandle m_pContext;
} KVNTopoBodyData;
KVN_ASSERT_SIZE(KVNTopoBodyData, 16);

typedef struct KVNTopoContextData {
  uint16_t m_usDataSize;
  uint8_t m_ucBehaviour;
  double m_dPrecision;
  double m_dTolerance;
  uint8_t m_bHasSizeLimit;
  double m_dSizeLimit; /* without one: 100 times the precision */
  uint8_t m_bHasScale;
  double m_dScale; /* without one: 1 */
} KVNTopoContextData;
KVN_ASSERT_SIZE(KVNTopoContextData, 56);

typedef struct KVNTopoSingleWireBodyData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pWireEdge;
} KVNTopoSingleWireBodyData;
KVN_ASSERT_SIZE(KVNTopoSingleWireBodyData, 16);

typedef struct KVNTopoBrepDataData {
  uint16_t m_usDataSize;
  uint32_t m_uiConnexSize;
  KVNEntityHandle* m_ppConnexes;
  KVNBoundingBoxData m_sBoundingBox; /* Create: leave it zero to have it computed */
} KVNTopoBrepDataData;
KVN_ASSERT_SIZE(KVNTopoBrepDataData, 88);

typedef struct KVNTopoConnexData {
  uint16_t m_usDataSize;
  uint32_t m_uiShellSize;
  KVNEntityHandle* m_ppShells; /* of a solid: the outer one first, then those around its voids */
} KVNTopoConnexData;
KVN_ASSERT_SIZE(KVNTopoConnexData, 16);

typedef struct KVNTopoShellData {
  uint16_t m_usDataSize;
  uint8_t m_bShellFlag; /* closed: the shell bounds a solid */
  uint32_t m_uiFaceSize;
  KVNEntityHandle* m_ppFaces;
  uint8_t* m_pucOrientations; /* one for each face; same: the surface normal points out of the material */
} KVNTopoShellData;
KVN_ASSERT_SIZE(KVNTopoShellData, 24);

typedef struct KVNTopoFaceData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pSurface;
  uint8_t m_bHasDomain; /* trimmed to a rectangle of its surface's parameters */
  KVNDomainData m_sDomain;
  uint32_t m_uiLoopSize;
  KVNEntityHandle* m_ppLoops;
  uint32_t m_uiOuterLoopIndex; /* 0xffffffff for none; Create: m_uiLoopSize to have it determined */
  double m_dTolerance;         /* 0 for the default */
} KVNTopoFaceData;
KVN_ASSERT_SIZE(KVNTopoFaceData, 112);

typedef struct KVNTopoLoopData {
  uint16_t m_usDataSize;
  uint8_t m_ucOrientation; /* same: the face lies to the left, seen against its surface's normal */
  uint32_t m_uiCoEdgeSize;
  KVNEntityHandle* m_ppCoEdges;
} KVNTopoLoopData;
KVN_ASSERT_SIZE(KVNTopoLoopData, 16);

typedef struct KVNTopoCoEdgeData {
  uint16_t m_usDataSize;
  uint8_t m_ucOrientation;   /* of the edge along the loop */
  uint8_t m_ucUVOrientation; /* of the UV curve along the loop */
  KVNEntityHandle m_pEdge;
  KVNEntityHandle m_pUVCurve;   /* the edge in the parameters of the surface, may be null */
  KVNEntityHandle m_pNeighbour; /* the use of the edge by the adjacent face, may be null */
} KVNTopoCoEdgeData;
KVN_ASSERT_SIZE(KVNTopoCoEdgeData, 32);

typedef struct KVNTopoEdgeData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pStartVertex;
  KVNEntityHandle m_pEndVertex;
  KVNEntityHandle m_pCurve; /* null for an edge that is one point, or known by its UV curves only */
  uint8_t m_bHasInterval;
  KVNIntervalData m_sInterval;
  double m_dTolerance; /* 0 for the default */
} KVNTopoEdgeData;
KVN_ASSERT_SIZE(KVNTopoEdgeData, 72);

typedef struct KVNTopoUniqueVertexData {
  uint16_t m_usDataSize;
  double m_dTolerance;
  KVNVector3dData m_sPoint;
} KVNTopoUniqueVertexData;
KVN_ASSERT_SIZE(KVNTopoUniqueVertexData, 48);

typedef struct KVNTopoMultipleVertexData {
  uint16_t m_usDataSize;
  uint32_t m_uiPointSize;
  KVNVector3dData* m_pPoints;
} KVNTopoMultipleVertexData;
KVN_ASSERT_SIZE(KVNTopoMultipleVertexData, 16);

typedef struct KVNTopoWireEdgeData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pCurve;
  uint8_t m_bHasInterval;
  KVNIntervalData m_sInterval;
} KVNTopoWireEdgeData;
KVN_ASSERT_SIZE(KVNTopoWireEdgeData, 48);

KVNResultCode KVNTopoBodyGet(KVNEntityHandle body, KVNTopoBodyData* data);
KVNResultCode KVNTopoContextGet(KVNEntityHandle context, KVNTopoContextData* data);
KVNResultCode KVNTopoSingleWireBodyGet(KVNEntityHandle body, KVNTopoSingleWireBodyData* data);
KVNResultCode KVNTopoBrepDataGet(KVNEntityHandle brep_data, KVNTopoBrepDataData* data);
KVNResultCode KVNTopoConnexGet(KVNEntityHandle connex, KVNTopoConnexData* data);
KVNResultCode KVNTopoShellGet(KVNEntityHandle shell, KVNTopoShellData* data);
KVNResultCode KVNTopoFaceGet(KVNEntityHandle face, KVNTopoFaceData* data);
KVNResultCode KVNTopoLoopGet(KVNEntityHandle loop, KVNTopoLoopData* data);
KVNResultCode KVNTopoCoEdgeGet(KVNEntityHandle coedge, KVNTopoCoEdgeData* data);
KVNResultCode KVNTopoEdgeGet(KVNEntityHandle edge, KVNTopoEdgeData* data);
KVNResultCode KVNTopoUniqueVertexGet(KVNEntityHandle vertex, KVNTopoUniqueVertexData* data);
KVNResultCode KVNTopoMultipleVertexGet(KVNEntityHandle vertex, KVNTopoMultipleVertexData* data);
KVNResultCode KVNTopoWireEdgeGet(KVNEntityHandle wire_edge, KVNTopoWireEdgeData* data);

KVNResultCode KVNTopoContextCreate(const KVNTopoContextData* data, KVNEntityHandle* context);
KVNResultCode KVNTopoSingleWireBodyCreate(const KVNTopoSingleWireBodyData* data, KVNEntityHandle* body);
KVNResultCode KVNTopoBrepDataCreate(const KVNTopoBrepDataData* data, KVNEntityHandle* brep_data);
KVNResultCode KVNTopoConnexCreate(const KVNTopoConnexData* data, KVNEntityHandle* connex);
KVNResultCode KVNTopoShellCreate(const KVNTopoShellData* data, KVNEntityHandle* shell);
KVNResultCode KVNTopoFaceCreate(const KVNTopoFaceData* data, KVNEntityHandle* face);
KVNResultCode KVNTopoLoopCreate(const KVNTopoLoopData* data, KVNEntityHandle* loop);
KVNResultCode KVNTopoCoEdgeCreate(const KVNTopoCoEdgeData* data, KVNEntityHandle* coedge);
KVNResultCode KVNTopoEdgeCreate(const KVNTopoEdgeData* data, KVNEntityHandle* edge);
KVNResultCode KVNTopoUniqueVertexCreate(const KVNTopoUniqueVertexData* data, KVNEntityHandle* vertex);
KVNResultCode KVNTopoMultipleVertexCreate(const KVNTopoMultipleVertexData* data, KVNEntityHandle* vertex);
KVNResultCode KVNTopoWireEdgeCreate(const KVNTopoWireEdgeData* data, KVNEntityHandle* wire_edge);

/* A null context in the data leaves the body's own. */
KVNResultCode KVNTopoBodySet(KVNEntityHandle body, const KVNTopoBodyData* data);
KVNResultCode KVNTopoFaceSetSurface(KVNEntityHandle face, KVNEntityHandle surface);
KVNResultCode KVNTopoEdgeSetCurve(KVNEntityHandle edge, KVNEntityHandle curve);
KVNResultCode KVNTopoCoEdgeSetNeighbour(KVNEntityHandle coedge, KVNEntityHandle neighbour);
KVNResultCode KVNTopoCoEdgeSetUVCurve(KVNEntityHandle coedge, KVNEntityHandle uv_curve);

/* Lists of a body, each item once. With null B-rep data the array of an earlier call is released. */
KVNResultCode KVNTopoBrepDataGetFaces(KVNEntityHandle brep_data, uint32_t* count, KVNEntityHandle** faces);
KVNResultCode KVNTopoBrepDataGetEdges(KVNEntityHandle brep_data, uint32_t* count, KVNEntityHandle** edges);
KVNResultCode KVNTopoEdgeGetCoEdges(KVNEntityHandle brep_data, KVNEntityHandle edge, uint32_t* count,
                                    KVNEntityHandle** coedges);
KVNResultCode KVNTopoEdgeGetSurfaces(KVNEntityHandle brep_data, KVNEntityHandle edge, uint32_t* count,
                                     KVNEntityHandle** surfaces);

/* Who holds an item, within the given B-rep data. */
KVNResultCode KVNTopoFaceGetShell(KVNEntityHandle brep_data, KVNEntityHandle face, KVNEntityHandle* shell);
KVNResultCode KVNTopoFaceGetShellAndOrientation(KVNEntityHandle brep_data, KVNEntityHandle face, KVNEntityHandle* shell,
                                                uint8_t* orientation);
KVNResultCode KVNTopoLoopGetFace(KVNEntityHandle brep_data, KVNEntityHandle loop, KVNEntityHandle* face);
KVNResultCode KVNTopoCoedgeGetLoop(KVNEntityHandle coedge, KVNEntityHandle* loop);

/* The edge's own curve, or a new one made from its UV curves. */
KVNResultCode KVNTopoEdgeGetOrCompute3DCurve(KVNEntityHandle brep_data, KVNEntityHandle edge, KVNEntityHandle* curve);

/* Gives each edge of the face that has no curve in space one, within the tolerance, made from its UV curve. */
KVNResultCode KVNTopoFaceLiftCurves(KVNEntityHandle face, double tolerance);

KVN_END

#endif

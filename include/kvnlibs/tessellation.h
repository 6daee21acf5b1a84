/* Meshes of bodies, polylines of curves, drawings of markups: read, made at once, or built step by step. */
#ifndef KVNLIBS_TESSELLATION_H
#define KVNLIBS_TESSELLATION_H

#include <kvnlibs/base.h>

KVN_BEGIN

/*
 * Points and normals are stored as floats, whatever the caller gives. An index of a point or a normal is the position
 * of its x in the array, so it is a multiple of 3; an index of a texture point is the position of its u.
 */

/* --- points, of every kind of tessellation */

typedef struct KVNTessBaseData {
  uint16_t m_usDataSize;
  uint8_t m_bStateFlag; /* kept as given */
  uint32_t m_uiCoordSize;
  double* m_pdCoords; /* three per point */
} KVNTessBaseData;
KVN_ASSERT_SIZE(KVNTessBaseData, 16);

KVNResultCode KVNTessBaseGet(KVNEntityHandle tessellation, KVNTessBaseData* data);
/* Points closer than 1e-6 become one, likewise normals, and the indexes follow. A tessellation that has wire indexes
   keeps its points as they are given. */
KVNResultCode KVNTessBaseSet(KVNEntityHandle tessellation, const KVNTessBaseData* data);
KVNResultCode KVNTessBaseSetNoHash(KVNEntityHandle tessellation, const KVNTessBaseData* data); /* merges nothing */

/* --- meshes */

/* Kinds of triangle groups: bits of m_usUsedEntitiesFlags. A face may hold several, stored in the order of the bits.
   n, t, p are indexes of a normal, a texture point and a point. "One normal" stands for the whole triangle, fan or
   strip and comes before its points. */
enum KVNTriangleKind {
  kKVNTriangles = 0x0002, /* n p for each corner; m_puiSizesTriangulated: the number of triangles */
  kKVNFans = 0x0004,      /* n p for each corner; sizes: the number of fans, then the number of corners of each */
  kKVNStrips = 0x0008,
  kKVNTrianglesOneNormal = 0x0020, /* n p p p */
  kKVNFansOneNormal = 0x0040,      /* n, then p for each corner; the corner counts have kKVNOneNormal set */
  kKVNStripsOneNormal = 0x0080,
  kKVNTexturedTriangles = 0x0200, /* with t before each p, from here on */
  kKVNTexturedFans = 0x0400,
  kKVNTexturedStrips = 0x0800,
  kKVNTexturedTrianglesOneNormal = 0x2000,
  kKVNTexturedFansOneNormal = 0x4000,
  kKVNTexturedStripsOneNormal = 0x8000
};
enum { kKVNOneNormal = 0x40000000 };

/* An entry of m_puiSizesWires with this bit closes a loop and stands for no points. */
enum { kKVNEndOfLoop = 0x4000 };

typedef struct KVNTessFaceData {
  uint16_t m_usDataSize;
  uint32_t m_uiStyleIndexesSize; /* none, one for the face, or one for each triangle, fan and strip */
  uint32_t* m_puiStyleIndexes;
  uint32_t m_uiStartWire; /* position in the wire indexes of the tessellation */
  uint32_t m_uiSizesWiresSize;
  uint32_t* m_puiSizesWires;      /* number of points of each edge, loop after loop */
  uint16_t m_usUsedEntitiesFlags; /* KVNTriangleKind */
  uint32_t m_uiStartTriangulated; /* position in the triangulated indexes of the tessellation */
  uint32_t m_uiSizesTriangulatedSize;
  uint32_t* m_puiSizesTriangulated;
  uint8_t m_bIsRGBA;
  uint32_t m_uiRGBAVerticesSize;
  uint8_t* m_pucRGBAVertices; /* red, green, blue and perhaps alpha of each corner */
  uint16_t m_usBehaviour;
  uint32_t m_uiTextureCount; /* 1 for the textured kinds, else 0 */
} KVNTessFaceData;
KVN_ASSERT_SIZE(KVNTessFaceData, 80);

typedef struct KVNTess3DData {
  uint16_t m_usDataSize;
  uint32_t m_bFaceFlag; /* each record is a face of the body */
  uint32_t m_uiNormalSize;
  double* m_pdNormals; /* three per normal */
  uint32_t m_uiWireIndexSize;
  uint32_t* m_puiWireIndexes;
  uint32_t m_uiTriangulatedIndexSize;
  uint32_t* m_puiTriangulatedIndexes;
  uint32_t m_uiFaceTessSize;
  KVNTessFaceData* m_psFaceTessData;
  uint32_t m_uiTextureCoordSize;
  double* m_pdTextureCoords;
  uint8_t m_bRecomputeNormals; /* without normals: they are made when the points come */
  uint8_t m_bExtraFlag;        /* kept as given */
  uint64_t m_ulReserved;
} KVNTess3DData;
KVN_ASSERT_SIZE(KVNTess3DData, 104);

KVNResultCode KVNTess3DGet(KVNEntityHandle tessellation, KVNTess3DData* data);
/* The points come afterwards, with KVNTessBaseSet or KVNTessBaseSetNoHash. */
KVNResultCode KVNTess3DCreate(const KVNTess3DData* data, KVNEntityHandle* tessellation);

/* Three colour bytes for each corner of the face, four with alpha. */
KVNResultCode SetColorPerVertexOnFace(KVNEntityHandle tessellation, uint32_t face, uint8_t alpha,
                                      const uint8_t* colors);

/* --- polylines */

/* Of a header in the wire indexes, whose other bits are the number of points that follow. */
enum { kKVNClosedPolyline = 0x10000000 };

typedef struct KVNTess3DWireData {
  uint16_t m_usDataSize;
  uint32_t m_uiWireIndexSize; /* 0: one polyline through all points */
  uint32_t* m_puiWireIndexes; /* for each polyline a header and its points */
  uint8_t m_bIsRGBA;
  uint8_t m_bIsSegmentColor; /* a colour for each segment instead of each point */
  uint32_t m_uiRGBAVerticesSize;
  uint8_t* m_pucRGBAVertices;
} KVNTess3DWireData;
KVN_ASSERT_SIZE(KVNTess3DWireData, 32);

KVNResultCode KVNTess3DWireGet(KVNEntityHandle tessellation, KVNTess3DWireData* data);
KVNResultCode KVNTess3DWireCreate(const KVNTess3DWireData* data, KVNEntityHandle* tessellation);

/* --- drawings of markups */

/* Kinds of entries in m_puiCodes. An entry is its header, the number of coordinates that it takes, and further codes.
   The header holds the number of further codes in bits 0 to 19; without kKVNDrawingKind and kKVNDrawingMatrix it is a
   polyline. Blocks and matrices have no further codes: the next entry of the same kind ends them. */
enum { kKVNDrawingMatrix = 0x08000000, kKVNDrawingKind = 0x04000000, kKVNDrawingKindShift = 21 };
enum KVNDrawingKind {
  kKVNDrawTriangles = 2,
  kKVNDrawFaceView = 6,
  kKVNDrawFrame = 7,
  kKVNDrawFixedSize = 8,
  kKVNDrawColor = 11, /* a colour index */
  kKVNDrawFont = 13,  /* a font family index; style << 24 | size << 12 | attributes */
  kKVNDrawText = 14,  /* an index into m_ppcTexts; takes width and height */
  kKVNDrawPoints = 15
};

typedef struct KVNTessMarkupData {
  uint16_t m_usDataSize;
  uint32_t m_uiCodesSize;
  uint32_t* m_puiCodes;
  uint32_t m_uiTextsSize;
  char** m_ppcTexts;
  char* m_pcLabel;
  uint8_t m_ucBehaviour;
} KVNTessMarkupData;
KVN_ASSERT_SIZE(KVNTessMarkupData, 48);

KVNResultCode KVNTessMarkupGet(KVNEntityHandle tessellation, KVNTessMarkupData* data);
KVNResultCode KVNTessMarkupCreate(const KVNTessMarkupData* data, KVNEntityHandle* tessellation);

/* --- building a mesh step by step: points, normals, texture points and edges in any order, then face after face */

#define KVN_NO_INDEX 0xffffffffu
#define KVN_NO_STYLE_INDEX 0xffffu

KVNResultCode KVNTessInitialize(KVNEntityHandle* tessellation);
/* Normals that are to be computed are given as KVN_NO_INDEX; KVNTessTerminate makes them. The crease angle is in
   degrees: a sharper edge gets a normal for each side. */
KVNResultCode KVNTessSetParameters(KVNEntityHandle tessellation, uint8_t recompute_normals, double crease_angle,
                                   uint8_t face_flag);
/* What will come, to save memory and time; none of them is needed. */
KVNResultCode KVNTessSetVertexCount(KVNEntityHandle tessellation, uint32_t count);
KVNResultCode KVNTessSetNormalCount(KVNEntityHandle tessellation, uint32_t count);
KVNResultCode KVNTessSetUVCount(KVNEntityHandle tessellation, uint32_t count, uint32_t dimension);
KVNResultCode KVNTessSetEdgeCount(KVNEntityHandle tessellation, uint32_t count);
KVNResultCode KVNTessInsertVertex(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index);
KVNResultCode KVNTessInsertNormal(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index);
/* w is 4294967295.0 for texture points of two numbers. */
KVNResultCode KVNTessInsertTexture(KVNEntityHandle tessellation, double u, double v, double w, uint32_t* index);
KVNResultCode KVNTessInsertEdge(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2);

/* The kind is one of triangles or strips. KVN_NO_STYLE_INDEX for a face without a style. */
KVNResultCode KVNTessFaceInitialize(KVNEntityHandle tessellation, uint16_t kind, uint16_t style, uint8_t with_colors);
KVNResultCode KVNTessInsertTriangle(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2, uint32_t point3,
                                    uint32_t normal1, uint32_t normal2, uint32_t normal3, uint32_t texture1,
                                    uint32_t texture2, uint32_t texture3);
KVNResultCode KVNTessInsertTriangleVertexColor(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2,
                                               uint32_t point3, uint32_t normal1, uint32_t normal2, uint32_t normal3,
                                               uint32_t texture1, uint32_t texture2, uint32_t texture3, uint8_t red1,
                                               uint8_t green1, uint8_t blue1, uint8_t red2, uint8_t green2,
                                               uint8_t blue2, uint8_t red3, uint8_t green3, uint8_t blue3);
KVNResultCode KVNTessInsertStripe(KVNEntityHandle tessellation, const uint32_t* points, uint32_t point_count,
                                  const uint32_t* normals, uint32_t normal_count, const uint32_t* textures,
                                  uint32_t texture_count);
KVNResultCode KVNTessFaceTerminate(KVNEntityHandle tessellation);

KVNResultCode KVNTessTerminate(KVNEntityHandle tessellation); /* the tessellation stays with the caller */
KVNResultCode KVNTessAbort(KVNEntityHandle tessellation);     /* deletes it */

/* --- building polylines */

KVNResultCode KVNTessWireInitialize(KVNEntityHandle* tessellation, bool with_colors);
KVNResultCode KVNTessWireInsertVertex(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index);
/* KVN_NO_INDEX for red, green or blue: no colour. */
KVNResultCode KVNTessWireInsertSegment(KVNEntityHandle tessellation, const uint32_t* points, uint32_t count,
                                       uint32_t red, uint32_t green, uint32_t blue, uint8_t closed);
KVNResultCode KVNTessWireTerminate(KVNEntityHandle tessellation);
KVNResultCode KVNTessWireAbort(KVNEntityHandle tessellation);

/* --- building the drawing of a markup: one at a time in the whole process */

KVNResultCode KVNTessMkpInitialize(void);
KVNResultCode KVNTessMkpSetLabel(const char* label);
KVNResultCode KVNTessMkpSetColor(uint8_t red, uint8_t green, uint8_t blue);
KVNResultCode KVNTessMkpBeginPolyLine(void);
KVNResultCode KVNTessMkpAddPolyLinePoint(double x, double y, double z);
KVNResultCode KVNTessMkpEndPolyLine(void);
KVNResultCode KVNTessMkpBeginTriangles(void);
KVNResultCode KVNTessMkpAddTriangle(double x1, double y1, double z1, double x2, double y2, double z2, double x3,
                                    double y3, double z3);
KVNResultCode KVNTessMkpEndTriangles(void);
KVNResultCode KVNTessMkpBeginPoints(void);
KVNResultCode KVNTessMkpAddPoint(double x, double y, double z);
KVNResultCode KVNTessMkpEndPoints(void);
/* Sixteen numbers: the images of the three axes, then the origin, each ending in the fourth of its row. */
KVNResultCode KVNTessMkpBeginMatrixMode(const double* matrix);
KVNResultCode KVNTessMkpEndMatrixMode(void);
KVNResultCode KVNTessMkpSetFont(const char* family, uint32_t character_set, uint32_t size, uint8_t attributes);
KVNResultCode KVNTessMkpSetText(const char* text, double width, double height);
KVNResultCode KVNTessMkpTerminate(KVNEntityHandle* tessellation);

KVN_END

#endif

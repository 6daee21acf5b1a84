/*
 * Checks through the api function table that meshes and polylines come back from the library as
 * they were given, and that inconsistent ones are refused with a definite code. SquareMesh
 * supplies a valid mesh that the tests alter to their needs, and Points supplies coordinates. A
 * mesh is made in two steps: KVNTess3DCreate takes normals, indexes and faces, then KVNTessBaseSet
 * attaches the points, which is when coinciding points are merged and missing normals are
 * computed. Results are read with a Get call, and the same call with a null handle ends the use of
 * the data, so values are compared or copied before it.
 */
#include "host.h"

#include <cmath>
#include <vector>

namespace kvn::test {
namespace {

using testing::Test;

template <class T>
std::vector<T> Array(const T* array, uint32_t count) {
  // The braces pick the constructor from two iterators, since a pointer doesn't convert to the
  // number types used here. A null pointer with a count of 0 gives an empty vector.
  return {array, array + count};
}

// Indexes into such an array are offsets of single values and not point numbers: 6 means the point
// (1, 1, 0).
constexpr double kSquare[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};

// A square of two triangles with a colour at each corner and an edge around it.
struct SquareMesh {
  double normals[3] = {0, 0, 1};
  uint32_t wires[5] = {0, 3, 6, 9, 0};
  // A normal offset and three point offsets per triangle: normal 0 with points 0, 3, 6, then
  // normal 0 with points 0, 6, 9. Two triangles take 2 * 4 = 8 words.
  uint32_t words[8] = {0, 0, 3, 6, 0, 0, 6, 9};
  double texture[2] = {0.25, 0.5};
  // There is one style per triangle, and the two entries for the wire are its five points and the
  // mark that ends the loop. The last array holds the number of triangles, not of words.
  uint32_t styles[2] = {4, 5}, wire_sizes[2] = {5, kKVNEndOfLoop}, sizes[1] = {2};
  // Two triangles with three corners of three bytes, without alpha, make 18.
  uint8_t colors[18] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18};
  KVNTessFaceData face = Prepared<KVNTessFaceData>();
  KVNTess3DData data = Prepared<KVNTess3DData>();

  SquareMesh() {
    face.m_uiStyleIndexesSize = 2, face.m_puiStyleIndexes = styles;
    face.m_uiSizesWiresSize = 2, face.m_puiSizesWires = wire_sizes;
    face.m_usUsedEntitiesFlags = kKVNTrianglesOneNormal;
    face.m_uiSizesTriangulatedSize = 1, face.m_puiSizesTriangulated = sizes;
    face.m_uiRGBAVerticesSize = 18, face.m_pucRGBAVertices = colors;
    face.m_usBehaviour = 7;
    data.m_bFaceFlag = 1, data.m_bExtraFlag = 1;
    data.m_uiNormalSize = 3, data.m_pdNormals = normals;
    data.m_uiWireIndexSize = 5, data.m_puiWireIndexes = wires;
    data.m_uiTriangulatedIndexSize = 8, data.m_puiTriangulatedIndexes = words;
    data.m_uiTextureCoordSize = 2, data.m_pdTextureCoords = texture;
    data.m_uiFaceTessSize = 1, data.m_psFaceTessData = &face;
  }
  // data and face point into the object itself, so a copy would still refer to the arrays of the
  // original.
  SquareMesh(const SquareMesh&) = delete;

  KVNResultCode Create(KVNEntityHandle* mesh) { return api.KVNTess3DCreate(&data, mesh); }
};

struct Points : KVNTessBaseData {
  // The parameter hides the member of the same name. Without this-> below, m_pdCoords would point
  // into the caller's vector, which in these tests is often a temporary.
  explicit Points(const std::vector<double>& values) : KVNTessBaseData(Prepared<KVNTessBaseData>()), values(values) {
    m_uiCoordSize = static_cast<uint32_t>(values.size());
    m_pdCoords = this->values.data();
  }
  std::vector<double> values;
};

std::vector<double> PointsOf(KVNEntityHandle tessellation) {
  auto data = Prepared<KVNTessBaseData>();
  EXPECT_EQ(api.KVNTessBaseGet(tessellation, &data), KVN_SUCCESS);
  // This has to be a copy, because the pointers in data are not to be used after the call with a
  // null handle.
  const auto points = Array(data.m_pdCoords, data.m_uiCoordSize);
  api.KVNTessBaseGet(nullptr, &data);
  return points;
}

class TessellationTest : public HostTest {};

TEST_F(TessellationTest, MeshComesBackAsItWasGiven) {
  SquareMesh square;
  KVNEntityHandle mesh;
  ASSERT_EQ(square.Create(&mesh), KVN_SUCCESS);
  auto data = Prepared<KVNTess3DData>();
  ASSERT_EQ(api.KVNTess3DGet(mesh, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_bFaceFlag, 1u);
  EXPECT_EQ(data.m_bExtraFlag, 1);
  EXPECT_EQ(data.m_bRecomputeNormals, 0);
  EXPECT_EQ(Array(data.m_pdNormals, data.m_uiNormalSize), Array(square.normals, 3));
  EXPECT_EQ(Array(data.m_puiWireIndexes, data.m_uiWireIndexSize), Array(square.wires, 5));
  EXPECT_EQ(Array(data.m_puiTriangulatedIndexes, data.m_uiTriangulatedIndexSize), Array(square.words, 8));
  EXPECT_EQ(Array(data.m_pdTextureCoords, data.m_uiTextureCoordSize), Array(square.texture, 2));
  ASSERT_EQ(data.m_uiFaceTessSize, 1u);
  const KVNTessFaceData& face = data.m_psFaceTessData[0];
  EXPECT_EQ(face.m_usDataSize, sizeof face);
  EXPECT_EQ(Array(face.m_puiStyleIndexes, face.m_uiStyleIndexesSize), Array(square.styles, 2));
  EXPECT_EQ(Array(face.m_puiSizesWires, face.m_uiSizesWiresSize), Array(square.wire_sizes, 2));
  EXPECT_EQ(Array(face.m_puiSizesTriangulated, face.m_uiSizesTriangulatedSize), Array(square.sizes, 1));
  EXPECT_EQ(Array(face.m_pucRGBAVertices, face.m_uiRGBAVerticesSize), Array(square.colors, 18));
  EXPECT_EQ(face.m_usUsedEntitiesFlags, kKVNTrianglesOneNormal);
  EXPECT_EQ(face.m_usBehaviour, 7);

  KVNEntityHandle copy;
  // What Get returns must be acceptable to Create as it stands. The arrays still belong to the
  // first mesh here, so data is given back afterwards.
  EXPECT_EQ(api.KVNTess3DCreate(&data, &copy), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTess3DGet(nullptr, &data), KVN_SUCCESS);
}

TEST_F(TessellationTest, MeshesThatDontFitTogetherAreRefused) {
  // These are static because the lambdas below become plain function pointers and so can't capture
  // locals.
  static uint32_t three_styles[3] = {}, too_many[1] = {3}, none[1] = {0};
  static double not_a_number[3] = {0, NAN, 0};
  const struct {
    void (*spoil)(SquareMesh&);
    int32_t code;
  } cases[] = {
      {[](SquareMesh& m) { m.data.m_pdNormals = nullptr; }, KVN_TESS3D_NORMALS_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.data.m_uiNormalSize = 2; }, KVN_TESS3D_NORMALS_BAD_SIZE},
      {[](SquareMesh& m) { m.data.m_pdNormals = not_a_number; }, -7012},
      {[](SquareMesh& m) { m.data.m_psFaceTessData = nullptr; }, KVN_TESS3D_FACE_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_puiSizesTriangulated = nullptr; }, KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_uiSizesTriangulatedSize = 0; }, KVN_TESSFACE_TRIANGULATED_INCONSISTENT_EMPTY},
      {[](SquareMesh& m) { m.face.m_uiStartTriangulated = 8; }, KVN_TESSFACE_STARTTRIANGULATED_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_uiStartTriangulated = 1; }, KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_puiSizesTriangulated = too_many; }, KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_uiStartWire = 5; }, KVN_TESSFACE_STARTWIRE_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_usUsedEntitiesFlags = 0x1111; }, KVN_TESSFACE_USEDENTITIES_BAD_TYPE},
      {[](SquareMesh& m) { m.face.m_uiStyleIndexesSize = 3, m.face.m_puiStyleIndexes = three_styles; },
       KVN_TESSFACE_STYLEINDEXESSIZE_INCONSISTENT_DATA},
      {[](SquareMesh& m) { m.face.m_bIsRGBA = 1; }, KVN_TESSFACE_RGBAVERTICESSIZE_INCONSISTENT_DATA},
      // What the builder makes of edges without triangles stands behind the last index.
      {[](SquareMesh& m) {
         // Start 8 was refused above with two triangles, but here there are none, so starting
         // right at the end of the 8 words is in order. The style and colour counts drop to 0 with
         // the triangles.
         m.face.m_uiStartTriangulated = 8, m.face.m_puiSizesTriangulated = none, m.face.m_uiStyleIndexesSize = 0,
         m.face.m_uiRGBAVerticesSize = 0;
       },
       KVN_SUCCESS},
      {[](SquareMesh& m) { m.data.m_pdNormals = nullptr, m.data.m_uiNormalSize = 0, m.data.m_bRecomputeNormals = 1; },
       KVN_SUCCESS},
  };
  for (const auto& row : cases) {
    // A fresh square for each row, so that one fault can't carry over into the next case.
    SquareMesh square;
    row.spoil(square);
    KVNEntityHandle mesh = nullptr;
    // row has to be a reference into cases, as its distance from the start gives the case number.
    EXPECT_EQ(square.Create(&mesh), row.code) << "case " << &row - cases;
    EXPECT_EQ(mesh != nullptr, row.code == KVN_SUCCESS);
  }
}

TEST_F(TessellationTest, PointsThatCoincideBecomeOne) {
  SquareMesh square;
  // The second triangle has points of its own, and a normal that equals the first.
  const std::vector<double> twice = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 0, 5e-7, 1, 1, 0, 0, 1, 0};
  double normals[] = {0, 0, 1, 0, 0, 1};
  // The fourth point is 5e-7 away from the first and the fifth equals the third, so offset 9
  // becomes 0, 12 becomes 6, and 15 moves down to 9. Normal 3 becomes 0. The result is exactly
  // square.words, with four points left of six.
  uint32_t words[] = {0, 0, 3, 6, 3, 9, 12, 15};
  square.data.m_uiNormalSize = 6, square.data.m_pdNormals = normals;
  square.data.m_puiTriangulatedIndexes = words;
  // The edge has to go, since a mesh with edges keeps its points unmerged.
  square.data.m_uiWireIndexSize = 0, square.face.m_uiSizesWiresSize = 0;
  KVNEntityHandle mesh;
  ASSERT_EQ(square.Create(&mesh), KVN_SUCCESS);
  Points points(twice);
  ASSERT_EQ(api.KVNTessBaseSet(mesh, &points), KVN_SUCCESS);
  EXPECT_EQ(PointsOf(mesh), Array(kSquare, 12));
  auto data = Prepared<KVNTess3DData>();
  api.KVNTess3DGet(mesh, &data);
  EXPECT_EQ(data.m_uiNormalSize, 3u);
  EXPECT_EQ(Array(data.m_puiTriangulatedIndexes, 8), Array(square.words, 8));
  api.KVNTess3DGet(nullptr, &data);

  EXPECT_EQ(api.KVNTessBaseSetNoHash(mesh, &points), KVN_SUCCESS);
  // Without merging, all six points stay: 6 * 3 = 18 values.
  EXPECT_EQ(PointsOf(mesh).size(), 18u);
  // 7 is not a multiple of three, so the values don't make whole points.
  points.m_uiCoordSize = 7;
  EXPECT_EQ(api.KVNTessBaseSet(mesh, &points), KVN_TESSBASE_POINTS_BAD_SIZE);
  EXPECT_EQ(api.KVNTessBaseSet(nullptr, &points), KVN_TESSBASE_INCONSISTENT);
  points.m_pdCoords = nullptr;
  // The size is still 7, yet it is the null pointer that gets reported.
  EXPECT_EQ(api.KVNTessBaseSetNoHash(mesh, &points), KVN_TESSBASE_POINTS_INCONSISTENT_DATA);
}

TEST_F(TessellationTest, MissingNormalsAreMadeWhenThePointsCome) {
  SquareMesh square;
  square.data.m_pdNormals = nullptr, square.data.m_uiNormalSize = 0, square.data.m_bRecomputeNormals = 1;
  KVNEntityHandle mesh;
  ASSERT_EQ(square.Create(&mesh), KVN_SUCCESS);
  Points points(Array(kSquare, 12));
  ASSERT_EQ(api.KVNTessBaseSet(mesh, &points), KVN_SUCCESS);
  auto data = Prepared<KVNTess3DData>();
  api.KVNTess3DGet(mesh, &data);
  // Both triangles run counterclockwise in the plane z = 0, so each yields (0, 0, 1), and the two
  // share one stored normal.
  EXPECT_EQ(Array(data.m_pdNormals, data.m_uiNormalSize), Array(square.normals, 3));
  api.KVNTess3DGet(nullptr, &data);
}

TEST_F(TessellationTest, AMeshWithEdgesKeepsItsPoints) {
  SquareMesh square;
  KVNEntityHandle mesh;
  ASSERT_EQ(square.Create(&mesh), KVN_SUCCESS);
  // Four equal points would shrink to one if they were merged. The square has its edge, so all 12
  // values must remain.
  Points points({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  ASSERT_EQ(api.KVNTessBaseSet(mesh, &points), KVN_SUCCESS);
  EXPECT_EQ(PointsOf(mesh).size(), 12u);
}

TEST_F(TessellationTest, ColorsOfAFaceCanBeSet) {
  SquareMesh square;
  KVNEntityHandle mesh;
  ASSERT_EQ(square.Create(&mesh), KVN_SUCCESS);
  // With alpha the two triangles need 2 * 3 * 4 = 24 bytes, which replace the 18 given at
  // creation.
  std::vector<uint8_t> colors(24, 9);
  ASSERT_EQ(api.SetColorPerVertexOnFace(mesh, 0, 1, colors.data()), KVN_SUCCESS);
  auto data = Prepared<KVNTess3DData>();
  api.KVNTess3DGet(mesh, &data);
  EXPECT_EQ(data.m_psFaceTessData[0].m_bIsRGBA, 1);
  EXPECT_EQ(Array(data.m_psFaceTessData[0].m_pucRGBAVertices, data.m_psFaceTessData[0].m_uiRGBAVerticesSize), colors);
  api.KVNTess3DGet(nullptr, &data);
  // The mesh has a single face, so index 1 is already past the end.
  EXPECT_EQ(api.SetColorPerVertexOnFace(mesh, 1, 1, colors.data()), KVN_TESS3D_FACE_INCONSISTENT_DATA);
}

TEST_F(TessellationTest, PolylinesComeBackAsTheyWereGiven) {
  // Each polyline is a count followed by its point offsets: a closed one through 0 and 3, then an
  // open one through 0, 3 and 6. Closing adds a segment, so there are 2 + 2 = 4 segments with
  // three colour bytes each.
  uint32_t indexes[] = {2 | kKVNClosedPolyline, 0, 3, 3, 0, 3, 6};
  uint8_t colors[] = {1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4};
  auto given = Prepared<KVNTess3DWireData>();
  given.m_uiWireIndexSize = 7, given.m_puiWireIndexes = indexes;
  given.m_bIsSegmentColor = 1;
  given.m_uiRGBAVerticesSize = 12, given.m_pucRGBAVertices = colors;  // the closed one has two segments
  KVNEntityHandle wire;
  ASSERT_EQ(api.KVNTess3DWireCreate(&given, &wire), KVN_SUCCESS);
  auto data = Prepared<KVNTess3DWireData>();
  ASSERT_EQ(api.KVNTess3DWireGet(wire, &data), KVN_SUCCESS);
  EXPECT_EQ(Array(data.m_puiWireIndexes, data.m_uiWireIndexSize), Array(indexes, 7));
  EXPECT_EQ(Array(data.m_pucRGBAVertices, data.m_uiRGBAVerticesSize), Array(colors, 12));
  EXPECT_EQ(data.m_bIsSegmentColor, 1);
  api.KVNTess3DWireGet(nullptr, &data);
  // The same 12 bytes no longer fit once the colours don't go by segment.
  given.m_bIsSegmentColor = 0;
  EXPECT_EQ(api.KVNTess3DWireCreate(&given, &wire), KVN_TESSFACE_RGBAVERTICESSIZE_INCONSISTENT_DATA);
}

}  // namespace
}  // namespace kvn::test

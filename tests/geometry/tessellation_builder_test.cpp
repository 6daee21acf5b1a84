/*
 * Builds meshes and wires call by call, reads them back and compares indexes, sizes, colours and
 * result codes. The fixture opens a mesh before each test; tests insert points and normals, fill
 * faces with triangles, stripes or edges, close them and read the result through Built into the
 * shared data, which must be handed back before it is filled again. Indexes count numbers, not
 * points: with three numbers a point, the corners from Square are 0, 3, 6 and 9. Later tests also
 * build wires, and meshes in several threads at once.
 */
#include <thread>
#include <vector>

#include "host.h"

namespace kvn::test {
namespace {

constexpr uint32_t kNone = KVN_NO_INDEX;

class TessellationBuilderTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    ASSERT_EQ(api.KVNTessInitialize(&mesh), KVN_SUCCESS);
  }
  uint32_t Vertex(double x, double y, double z) {
    uint32_t index = kNone;
    EXPECT_EQ(api.KVNTessInsertVertex(mesh, x, y, z, &index), KVN_SUCCESS);
    return index;
  }
  uint32_t Normal(double x, double y, double z) {
    uint32_t index = kNone;
    EXPECT_EQ(api.KVNTessInsertNormal(mesh, x, y, z, &index), KVN_SUCCESS);
    return index;
  }
  void Square() {
    for (auto [x, y] : {std::pair{0, 0}, {1, 0}, {1, 1}, {0, 1}}) Vertex(x, y, 0);
  }
  // The code is returned unchecked because some tests want the triangle refused.
  KVNResultCode Triangle(uint32_t a, uint32_t b, uint32_t c, uint32_t n1, uint32_t n2, uint32_t n3) {
    return api.KVNTessInsertTriangle(mesh, a, b, c, n1, n2, n3, kNone, kNone, kNone);
  }
  // The mesh as a host sees it, until the test ends.
  const KVNTess3DData& Built() {
    data = Prepared<KVNTess3DData>();
    EXPECT_EQ(api.KVNTess3DGet(mesh, &data), KVN_SUCCESS);
    return data;
  }
  void TearDown() override {
    // A null mesh makes this hand back what Built left in data. It also suits tests that read
    // nothing, since data is prepared from the start.
    api.KVNTess3DGet(nullptr, &data);
    HostTest::TearDown();
  }

  KVNEntityHandle mesh = nullptr;
  KVNTess3DData data = Prepared<KVNTess3DData>();
};

std::vector<uint32_t> WordsOf(const KVNTess3DData& data) {
  return {data.m_puiTriangulatedIndexes, data.m_puiTriangulatedIndexes + data.m_uiTriangulatedIndexSize};
}
std::vector<uint32_t> SizesOf(const KVNTessFaceData& face) {
  return {face.m_puiSizesTriangulated, face.m_puiSizesTriangulated + face.m_uiSizesTriangulatedSize};
}

TEST_F(TessellationBuilderTest, FacesFollowEachOther) {
  Square();
  EXPECT_EQ(Normal(0, 0, 2), 0u);
  EXPECT_EQ(api.KVNTessFaceInitialize(mesh, kKVNTriangles, 5, 1), KVN_SUCCESS);
  EXPECT_EQ(Triangle(0, 3, 6, 0, 0, 0), KVN_SUCCESS);
  EXPECT_EQ(
      api.KVNTessInsertTriangleVertexColor(mesh, 0, 6, 9, 0, 0, 0, kNone, kNone, kNone, 1, 2, 3, 4, 5, 6, 7, 8, 9),
      KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessFaceTerminate(mesh), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessFaceInitialize(mesh, kKVNStripsOneNormal, KVN_NO_STYLE_INDEX, 0), KVN_SUCCESS);
  const uint32_t strip[] = {0, 3, 9, 6}, normal = 0;
  EXPECT_EQ(api.KVNTessInsertStripe(mesh, strip, 4, &normal, 1, nullptr, 0), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessInsertStripe(mesh, strip, 3, &normal, 1, nullptr, 0), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessFaceTerminate(mesh), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessTerminate(mesh), KVN_SUCCESS);

  Built();
  EXPECT_EQ(data.m_pdNormals[2], 1);
  // A triangle is three pairs of normal and point, 6 words; a stripe with one normal is that
  // normal and then its points. That makes 6 + 6 + 5 + 4 = 21 words, and the second face starts at
  // 12.
  EXPECT_EQ(WordsOf(data), (std::vector<uint32_t>{0, 0, 0, 3, 0, 6, 0, 0, 0, 6, 0, 9, 0, 0, 3, 9, 6, 0, 0, 3, 9}));
  ASSERT_EQ(data.m_uiFaceTessSize, 2u);
  const KVNTessFaceData &first = data.m_psFaceTessData[0], &second = data.m_psFaceTessData[1];
  EXPECT_EQ(SizesOf(first), std::vector<uint32_t>{2});
  EXPECT_EQ(first.m_uiStyleIndexesSize, 1u);
  EXPECT_EQ(first.m_puiStyleIndexes[0], 5u);
  // Two triangles of three corners with three bytes each make 18. The first was given no colours
  // but still takes up 9 bytes, so the second's begin at 9.
  EXPECT_EQ(first.m_uiRGBAVerticesSize, 18u);
  EXPECT_EQ(first.m_pucRGBAVertices[9], 1) << "the colours stay with their triangle";
  EXPECT_EQ(second.m_uiStartTriangulated, 12u);
  EXPECT_EQ(SizesOf(second), (std::vector<uint32_t>{2, 4 | kKVNOneNormal, 3 | kKVNOneNormal}));
  EXPECT_EQ(second.m_uiStyleIndexesSize, 0u);

  KVNEntityHandle copy;
  EXPECT_EQ(api.KVNTess3DCreate(&data, &copy), KVN_SUCCESS);
}

TEST_F(TessellationBuilderTest, BuildsSideBySideStayApart) {
  Square();
  Normal(0, 0, 1);
  api.KVNTessFaceInitialize(mesh, kKVNTrianglesOneNormal, 7, 1);
  EXPECT_EQ(Triangle(0, 3, 6, 0, kNone, kNone), KVN_SUCCESS);
  // The first mesh is left with a face open and a triangle in it. The helpers work on the member
  // mesh, so changing that handle moves them to the other build.
  const KVNEntityHandle first = mesh;
  ASSERT_EQ(api.KVNTessInitialize(&mesh), KVN_SUCCESS);
  Square();
  // Closing a face that was not opened makes an empty one. It has neither the first mesh's
  // triangle nor its style 7, so an open face belongs to its own mesh.
  EXPECT_EQ(api.KVNTessFaceTerminate(mesh), KVN_SUCCESS);
  Built();
  EXPECT_EQ(data.m_psFaceTessData[0].m_uiStartTriangulated, 0u);
  EXPECT_EQ(data.m_psFaceTessData[0].m_uiStyleIndexesSize, 0u);
  api.KVNTess3DGet(nullptr, &data);
  mesh = first;
  EXPECT_EQ(api.KVNTessFaceTerminate(mesh), KVN_SUCCESS);
  EXPECT_EQ(SizesOf(Built().m_psFaceTessData[0]), std::vector<uint32_t>{1});
}

TEST_F(TessellationBuilderTest, WrongTrianglesAreRefused) {
  Square();
  Normal(0, 0, 1);
  EXPECT_EQ(api.KVNTessFaceInitialize(mesh, kKVNFans, 0, 0), KVN_TESSBASE_BAD_TYPE);
  // With four points and one normal, 7 is not a multiple of 3, 12 is past the last point at 9, and
  // normal 3 is past the one at 0. Triangles may go in without an opened face, so it is the index
  // that is refused.
  EXPECT_EQ(Triangle(0, 3, 7, 0, 0, 0), KVN_TESSBASE_BAD_INDEX);
  EXPECT_EQ(Triangle(0, 3, 12, 0, 0, 0), KVN_TESSBASE_BAD_INDEX);
  EXPECT_EQ(Triangle(0, 3, 6, 0, 0, 3), KVN_TESSBASE_BAD_INDEX);
  EXPECT_EQ(Triangle(0, 3, 3, 0, 0, 0), KVN_TESSBASE_BAD_VERTEX);
  EXPECT_EQ(api.KVNTessInsertTriangleVertexColor(mesh, 0, 3, 6, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9),
            KVN_TESSBASE_BAD_INIT);
  const uint32_t points[] = {0, 3, 6}, normals[] = {0, 0, 0};
  EXPECT_EQ(api.KVNTessInsertStripe(mesh, points, 3, normals, 3, nullptr, 0), KVN_TESSBASE_BAD_INIT);
  api.KVNTessFaceInitialize(mesh, kKVNStrips, 0, 0);
  // This type of face wants a normal for each point, so three points with two normals do not fit.
  // A single triangle does not go into a face of stripes either.
  EXPECT_EQ(api.KVNTessInsertStripe(mesh, points, 3, normals, 2, nullptr, 0), KVN_TESSBASE_INCONSISTENT);
  EXPECT_EQ(Triangle(0, 3, 6, 0, 0, 0), KVN_TESSBASE_BAD_INIT);
  uint32_t index;
  EXPECT_EQ(api.KVNTessInsertNormal(mesh, 0, 0, 0, &index), -7012);
  EXPECT_EQ(api.KVNTessAbort(mesh), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(mesh));
  EXPECT_EQ(Triangle(0, 3, 6, 0, 0, 0), KVN_INVALID_ENTITY_TYPE);
}

// A cube of twelve triangles has three normals at each corner; a crease angle of more than 90 degrees leaves one.
TEST_F(TessellationBuilderTest, NormalsAreComputed) {
  for (const auto& [crease_angle, normals] : {std::pair{-1., 6u}, {100., 8u}}) {
    api.KVNTessInitialize(&mesh);
    EXPECT_EQ(api.KVNTessSetParameters(mesh, 1, crease_angle, 0), KVN_SUCCESS);
    // The bits of i are the coordinates: i = 5 is the corner (1, 0, 1), with index 15.
    for (int i = 0; i < 8; ++i) Vertex(i & 1, i >> 1 & 1, i >> 2 & 1);
    // The corners go counterclockwise as seen from outside, so that computed normals point
    // outwards. The side 0, 2, 3, 1 turns from +y to +x, which gives -z.
    constexpr int kSides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    for (const auto& side : kSides) {
      EXPECT_EQ(Triangle(3 * side[0], 3 * side[1], 3 * side[2], kNone, kNone, kNone), KVN_SUCCESS);
      EXPECT_EQ(Triangle(3 * side[0], 3 * side[2], 3 * side[3], kNone, kNone, kNone), KVN_SUCCESS);
    }
    api.KVNTessFaceTerminate(mesh);
    api.KVNTessTerminate(mesh);
    Built();
    // The size counts numbers: 3 * 6 = 18 with a normal for each side, 3 * 8 = 24 with one for
    // each corner.
    EXPECT_EQ(data.m_uiNormalSize, 3 * normals);
    const double* first = data.m_pdNormals + data.m_puiTriangulatedIndexes[0];
    EXPECT_LT(first[2], 0) << "the bottom looks down";
    api.KVNTess3DGet(nullptr, &data);
  }
}

TEST_F(TessellationBuilderTest, TheFirstEmptyFaceTakesTheEdges) {
  Square();
  EXPECT_EQ(api.KVNTessInsertEdge(mesh, 0, 3), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessInsertEdge(mesh, 3, 6), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessInsertEdge(mesh, 3, 7), KVN_TESSBASE_BAD_INDEX);
  // The edges were inserted before there was a face. Both calls make an empty face, and the first
  // takes both edges as wires of two points.
  api.KVNTessFaceTerminate(mesh);
  api.KVNTessFaceTerminate(mesh);
  Built();
  EXPECT_EQ(data.m_psFaceTessData[0].m_uiSizesWiresSize, 2u);
  EXPECT_EQ(data.m_psFaceTessData[0].m_puiSizesWires[1], 2u);
  EXPECT_EQ(data.m_psFaceTessData[1].m_uiSizesWiresSize, 0u);
}

TEST_F(TessellationBuilderTest, TexturePointsHaveTwoOrThreeNumbers) {
  uint32_t index;
  EXPECT_EQ(api.KVNTessInsertTexture(mesh, 1, 2, kNone, &index), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessInsertTexture(mesh, 1, 2, 3, &index), KVN_SUCCESS);
  // The first point takes two numbers, so the second starts at 2 and the total is 2 + 3 = 5.
  EXPECT_EQ(index, 2u);
  EXPECT_EQ(Built().m_uiTextureCoordSize, 5u);
}

// A strip of 0.2 x 0.1 in a national grid. What hosts give at once goes the same way.
TEST_F(TessellationBuilderTest, SmallThingsFarAwayKeepTheirShape) {
  // Around 5400000 a 32-bit float moves in steps of 0.5, so the height of 0.1 would be lost; the
  // coordinates have to stay doubles all the way.
  const std::vector<double> points{500000, 5400000.1, 300, 500000.2, 5400000.1, 300, 500000.2, 5400000.2, 300};
  KVNEntityHandle wire = nullptr;
  ASSERT_EQ(api.KVNTessWireInitialize(&wire, false), KVN_SUCCESS);
  for (size_t i = 0; i < points.size(); i += 3) {
    Vertex(points[i], points[i + 1], points[i + 2]);
    EXPECT_EQ(api.KVNTessWireInsertVertex(wire, points[i], points[i + 1], points[i + 2], nullptr), KVN_SUCCESS);
  }
  EXPECT_EQ(api.KVNTessTerminate(mesh), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessWireTerminate(wire), KVN_SUCCESS);
  for (const KVNEntityHandle tessellation : {mesh, wire}) {
    auto base = Prepared<KVNTessBaseData>();
    ASSERT_EQ(api.KVNTessBaseGet(tessellation, &base), KVN_SUCCESS);
    ASSERT_EQ(base.m_uiCoordSize, points.size());
    for (size_t i = 0; i < points.size(); ++i) EXPECT_NEAR(base.m_pdCoords[i], points[i], 1e-7);
    EXPECT_EQ(api.KVNTessBaseGet(nullptr, &base), KVN_SUCCESS);
  }
  EXPECT_EQ(api.KVNTessWireAbort(wire), KVN_SUCCESS);
}

TEST_F(TessellationBuilderTest, ThreadsBuildSideBySide) {
  // Each round builds and drops its own mesh and touches no handle of the fixture, so the threads
  // have just the library in common.
  const auto build = [] {
    for (int round = 0; round < 200; ++round) {
      KVNEntityHandle own = nullptr;
      EXPECT_EQ(api.KVNTessInitialize(&own), KVN_SUCCESS);
      for (int i = 0; i < 30; ++i) EXPECT_EQ(api.KVNTessInsertVertex(own, i, i * i, 0, nullptr), KVN_SUCCESS);
      EXPECT_EQ(api.KVNTessFaceInitialize(own, kKVNTriangles, 0, 0), KVN_SUCCESS);
      EXPECT_EQ(api.KVNTessFaceTerminate(own), KVN_SUCCESS);
      EXPECT_EQ(api.KVNTessTerminate(own), KVN_SUCCESS);
      EXPECT_EQ(api.KVNTessAbort(own), KVN_SUCCESS);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(build);
  for (std::thread& thread : threads) thread.join();
}

TEST_F(TessellationBuilderTest, Polylines) {
  KVNEntityHandle wire;
  ASSERT_EQ(api.KVNTessWireInitialize(&wire, true), KVN_SUCCESS);
  uint32_t index;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(api.KVNTessWireInsertVertex(wire, i, 0, 0, &index), KVN_SUCCESS);
  const uint32_t points[] = {0, 3, 6}, wrong[] = {0, 9};
  EXPECT_EQ(api.KVNTessWireInsertSegment(wire, points, 2, kNone, kNone, kNone, 0), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessWireInsertSegment(wire, points, 3, 10, 20, 30, 1), KVN_SUCCESS);
  // A colour part has to fit in a byte, so 256 is refused, and point 9 is past the last one at 6.
  // Neither refusal leaves a word in the list below.
  EXPECT_EQ(api.KVNTessWireInsertSegment(wire, points, 3, 256, 0, 0, 1), KVN_TESSBASE_BAD_INIT);
  EXPECT_EQ(api.KVNTessWireInsertSegment(wire, wrong, 2, 1, 2, 3, 1), KVN_TESSBASE_BAD_INDEX);
  EXPECT_EQ(api.KVNTessWireTerminate(wire), KVN_SUCCESS);
  auto data = Prepared<KVNTess3DWireData>();
  ASSERT_EQ(api.KVNTess3DWireGet(wire, &data), KVN_SUCCESS);
  // A polyline is its number of points, with a flag if it is closed, and then the indexes; closing
  // it does not repeat the first point.
  EXPECT_EQ(std::vector(data.m_puiWireIndexes, data.m_puiWireIndexes + data.m_uiWireIndexSize),
            (std::vector<uint32_t>{2, 0, 3, 3 | kKVNClosedPolyline, 0, 3, 6}));
  ASSERT_EQ(data.m_uiRGBAVerticesSize, 15u);
  EXPECT_EQ(data.m_pucRGBAVertices[0], 255);
  EXPECT_EQ(data.m_pucRGBAVertices[6], 10) << "the first polyline has no colour, the second keeps its own";
  KVNEntityHandle copy;
  EXPECT_EQ(api.KVNTess3DWireCreate(&data, &copy), KVN_SUCCESS);
  api.KVNTess3DWireGet(nullptr, &data);
  EXPECT_EQ(api.KVNTessWireAbort(wire), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(wire));
}

}  // namespace
}  // namespace kvn::test

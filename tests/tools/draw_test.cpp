// What a host draws with its own functions.
#include <gmock/gmock.h>

#include <array>
#include <map>
#include <sstream>

#include "tools/scene.h"

namespace kvn::test {
namespace {

using testing::HasSubstr;
using Matrix = std::array<double, 16>;

constexpr Matrix kIdentity{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// The screen: a text of the calls, and the volume under all triangles by their colour, placed by the matrices.
struct Screen {
  std::ostringstream text;
  std::vector<Matrix> matrices{kIdentity};
  double red = -1;
  std::string materials;  // the components of those that can be seen
  std::map<double, double> volumes;
  double min_x = 1e9, max_x = -1e9;
} screen;

// Widens the x range on the way, so the extent covers what went through AddTriangles and nothing
// that was merely written as text.
std::array<double, 3> Placed(const KVNVector3dData& p) {
  const Matrix& m = screen.matrices.back();
  std::array<double, 3> placed;
  for (int i = 0; i < 3; ++i) placed[i] = p.m_dX * m[i] + p.m_dY * m[4 + i] + p.m_dZ * m[8 + i] + m[12 + i];
  screen.min_x = std::min(screen.min_x, placed[0]);
  screen.max_x = std::max(screen.max_x, placed[0]);
  return placed;
}

// Sums signed tetrahedra from the origin to the triangles. For a closed mesh the parts outside
// cancel, so the sum is the volume wherever the body stands: 6 for the brick of 1 by 2 by 3. A
// mirroring matrix turns the sum negative. Points left over at the end are ignored.
void AddTriangles(const KVNVector3dData*, const KVNVector3dData* points, uint32_t count) {
  for (uint32_t i = 0; i + 2 < count; i += 3) {
    const auto a = Placed(points[i]), b = Placed(points[i + 1]), c = Placed(points[i + 2]);
    screen.volumes[screen.red] +=
        (a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) + a[2] * (b[0] * c[1] - b[1] * c[0])) /
        6;
  }
}

void WritePoints(const char* name, const double* coordinates, uint32_t count) {
  screen.text << name;
  for (uint32_t i = 0; i < 3 * count; ++i) screen.text << (i % 3 ? ',' : ' ') << coordinates[i];
  screen.text << "\n";
}

// The functions capture nothing, since they must convert to plain function pointers; that is why
// what they record lives in the global screen.
KVNDrawCallbacksData Functions() {
  auto f = Prepared<KVNDrawCallbacksData>();
  f.m_pfnPushMatrix = [] { screen.matrices.push_back(screen.matrices.back()); };
  f.m_pfnPopMatrix = [] { screen.matrices.pop_back(), screen.text << "pop\n"; };
  // Puts the new matrix before the surrounding one, so a point goes through its own placement
  // first and then through those above. A shift of 5 under a shift of 2 makes element 12 equal to
  // 7.
  f.m_pfnMultiplyMatrix = [](const double* m) {
    Matrix& top = screen.matrices.back();
    const Matrix around = top;
    for (int i = 0; i < 16; ++i) {
      top[i] = 0;
      for (int k = 0; k < 4; ++k) top[i] += m[i / 4 * 4 + k] * around[4 * k + i % 4];
    }
    // Tells the shift that was handed in, not the accumulated one: a child at 5 under a root at 2
    // reads "place at 5".
    screen.text << "place at " << m[12] << "\n";
  };
  f.m_pfnBeginEntity = [](uint32_t kind, const char* name, uint32_t count) {
    screen.text << "begin " << kind << " " << (name ? name : "null") << " " << count << "\n";
  };
  f.m_pfnEndEntity = [](uint32_t kind) { screen.text << "end " << kind << "\n"; };
  f.m_pfnSetPoints = [](const KVNVector3dData*, uint32_t count) { screen.text << count << " points\n"; };
  f.m_pfnTriangles = f.m_pfnTrianglesOneNormal = AddTriangles;
  // Reads the last normal as well as the first point, so the caller has to supply as many normals
  // as points even if the mesh shares one.
  f.m_pfnTriangleFan = [](const KVNVector3dData* normals, const KVNVector3dData* points, uint32_t count) {
    screen.text << "fan of " << count << " from " << points[0].m_dX << ", normal " << normals[count - 1].m_dZ << "\n";
  };
  // The diffuse colour becomes the key for the triangles that follow. Values in fours leave their
  // component number as a digit, in the order of the calls.
  f.m_pfnMaterial = [](uint32_t component, const double* values, uint32_t count) {
    if (component == kKVNDrawDiffuse && count == 3) screen.red = values[0];
    if (count == 4 && values[3] > 0) screen.materials += std::to_string(component);
  };
  f.m_pfnPolyline = [](const double* coordinates, uint32_t count) { WritePoints("line", coordinates, count); };
  f.m_pfnMarkupTriangles = [](const double* coordinates, uint32_t count) {
    WritePoints("triangles", coordinates, count);
  };
  f.m_pfnPushMaterial = [] { screen.text << "own look\n"; };
  f.m_pfnPopMaterial = [] { screen.text << "no more\n"; };
  f.m_pfnMarkupColor = [](const double* rgb) { screen.text << "colour " << rgb[0] << "\n"; };
  return f;
}

// Draws into the global screen, which SetUp replaces so that nothing is left from the test before.
// The tests build a small scene, have the library draw it and compare the recorded text, volumes
// and extents.
class DrawTest : public SceneTest {
 protected:
  void SetUp() override {
    SceneTest::SetUp();
    screen = Screen();
    const KVNDrawCallbacksData functions = Functions();
    ASSERT_EQ(api.KVNDrawInitCallbacks(&functions), KVN_SUCCESS);
  }

  // A line, and a triangle 100 further.
  static KVNEntityHandle Markup(const char* name) {
    api.KVNTessMkpInitialize();
    api.KVNTessMkpSetColor(255, 0, 0);
    api.KVNTessMkpBeginPolyLine();
    api.KVNTessMkpAddPolyLinePoint(0, 0, 0);
    api.KVNTessMkpAddPolyLinePoint(5, 0, 0);
    api.KVNTessMkpEndPolyLine();
    Matrix matrix = kIdentity;
    matrix[12] = 100;
    // Affects what is added up to the matching end, so the line stays at x 0 to 5 while the
    // triangle covers 100 to 101.
    api.KVNTessMkpBeginMatrixMode(matrix.data());
    api.KVNTessMkpBeginTriangles();
    api.KVNTessMkpAddTriangle(0, 0, 0, 1, 0, 0, 0, 1, 0);
    api.KVNTessMkpEndTriangles();
    api.KVNTessMkpEndMatrixMode();
    auto data = Prepared<KVNMkpMarkupData>();
    EXPECT_EQ(api.KVNTessMkpTerminate(&data.m_pTessellation), KVN_SUCCESS);
    KVNEntityHandle markup = nullptr;
    EXPECT_EQ(api.KVNMkpMarkupCreate(&data, &markup), KVN_SUCCESS);
    SetName(markup, name);
    return markup;
  }
  static KVNEntityHandle Annotation(KVNEntityHandle markup) {
    auto data = Prepared<KVNMkpAnnotationItemData>();
    data.m_pMarkup = markup;
    KVNEntityHandle annotation = nullptr;
    EXPECT_EQ(api.KVNMkpAnnotationItemCreate(&data, &annotation), KVN_SUCCESS);
    return annotation;
  }
};

// What Markup("note") draws. The triangle has its local coordinates because the shift arrives as a
// matrix of its own, taken back by the pop.
const std::string kMarkup =
    "begin 2 note 0\ncolour 1\nline 0,0,0 5,0,0\nplace at 100\ntriangles 0,0,0 1,0,0 0,1,0\npop\nend 2\n";

// Setting a second table succeeds without effect: the brick still arrives at the recorder, with 12
// triangles over 8 points.
TEST_F(DrawTest, TheFirstFunctionsStay) {
  const auto others = Prepared<KVNDrawCallbacksData>();
  EXPECT_EQ(api.KVNDrawInitCallbacks(&others), KVN_SUCCESS);
  EXPECT_EQ(api.KVNDrawInitCallbacks(nullptr), KVN_INVALID_DATA_STRUCT_NULL);
  const KVNEntityHandle brick = Brick();
  EXPECT_EQ(api.KVNDrawRepresentationItem(brick, nullptr), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), "begin 1 null 12\n8 points\nend 1\n");
  api.KVNEntityDelete(brick);
}

TEST_F(DrawTest, MaterialsLeaveNoLightOfThoseBefore) {
  KVNEntityHandle model = nullptr;
  const KVNRWParamsLoadData parameters = KVNReadEverything();
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/cart.gltf", &parameters, &model), KVN_SUCCESS);
  EXPECT_EQ(api.KVNDraw(model, kKVNDrawItems), KVN_SUCCESS);
  EXPECT_EQ(screen.materials, "11032110321032");  // two panels have a texture
}

TEST_F(DrawTest, EntitiesOfABlockHaveTheirOwnLooks) {
  KVNEntityHandle entities[3];
  for (int i = 0; i < 3; ++i) {
    auto line = Prepared<KVNCrvLineData>();
    line.m_bIs2D = 1;
    line.m_sParameterization.m_sInterval.m_dMax = i + 1, line.m_sParameterization.m_dCoeffA = 1;
    auto curve = Prepared<KVNDrawingCurveData>();
    ASSERT_EQ(api.KVNCrvLineCreate(&line, &curve.m_pCurve), KVN_SUCCESS);
    // An interval that is inside out sets no limits: the curves are drawn over the whole range of
    // their lines, to 2 and 3 below.
    curve.m_sInterval.m_dMin = 0, curve.m_sInterval.m_dMax = -1;
    ASSERT_EQ(api.KVNDrawingCurveCreate(&curve, &entities[i]), KVN_SUCCESS);
  }
  // Hidden leaves no text, a colour of its own wraps the line in two material calls, and the third
  // entity is drawn bare.
  SetLook(entities[0], -1, kHidden);
  SetLook(entities[1], 1);
  auto data = Prepared<KVNDrawingBlockBasicData>();
  data.m_uiDrwEntitiesSize = 3, data.m_ppDrwEntities = entities;
  KVNEntityHandle block = nullptr;
  ASSERT_EQ(api.KVNDrawingBlockBasicCreate(&data, &block), KVN_SUCCESS);
  EXPECT_EQ(api.KVNDrawRepresentationItem(block, nullptr), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), "own look\nline 0,0,0 2,0,0\nno more\nline 0,0,0 3,0,0\n");
  EXPECT_EQ(screen.red, 1);
  api.KVNEntityDelete(block);
}

TEST_F(DrawTest, AModelComesInOrder) {
  const KVNEntityHandle brick = Brick(), hidden = Brick(), markup = Annotation(Markup("note"));
  SetName(brick, "brick");
  SetLook(hidden, -1, kHidden);
  // The annotation is listed twice in the part, yet its markup is expected once.
  const KVNEntityHandle child = Occurrence("child", {.x = 5}, Part({brick, hidden}, {markup, markup}));
  const KVNEntityHandle removed = Occurrence("removed", {}, Part({Brick()}));
  // Takes the whole branch out: not even a begin and end pair is expected for it, nor its brick.
  SetLook(removed, -1, kRemoved);
  const KVNEntityHandle model = Model({Occurrence("root", {.x = 2}, nullptr, {child, removed})});

  EXPECT_EQ(api.KVNDraw(model, 0), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), "begin 0 root 0\nplace at 2\nbegin 0 child 0\nplace at 5\npop\nend 0\npop\nend 0\n");
  // Just the text is emptied. The extent needs no reset because the draw above brought no
  // triangles.
  screen.text.str("");
  EXPECT_EQ(api.KVNDraw(model, kKVNDrawItems | kKVNDrawMarkups), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(),
            "begin 0 root 0\nplace at 2\nbegin 0 child 0\nplace at 5\n"
            "begin 1 brick 12\n8 points\nend 1\n" +
                kMarkup + "pop\nend 0\npop\nend 0\n");
  EXPECT_EQ(screen.matrices.size(), 1u);
  // The shifts of 2 and 5 add up to 7 and the brick is 1 wide. The triangle of the markup does not
  // count, as its callback only writes text.
  EXPECT_EQ(screen.min_x, 7);
  EXPECT_EQ(screen.max_x, 8);
  api.KVNAsmModelFileDelete(model);
}

// The colour of a part goes for what has none; a mirrored instance is inside out for the host, as its matrix says.
TEST_F(DrawTest, ColoursAndPlacementsReachTheTriangles) {
  const KVNEntityHandle plain = Brick(), colored = MeshedBrick();
  SetLook(colored, 0.25);
  const KVNEntityHandle part = Part({plain, colored});
  SetLook(part, 0.5);
  const KVNEntityHandle mirrored = Occurrence("", {.mirrors = true, .scale = 2}, part);
  SetLook(mirrored, 0.75, 1 | 0x10);  // wins over everything below
  // Deeper than any stack of fixed size.
  KVNEntityHandle tree = Occurrence("", {.x = 1}, part);
  // Eleven more levels, each with a shift of 1, bring the total to 12, so the bricks end at x =
  // 13.
  for (int i = 0; i < 11; ++i) tree = Occurrence("", {.x = 1}, nullptr, {tree});
  const KVNEntityHandle model = Model({tree, mirrored});
  EXPECT_EQ(api.KVNDraw(model, kKVNDrawItems), KVN_SUCCESS);
  // Has to come before the reads below, since looking up a missing colour would add it to the map.
  // The three entries also rule out triangles in some other colour.
  ASSERT_EQ(screen.volumes.size(), 3u);
  EXPECT_NEAR(screen.volumes[0.5], 6, 1e-6);
  EXPECT_NEAR(screen.volumes[0.25], 6, 1e-6);
  // Two bricks of 6, eight times larger at scale 2, and negative through the mirror: 2 * 6 * 8 =
  // 96.
  EXPECT_NEAR(screen.volumes[0.75], -96, 1e-6);
  EXPECT_EQ(screen.max_x, 13);

  auto box = Prepared<KVNBoundingBoxData>();
  EXPECT_EQ(api.KVNDrawGetBoundingBox(model, &box, kKVNDrawItems), KVN_SUCCESS);
  EXPECT_NEAR(box.m_sMax.m_dX, 13, 1e-9);
  EXPECT_NEAR(box.m_sMin.m_dZ, -6, 1e-9);
  api.KVNAsmModelFileDelete(model);
}

TEST_F(DrawTest, FansAndPolylinesStayWhatTheyAre) {
  // Pairs of a normal index and a point index. They count single numbers rather than points, so 3,
  // 6 and 9 are the second, third and fourth point.
  uint32_t words[] = {0, 0, 0, 3, 0, 6, 0, 9};
  uint32_t sizes[] = {1, 4};
  double normal[] = {0, 0, 1};
  double points[] = {2, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
  auto face = Prepared<KVNTessFaceData>();
  face.m_usUsedEntitiesFlags = kKVNFans;
  face.m_uiSizesTriangulatedSize = 2, face.m_puiSizesTriangulated = sizes;
  auto mesh = Prepared<KVNTess3DData>();
  mesh.m_uiNormalSize = 3, mesh.m_pdNormals = normal;
  mesh.m_uiTriangulatedIndexSize = 8, mesh.m_puiTriangulatedIndexes = words;
  mesh.m_uiFaceTessSize = 1, mesh.m_psFaceTessData = &face;
  auto base = Prepared<KVNTessBaseData>();
  base.m_uiCoordSize = 12, base.m_pdCoords = points;
  auto data = Prepared<KVNRiRepresentationItemData>();
  ASSERT_EQ(api.KVNTess3DCreate(&mesh, &data.m_pTessBase), KVN_SUCCESS);
  ASSERT_EQ(api.KVNTessBaseSetNoHash(data.m_pTessBase, &base), KVN_SUCCESS);
  const auto body = Prepared<KVNRiPolyBrepModelData>();
  KVNEntityHandle item = nullptr;
  api.KVNRiPolyBrepModelCreate(&body, &item);
  api.KVNRiRepresentationItemSet(item, &data);
  EXPECT_EQ(api.KVNDrawRepresentationItem(item, nullptr), KVN_SUCCESS);
  EXPECT_THAT(screen.text.str(), HasSubstr("begin 1 null 2\n4 points\nfan of 4 from 2, normal 1\n"));
  api.KVNEntityDelete(item);

  screen.text.str("");
  const auto wire = Prepared<KVNRiPolyWireData>();
  api.KVNRiPolyWireCreate(&wire, &item);
  api.KVNTessWireInitialize(&data.m_pTessBase, false);
  for (int x = 0; x < 5; ++x) {
    uint32_t index;
    api.KVNTessWireInsertVertex(data.m_pTessBase, x, 0, 0, &index);
  }
  // Again offsets into the coordinates: 0 and 3 are the vertices at x 0 and 1, while 6, 9 and 12
  // are those at 2, 3 and 4.
  const uint32_t open[] = {0, 3}, closed[] = {6, 9, 12};
  api.KVNTessWireInsertSegment(data.m_pTessBase, open, 2, ~0u, ~0u, ~0u, false);
  // The last argument closes the segment, so the host gets its first point once more at the end:
  // 2, 3, 4, 2.
  api.KVNTessWireInsertSegment(data.m_pTessBase, closed, 3, ~0u, ~0u, ~0u, true);
  ASSERT_EQ(api.KVNTessWireTerminate(data.m_pTessBase), KVN_SUCCESS);
  api.KVNRiRepresentationItemSet(item, &data);
  EXPECT_EQ(api.KVNDrawRepresentationItem(item, nullptr), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), "line 0,0,0 1,0,0\nline 2,0,0 3,0,0 4,0,0 2,0,0\n");
  api.KVNEntityDelete(item);
}

TEST_F(DrawTest, MarkupsLookAsTheirAttributesSay) {
  const KVNEntityHandle markup = Markup("note");
  EXPECT_EQ(api.KVNDrawMarkup(markup, nullptr), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), kMarkup);
  SetLook(markup, -1, kHidden);
  EXPECT_EQ(api.KVNDrawMarkup(markup, nullptr), KVN_SUCCESS);
  EXPECT_EQ(screen.text.str(), kMarkup) << "nothing more";
  api.KVNEntityDelete(markup);
}

TEST_F(DrawTest, LettersAreTriangles) {
  for (const char* text : {"l", " "}) {
    api.KVNTessMkpInitialize();
    EXPECT_EQ(api.KVNTessMkpSetFont("DejaVu Sans", 0, 12, 0), KVN_SUCCESS);
    api.KVNTessMkpSetText(text, 1, 4);
    auto data = Prepared<KVNMkpMarkupData>();
    api.KVNTessMkpTerminate(&data.m_pTessellation);
    KVNEntityHandle markup = nullptr;
    EXPECT_EQ(api.KVNMkpMarkupCreate(&data, &markup), KVN_SUCCESS);
    EXPECT_EQ(api.KVNDrawMarkup(markup, nullptr), KVN_SUCCESS);
    api.KVNEntityDelete(markup);
  }
  // Two for the stroke of the first, none for the other.
  EXPECT_THAT(screen.text.str(), testing::MatchesRegex("begin 2  0\ntriangles( [-0-9.e]+,[-0-9.e]+,0){6}\nend 2\n"
                                                       "begin 2  0\nend 2\n"));
}

// --- boxes

class BoundingBoxTest : public DrawTest {
 protected:
  std::array<double, 6> Values() const {
    return {box.m_sMin.m_dX, box.m_sMin.m_dY, box.m_sMin.m_dZ, box.m_sMax.m_dX, box.m_sMax.m_dY, box.m_sMax.m_dZ};
  }
  void ExpectBox(std::array<double, 6> expected) {
    EXPECT_THAT(Values(), testing::Pointwise(testing::DoubleNear(1e-9), expected));
  }
  KVNBoundingBoxData box = Prepared<KVNBoundingBoxData>();
};

TEST_F(BoundingBoxTest, IsExactForTurnedInstances) {
  const KVNEntityHandle part = Part({Brick()}), turned = Occurrence("turned", {.x = 10, .degrees = 45}, part);
  const KVNEntityHandle root = Occurrence("root", {.x = 100}, nullptr, {turned}), model = Model({root});
  // Turned by 45 degrees about z, the corner (0, 2) goes to x = -2 * half, (1, 0) to x = half and
  // (1, 2) to y = 3 * half.
  const double half = std::sqrt(0.5);
  const std::array<double, 6> expected{10 - 2 * half, 0, 0, 10 + half, 3 * half, 3};

  // The root's own shift of 100 is left out when it is asked directly; the model adds it, as the
  // third call shows.
  ASSERT_EQ(api.KVNMiscComputeBoundingBox(root, nullptr, &box), KVN_SUCCESS);
  ExpectBox(expected);
  ASSERT_EQ(api.KVNMiscComputeBoundingBox(part, nullptr, &box), KVN_SUCCESS);
  ExpectBox({0, 0, 0, 1, 2, 3});
  ASSERT_EQ(api.KVNMiscComputeBoundingBox(model, nullptr, &box), KVN_SUCCESS);
  ExpectBox({expected[0] + 100, 0, 0, expected[3] + 100, expected[4], 3});
  SetLook(turned, -1, kHidden);
  ASSERT_EQ(api.KVNMiscComputeBoundingBox(root, nullptr, &box), KVN_SUCCESS);
  // With nothing visible the box is inside out, and the two functions differ in the values they
  // use for it.
  ExpectBox({1, 1, 1, -1, -1, -1});
  ASSERT_EQ(api.KVNDrawGetBoundingBox(model, &box, kKVNDrawItems), KVN_SUCCESS);
  ExpectBox({1e10, 1e10, 1e10, -1e10, -1e10, -1e10});
  api.KVNAsmModelFileDelete(model);
}

TEST_F(BoundingBoxTest, HoldsMarkupsWhereTheyAreDrawn) {
  const KVNEntityHandle part = Part({Brick()}, {Annotation(Markup("note"))});
  const KVNEntityHandle model = Model({Occurrence("", {.x = 10}, part)});
  api.KVNDrawGetPartDefBoundingBox(part, &box, kKVNDrawMarkups);
  ExpectBox({0, 0, 0, 101, 1, 0});
  api.KVNDrawGetBoundingBox(model, &box, kKVNDrawMarkups | kKVNDrawItems);
  // The shift of 10 moves 101 to 111, and the brick raises y to 2 and z to 3.
  ExpectBox({10, 0, 0, 111, 2, 3});
  api.KVNAsmModelFileDelete(model);
}

TEST_F(BoundingBoxTest, StoredBoxesAreAnswered) {
  auto data = Prepared<KVNAsmPartDefinitionData>();
  data.m_sBoundingBox.m_sMin.m_dX = -3;
  // The braces replace the whole vector, so its size has to be given again as the first member.
  data.m_sBoundingBox.m_sMax = {sizeof(KVNVector3dData), 1, 2, 3};
  KVNEntityHandle part = nullptr;
  ASSERT_EQ(api.KVNAsmPartDefinitionCreate(&data, &part), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMiscGetBoundingBox(part, &box), KVN_SUCCESS);
  ExpectBox({-3, 0, 0, 1, 2, 3});
  EXPECT_EQ(api.KVNMiscComputeBoundingBox(part, nullptr, &box), KVN_SUCCESS);
  ExpectBox({1, 1, 1, -1, -1, -1});
  const KVNEntityHandle occurrence = Occurrence("", {}, part);
  EXPECT_EQ(api.KVNMiscGetBoundingBox(occurrence, &box), KVN_SUCCESS);
  // The occurrence does not pass on the box of its part and answers zeros.
  ExpectBox({});
  api.KVNEntityDelete(occurrence);
}

TEST_F(BoundingBoxTest, RefusesInOrder) {
  auto transformation = Prepared<KVNMiscGeneralTransformationData>();
  transformation.m_adCoeff[0] = transformation.m_adCoeff[5] = transformation.m_adCoeff[10] =
      transformation.m_adCoeff[15] = 1;
  KVNEntityHandle other = nullptr;
  ASSERT_EQ(api.KVNMiscGeneralTransformationCreate(&transformation, &other), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMiscGetBoundingBox(other, &box), KVN_BASE_BAD_ENTITY_TYPE);
  EXPECT_EQ(api.KVNMiscComputeBoundingBox(other, nullptr, &box), KVN_BASE_BAD_ENTITY_TYPE);
  EXPECT_EQ(api.KVNDrawGetBoundingBox(nullptr, nullptr, 1), KVN_INVALID_DATA_STRUCT_NULL);
  EXPECT_EQ(api.KVNDrawGetBoundingBox(nullptr, &box, 1), KVN_INVALID_ENTITY_NULL);
  // From here on the size is wrong, and that is reported before a null entity or a wrong type; so
  // the calls that need a good box stand above.
  box.m_sMax.m_usDataSize = 24;
  EXPECT_EQ(api.KVNDrawGetBoundingBox(nullptr, &box, 1), KVN_INVALID_DATA_STRUCT_SIZE);
  EXPECT_EQ(api.KVNMiscGetBoundingBox(other, &box), KVN_INVALID_DATA_STRUCT_SIZE);
  api.KVNEntityDelete(other);
}

}  // namespace
}  // namespace kvn::test

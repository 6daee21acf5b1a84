// Exact bodies in parts of CATIA V5, which stand beside their meshes.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/engines/mass_properties.h"
#include "kernel/formats/catia_objects.h"
#include "kernel/formats/catia_solid.h"
#include "kernel/formats/made_files.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {

using std::string_literals::operator""s;

namespace {

// Casts each value to float and reverses the bytes that BytesOf gives for it. The numbers of arcs
// and cylinders are written this way, while mesh points use BytesOf alone. The fold over the comma
// keeps the order of the arguments.
template <class... T>
std::string HighFirst(T... values) {
  std::string bytes;
  const auto add = [&](float value) {
    std::string one = BytesOf(value);
    std::ranges::reverse(one);
    bytes += one;
  };
  (add(static_cast<float>(values)), ...);
  return bytes;
}

// Of half a rod with a radius of 10 mm, 20 mm long, as coarse as meshes are.
std::string Point(int number) {
  // Five points at steps of 45 degrees on each end, 0 to 4 at the bottom and 5 to 9 at the top.
  // Number 7 has 7 % 5 = 2, a quarter turn, and so lies at (0, 10, 20).
  const double turn = number % 5 * std::numbers::pi / 4;
  return BytesOf<float>(10 * std::cos(turn), 10 * std::sin(turn), number < 5 ? 0 : 20);
}
std::string Points() {
  std::string points;
  for (int i = 0; i < 10; ++i) points += Point(i);
  return points;
}

std::string HalfRod(uint32_t number = 7) {
  // Literals holding \0 need the suffix s here and below, since a plain literal would end at its
  // first zero byte.
  const std::string points = "\x0A\0\0\0\0\1"s + Points();
  // Corners are indexes into Points(), turning so that they agree with the normal before them: 0 4
  // 3 2 1 runs clockwise seen from above, for the bottom facing down. The last entry zigzags
  // between the two arcs, 5 0 6 1 and so on.
  const std::string faces = BytesOf("\4\1\x4C\1\5"s, 0.f, 0.f, -1.f, "\5\0\4\3\2\1"s) +
                            BytesOf("\1\x4C\1\5"s, 0.f, 0.f, 1.f, "\5\5\6\7\x08\x09"s) +
                            BytesOf("\1\x4C\1\4"s, 0.f, -1.f, 0.f, "\4\4\0\5\x09"s) +
                            "\1\x42\1\x0A\x0A\5\0\6\1\7\2\x08\3\x09\4"s;
  // One entry per face: the first carries red, the other three differ from it. Bodies still
  // expects a single style for the whole body.
  std::string colors = "\x30\4\4\xFF\xFF\0\0\xFF"s;
  for (int i = 0; i < 3; ++i) colors += "\x30\4\4\xFD\xFF\0\0\0"s;
  const std::string look = "\x10\x24\4\xFF\xFF\0\0\0"s;
  const std::string edges = "\1\1\4\2\5\0\1\2\3\4\2\5\5\6\7\x08\x09\2\2\4\0\2\2\x09\5"s + look +
                            "\1\2\2\2\2\0\5\2\2\4\x09"s + look + "\1\6\0"s + look + "\0"s;
  const std::string content =
      BytesOf(std::string(31, '\0'), number, "\xFF\xFF\2\0\1"s, points, 5.f, "\0\4\2\n"s, faces, colors, edges);
  // The size counts the content alone, so the content must be complete before this line.
  return BytesOf("\x95\xFF"s, static_cast<uint32_t>(content.size()), content);
}

// Three planes and a cylinder; two arcs, four lines.
std::string Geometry(const std::vector<uint32_t>& faces = {1, 2, 3, 4}, float radius = 10) {
  // The length is taken from the numbers themselves, so entries with and without floats can follow
  // one another.
  const auto entry = [](const std::string& numbers, uint32_t object = 9) {
    return BytesOf(object, static_cast<uint16_t>(numbers.size()), numbers);
  };
  // The index picks the object number from the list, which therefore needs at least four elements.
  const auto face = [&](int number, const std::string& numbers) {
    return entry(numbers, faces[number]) + std::string(40, '\0') + "\1";
  };
  // The two bytes at the end are indexes of faces, counted from 0: the lower arc has 0 and 3, the
  // bottom and the cylinder. The parameter hides the outer list of the same name.
  const auto edge = [&](const std::string& numbers, const std::string& faces) {
    return "\x60" + entry(numbers) + faces;
  };
  // Centre and radius. The radius passed to Geometry changes the arcs alone; the cylinder below
  // stays at 10, so with 5 the arcs fit neither the cylinder nor the mesh.
  const auto arc = [&](float z) { return "\x33\x37" + HighFirst(0, 0, z, radius); };
  return "\xFF\0\0\0\0"s + std::string(9, '\0') + face(0, "\x33\x32") + face(1, "\x33\x32") + face(2, "\x33\x32") +
         face(3, "\x33\x33" + HighFirst(0, 0, 10, 0, 0, 10)) + edge(arc(0), "\0\3"s) + edge(arc(20), "\1\3"s) +
         edge("\x33\x36", "\0\2"s) + edge("\x33\x36", "\1\2"s) + edge("\x33\x36", "\3\3"s) + edge("\x33\x36", "\3\2"s);
}

std::string Part(const std::string& geometry, const CatiaSolid& solid = {}) {
  // The mesh gets the number of the solid's body, which ties the displayed body to the objects in
  // CGMGeom.
  const std::string displayed =
      CatiaFile({{"SceneGraph/MainDataStream", HalfRod(solid.body)}, {"SceneGraph/SurfacicReps", geometry}});
  return CatiaDocument({{"CGMGeom", solid.objects}, {"CATCGRCont", displayed}});
}

// Nothing is displayed of it.
std::string HiddenPart(const CatiaSolid& solid) {
  // Holds both 9, the number of the SolidImported feature below, and the number of the body, and
  // so joins the feature to its solid.
  const std::string results = BytesOf(std::string(11, '\0'), 9u, "\1"s, 0u, 0u, uint16_t{4}, solid.body);
  std::vector<CatiaObject> features{
      {2, "Part"}, {3, "HybridBody", 2, 0, 0, {{"MMAlias", "Rod"}}, {{"_FtrList", {9}}}}, {9, "SolidImported", 3}};
  // Set by position, not by number: index 1 is feature 3 and index 2 is feature 9. A feature
  // inserted earlier would shift them.
  features[1].shown = "\0\x08"s;
  features[2].painted = "\x84\1\xFF\0\0"s;
  return CatiaDocument(
      {{"CATPrtCont", CatiaObjects(features)},
       {"CGMGeom", solid.objects},
       {"CATMFBRP", BytesOf("\x0C\0\0"s, 1u, 1u, uint16_t{2}, 1u, static_cast<uint32_t>(results.size()), results)},
       {"CATCGRCont", CatiaFile({{"SceneGraph/MainDataStream", std::string(200, '\0')}})}});
}

// In release 11 each face and edge has its exact geometry with it.
std::string OlderHalfRod() {
  // Empty numbers are written with the length 0xFFFF instead of 0. The flat side, face 3, uses
  // this, and OlderFreeSide supplies its surface.
  const auto entry = [](char mark, uint32_t number, const std::string& numbers) {
    return BytesOf(std::string(1, mark), number, static_cast<uint16_t>(numbers.empty() ? 0xFFFF : numbers.size()),
                   numbers);
  };
  const auto face = [&](uint32_t number, const std::string& numbers, const std::string& triangles) {
    return entry('\x51', number, numbers) + std::string(41, '\0') + triangles + "\0\x30\4\4\xFF\xFF\0\0\xFF"s;
  };
  const auto plane = [](const std::string& corners) { return "\3\0\0\1\1\4"s + std::string(6, '\0') + corners; };
  // Takes a string as a list of point indexes, but writes the coordinates themselves, unlike the
  // edges of HalfRod, which keep indexes.
  const auto edge = [&](const std::string& numbers, const std::string& points) {
    std::string way;
    for (const char point : points) way += Point(point);
    return entry('\x52', 9, numbers) + static_cast<char>(points.size()) + "\1" + way;
  };
  const auto arc = [&](float z) { return "\x33\x37" + HighFirst(0, 0, z, 10); };
  const std::string line = "\x33\x36", flat = "\x33\x32";

  std::string normals = "\x1E";
  for (int i = 0; i < 10; ++i) {
    const double turn = i % 5 * std::numbers::pi / 4;
    // Two parts of a unit normal, scaled to the greatest int16_t so that 1 still fits. At 45
    // degrees both are 23169, as the cast drops the fraction. The third part would be zero around
    // the rod.
    normals += BytesOf(static_cast<int16_t>(32767 * std::cos(turn)), static_cast<int16_t>(32767 * std::sin(turn)));
  }
  const std::string content =
      BytesOf("\x1E\4\0"s, 5.f, std::string(9, '\0'), "\0\0\0"s, 30u, Points(), "\0"s, normals, "\0\0"s) +
      face(1, flat, plane("\5\0\4\3\2\1"s)) + face(2, flat, plane("\5\5\6\7\x08\x09"s)) +
      face(3, "", plane("\4\4\0\5\x09"s)) +
      face(4, "\x33\x33" + HighFirst(0, 0, 10, 0, 0, 10), "\0\0\1\0\1\0\x0A\5\0\6\1\7\2\x08\3\x09\4"s) +
      "\0\4\4\xFD\xFF\0\0\0\0\0\0\3\0\4"s + edge(arc(0), "\0\1\2\3\4"s) + edge(arc(20), "\5\6\7\x08\x09"s) +
      edge(line, "\4\0"s) + edge(line, "\x09\5"s) + "\2"s + edge(line, "\0\5"s) + edge(line, "\4\x09"s);
  // Negating an unsigned number wraps, giving 2^32 less the size. The 48 covers what stands around
  // the content from \x67 on: 2 bytes of mark, 4 of this number, 38 zeros and 4 more bytes.
  return BytesOf("\x62"s, std::string(34, '\0'), 7u, "\xFF\xFF\1\0\0"s, "\x67\xFF"s,
                 -static_cast<uint32_t>(content.size() + 48), std::string(38, '\0'), "\xFF\xFF\2\0"s, content);
}

// The size counts the content without the 13 bytes before it.
std::string OlderRecord(uint16_t type, uint32_t number, const std::string& content) {
  return BytesOf("\xE5\x0D\3"s, type, static_cast<uint32_t>(content.size()), number, content);
}

// The side once more.
std::string OlderFreeSide() {
  // Knots 0 and 1, both twice: a straight B-spline of degree 1 with two poles.
  const std::string direction = BytesOf(1u, 0., 2u, 0u, 0., 1., 2u, 2u);
  // The poles span the plane y = 0 from x -20 to 20 and z -5 to 25, wider than the side itself.
  // The second record has number 3, like the face without geometry in OlderHalfRod, and refers to
  // surface 0x107 by the bytes \7\1.
  return OlderRecord(0xE7, 0x107,
                     BytesOf("\x80"s, direction, direction, "\0\0"s) +
                         BytesOf<double>(-20, 0, -5, 20, 0, -5, -20, 0, 25, 20, 0, 25)) +
         OlderRecord(0x200, 3, "\x81\x18\7\1"s);
}

// Thousands of faces lie on one surface with thousands of poles.
std::string PartWithSharedSurface() {
  // Anything that copied the surface for each face would handle 20,000 x 20,000 = 400 million
  // poles.
  constexpr uint32_t kPoles = 10'000, kFaces = 20'000;
  std::string knots, times, rows[2], faces, numbers, signs;
  for (uint32_t i = 0; i < kPoles; ++i) {
    knots += BytesOf<double>(i);
    // The remainder is 0 just for the first and last knot, which count twice. That makes 9,998 + 4
    // = 10,002 knots, and less degree 1 and one more, the 10,000 poles of a row.
    times += BytesOf(i % (kPoles - 1) ? 1u : 2u);
    for (const int row : {0, 1}) rows[row] += BytesOf<double>(row, i, 0);
  }
  // Numbers run from 1000 to 20,999 and must fit 16 bits. The braces in uint16_t{kFaces} below
  // stop the build if the count itself no longer does.
  for (uint16_t i = 0; i < kFaces; ++i) {
    const auto number = static_cast<uint16_t>(1000 + i);
    faces += OlderRecord(0x200, number, "\x81\x18\7\1\1\0"s);
    numbers += "\x18" + BytesOf(number);
    signs += "\1\0"s;
  }
  // The records form a chain: the last three end in 0x80 plus the number of the record before, as
  // 0x84 after record 4.
  const std::string body = OlderRecord(0x208, 4, "\x18" + BytesOf(uint16_t{kFaces}) + numbers + "\x80\1\0"s + signs) +
                           OlderRecord(0x201, 5, "\x81\x84") + OlderRecord(0x20D, 6, "\x81\x85") +
                           OlderRecord(0x1F4, 7, "\x81\x86");
  const std::string surface = BytesOf("\x80"s, 1u, 0., 2u, 0u, 0., 1., 2u, 2u, 1u, 0., kPoles, 0u, knots, times);
  return CatiaDocument({{"CGMGeom", OlderRecord(0xE7, 0x107, surface + "\0\0"s + rows[0] + rows[1]) + faces + body},
                        {"CATCGRCont", OlderHalfRod()}});
}

using CatiaExactTest = MadeFilesTest;

// Half of pi x 10² x 20 is 1000 pi. The surface is 100 pi for both ends, 200 pi for the round side
// and 20 x 20 for the flat one. The mesh, with about 2828 instead of 3142, would fail.
void ExpectHalfRod(const BrepModel& item) {
  EXPECT_TRUE(item.solid);
  const MassProperties properties = PropertiesOf(*item.brep);
  EXPECT_NEAR(properties.volume.mass, std::numbers::pi * 1000, 1e-3);
  EXPECT_NEAR(properties.surface.mass, std::numbers::pi * 300 + 400, 1e-3);
}

// Their outline with simple surfaces, or the solid itself.
TEST_F(CatiaExactTest, Bodies) {
  const CatiaSolid solid = CatiaHalfRod(CatiaForm::Packed);
  // In the second part the arcs have the wrong radius of 5, so the right volume has to come from
  // the solid, whose face numbers the outline carries.
  for (const std::string& content : {Part(Geometry()), Part(Geometry(solid.faces, 5), solid)}) {
    const LoadedModel part = Read(Write("rod.CATPart", content));
    ASSERT_EQ(part.status, ReadStatus::Read);
    const auto* const item = As<BrepModel>(&FirstItem(*part.model->roots[0]));
    ASSERT_TRUE(item);
    ExpectHalfRod(*item);
    ASSERT_EQ(item->brep->FaceGraphicsCount(), 1);
    EXPECT_EQ(item->brep->FaceGraphics(0)->style, StyleOf({1, 0, 0}));
  }
}

// They stand before the plane of their view, and lead to the edge where their leader ends. Texts that no annotation uses
// any more stay in the file.
TEST_F(CatiaExactTest, AnnotationsOfEdges) {
  const auto text = [](uint32_t number, const char* words) {
    return CatiaObject{.number = number,
                       .name = "DrwText",
                       .father = 5,
                       .texts = {{"RTFString", words}},
                       .lists = {{"LeaderList", {8}}},
                       .numbers = {{"AnnPositionX", {30}}, {"AnnPositionY", {10}}, {"AnchorPos", {2}}}};
  };
  // Text 6 leads to leader 8 and on to position 9. Text 7 is listed too, but no feature of the
  // part links to it, so one markup is expected.
  const std::string texts = CatiaObjects(
      {{.number = 3, .name = "View"},
       {.number = 4, .name = "SketchSupport", .father = 3, .numbers = {{"DataBloc", {1, 0, 0, 0, 1, 0, 0, 0, 0}}}},
       {.number = 5, .name = "DrwDressUp", .father = 3, .lists = {{"DrwTextList", {6, 7}}}},
       text(6, "R10"),
       text(7, "deleted"),
       {.number = 8,
        .name = "DrwLeader",
        .father = 6,
        .lists = {{"PointAssoc", {9}}},
        .numbers = {{"XList", {0}}, {"YList", {10}}}},
       {.number = 9, .name = "DrwAssociativePosition", .father = 8, .links = {{"PositionnalReference", 40}}}});
  const std::string features =
      CatiaObjects({{2, "Part"}, {.number = 30, .name = "Text.1", .father = 2, .links = {{"", 6}}, .distance = 20}},
                   ObjectForm::Plain);
  const std::string displayed =
      CatiaFile({{"SceneGraph/MainDataStream", HalfRod()}, {"SceneGraph/SurfacicReps", Geometry()}});
  const LoadedModel loaded = Read(Write(
      "noted.CATPart", CatiaDocument({{"CATPrtCont", features}, {"CATDrwCont", texts}, {"CATCGRCont", displayed}})));
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  const std::vector<const Markup*> markups = MarkupsOf(loaded.model->roots[0]->part->annotations);
  ASSERT_EQ(markups.size(), 1u);
  EXPECT_EQ(markups[0]->name(), "R10");
  const std::vector<double>& drawn = markups[0]->tessellation->coordinates;
  // The text stands at (30, 10) and its leader ends at (0, 10); the distance of 20 gives the third
  // coordinate. (0, 10, 20) lies on the upper arc, hence the linked edge.
  EXPECT_THAT(std::vector(drawn.begin(), drawn.begin() + 6), testing::ElementsAre(30, 10, 20, 0, 10, 20));
  ASSERT_EQ(markups[0]->linked_items.size(), 1u);
  const auto* const edge = As<ReferenceOnTopology>(markups[0]->linked_items[0]->target());
  ASSERT_TRUE(edge && edge->item_kind == Kind::Edge);
}

TEST_F(CatiaExactTest, OpenBodies) {
  // The skin has the full area of the rod, so what sets it apart from a solid is the flag and not
  // a missing face.
  const CatiaSolid skin = CatiaHalfRod(CatiaForm::Numbered, true);
  const LoadedModel part = Read(Write("rod.CATPart", Part(Geometry(skin.faces, 5), skin)));
  ASSERT_EQ(part.status, ReadStatus::Read);
  const auto* const item = As<BrepModel>(&FirstItem(*part.model->roots[0]));
  ASSERT_TRUE(item);
  EXPECT_FALSE(item->solid);
  EXPECT_NEAR(PropertiesOf(*item->brep).surface.mass, std::numbers::pi * 300 + 400, 1e-3);
}

TEST_F(CatiaExactTest, HiddenSolids) {
  for (const CatiaForm form : {CatiaForm::Older, CatiaForm::Numbered, CatiaForm::Plain, CatiaForm::Packed}) {
    SCOPED_TRACE(static_cast<int>(form));
    const std::string path = Write("rod.CATPart", HiddenPart(CatiaHalfRod(form)));
    // The same file is read twice, and the option must be set before each reading: first the body
    // is left out, then it is loaded but still marked as not shown.
    options_.read_hidden = false;
    const LoadedModel without = Read(path);
    ASSERT_EQ(without.status, ReadStatus::Read);
    EXPECT_TRUE(without.model->roots[0]->part->items.empty());
    options_.read_hidden = true;
    const LoadedModel part = Read(path);
    ASSERT_EQ(part.status, ReadStatus::Read);
    ASSERT_EQ(part.model->roots[0]->part->items.size(), 1);
    const auto* const item = As<BrepModel>(&FirstItem(*part.model->roots[0]));
    ASSERT_TRUE(item);
    EXPECT_EQ(item->name(), "Rod");
    EXPECT_FALSE(item->graphics()->behaviour & GraphicsBehaviourShow);
    EXPECT_EQ(ColorOf(*item), (Color{1, 0, 0}));
    ExpectHalfRod(*item);
  }
}

TEST_F(CatiaExactTest, OlderBodies) {
  const LoadedModel part =
      Read(Write("rod.CATPart", CatiaDocument({{"CGMGeom", OlderFreeSide()}, {"CATCGRCont", OlderHalfRod()}})));
  ASSERT_EQ(part.status, ReadStatus::Read);
  // The free side has to complete the body from the mesh, not to appear as a second item.
  EXPECT_EQ(part.model->roots[0]->part->items.size(), 1);
  const auto* const item = As<BrepModel>(&FirstItem(*part.model->roots[0]));
  ASSERT_TRUE(item);
  ExpectHalfRod(*item);
  EXPECT_EQ(item->graphics()->style, StyleOf({1, 0, 0}));
}

// What is told badly leaves the mesh.
TEST_F(CatiaExactTest, DamagedBodies) {
  const std::string sound = Geometry();
  std::string nonsense = sound;
  // Keeps the 14 bytes before the first face. A 16-bit length then reads 0x3333 = 13,107, far
  // beyond the 332 bytes there are.
  std::ranges::fill(nonsense.begin() + 14, nonsense.end(), '\x33');
  // The faces end at byte 234, so a cut at 250 falls within the first arc. The last case is well
  // formed, but its arcs do not fit the rest.
  for (const std::string& geometry : {""s, sound.substr(0, 250), nonsense, Geometry({1, 2, 3, 4}, 5)}) {
    const LoadedModel part = Read(Write("rod.CATPart", Part(geometry)));
    ASSERT_EQ(part.status, ReadStatus::Read);
    EXPECT_TRUE(As<PolyBrepModel>(&FirstItem(*part.model->roots[0])));
  }
}

}  // namespace

// These two stand outside the unnamed namespace so that other sources can link to them.
std::string CatiaHiddenPart() { return HiddenPart(CatiaHalfRod(CatiaForm::Packed)); }
std::string CatiaPartWithSharedSurface() { return PartWithSharedSurface(); }

}  // namespace kvn::kernel

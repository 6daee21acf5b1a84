// Parts of CATIA V5.
#include "kernel/formats/catia/catia.h"
#include "base/report.h"
#include "kernel/formats/catia_objects.h"
#include "kernel/formats/made_files.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/flat_drawing.h"
#include "kernel/markup/text.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/walk/view_changes.h"

namespace kvn::kernel {

using std::string_literals::operator""s;

namespace {

using CatiaTest = MadeFilesTest;

// A box of 10 mm. One of its sides is as if it were bent. With a texture it has a coarser mesh as well.
std::string CatiaBox(bool is_packed, bool has_texture = false) {
  // The question marks only fill the place of values; no test here looks at them, but the reader
  // has to step over exactly as many bytes to find what follows.
  const std::string texture = has_texture ? "\1\0\1\2"s + std::string(9 * 8, '?') : "\0\0\0"s;
  const std::string directions(has_texture ? 9 * 24 : 0, '?');
  const std::string coarser =
      has_texture ? "\1\1\x4A\1\4"s + std::string(12, '?') + "\4\0\1\2\3"s + std::string(12, '?') : "\0"s;
  // Both describe the same nine points. Written out they take 27 numbers; the packed way has 14,
  // as many as its last head byte, 0x0E, tells. The ninth point repeats the eighth, (10, 10, 10),
  // and serves the bent side alone.
  const std::string coordinates =
      is_packed ? BytesOf("\0\xB8\xB8\1\x0E"s, BytesOf<float>(0, 0, 0, 10, 10, 0, 10, 10, 0, 0, 10, 10, 0, 10))
                : "\1"s + BytesOf<float>(0, 0, 0, 0, 0, 10, 0, 10, 0, 0, 10, 10, 10, 0, 0, 10, 0, 10, 10, 10, 0, 10, 10,
                                         10, 10, 10, 10);
  // Along y, but for the third.
  const std::string normals = "\2"s + BytesOf<int16_t>(19660, 0) + "\x88\x82\x88\x88\x08"s;
  // Flat sides carry one normal in their own record; the bent side below has none there and
  // depends on the normals of its points.
  const auto plane = [](const std::string& head, float x, float y, float z, const std::string& corners) {
    return BytesOf(head, x, y, z, corners);
  };
  // Corners come in three ways. Kind 0x4A lists a strip: 0, 1, 2, 3 gives the triangles 0 1 2 and
  // 1 2 3. Kind 0x4C goes around the side: 4, 6, 7, 5. Kind 0x49 has separate triangles: 0 4 5 and
  // 0 5 1.
  const std::string faces =
      "\6"s + plane("\1\x4A\1\xFF\4\0\0\0"s, -1, 0, 0, "\4\0\1\2\3"s) +
      plane("\1\x4C\1\xFF\4\0\0\0"s, 1, 0, 0, "\4\4\6\7\5"s) +
      plane("\1\x49\2\xFF\6\0\0\0"s, 0, -1, 0, "\0\4\5\0\5\1"s) + "\1\x42\1\xFF\4\0\0\0\4\2\3\6\x08"s +
      plane("\1\x4A\1\xFF\4\0\0\0"s, 0, 0, -1, "\4\0\2\4\6"s) + plane("\1\x4A\1\xFF\4\0\0\0"s, 0, 0, 1, "\4\1\5\3\7"s);
  // From alpha to red; the last four have none.
  std::string colors = "\x30\4\4\xFF\xFF\0\0\xFF\xB0\4\4\xFF\x7F\xFF\0\0"s;
  // These have 0xFD where the two coloured ones have 0xFF; Meshes expects no style for them.
  for (int i = 0; i < 4; ++i) colors += "\x30\4\4\xFD\xFF\0\0\0"s;
  const std::string content = BytesOf(std::string(31, '\0'), 7u, "\xFF\xFF\2\0\1\x09\x09"s, texture, coordinates,
                                      normals, directions, 0.2f, coarser, "\4\2\n"s, faces, colors);
  // The size counts the content alone, without the two bytes before it and its own four.
  return BytesOf("\x95\xFF"s, static_cast<uint32_t>(content.size()), content);
}

// What shows a feature: the next mesh does.
std::string Shown(uint32_t feature) {
  // It precedes the mesh it belongs to, and so has to be repeated before each further mesh that is
  // to have a feature.
  return BytesOf("\x62\0"s, std::string(30, '\0'), feature, "\xFF\3\1\0\0\xFF\1\0\0\0\0"s);
}

// A part with a body called "Cover", whose feature has the number 9.
std::string CatiaFeatures() {
  const auto record = [](char kind, const std::string& content) {
    // Unlike the size of a mesh, this one includes the head: the bar, the kind and four bytes for
    // the size make 6.
    return BytesOf('|', kind, static_cast<uint32_t>(content.size() + 6), content);
  };
  const auto object = [&](char name, uint32_t number, const std::string& properties) {
    return record(5,
                  BytesOf('\0', record(6, BytesOf("\0\0\x34"s, name, '\xEA', number)), record(7, properties + "\xFE")));
  };
  // One for each object, in the order of the objects, as 0x81 plus the father's number: none for
  // 2, then 2 for 3, and 3 for 9. This puts feature 9 into the body 3.
  const auto father = [&](char number) { return record(9, BytesOf("\x12\x81"s, number, record(10, "\xFE"))); };
  // The byte before each text is its length plus one, so "Cover" has 6. A new text needs its own
  // byte adjusted.
  const std::string texts = "\x85\5Part\x0BHybridBody\x08MMAlias\6Cover";
  return "OSMX" + std::string(0x6C, '\0') +
         record(4,
                object('\x34', 2, "") + object('\x35', 3, "\x36\x81\xE8\xC0\x12\x37\x37\xFE") + object('\x34', 9, "")) +
         record(8, father('\x81') + father('\x83') + father('\x84')) + record(2, texts);
}

std::string Part(const std::string& scene) {
  const std::string properties =
      "LastSaveVersion\x0E\0\0\0\x3F\0\0\0"s
      "<Version>5/<Version><Release>21/<Release><ServicePack>2/<ServicePack>"
      "\x10\0OMBDocument_0001\3\0\0\0"s +
      BytesOf(1'700'000'000u);
  return CatiaDocument(
      {{"CATPrtCont", CatiaFeatures()}, {"CATCGRCont", CatiaFile({{"SceneGraph/MainDataStream", scene}})}},
      {{"CATIA1/\3CATPropertySets", properties}, {"CATIA1/\5CATPreview", "\0\0\0\0a picture"s}});
}

}  // namespace

// Outside the unnamed namespace, unlike the helpers it calls, so that other test files can link to
// it.
std::string CatiaPart() { return Part(CatiaBox(true)); }

namespace {

TEST_F(CatiaTest, Meshes) {
  // Packed points, points written out, and a texture with a second, coarser mesh: the expectations
  // are the same for all, so neither the packing nor the coarser mesh may show.
  for (const std::string& box : {CatiaBox(true), CatiaBox(false), CatiaBox(true, true)}) {
    // A byte before and after the mesh, so that the reader can't count on the scene consisting of
    // nothing else.
    const LoadedModel part = Read(Write("box.CATPart", Part("\xA3" + box + "\0"s)));
    ASSERT_EQ(part.status, ReadStatus::Read);
    EXPECT_THAT(Seen(part), testing::ElementsAre("5 5 5 r5"));
    auto& item = FirstItem(*part.model->roots[0]);
    // One corner of the box exists as two points, 7 and 8, so the sides join only if equal places
    // count as one.
    EXPECT_TRUE(As<PolyBrepModel>(&item)->closed);
    const auto& mesh = *As<Tessellation3D>(item.tessellation());
    std::vector<std::vector<uint16_t>> styles;
    std::vector<double> facing;  // the least for each face
    for (const TessellationFace& face : mesh.faces) {
      styles.push_back(face.styles);
      // Greater than the product of two unit vectors can be, so a face without triangles would
      // stay at 2 and fail below.
      double& least = facing.emplace_back(2);
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        for (const Corner& corner : triangle.corners)
          least = std::min(least, Dot(FacetNormal(mesh, triangle), NormalOf(mesh, triangle, corner)));
      });
    }
    // The fourth side has one tilted normal: 19660 of 32767 is 0.6 sideways, which leaves 0.8
    // along y. The other sides are exactly flat.
    EXPECT_THAT(facing, testing::Pointwise(testing::DoubleNear(1e-4), {1., 1., 1., 0.8, 1., 1.}));
    using Styles = std::vector<uint16_t>;
    // The second colour has an alpha of 0x7F, which is 127.
    EXPECT_THAT(styles, testing::ElementsAre(Styles{StyleOf({1, 0, 0})}, Styles{StyleOf({0, 0, 1}, 127 / 255.f)},
                                             Styles{}, Styles{}, Styles{}, Styles{}));
  }
}

TEST_F(CatiaTest, BodiesHaveTheNamesThatDesignersGave) {
  // Feature 9 belongs to the body "Cover", while CatiaFeatures has no object 8. The second mesh
  // must then get an empty name, not that of the mesh before it.
  const LoadedModel part = Read(Write("box.CATPart", Part(Shown(9) + CatiaBox(true) + Shown(8) + CatiaBox(true))));
  ASSERT_EQ(part.status, ReadStatus::Read);
  const auto& items = part.model->roots[0]->part->items;
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(items[0]->name(), "Cover");
  EXPECT_EQ(items[1]->name(), "");
}

TEST_F(CatiaTest, MaterialsGoBeforeColors) {
  // Given to object 3, the body, and not to feature 9 that is shown, so it has to be handed down.
  // The colour (1, 0.5, 0) times 0.5 gives (0.5, 0.25, 0), and an opacity of 0.25 leaves a
  // transparency of 0.75 * 255, cut to 191.
  const std::string material = BytesOf("\x62\0"s, std::string(30, '\0'), 3u, "\xFF\3\1\1\1\0\1"s,
                                       BytesOf<float>(0, 0, 0, 1, 0.5, 0, 0, 0, 0, 0, 0, 0.5, 0, 0.25, 0));
  // One point is yellow, the other red.
  const std::string picture = "\1\1\1\xFF\0\1\xDA\xFA\3\2\1\6"s + std::string(10, '\0') + "\xFF\xFF\0\xFF\0\0"s;
  // With the picture the colour is also multiplied by the mean of its points. Yellow and red have
  // a mean green of 0.5, so 0.25 becomes 0.125, while red stays at 0.5.
  for (const auto& [content, green] : {std::pair(material, 0.25f), std::pair(material + picture, 0.125f)}) {
    const LoadedModel part = Read(Write("made.CATPart", Part(content + Shown(9) + CatiaBox(true))));
    ASSERT_EQ(part.status, ReadStatus::Read);
    auto& item = FirstItem(*part.model->roots[0]);
    const Style& style = *Tables().StyleAt(item.graphics()->style);
    const Color color = ColorOf(style).value();
    EXPECT_THAT((std::array{color.red, color.green, color.blue}),
                testing::Pointwise(testing::FloatNear(1e-4f), {0.5f, green, 0.f}));
    EXPECT_EQ(style.transparency, 191);
    // The box brings red and blue faces of its own; the material has to win over them.
    for (const TessellationFace& face : As<Tessellation3D>(item.tessellation())->faces)
      EXPECT_TRUE(face.styles.empty());
  }
}

// Their ends and points on the way are listed before them.
TEST_F(CatiaTest, Curves) {
  const std::string look(8, '\0'), end = BytesOf("\5\5\1"s, BytesOf<float>(0, 0, 0)),
                                   between = BytesOf("\5\x08\1"s, BytesOf<float>(3, 0, 0));
  // Three entries: a single end, two points on the way, and the curve itself with its two points.
  // Only the last may reach the wire, so the x of 3 must not appear among the coordinates.
  const std::string lists = "\1\3\1"s + end + look + "\1\4\2"s + between + between + look + "\2\x08\1\3\2\1"s +
                            BytesOf<float>(0, 0, 0, 9, 0, 0) + look;
  const std::string content = BytesOf(std::string(31, '\0'), 7u, "\xFF\xFF\2\0\0"s, 0.2f, "\0\3"s, lists);
  const std::string curves = BytesOf("\x95\xFF"s, static_cast<uint32_t>(content.size()), content);
  const LoadedModel part = Read(Write("spring.CATPart", Part(Shown(9) + curves)));
  ASSERT_EQ(part.status, ReadStatus::Read);
  const auto& wire = *As<TessellationWire>(FirstItem(*part.model->roots[0]).tessellation());
  EXPECT_THAT(wire.coordinates, testing::ElementsAre(0, 0, 0, 9, 0, 0));
}

TEST_F(CatiaTest, ImportedMeshes) {
  // Twelve corners (0x0C) make the four triangles of a tetrahedron. Each of its edges is used once
  // in either direction, which is why the model counts as closed.
  const std::string corners = "\x41\4\x0C\0\2\1\0\1\3\0\3\2\1\2\3"s,
                    points = BytesOf("\4\0\0\0\0\1"s, BytesOf<float>(0, 0, 0, 6, 0, 0, 0, 6, 0, 0, 0, 6)),
                    look = "\x20\4\4\xFF\xFF\0\0\xFF"s;
  const std::string content = BytesOf(std::string(31, '\0'), 0u, "\xFF\xFF\0\0\1\x50"s, std::string(46, '\0'), corners,
                                      '\1', points, '\1', look);
  // Here the size is stored as a negative number and includes the six bytes of the head, unlike in
  // CatiaBox. Negating an unsigned value wraps around, which gives just these bytes.
  const std::string mesh = BytesOf("\x64\xFF"s, -static_cast<uint32_t>(content.size() + 6), content);
  const LoadedModel part = Read(Write("propeller.CATPart", Part(Shown(9) + mesh)));
  ASSERT_EQ(part.status, ReadStatus::Read);
  auto& item = FirstItem(*part.model->roots[0]);
  EXPECT_EQ(item.name(), "Cover");
  EXPECT_EQ(item.graphics()->style, StyleOf({1, 0, 0}));
  EXPECT_TRUE(As<PolyBrepModel>(&item)->closed);
}

// Texts lie in the plane of their view.
TEST_F(CatiaTest, NotesOfDesigners) {
  // Static, because the lambda below captures nothing and can still reach it.
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  const std::string text = "{{\\fonttbl{\\f1 Arial;}}{\\ql\\fs5000\\f1 Monté collé\\par}{\\ql\\fs5000 Ø14}}";
  // The view's plane has the axes y and z and its origin at x = 5, so a place (a, b) in it is (5,
  // a, b) in space. The text and the dimension hang below the view through object 5.
  const std::string notes = CatiaObjects(
      {{.number = 3, .name = "View"},
       {.number = 4, .name = "SketchSupport", .father = 3, .numbers = {{"DataBloc", {0, 1, 0, 0, 0, 1, 5, 0, 0}}}},
       {.number = 5, .name = "DrwDressUp", .father = 3, .lists = {{"DrwTextList", {6}}}},
       {.number = 6,
        .name = "DrwText",
        .father = 5,
        .texts = {{"RTFString", text}},
        .lists = {{"LeaderList", {7}}},
        .numbers = {{"AnnPositionX", {20}}, {"AnnPositionY", {30}}}},
       {.number = 7, .name = "DrwLeader", .father = 6, .numbers = {{"XList", {2}}, {"YList", {3}}}},
       {.number = 8, .name = "DrwDimension", .father = 5}});
  const std::string scene = CatiaFile({{"SceneGraph/MainDataStream", CatiaBox(true)}});
  // The third row of the matrix, (0.8, 0.6, 0), is the direction from which the second view is
  // expected to look.
  const std::string camera =
      CatiaObjects({{.number = 2,
                     .name = "* Document Default Camera",
                     .numbers = {{"matrix", {-0.6, 0.8, 0, 0, 0, 1, 0.8, 0.6, 0, 99, 99, 99}}}}});
  const LoadedModel part = Read(Write("box.CATPart", CatiaDocument({{"CATPrtCont", CatiaFeatures()},
                                                                    {"CATDrwCont", notes},
                                                                    {"CATCGRCont", scene},
                                                                    {"CameraStartupContainer", camera}})));
  const LoadedModel product = Read(Write("pair.CATProduct", CatiaProduct()));
  // Done before the first ASSERT, as a failing one leaves the test at once and the sink would
  // remain for the tests after it.
  SetReportSink(nullptr);
  ASSERT_EQ(part.status, ReadStatus::Read);
  const std::vector<const Markup*> markups = MarkupsOf(part.model->roots[0]->part->annotations);
  ASSERT_EQ(markups.size(), 1u);
  EXPECT_THAT(As<TextMarkup>(markups[0])->texts, testing::ElementsAre("Monté collé", "Ø14"));
  const auto drawn = ItemsOf(*markups[0]->tessellation);
  ASSERT_TRUE(drawn);
  // The leader is recognized as the only kind of item looked for here, one with two points: it
  // goes from the text to its tip at (2, 3) in the view.
  const auto line = std::ranges::find(*drawn, 2u, [](const DrawnItem& item) { return item.points.size(); });
  ASSERT_NE(line, drawn->end());
  EXPECT_EQ(line->points[0], (Vec3{5, 20, 17}));  // the lower left corner of both lines
  EXPECT_EQ(line->points[1], (Vec3{5, 2, 3}));
  EXPECT_THAT(said, testing::HasSubstr("Annotations that can't be read: 1"));

  const auto& views = part.model->roots[0]->part->views;
  ASSERT_EQ(views.size(), 2u);
  const auto from = [](const View& view) {
    const Camera& camera = *view.scene_display_parameters->camera;
    // Only the direction matters; how far away the camera stands is not checked.
    return Normalized(camera.location - camera.look_at);
  };
  EXPECT_TRUE(views[0]->is_annotation_view);
  EXPECT_EQ(views[0]->plane->frame().placement.origin, (Vec3{5, 0, 0}));
  // Seen from +x with z upwards, y points to the right, so texts along y read forwards.
  EXPECT_LT(Distance(from(*views[0]), {1, 0, 0}), 1e-9) << "where texts aren't mirrored";
  EXPECT_TRUE(views[1]->is_default_view) << "it opens as it was last seen";
  EXPECT_LT(Distance(from(*views[1]), {0.8, 0.6, 0}), 1e-9);
  for (const Ref<View>& view : views) EXPECT_EQ(view->annotations, part.model->roots[0]->part->annotations);
  const std::vector<PlacedView> of_components = ViewsOf(*product.model);
  EXPECT_EQ(of_components.size(), 2u) << "one at each place";
  // A part's default view is meant for the part alone and must not become the one with which the
  // whole product opens.
  for (const PlacedView& placed : of_components) EXPECT_FALSE(placed.view.is_default_view);
}

// The picture on the screen alone, a part that shows nothing, and one that was saved without its picture.
TEST_F(CatiaTest, CgrFilesAndPartsWithoutMeshes) {
  const std::string scene = CatiaFile({{"SceneGraph/MainDataStream", CatiaBox(true)}});
  EXPECT_THAT(Seen(Read(Write("box.cgr", scene))), testing::ElementsAre("5 5 5 r5"));
  const LoadedModel sketch = Read(Write("sketch.CATPart", Part(Shown(9))));
  ASSERT_EQ(sketch.status, ReadStatus::Read);
  // A scene that tells of a feature but has no mesh is read as an empty part; an entirely empty
  // scene, as below, gives no model.
  EXPECT_TRUE(sketch.model->roots[0]->part->items.empty());
  EXPECT_EQ(Read(Write("unseen.CATPart", Part(""))).status, ReadStatus::NoModel);
  EXPECT_EQ(Read(Write("sheet.CATDrawing", CatiaDocument({{"CATDrwCont", ""}}))).status, ReadStatus::NoReader);
}

// Nobody has seen how corners are stored beyond 65,535 points. If not as expected, nothing is shown.
TEST_F(CatiaTest, CornersOfUnknownSize) {
  // One more than two bytes can count, although the last index, 65,535, would still fit.
  constexpr uint32_t kPoints = 0x10000;
  std::string points;
  // A grid of 256 by 256, so that the points 0, 1 and 256 are neighbours and make a proper
  // triangle.
  for (uint32_t i = 0; i < kPoints; ++i) points += BytesOf<float>(i % 256, i / 256, 0);
  const auto part = [&](const std::string& corners) {
    const std::string faces = BytesOf("\1\1\x49\1\3"s, 0.f, 0.f, 1.f, corners, "\x30\4\4\xFD\xFF\0\0\0"s);
    const std::string content = BytesOf(std::string(31, '\0'), 7u, "\xFF\xFF\2\0\1\xFF"s, kPoints, "\0\0\0\0\1"s,
                                        points, 0.2f, "\0\4\2\n"s, faces);
    return Read(Write("many.CATPart", Part(BytesOf("\x95\xFF"s, static_cast<uint32_t>(content.size()), content))));
  };
  // The same triangle 0, 1, 256 each time. Three bytes for a corner with the highest first are
  // accepted; four bytes are refused, both with the highest and with the lowest first.
  EXPECT_EQ(part("\0\0\0\0\0\1\0\1\0"s).status, ReadStatus::Read);
  EXPECT_EQ(part("\0\0\0\0\0\0\0\1\0\0\1\0"s).status, ReadStatus::CannotRead);
  EXPECT_EQ(part("\0\0\0\0\1\0\0\0\0\1\0\0"s).status, ReadStatus::CannotRead);
}

TEST_F(CatiaTest, TellWhoWroteThem) {
  const Source source = Source::File(Write("box.CATPart", CatiaPart()));
  // Comes from the properties next to the model, where version, release and service pack are told
  // one by one.
  const FileInformation information = DescribeCatia(source);
  EXPECT_EQ(information.program, "CATIA V5R21 SP2");
  EXPECT_EQ(information.version, "V5R21");
  EXPECT_EQ(information.time, "2023-11-14T22:13:20");
  EXPECT_EQ(CatiaPicture(source), "a picture");
}

}  // namespace
}  // namespace kvn::kernel

/*
 * Checks the reading of JT from small pieces up to a whole file. Packets given as hexadecimal
 * digits go through ReadIntegers, tolerance frames go from texts to rows and back, and small
 * meshes are turned to look outwards. For a whole model, Block appends raw numbers and texts, Tube
 * and Notes use it for an exact body and its annotations, and File joins both with a graph of
 * three nodes into bytes that Load takes from memory. The numbers, names and offsets within those
 * bytes have to agree, or the parts aren't found.
 */
#include <numbers>

#include "kernel/formats/jt/mesh_sides.h"
#include "kernel/formats/jt/numbered_pieces.h"
#include "kernel/formats/jt/packets.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/view.h"
#include "kernel/tessellation/triangles.h"
#include "models.h"

namespace kvn::kernel {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

// Two digits make one byte, so "1f" becomes 31; a last digit without a partner is dropped.
std::string FromHex(std::string_view hex) {
  std::string bytes;
  for (size_t i = 0; i + 1 < hex.size(); i += 2)
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  return bytes;
}

TEST(Jt, UnpacksIntegersOfAllCoders) {
  struct Case {
    const char* coder;
    int version;
    const char* packet;
    std::vector<int32_t> values;
  };
  // 7 stands here five times, 20 twice and 99 once. Four packets of different coders and versions
  // hold this same list.
  const std::vector<int32_t> repeated{7, 7, 20, 7, 99, 7, 20, 7};
  const Case cases[] = {
      {"widths that change", 8, "012d0000000600000002000000963c63e30000c841", {3, -4, -4, 300, 0, 1}},
      {"Huffman", 8,
       "02010000000318620100000000085070610a00040001000000010e000000010000000100000000008cf90b0000000800000001000000000"
       "080"
       "26",
       repeated},
      {"arithmetic", 8,
       "03010000000318620100000000085070610a00040001000000010e000000010000000100000000008cf91b0000000800000001000000000"
       "000"
       "4d",
       repeated},
      {"one width", 9, "0400000001250000008448310c00000078", {10, 12, 11, 17}},
      {"widths that change", 9, "04000000014900000002000080b04204c8000000b2", {5, 5, 6, 105}},
      {"arithmetic", 9, "08000000031b0000000000004d000318620000000002141c308500040001000000011d000000181b4310",
       repeated},
      {"chopped", 9, "030000000404e80300000803000000011d0000004046280a030000000120000000148c280a", {1018, 1052, 1022}},
      {"one width", 10, "030000000122000000b202246a00000080", {-3, 40, 7}},
      {"arithmetic", 10, "08000000031b0000000000004d00031840000000005070429040000100000001150000000060871d", repeated},
      {"recent", 10, "05000000050200000001170000000002134405000000011500000000304178", {8, 9, 8, 8, 9}}};
  for (const Case& expected : cases) {
    const std::string packet = FromHex(expected.packet);
    const jt::Layout layout{expected.version};
    Allowance allowance(packet.size());
    jt::Bytes in(packet, layout, allowance);
    EXPECT_THAT(jt::ReadIntegers(in), ElementsAreArray(expected.values)) << expected.coder << expected.version;
    // Packets follow one another in a file, so a reader that stops a byte early would spoil the
    // next one.
    EXPECT_EQ(in.left(), 0) << expected.coder << expected.version;
  }
}

TEST(Jt, TellsTolerancesFromTheTextsOfTheirFrames) {
  // One flat list makes two rows, because ⟂ is a second characteristic. A modifier belongs to what
  // stands before it: Ⓜ to the value 0.05, Ⓛ to the datum A. The comma counts as a decimal point.
  const Ref<FeatureControlFrame> frame = FrameOf({"⌖", "⌀", "0,05", "Ⓜ", "A", "Ⓛ", "B", "⟂", "0.1", "C"});
  ASSERT_EQ(frame->rows.size(), 2);
  const DrawingRow &position = *frame->rows[0]->Semantic(), &angle = *frame->rows[1]->Semantic();
  EXPECT_EQ(position.characteristic, GeometricCharacteristic::Position);
  EXPECT_EQ(position.value->zone_shape, ZoneShape::Diameter);
  EXPECT_EQ(position.value->value, NumberOrText(0.05));
  EXPECT_EQ(position.value->modifier, ToleranceModifier::MaximumMaterial);
  EXPECT_EQ(position.primary->modifier, ToleranceModifier::LeastMaterial);
  EXPECT_EQ(position.secondary->label, "B");
  EXPECT_EQ(angle.characteristic, GeometricCharacteristic::Perpendicularity);
  EXPECT_EQ(angle.primary->label, "C");
  EXPECT_FALSE(FrameOf({"0.1", "A"}));
  EXPECT_EQ(std::get<double>(FrameOf({"⌖", ".016"})->rows[0]->Semantic()->value->value),
            0.016);  // as inches are written
}

TEST(Jt, WritesFramesAsTheyAreRead) {
  // A row whose text was cleared has to be written from its meaning alone. The pointers in rows
  // belong to frame, which must live until FrameTexts is done.
  const auto written = [](const std::vector<std::string>& texts, bool has_text) {
    const Ref<FeatureControlFrame> frame = FrameOf(texts);
    std::vector<const DrawingRow*> rows;
    for (const auto& row : frame->rows) {
      if (!has_text) As<DrawingRow>(row.get())->text.clear();
      rows.push_back(row->Semantic());
    }
    return FrameTexts(rows);
  };
  for (const std::vector<std::string>& texts :
       std::vector<std::vector<std::string>>{{"⌖", "⌀", "0.5", "Ⓜ", "Ⓟ", "30", "A", "B-C", "Ⓛ", "D", "Ⓜ", "-E"},
                                             {"⌓", "2.5", "Ⓤ", "0.5", "Ⓕ", "<ST>", "A"},
                                             {"⏤", "S", "⌀", "0", "Ⓜ", "0.1", "MAX"},
                                             {"⏥", "0.1/25x20", "Ⓣ", "⏥", "R", "0.3/100"}})
    for (const bool has_text : {false, true}) EXPECT_EQ(written(texts, has_text), texts);
  const std::vector<std::string> inches{"⌖", ".050", "Ⓔ", "A"};
  EXPECT_EQ(written(inches, true), inches);
  EXPECT_THAT(written(inches, false), ElementsAre("⌖", "0.05", "A"));
}

// A box whose faces look as they like, and a sheet.
TEST(Jt, FacesOfMeshesLookOutOfTheirBody) {
  const auto face = [](std::vector<double> corners, std::vector<uint32_t> indexes) {
    SceneMesh mesh;
    mesh.points = std::move(corners), mesh.indexes = std::move(indexes);
    return mesh;
  };
  // Adds the signed volumes of the tetrahedra between the origin and the triangles, which gives
  // the body's volume if the triangles look outwards.
  const auto volume = [](const std::vector<SceneMesh>& faces) {
    double sum = 0;
    for (const SceneMesh& mesh : faces)
      for (size_t i = 0; i < mesh.indexes.size(); i += 3)
        sum +=
            Dot(mesh.Point(mesh.indexes[i]), Cross(mesh.Point(mesh.indexes[i + 1]), mesh.Point(mesh.indexes[i + 2]))) /
            6;
    return sum;
  };
  // Three legs of length 3 leave the corner (5, 5, 5), so the volume is 27 / 6 = 4.5. Away from
  // the origin a single wrong face shows: the bottom adds -7.5 when it looks out, and turned round
  // it would make the sum 19.5.
  const std::vector<double> base{5, 5, 5, 8, 5, 5, 5, 8, 5}, sides{5, 5, 5, 8, 5, 5, 5, 8, 5, 5, 5, 8};
  for (const auto& bottom : {std::vector<uint32_t>{0, 2, 1}, {0, 1, 2}})
    for (const auto& others : {std::vector<uint32_t>{0, 1, 3, 1, 2, 3, 2, 0, 3}, {1, 0, 3, 2, 1, 3, 0, 2, 3}}) {
      std::vector<SceneMesh> faces{face(base, bottom), face(sides, others)};
      jt::LetFacesLookOut(faces);
      EXPECT_NEAR(volume(faces), 27. / 6, 1e-9);
    }
  std::vector<SceneMesh> sheet{face(base, {0, 2, 1})};
  jt::LetFacesLookOut(sheet);
  EXPECT_THAT(sheet[0].indexes, ElementsAre(0, 2, 1));
}

// Puts a file of version 8.1 together, with lists that aren't packed.
class Block {
 public:
  // The type of an argument decides its bytes: 0 takes four, int16_t{0} two, '\0' one, 0.f four
  // and 0.0 eight. A literal of another type therefore shifts whatever follows it.
  template <class... T>
  Block& Add(T... numbers) {
    (bytes_.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
    return *this;
  }
  Block& Add(const Block& other) { return bytes_ += other.bytes_, *this; }
  // Counts characters, not bytes, and spends two bytes on each: "BREP" takes 4 + 8 = 12.
  Block& Text(std::string_view text) {
    Add(static_cast<int32_t>(text.size()));
    for (const char c : text) Add(static_cast<char16_t>(c));
    return *this;
  }
  Block& Words(std::string_view text) { return Add(static_cast<int32_t>(text.size())), bytes_ += text, *this; }
  // The length counts words of four bytes, not values: three doubles are written as 6. An empty
  // list still has its zero byte and length.
  template <class T>
  Block& List(std::initializer_list<T> values) {
    Add('\0', static_cast<int32_t>(values.size() * sizeof(T) / 4));
    for (const T value : values) Add(value);
    return *this;
  }
  Block& Name(uint32_t first) { return Add(first, 0, 0, 0); }
  // An element, whose content this is.
  Block As(uint32_t type) const {
    // The length leaves out its own four bytes but counts the name of 16 and the byte after it,
    // hence 17.
    return Block().Add(static_cast<int32_t>(17 + bytes_.size())).Name(type).Add('\0').Add(*this);
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
};
// Ends a list of elements. Its length of 16 covers just the name, as no byte or content follows.
const Block kEnd = Block().Add(16).Name(0xffffffff);

// A quarter of a tube: radius 10, height 40.
Block Tube() {
  // A quarter of a circle is exact as a rational curve of degree 2 if its middle point has the
  // weight cos 45°, which is this number.
  const double half = std::sqrt(0.5);
  Block brep;
  brep.Add(4, 0, 1, 1, 1, 1, 4, 4, 0, 1, 0, 4, 0, 0.0, 0.0, 0.0, 0.0);
  brep.List({0}).List({0}).List({0});                                                    // region
  brep.List({0}).List({0}).List({0}).List({1});                                          // shell
  brep.List({0}).List({0}).List({0}).List({0}).List({1});                                // face
  brep.List({0}).List({3}).List({0}).List({1});                                          // loop
  brep.List({3, 2, 1, 0}).List({-1, -1, -1, -1}).List({0, 1, 2, 3}).List({0, 0, 1, 1});  // uses of edges
  brep.List({-1, -1, -1, -1}).List({-1, -1, -1, -1}).List({0, 1, 2, 3}).List({0, 1, 2, 3});
  const Block even = Block().Add(4, 0, 0, 0, 0);  // knots that need no words
  brep.Add(even).Add(even).List({1}).List({1}).List({2}).List({2}).List({3}).List({4}).List({0});
  // Points 2 and 3 of the next list, (10, 10, 0) and (10, 10, 40), get the weight; the tangents at
  // the arcs' ends meet there.
  brep.Add(6).List({2, 3}).List({half, half});
  brep.List({10., 0., 0., 10., 0., 40., 10., 10., 0., 10., 10., 40., 0., 10., 0., 0., 10., 40.});
  brep.List<double>({}).List<double>({});
  brep.Add(even).List({1, 1, 1, 1}).List({2, 1, 2, 1}).List({3, 2, 3, 2}).List({4, 3, 4, 3}).List({0, 0, 0, 0});
  // These places count the points of the two arcs alone, three and three, so 1 and 4 are the
  // middle ones. The straight edges stand between the arcs in the next list but take no weight.
  brep.Add(6).List({1, 4}).List({half, half});
  brep.List({10., 0., 0.,  10., 10., 0.,  0., 10., 0.,  0.,  10., 0., 0.,  10., 40.,
             10., 0., 40., 10., 10., 40., 0., 10., 40., 10., 0.,  0., 10., 0.,  40.});
  return brep.List<double>({}).As(0x873a70c0);
}

// A diameter, and a view from the front that shows it and the tube.
Block Notes() {
  Block pmi;
  pmi.Add(int16_t{6}, int16_t{0}, 1, 0, '\1', 0.f, 0.f, 40.f, 1.f, 0.f, 40.f, 0.f, 1.f, 40.f, 3.f, '\1');
  pmi.Add(1, 1, 1, 0, 0.f, 1.f, 1.f, 7.f, 1.f, 1.f, 4.f, 0);
  pmi.Add(2, int16_t{0}, int16_t{2}, 1, int16_t{0}, 4, 2.f, 3.f, 8.f, 3.f);
  for (int kind = 1; kind < 13; ++kind) pmi.Add(0);
  pmi.Add(2, 0, 0x11000000, 10, -1, -1).Add(0x15000000, 0x11000000, 99, 3, -1).Add(0);
  // The raw string keeps \0 as a backslash and a digit. Its chain names the part by the text that
  // File gives to node 2.
  pmi.Add(4).Words("D1").Words("|20").Words("Front").Words(R"($$NGID<chain>="JT_PROP_NAME"\0tube.part;1;0:\0\0)");
  pmi.Add(1, 0.f, 1.f, 0.f, 180.f, 5.f, -100.f, 20.f, 5.f, 0.f, 20.f, 0.f, 0.f, 0.f, 60.f, 0.f, 0, 0, 1, 2);
  return pmi.Add(0).As(0xce357249);
}

std::string File() {
  const auto atom = [](uint32_t id, const Block& value, uint32_t type) {
    return Block().Add(id, 0).Add(value).As(type);
  };
  constexpr uint32_t kString = 0x10dd106e, kReference = 0xe0b05be5;
  Block graph;
  graph.Add(Block().Add(1, 0, 0, 2, 2, 3, 0).Text("").As(0x10dd103e));
  for (const int part : {2, 3}) graph.Add(Block().Add(part, 0, 0, 0).As(0xce357244));
  graph.Add(kEnd);
  // The texts get the numbers 11 to 18 in this order, and the table of properties below relies on
  // them.
  for (uint32_t id = 11; const char* const text : {"JT_PROP_NAME", "pump.asm;1;0:", "tube.part;1;0:", "lid.part;1;0:",
                                                   "JT_PROP_MEASUREMENT_UNITS", "Inches", "BREP", "PMI"})
    graph.Add(atom(id++, Block().Text(text), kString));
  graph.Add(atom(21, Block().Name(2).Add(2), kReference)).Add(atom(22, Block().Name(3).Add(3), kReference)).Add(kEnd);
  // After a node's number come pairs of key and value up to a 0. Node 1 has its name (11, 12),
  // unit (15, 16) and annotations (18, 22), node 2 its name and body (17, 21), node 3 just a name.
  graph.Add(int16_t{1}, 3, 1, 11, 12, 15, 16, 18, 22, 0, 2, 11, 13, 17, 21, 0, 3, 11, 14, 0);

  std::string head = "Version 8.1 JT";
  head.resize(80, ' ');
  // The table of segments starts behind 80 characters, one byte, two integers and a name, at 105.
  constexpr int32_t kTable = 80 + 1 + 4 + 4 + 16;
  Block file, segments;
  file.Add('\0', 0, kTable).Name(1).Add(3);
  int32_t type = 0;
  // The order names the segments 1, 2 and 3; the references 21 and 22 above count on 2 for the
  // tube and 3 for the notes.
  for (const Block& content : {graph, Tube(), Notes()}) {
    const auto size = static_cast<int32_t>(content.bytes().size());
    ++type;
    // An entry takes 28 bytes, so the first segment starts at 105 + 4 + 84 = 193. The offset has
    // to be taken before the segment is appended. The 33 bytes beyond the content are the
    // segment's header: a name, four integers and a byte.
    file.Name(static_cast<uint32_t>(type))
        .Add(static_cast<int32_t>(kTable + 4 + 3 * 28 + segments.bytes().size()), size + 33, type << 24);
    segments.Name(static_cast<uint32_t>(type)).Add(type, size + 33, 0, size + 1, '\0').Add(content);
  }
  return head + file.Add(segments).bytes();
}

TEST(Jt, ReadsExactPartsWithTheirAnnotationsAndViews) {
  const Ref<ModelFile> model = Load(Source::Memory("pump.jt", File()), {}).model;
  ASSERT_TRUE(model);
  EXPECT_EQ(model->unit, 25.4);
  EXPECT_THAT(NamesBelow(*model->roots[0]), ElementsAre("pump", " tube", " lid"));
  const ProductOccurrence &pump = *model->roots[0], &tube = Child(pump, 0);
  ASSERT_TRUE(tube.part);
  PartDefinition& part = *tube.part;
  ASSERT_EQ(part.items.size(), 1);
  ASSERT_TRUE(Is<BrepModel>(part.items[0].get()));
  const auto& mesh = *As<Tessellation3D>(part.items[0]->tessellation());
  double area = 0, outwards = 0;
  // Half the cross product is as long as the triangle's area. Its product with the corner's
  // direction from the axis is positive where the triangle looks away from the axis.
  ForEachTriangle(mesh, mesh.faces.at(0), [&](const Triangle& triangle) {
    const auto corner = [&](size_t i) { return mesh.Point(triangle.corners[i].point); };
    const Vec3 normal = Cross(corner(1) - corner(0), corner(2) - corner(0)) * 0.5;
    area += Length(normal), outwards += Dot(normal, {corner(0).x, corner(0).y, 0});
  });
  EXPECT_NEAR(area, 10 * std::numbers::pi / 2 * 40, 2);
  EXPECT_GT(outwards, 0);

  ASSERT_EQ(pump.annotations.size(), 1);
  const auto* const dimension = As<DimensionMarkup>(MarkupsOf(pump.annotations).at(0));
  ASSERT_TRUE(dimension);
  EXPECT_EQ(dimension->name(), "D1");
  EXPECT_EQ(dimension->dimension_type, DimensionType::Diameter);
  EXPECT_EQ(dimension->value, 20);
  EXPECT_THAT(std::vector<double>(dimension->tessellation->coordinates.begin(),
                                  dimension->tessellation->coordinates.begin() + 6),
              ElementsAreArray({2, 3, 40, 8, 3, 40}));
  EXPECT_THAT(dimension->tessellation->texts, ElementsAre("20"));  // few fonts have the sign

  ASSERT_EQ(pump.views.size(), 1);
  EXPECT_EQ(pump.views[0]->annotations, pump.annotations);
  ASSERT_EQ(pump.views[0]->linked_items.size(), 1);
  EXPECT_EQ(pump.views[0]->linked_items[0]->target(), &Child(pump, 1));
  const Camera& camera = *pump.views[0]->scene_display_parameters->camera;
  EXPECT_NEAR(camera.up.z, 1, 1e-9);
  EXPECT_EQ(camera.y_fov, 30);
}

// Faces say their numbers themselves.
TEST(Jt, NumbersThatNoFaceCanHaveAreLost) {
  jt::NumberedPieces pieces;
  // Number 1 needs a list of two, with 0 in front. UINT32_MAX + 1 wraps to 0 in 32 bits while
  // UINT32_MAX - 1 + 1 doesn't, so both sides of the overflow are tried.
  for (const uint32_t number : {1u, UINT32_MAX, UINT32_MAX - 1}) pieces.SetFace(number, {});
  EXPECT_EQ(pieces.faces().size(), 2u);
}

}  // namespace

std::string JtFile() { return File(); }

}  // namespace kvn::kernel

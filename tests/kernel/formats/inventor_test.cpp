// Parts of Inventor, put together as the system does it.
#include <filesystem>
#include <numbers>

#include "base/packing.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/binary_acis.h"
#include "kernel/formats/made_files.h"
#include "kernel/topology/topology.h"
#include "pack_zstd.h"

namespace kvn::kernel {
namespace {

// Builds Inventor parts and assemblies byte by byte in memory, loads them and compares the
// resulting model with known values. SegmentOf turns a vector of blocks into the two streams of a
// segment; Ball and AssemblyOf gather such streams, add properties or the list of files, and wrap
// them with CompoundFile. Tests hand the result to Load directly, or write it to a folder when an
// assembly has to find its component. Blocks refer to one another by position, counted from one
// within their segment, so the order in each list of blocks is part of the data.
std::string Zeros(size_t count) { return std::string(count, '\0'); }

// The data is stored without its length, as SegmentOf derives that from the string. Inserting a
// block in front of others shifts the numbers by which they are referred to.
struct Block {
  uint32_t kind;
  std::string data;
};

std::string List(auto... numbers) {
  // The length 4 is given because the marker holds zero bytes, at which a plain literal would end.
  // List(5, 6) becomes the marker, then 2, 0, 0, 5, 6, and List() is still a marker with three
  // zeros.
  return std::string("\2\0\0\x30", 4) + BytesOf<uint32_t>(sizeof...(numbers), 0, 0, numbers...);
}

// Its description and its content.
Streams SegmentOf(const std::string& id, const std::string& name, const std::vector<Block>& blocks,
                  const std::string& references = "", std::string (*pack)(std::string_view) = PackZlib) {
  // A table is framed by its count in front and, behind, by its size in bytes with the four bytes
  // of that count. Three entries of 28 bytes thus end with 88.
  const auto table = [](const std::string& entries, size_t count) {
    return BytesOf<uint32_t>(count) + entries + BytesOf<uint32_t>(entries.size() + 4);
  };
  std::string sizes, kinds, content;
  for (size_t i = 0; i < blocks.size(); ++i) {
    const auto& [kind, data] = blocks[i];
    // The sizes stand in the description and the data in the content, so both have to follow the
    // same order. The highest bit is set on each size: 5 bytes are written as 0x80000005.
    sizes += BytesOf<uint32_t>(data.size() | 0x80000000);
    kinds += BytesOf<uint32_t>(kind) + Zeros(24);
    // Each block is framed by a running number in front and its size and a zero byte behind. That
    // makes 13 bytes more than its data, which the size does not include.
    content += BytesOf<uint32_t>(0x100 + i) + data + BytesOf<uint32_t>(data.size()) + '\0';
  }
  // The order of the five tables is fixed, and the one without entries still takes its eight
  // bytes. References are 8 bytes each, so the count comes from dividing their length.
  const std::string description = Zeros(14) + table(sizes, blocks.size()) + table(Zeros(10), 1) + table("", 0) +
                                  table(kinds, blocks.size()) + table(references, references.size() / 8) + Zeros(92);
  // Both streams share the id, which pairs them; two segments in one file therefore need different
  // ids. The name stays unpacked ahead of the description, and its size counts letters, not the
  // bytes of the wide text.
  return {
      {"RSeStorage/M" + id, BytesOf<uint32_t>(0) + BytesOf<uint16_t>(8) + Zeros(16) + BytesOf<uint32_t>(name.size()) +
                                Wide(name) + Zeros(16 + 12 + 4 + 4 + 1) + pack(description)},
      {"RSeStorage/B" + id, Zeros(18) + pack(content)}};
}

// A set that has its name and another value.
std::string PropertyOf(const std::string& set, uint32_t number, const std::string& value) {
  constexpr uint32_t kUtf16 = 1200;
  // Value 1 announces the encoding of the texts, and 255 carries the name of the set. The caller
  // puts the type number ahead of its value, such as 31 before a counted wide text or 5 before a
  // double.
  return PropertySet({{1, BytesOf(2u, kUtf16)}, {number, value}, {255, BytesOf<uint32_t>(31, set.size()) + Wide(set)}});
}

std::string BodyOfBall(const std::string& more = "") {
  // A dollar sign refers to a record counted from zero, so the body is $0 and its sphere $4. The
  // body bears the number 7 and the face 25, by which blocks outside this text refer to them.
  // Records in more are appended last to leave these positions as they are.
  return Zeros(10) +
         BinarySat(
             "700 0 1 0\n@3 CAD @4 ACIS @4 1970 1 1e-6 1e-10\nbody $-1 7 $-1 $1 $-1 $-1 #\nlump $-1 -1 $-1 $-1 $2 $0 "
             "#\nshell $-1 -1 $-1 $-1 $-1 $3 $-1 $1 #\nface $-1 25 $-1 $-1 $-1 $2 $-1 $4 forward single #\n"
             "sphere-surface $-1 -1 $-1 0 0 0 2.54 1 0 0 0 0 1 forward_v I I I I #\n" +
             more) +
         Zeros(17);
}

// How most blocks begin; before 2011 with the place where that ends.
std::string Head(bool is_old = false) { return Zeros(6) + (is_old ? BytesOf<uint32_t>(6) : ""); }

// A ball of an inch with a name, a material, and colours of its own. What a pattern was cut with lies there too.
std::string Ball(bool is_old = false) {
  // This second body has -1 where the real one has 7, and the block after the bodies asks for 7.
  // The first test expects a single item, so this body must not turn up as another one.
  const std::string tool = "body $-1 -1 $-1 $1 $-1 $-1 #\n";
  Streams streams = SegmentOf("1", "PmBRepSegment",
                              {{0xF645595C, BodyOfBall(tool)},
                               {0xCC0F7521, Head(is_old) + BytesOf<uint32_t>(2) + Zeros(5) + BytesOf<uint32_t>(7)}});
  for (auto& stream :
       SegmentOf("3", "PmBrowserSegment",
                 {{0xDD1ADF96, BytesOf<uint32_t>(4) + Wide("Ball") + Zeros(40) + BytesOf<uint32_t>(2) + Zeros(8)}}))
    streams.push_back(std::move(stream));
  // A group of faces that are filled with blue, and one of them with red.
  const auto face = [&](uint32_t styles, uint32_t number) {
    // Styles is the position of the block that lists the styles, or 0 for none, and number is that
    // of a face in the body. So face(4, 25) gives the ball's only face the styles of block 4,
    // while no face of the body has the number 26.
    return Head(is_old) + Zeros(4) + BytesOf<uint32_t>(styles, 0, 1) + Zeros(77) + BytesOf<uint32_t>(number, 0, 0);
  };
  // The colours are found by following positions: the group in block 1 points to block 3, which
  // lists 5 and 6, a filling and blue. The face in block 2 points to block 4, which lists 7, red.
  // Moving a block means changing these numbers too. In the old layout the colours start 16 bytes
  // later.
  for (auto& stream : SegmentOf("2", "PmGraphicsSegment",
                                {{0xA79EACCF, Head(is_old) + Zeros(4) + BytesOf<uint32_t>(3)},
                                 {0x5194E9A3, face(4, 25)},
                                 {0x48EB8607, List(5, 6)},
                                 {0x48EB8607, List(7)},
                                 {0xB32BF6A6, "filled"},
                                 {0x48EB8608, Zeros(is_old ? 52 : 36) + BytesOf<float>(0, 0, 1, 1)},
                                 {0xAF48560F, Zeros(is_old ? 52 : 36) + BytesOf<float>(1, 0, 0, 1)},
                                 {0x5194E9A3, face(0, 26)}}))
    streams.push_back(std::move(stream));
  streams.push_back({"\5Unit", PropertyOf("_Private Model Information", 8, BytesOf<uint32_t>(3, 11272))});
  const std::string design = "Design Tracking Properties";
  streams.push_back({"\5Name", PropertyOf(design, 20, BytesOf<uint32_t>(31, 4) + Wide("Iron"))});
  streams.push_back({"\5Mass", PropertyOf(design, 61, BytesOf<uint32_t>(5) + BytesOf<double>(7.5))});
  return CompoundFile(streams);
}

TEST(InventorTest, APartHasItsBodyWithNameAndColors) {
  // Both layouts have to give the very same model, so one set of checks serves them.
  for (const bool is_old : {false, true}) {
    const Ref<ModelFile> model = Load(Source::Memory("ball.ipt", Ball(is_old)), {}).model;
    ASSERT_TRUE(model);
    // The unit is in millimetres, and the sphere's radius of 2.54 cm is one of these units. That
    // is why the volume below is 4π/3, that of a ball of radius 1.
    EXPECT_EQ(model->unit, 25.4);
    EXPECT_EQ(model->roots.at(0)->part->items.size(), 1u);
    RepresentationItem& item = FirstItem(*model->roots.at(0));
    EXPECT_EQ(item.name(), "Ball");
    const Graphics* const graphics = model->roots.at(0)->part->graphics();
    ASSERT_TRUE(graphics);
    // The file says 7.5, and the table of materials holds it a thousand times larger, as grams per
    // cubic centimetre become kilograms per cubic metre.
    EXPECT_EQ(Tables().physical_materials.At(graphics->physical_material)->values.density, 7500);
    EXPECT_EQ(ColorOf(item), (Color{0, 0, 1}));
    const BrepData& body = *As<BrepModel>(&item)->brep;
    EXPECT_NEAR(PropertiesOf(body).volume.mass, 4 * std::numbers::pi / 3, 1e-9);
    // The face keeps its own red although the item as a whole is blue, so the finer style has to
    // win over that of the group.
    EXPECT_EQ(ColorOf(*Tables().StyleAt(body.FaceGraphics(0)->style)), (Color{1, 0, 0}));
  }
}

TEST(InventorTest, BodiesMayBeHidden) {
  LoadOptions options;
  // Without this option a hidden body might be left out, and there would be no item whose graphics
  // could be looked at.
  options.read_hidden = true;
  for (const bool is_shown : {true, false}) {
    Streams streams = SegmentOf(
        "1", "PmBRepSegment",
        {{0xF645595C, BodyOfBall()}, {0xCC0F7521, Zeros(6) + BytesOf<uint32_t>(2) + Zeros(5) + BytesOf<uint32_t>(7)}});
    // The second block lists the third, whose first byte after the zeros is the switch under test;
    // the rest is the same in both rounds.
    for (auto& stream : SegmentOf("2", "PmGraphicsSegment",
                                  {{0x9A676A50, Zeros(10) + BytesOf<uint32_t>(2) + Zeros(5) + BytesOf<uint32_t>(2)},
                                   {0x120284EF, Zeros(5) + List(3)},
                                   {0x189725D1, Zeros(17) + BytesOf<uint8_t>(is_shown, 0, 0)}}))
      streams.push_back(std::move(stream));
    const Ref<ModelFile> model = Load(Source::Memory("ball.ipt", CompoundFile(streams)), options).model;
    ASSERT_TRUE(model);
    const Graphics* const graphics = FirstItem(*model->roots.at(0)).graphics();
    // A body without graphics counts as shown. The bit test binds tighter than the alternative, so
    // the flag is only looked at when there are graphics.
    EXPECT_EQ(!graphics || graphics->behaviour & GraphicsBehaviourShow, is_shown);
  }
}

// In a group with its edges, which use the same points.
TEST(InventorTest, PartsMayBeMeshes) {
  const auto list = [](const std::string& entries, size_t count) {
    // Unlike List, this takes the count apart from the bytes, since an entry may be several
    // numbers: nine floats here are three points.
    return Zeros(6) + std::string("\2\0\0\x30", 4) + BytesOf<uint32_t>(count, 0, 0) + entries;
  };
  Streams streams = SegmentOf("1", "PmBRepSegment", {{0xCC0F7521, Zeros(20)}});
  // Block 1 holds the styles in block 7 and the two members 2 and 3. Block 2 is the triangle, with
  // its points in 4, its corners in 5 and its normal in 6. Block 3 shares 4 and 5 but has 0 for
  // the normal, and must not become a second item. Block 7 leads to the blue in block 8.
  for (auto& stream : SegmentOf("2", "PmGraphicsSegment",
                                {{0xA79EACCF, Zeros(10) + BytesOf<uint32_t>(7) + Zeros(28) + BytesOf<uint32_t>(2, 3)},
                                 {0xE1EB685C, Zeros(26) + BytesOf<uint32_t>(4, 5, 6)},
                                 {0xE1EB685C, Zeros(26) + BytesOf<uint32_t>(4, 5, 0)},
                                 {0xDEF9AD02, list(BytesOf<float>(0, 0, 0, 3, 0, 0, 0, 4, 0), 3)},
                                 {0xDEF9AD03, list(BytesOf<uint32_t>(0, 1, 2), 3)},
                                 {0x651117CE, list(BytesOf<float>(0, 0, 1), 1)},
                                 {0x48EB8607, List(8)},
                                 {0x48EB8608, Zeros(36) + BytesOf<float>(0, 0, 1, 1)}}))
    streams.push_back(std::move(stream));
  const Ref<ModelFile> model = Load(Source::Memory("mesh.ipt", CompoundFile(streams)), {}).model;
  ASSERT_TRUE(model);
  ASSERT_EQ(model->roots.at(0)->part->items.size(), 1u);
  RepresentationItem& item = FirstItem(*model->roots.at(0));
  // The points reach 3 and 4 in the file, which are centimetres, hence ten times as much here.
  EXPECT_EQ(BoxOf(item).max, (Vec3{30, 40, 0})) << "in millimetres";
  EXPECT_EQ(ColorOf(item), (Color{0, 0, 1}));
}

TEST(InventorTest, PartsOf2026ArePackedInAnotherWay) {
  // Both the description and the content go through the given function, so this covers both
  // streams of the segment.
  const Streams streams = SegmentOf("1", "PmBRepSegment", {{0xF645595C, BodyOfBall()}}, "", PackZstd);
  const LoadedModel part = Load(Source::Memory("ball.ipt", CompoundFile(streams)), {});
  ASSERT_EQ(part.status, ReadStatus::Read);
  EXPECT_EQ(part.model->roots.at(0)->part->items.size(), 1u);
}

TEST(InventorTest, PartsOfSketchesHaveNoBody) {
  const auto load = [](const std::string& segment) {
    return Load(Source::Memory("sketch.ipt", CompoundFile(SegmentOf("1", segment, {{0xCC0F7521, Zeros(20)}}))), {});
  };
  // A segment for bodies without any body is a valid, empty part. With a segment of another name
  // the file gives no model at all, which is a different status.
  const LoadedModel sketches = load("PmBRepSegment");
  ASSERT_EQ(sketches.status, ReadStatus::Read);
  EXPECT_TRUE(sketches.model->roots.at(0)->part->items.empty());
  EXPECT_EQ(load("PmOtherSegment").status, ReadStatus::NoModel) << "nobody knows";
}

std::string Text(const std::string& letters) { return BytesOf<uint32_t>(letters.size()) + Wide(letters); }

// An entry of the browser, with what stands below it.
Block Entry(uint32_t kind, const std::string& name, const std::string& parts, uint32_t type = 0) {
  // Parts is a list of positions of the entries below this one. Type stands behind the list, so
  // its place shifts with the length of name and list.
  return {kind, Text(name) + Zeros(13) + parts + Zeros(35) + BytesOf<uint32_t>(type) + Zeros(24)};
}

TEST(InventorTest, PartsHaveTheFeaturesOfTheBrowser) {
  constexpr uint32_t kFeature = 0xF7676AB2;
  Streams streams = SegmentOf("1", "PmBRepSegment", {{0xF645595C, BodyOfBall()}});
  // Block 1 lists the entries at the top. Plate lists 4, its sketch, but also 3, which is itself,
  // and 99, which does not exist; neither may appear or lead into an endless descent. Copies is
  // written out by hand because two lists come before its name.
  for (auto& stream : SegmentOf("2", "PmBrowserSegment",
                                {{0xF7676AB1, Zeros(12) + List(2, 3, 5, 6)},
                                 Entry(0x6CDD3AB0, "Origin", List(7)),
                                 Entry(kFeature, "Plate", List(4, 3, 99), 0x0CA91131),
                                 Entry(0xF7676AB0, "Sketch1", List()),
                                 Entry(kFeature, "Unheard of", List(99), 17),
                                 {0xE82BC461, Zeros(4) + List(1) + List(1) + Zeros(5) + Text("Copies") + Zeros(13) +
                                                  List(99) + Zeros(35) + BytesOf<uint32_t>(0xB6C226A3)},
                                 Entry(0x50C73580, "XY Plane", List())}))
    streams.push_back(std::move(stream));
  const Ref<ModelFile> model = Load(Source::Memory("ball.ipt", CompoundFile(streams)), {}).model;
  ASSERT_TRUE(model);
  // Each leading space is one level of depth. The type 17 is not known and gives type0, yet the
  // entry keeps its name and place.
  EXPECT_THAT(FeaturesOf(model->roots.at(0)->part->feature_trees),
              testing::ElementsAre("Origin type28", " XY Plane type2", "Plate type9", " Sketch1 type1",
                                   "Unheard of type0", "Copies type29"));
}

// The number identifies the use within its assembly, and lists of hidden, coloured or cut
// components refer to it. It need not be consecutive.
struct Use {
  int number;
  std::string name;
  bool is_up = false;  // by 3 cm
};

// All components have the same file, a member of the table in another one. What the view changes refers to its own blocks from the third on.
std::string AssemblyOf(const std::string& file, const std::vector<Use>& uses, const std::string& changes,
                       std::vector<Block> view, Streams streams = {}) {
  const std::string properties = BytesOf<uint32_t>(2, 2) + '\1' + '\7' + BytesOf<uint32_t>(1) + '\7' + Zeros(30);
  const auto listed = [](const std::string& path, uint32_t number, uint32_t flags) {
    return Text(path) + Zeros(18 + 36) + BytesOf<uint32_t>(number, 2, 1, flags);
  };
  // The first two numbers could begin a list of one file, which is a member of a family.
  std::string document = "whatever else" + BytesOf<uint32_t>(1, 8) + BytesOf<uint32_t>(2) + Text("Part") + Zeros(4) +
                         listed("Long.ipt", 8, 0x21) + Text("Long") + BytesOf<uint32_t>(7) + listed(file, 9, 1) +
                         Zeros(6) + BytesOf<uint32_t>(uses.size());
  std::vector<Block> shown;
  for (const auto& [number, name, is_up] : uses) {
    // The 9 is the number of the file. The last number is the position of the matching block in
    // shown, which is pushed only afterwards, hence the one added.
    document +=
        BytesOf<uint32_t>(0, 9, number, number, shown.size() + 1) + Text(name) + Zeros(7) + properties + properties;
    // The two masks differ in a single bit, and where it is missing a double follows for that part
    // of the placement. Its 3 are centimetres, so a use that is up stands at 30 mm. Such uses also
    // have another kind of block and the longer head.
    shown.push_back({is_up ? 0xB9D0D007 : 0xCA7163A2, Head(is_up) + Zeros(9) + (is_up ? BytesOf<uint32_t>(19) : "") +
                                                          BytesOf<uint32_t>((is_up ? 0x73DE : 0x7BDE) << 16 | 0x8421) +
                                                          (is_up ? BytesOf<double>(3) : "") + '\0' + '\7' +
                                                          BytesOf<uint32_t>(number)});
  }
  // These two go in front of the caller's blocks, so the first block in view becomes number 3,
  // which is what changes has to count from.
  view.insert(view.begin(),
              {{0x328FC2EA, Zeros(6) + List(2) + Text("Main")}, {0x9DC2A241, Zeros(6) + Text("Main") + changes}});
  const std::string red = Zeros(4) + BytesOf<uint16_t>(7) + Zeros(19) + Text("Red") + Text("") + Zeros(2) +
                          Text("1:Red\n") + BytesOf<float>(0, 0, 0, 1) + BytesOf<float>(1, 0, 0, 1);
  for (auto& stream : SegmentOf("1", "AmGraphicsSegment", shown)) streams.push_back(std::move(stream));
  for (auto& stream : SegmentOf("2", "DesignViewSegment", view, BytesOf<uint16_t>(0, 0, 0, 7)))
    streams.push_back(std::move(stream));
  for (auto& stream : SegmentOf("3", "AmAppSegment", {{0x6759D86F, red}})) streams.push_back(std::move(stream));
  streams.emplace_back("UFRxDoc", document);
  return CompoundFile(streams);
}

// A body that was cut stands in the assembly, as its component has it.
Streams Cut(const std::string& component) {
  // The ids 4 and 5 keep clear of 1 to 3, which AssemblyOf uses itself. The component is a list of
  // use numbers that leads down from the top: List(2, 5) is use 5 within use 2.
  Streams cut = SegmentOf(
      "4", "AmBREPSegment",
      {{0xF645595C, BodyOfBall()}, {0xCC0F7521, Zeros(6) + BytesOf<uint32_t>(2) + Zeros(5) + BytesOf<uint32_t>(7)}});
  for (auto& stream : SegmentOf(
           "5", "AmRxSegment", {{0x1F4A6D7D, Zeros(14) + BytesOf<uint32_t>(2, 2)}, {0x46C5CF3F, Zeros(6) + component}}))
    cut.push_back(std::move(stream));
  return cut;
}

TEST(InventorTest, AssembliesMayCutTheirParts) {
  const std::string file = AssemblyOf("Pin.ipt", {{1, ""}, {4, "Cut pin", true}}, List(), {}, Cut(List(4)));
  const LoadedModel assembly = Load(Source::Memory("all.iam", file), {});
  // Use 1 still needs Pin.ipt, which is not there. Use 4 brings its own body, so it misses nothing
  // and is the only part in the model.
  ASSERT_EQ(assembly.status, ReadStatus::MissingComponents);
  const ProductOccurrence& root = *assembly.model->roots.at(0);
  EXPECT_FALSE(root.part);
  EXPECT_EQ(Child(root, 0).MissingFile(), "Pin.ipt");
  EXPECT_EQ(Child(root, 1).MissingFile(), "");
  EXPECT_EQ(assembly.model->Parts().size(), 1u);
}

TEST(InventorTest, AssembliesSayWhereTheirPartsStand) {
  const std::string assembly =
      AssemblyOf("C:\\Parts\\Pin.ipt", {{1, ""}, {4, "Long pin", true}, {5, "Hidden pin", true}}, List(3, 5),
                 {{0x71C22321, Zeros(6) + List(5) + '\0'},
                  {0x216B3A55, ""},
                  {0x9B043321, Zeros(6) + List(4) + BytesOf<uint32_t>(1)}});
  const LoadedModel loaded = Load(Source::Memory("pins.iam", assembly), {});
  EXPECT_EQ(loaded.status, ReadStatus::MissingComponents);
  ASSERT_TRUE(loaded.model);
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  // A use without a name gets that of its file and its number, hence Pin:1, while the hidden pin
  // is missing altogether.
  EXPECT_THAT(NamesBelow(root), testing::ElementsAre("pins", " Pin:1", " Long pin"));
  EXPECT_EQ(Child(root, 0).information()->original_file, "C:\\Parts\\Pin.ipt");
  EXPECT_EQ(ColorOf(Child(root, 1)), (Color{1, 0, 0}));
  EXPECT_EQ(Child(root, 1).location->ToMatrix().TransformPoint({}), (Vec3{0, 0, 30}));
}

// In this path, a list of files seems to begin with each letter.
TEST(InventorTest, ListsOfFilesAreFoundSoon) {
  // As wide text the letters become the bytes 1, 0, 1, 0 and so on, which look like a count nearly
  // everywhere. Reading on from each of a million letters would take time that grows with the
  // square of the length.
  const std::string path = std::string(1'000'000, '\1') + ".ipt";
  EXPECT_TRUE(Load(Source::Memory("pins.iam", AssemblyOf(path, {{1, "Pin"}}, List(), {})), {}).model);
}

// Others may use it, and miss nothing.
TEST(InventorTest, AssembliesMayBeEmpty) {
  const std::string folder = TemporaryPath("");
  std::filesystem::create_directories(folder);
  WriteFile(folder + "/none.iam", AssemblyOf("Pin.ipt", {}, List(), {}));
  WriteFile(folder + "/all.iam", AssemblyOf("none.iam", {{1, "None"}}, List(), {}));
  const LoadedModel loaded = Load(Source::File(folder + "/all.iam"), {});
  // The folder goes before the checks, since a failing ASSERT leaves the test at once and would
  // skip the removal.
  std::filesystem::remove_all(folder);
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  ASSERT_TRUE(loaded.model);
  EXPECT_EQ(Child(*loaded.model->roots.at(0), 0).MissingFile(), "");
}

// One of two uses of the same assembly, which stays as it is for the other.
TEST(InventorTest, AssembliesChangeWhatIsFurtherDown) {
  const std::string folder = TemporaryPath("");
  std::filesystem::create_directories(folder);
  WriteFile(folder + "/pins.iam", AssemblyOf("Pin.ipt", {{4, "Pin"}, {5, "Other pin"}}, List(), {}));
  // The changes name blocks 3 and 5. Block 3 leads to 4, which hides pin 5 within use 1. Block 5
  // takes the colour by its name and leads to 6, which is pin 4 within use 1. The cut body belongs
  // to pin 5 within use 2.
  WriteFile(folder + "/all.iam", AssemblyOf("pins.iam", {{1, "Changed"}, {2, "Same"}}, List(3, 5),
                                            {{0xD4DDE1F5, Zeros(6) + List(1) + Text("Pins") + List(4)},
                                             {0x71C22321, Zeros(6) + List(1, 5) + '\0'},
                                             {0x9B043321, Zeros(6) + BytesOf<uint32_t>(6) + Text("Red") + Zeros(4)},
                                             {0x216B3A55, Zeros(6) + List(1, 4)}},
                                            Cut(List(2, 5))));
  const LoadedModel loaded = Load(Source::File(folder + "/all.iam"), {});
  std::filesystem::remove_all(folder);
  ASSERT_TRUE(loaded.model);
  const std::vector<ProductOccurrence*> uses = loaded.model->roots.at(0)->Components();
  ASSERT_EQ(uses.size(), 2u);
  const std::vector<ProductOccurrence*> changed = uses[0]->Components(), same = uses[1]->Components();
  ASSERT_EQ(changed.size(), 1u);
  EXPECT_EQ(ColorOf(*changed[0]), (Color{1, 0, 0}));
  ASSERT_EQ(same.size(), 2u);
  // Neither the red nor the hiding may reach the second use, so what the two uses share must not
  // be altered in place.
  EXPECT_FALSE(same[0]->graphics());
  EXPECT_FALSE(same[0]->InheritedPart());
  EXPECT_TRUE(same[1]->InheritedPart()) << "it was cut";
}

using InventorFilesTest = MadeFilesTest;

// One of two uses of the same assembly is flexible, and has a pin 3 cm higher.
TEST_F(InventorFilesTest, FlexibleAssembliesHaveTheirPartsElsewhere) {
  const auto placed = [](uint32_t component, uint32_t place) {
    return Block{0x232792BC, Zeros(6) + BytesOf<uint32_t>(component, 0, place)};
  };
  Write("Pin.ipt", Ball());
  Write("pins.iam", AssemblyOf("Pin.ipt", {{4, "Pin"}, {5, "Other pin"}}, List(), {},
                               SegmentOf("6", "AmRxSegment", {placed(4, 11), placed(5, 13)})));
  const std::string all = Write(
      "all.iam", AssemblyOf("pins.iam", {{1, "Flexible"}, {2, "Stiff"}}, List(), {},
                            SegmentOf("6", "AmRxSegment",
                                      {placed(1, 9),
                                       {0xF17A4562, Zeros(6) + List(1) + List(3)},
                                       {0x2238DCC5, Zeros(6) + BytesOf<uint32_t>(13, 6, 0x73DE8421) + BytesOf(3.)}})));
  EXPECT_THAT(Seen(Read(all)), testing::ElementsAre("0 0 0 r25", "0 0 30 r25", "0 0 0 r25", "0 0 0 r25"));
}

// What was cut has the unit of the assembly at the top.
TEST_F(InventorFilesTest, CutPartsAreAsLargeInOtherUnits) {
  const Streams inches = {{"\5Unit", PropertyOf("_Private Model Information", 8, BytesOf<uint32_t>(3, 11272))}};
  Write("pins.iam", AssemblyOf("Pin.ipt", {{4, "Pin"}, {5, "Other pin", true}}, List(), {}, inches));
  Write("Pin.ipt", Ball());
  // The top assembly has no unit of its own, and pins.iam has inches. Taking the unit from
  // pins.iam would give the cut ball another size, while both pins have to show r25.
  const std::string all = Write("all.iam", AssemblyOf("pins.iam", {{1, "Pins"}}, List(), {}, Cut(List(1, 5))));
  EXPECT_THAT(Seen(Read(all)), testing::ElementsAre("0 0 0 r25", "0 0 30 r25"));
}

}  // namespace

// Stands outside the unnamed namespace so that other files can link to it; it gives the newer
// layout.
std::string InventorFile() { return Ball(); }

}  // namespace kvn::kernel

// Each reader gets a small sound file with damage of all kinds: cut off, and with bytes that are others. Nothing guards
// it here, so a crash ends the tests.
#include <ctime>
#include <random>

#include "base/files.h"
#include "base/report.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/formats/shared/archive.h"
#include "kernel/formats/u3d/u3d.h"
#include "kernel/formats/write.h"
#include "kernel/model/units.h"

namespace kvn::kernel {

using std::string_literals::operator""s;

// GoogleTest finds this by the type of its argument, so it stands in the namespace of SoundFile
// and not in the unnamed one. Without it, failures would print the bytes of the struct.
void PrintTo(const SoundFile& file, std::ostream* out) { *out << file.name; }

namespace {

// What our writer makes of a box.
std::string Written(uint32_t format, bool is_text = false) {
  // The writer works on paths, so the box goes through a temporary file that is removed again. If
  // writing fails, the content may be empty, and the test that uses it stops at its first check.
  const Ref<ModelFile> model = Load(Source::File(kModels + "part_box.stp"), Everything()).model;
  const std::string path = TemporaryPath("");
  WriteOptions options;
  options.text = is_text;
  EXPECT_EQ(Write(*model, format, path, options), WriteStatus::Written);
  const std::string content = ReadFile(path).value_or("");
  std::remove(path.c_str());
  return content;
}

std::string Zipped(const Streams& files) {
  ZipWriter archive;
  for (const auto& [path, content] : files) archive.Add(path, content);
  return archive.Finish();
}

std::string ThreeDsFile() {
  // The length in the head of a chunk includes the head itself, two bytes of kind and four of
  // length: four bytes of content are told as 10. Chunks nest by being content of others, so inner
  // ones are made first.
  const auto chunk = [](uint16_t kind, const std::string& content) {
    return BytesOf(kind, static_cast<uint32_t>(content.size() + 6)) + content;
  };
  // Counts have two bytes and stand before what they count: three points here, then one face with
  // its three corners and its flags. The chunk within the faces gives face 0 the material Red.
  const std::string points = BytesOf(uint16_t{3}) + BytesOf<float>(0, 0, 0, 4, 0, 0, 4, 2, 0);
  const std::string faces =
      BytesOf<uint16_t>(1, 0, 1, 2, 0) + chunk(0x4130, std::string("Red\0", 4) + BytesOf<uint16_t>(1, 0));
  const std::string mesh = std::string("Plate\0", 6) + chunk(0x4100, chunk(0x4110, points) + chunk(0x4120, faces));
  // Names need their length told, or the zero that ends them would be lost. The colour can be a
  // plain literal only because none of its bytes is zero.
  const std::string material = chunk(0xA000, std::string("Red\0", 4)) + chunk(0xA020, chunk(0x0011, "\xFF\x80\x01"));
  const std::string use = chunk(0xB010, std::string("Plate\0", 6) + BytesOf<uint16_t>(0, 0, 0xFFFF));
  return chunk(0x4D4D,
               chunk(0x3D3D, chunk(0xAFFF, material) + chunk(0x4000, mesh)) + chunk(0xB000, chunk(0xB002, use)));
}

std::string ThreeDxmlFile() {
  // The shape is reached by a chain that has to hold: product 1 has the instance 2, which shows 3,
  // whose format leads to the representation 1. Its five points serve a strip and a fan of two
  // triangles each.
  return "<Model_3dxml><ProductStructure root='1'><Reference3D id='1' name='part'/><InstanceRep "
         "id='2'><IsAggregatedBy>1"
         "</IsAggregatedBy><IsInstanceOf>urn:3DXML:Reference:loc:3</IsInstanceOf></InstanceRep><ReferenceRep id='3'/>"
         "<RepFormat owner='3' associatedFile='urn:3DXML:Representation:loc:1'/></ProductStructure>"
         "<GeometricRepresentationSet><Representation id='1'><AssociatedXML xsi:type='BagRepType'>"
         "<Rep xsi:type='PolygonalRepType'><Faces><Face strips='0 1 3 2'/><Face fans='4 0 1 2'/></Faces><VertexBuffer>"
         "<Positions>0 0 0,1 0 0,1 1 0,0 1 0,0 0 1</Positions></VertexBuffer></Rep></AssociatedXML></Representation>"
         "</GeometricRepresentationSet></Model_3dxml>";
}

// The name goes to the reader along with the bytes, and its ending stands for the format. Contents
// are functions, so files are read and models written only once a test asks for them, not while
// the program starts.
constexpr SoundFile kFiles[] = {
    {"a.3dm", RhinoFile},
    {"b.3dm", RhinoHatchFile},
    {"a.3ds", ThreeDsFile},
    {"a.3dxml",
     [] {
       return Zipped({{"main.3dxml", ThreeDxmlFile()}});
     }},
    {"a.3mf", [] { return Written(format::Manufacturing3d); }},
    {"a.CATPart", CatiaPart},
    {"b.CATPart", CatiaHiddenPart},
    {"a.CATProduct", CatiaProduct},
    {"b.CATProduct", OldCatiaProduct},
    {"a.dae", [] { return *ReadFile(kModels + "crate.dae"); }},
    {"a.dgn", DgnFile},
    {"a.dwg", DwgFile},
    {"a.dxf", [] { return *ReadFile(kModels + "plan.dxf"); }},
    {"a.fbx", [] { return *ReadFile(kModels + "hinge.fbx"); }},
    {"a.glb", [] { return Written(format::Gltf); }},
    {"a.gltf", [] { return *ReadFile(kModels + "cart.gltf"); }},
    {"a.ifc", [] { return *ReadFile(kModels + "house.ifc"); }},
    {"a.igs", [] { return *ReadFile(kModels + "inches.igs"); }},
    {"a.ipt", InventorFile},
    {"a.jt", JtFile},
    {"a.kmz",
     [] {
       return Zipped({{"doc.kml", "<kml><Model><Link><href>a.dae</href></Link></Model></kml>"},
                      {"a.dae", *ReadFile(kModels + "crate.dae")}});
     }},
    {"a.neu", [] { return *ReadFile(kModels + "half.neu"); }},
    {"a.obj", [] { return *ReadFile(kModels + "crate.obj"); }},
    {"a.par",
     [] {
       return CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})}});
     }},
    {"a.plmxml", [] { return *ReadFile(kModels + "references.plmxml"); }},
    {"a.plt", [] { return std::string("IN;SP1;PU0,0;PD400,0,400,400;CI200;PA10,10;LBRoom\3;PM0;PD0,0,9,9;PM2;FP;"); }},
    {"a.prc", [] { return Written(format::Prc); }},
    {"a.prt",
     [] {
       return NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}});
     }},
    {"a.prt.1", CreoPart},
    {"a.sab", [] { return Written(format::Acis); }},
    {"a.sat", [] { return Written(format::Acis, true); }},
    {"a.sldprt",
     [] {
       return SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})}});
     }},
    {"a.stl", [] { return Written(format::Stl); }},
    {"a.stp", [] { return *ReadFile(kModels + "assembly.stp"); }},
    {"b.stp", [] { return *ReadFile(kModels + "pmi.stp"); }},
    {"a.stpx", [] { return *ReadFile(kModels + "references.stpx"); }},
    {"a.u3d", [] { return *ReadFile(kModels + "progressive.u3d"); }},
    {"b.u3d", [] { return Written(format::U3d); }},
    {"a.unv", UnvFile},
    {"a.vda", VdaFile},
    {"a.wrl", [] { return *ReadFile(kModels + "lamp.wrl"); }},
    {"a.x_b", [] { return Written(format::Parasolid); }},
    {"a.x_t", [] { return Written(format::Parasolid, true); }}};

}  // namespace

// Stands between two unnamed namespaces so that other tests can call it. The table itself stays
// private to these tests.
std::span<const SoundFile> SoundFiles() { return kFiles; }

namespace {

class DamagedFiles : public testing::TestWithParam<SoundFile> {
 protected:
  // Damaged files may cause a report with every change, which would bury the results. TearDown
  // takes the sink away again for the tests that follow.
  void SetUp() override {
    SetReportSink([](Severity, const char*, const char*) {});
  }
  void TearDown() override { SetReportSink(nullptr); }

  // As a host does it: an exception is a failure, and what was read is looked at and written.
  static bool Use(std::string content) {
    // This is the processor time of the process, not the time on the wall, so a busy machine
    // doesn't fail the test.
    const std::clock_t start = std::clock();
    // Declared before the try, so that after an exception in Load there is simply no model. If
    // only the writing throws, the model is still there and the file counts as loaded.
    LoadedModel loaded;
    try {
      loaded = Load(Source::Memory(GetParam().name, std::move(content)), Everything());
      // The order of ReadStatus matters here: values up to SeveralModels come with a model, those
      // after it without one.
      EXPECT_EQ(loaded.model != nullptr, loaded.status <= ReadStatus::SeveralModels);
      if (loaded.model) WriteU3d(*loaded.model);
    } catch (...) {
    }
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
    return loaded.model != nullptr;
  }
  // The tables are flushed first, so that entries nobody uses any more don't count as live. What
  // Measures holds is taken off, as it may grow from one count to the next without being a leak.
  static size_t LiveObjects() { return Tables().Flush(), heap::LiveCount() - Measures().size(); }
};

TEST_P(DamagedFiles, EndInAModelOrAFailureAndLeaveNothing) {
  const std::string sound = GetParam().content();
  // The sound file must load, or the damage would only test how files are refused at the door. It
  // also fills what stays alive after a first load, so the count is taken after it.
  ASSERT_TRUE(Use(sound));
  const size_t before = LiveObjects();
  // A fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // The length is at least 0 and at most one less than the whole, so the empty file may come up
  // and the sound one can't.
  for (int i = 0; i < 30; ++i) Use(sound.substr(0, random() % sound.size()));
  for (int i = 0; i < 100; ++i) {
    std::string damaged = sound;
    // One to four bytes are changed. About two of three get a random value, the others FF, which
    // makes lengths and counts huge or negative.
    for (uint32_t changes = 1 + random() % 4; changes > 0; --changes)
      damaged[random() % sound.size()] = static_cast<char>(random() % 3 ? random() : -1);
    Use(std::move(damaged));
  }
  EXPECT_EQ(LiveObjects(), before);
}

// GoogleTest takes only letters, digits and underscores in these names: "a.prt.1" becomes
// "a_prt_1". Names in one table have to stay different after that.
std::string NameOf(const testing::TestParamInfo<SoundFile>& info) {
  std::string name = info.param.name;
  std::ranges::replace(name, '.', '_');
  return name;
}

INSTANTIATE_TEST_SUITE_P(Formats, DamagedFiles, testing::ValuesIn(kFiles), NameOf);

// Damage that chance doesn't find in small files: each row crashed a reader once, or kept it busy for minutes.
std::string Repeated(std::string_view text, size_t times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// Each of its configurations shows products of its own.
std::string AssemblyOfManyConfigurations() {
  // All 10,000 models share the one file f, and each has a configuration that claims to be the
  // most recent.
  std::string tree = "<a><swFile id='f' swPath='a.sldasm' swDocType='ASSEMBLY'/>";
  for (int i = 0; i < 10'000; ++i) {
    const std::string number = std::to_string(i);
    tree += "<swModel id='" + number +
            "' swFileRef='f'><swReference swModelRef='x'/></swModel><swConfiguration swID='" + number +
            "' swMostRecentConfiguration='yes' swModelRef='" + number + "'/>";
  }
  return SolidWorksFile({{"swXmlContents/COMPINSTANCETREE", tree + "</a>"}});
}

// Each leads to the next one, and has all the rows that follow.
std::string PartWithTablesWithinTables() {
  constexpr int kCount = 5000, kRow = 64;
  const std::string head = "#UGC:2 PART 0\n";
  // Fills a row up to 64 bytes with its line break. The text may have 63 characters at most, or
  // the count of "#" would wrap around.
  const auto row = [](std::string text) { return text + std::string(kRow - 1 - text.size(), '#') + '\n'; };
  std::string tables, links;
  for (int i = 0; i < kCount; ++i) {
    char next[40];
    // Table i is row i and claims the 10,000 rows after it, so its last one is row 10,000 + i,
    // which is the link to table i + 1. Read plainly, that is 5000 * 10,000 = 50 million rows from
    // a file of 15,000.
    std::snprintf(next, sizeof next, "NEXT_TOC_ENTRY %zx ", head.size() + kRow * (i + 1));
    tables += row("#UGC_TOC 2 " + std::to_string(2 * kCount) + " 64 17");
    links += row(next);
  }
  return head + tables + Repeated(row("a 0 0 0 0 0 "), kCount) + links;
}

// Each name covers thousands of others.
std::string PartWithNamesWithinNames() {
  const std::string name = "\x01\x80\xFF\xFE\xFF\xFF\xFF\xFF";
  return SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                         {"Contents/Config-0-ResolvedFeatures", Repeated(name, 200'000)}});
}

// Thousands of features are called alike, and share a list of dimensions.
std::string PartWithSharedDimensions() {
  const std::string feature = BytesOf("\x01\x80\xFF\xFE\xFF\1x"s, std::string(9, '\0'), 1u, std::string(16, '\0'));
  // With 20,000 features and 20,000 dimensions, a list copied for each feature would have 400
  // million entries.
  const std::string dimensions = Repeated("<Dimension Name='D1'>1</Dimension>", 20'000);
  return SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                         {"Contents/Config-0-ResolvedFeatures", Repeated(feature, 20'000)},
                         {"swXmlContents/KeyWords", "<a><Hole id='1' Name='x'>" + dimensions + "</Hole></a>"}});
}

constexpr SoundFile kHarmfulFiles[] = {
    {"repeats.CATProduct", CatiaProductThatRepeats},
    {"shared_surface.CATPart", CatiaPartWithSharedSurface},
    {"long_borders.prt.1", CreoPartWithLongBorders},
    {"attributes_that_go_round.sat",
     [] {
       std::string text = Written(format::Acis, true);
       // The copies of the first body record push all later ones back by 50,000 places, while the
       // numbers by which records refer to each other stay as they were.
       const size_t body = text.find("body ");
       const std::string record = text.substr(body, text.find('\n', body) + 1 - body);
       return text.insert(body, Repeated(record, 50'000));
     }},
    {"edge_used_often.neu",
     [] {
       std::string text = *ReadFile(kModels + "half.neu");
       const std::string_view edges = "6 edge_ids 1,2\n";
       // The line must be in half.neu exactly like this. Otherwise insert throws, and as contents
       // are made outside the try of Use, the test fails.
       return text.insert(text.find(edges), Repeated(edges, 100'000));
     }},
    {"many_configurations.sldasm", AssemblyOfManyConfigurations},
    {"tables_within_tables.prt.1", PartWithTablesWithinTables},
    {"names_within_names.sldprt", PartWithNamesWithinNames},
    {"shared_dimensions.sldprt", PartWithSharedDimensions},
    {"huge_cone.stl", [] { return *ReadFile(kModels + "../fuzz/stl/huge_cone"); }},
    {"angle_that_is_no_number.plt", [] { return std::string("IN;SP1;PU0,0;PD400,0;CI65535,nan;CCnan;PM2;FP;"); }},
    {"surface_without_pieces.vda", [] { return std::string("A = HEADER / 0\nS = SURF / 0, 0, 0., 0.\nA = END\n"); }},
    {"header_without_count.vda", [] { return std::string("A = HEADER /\nA = END\n"); }},
    {"names_of_properties_told_again.par", [] {
       constexpr uint32_t kCount = 50'000;
       // All 50,000 properties lead to the same place, right behind the head of 8 bytes and the
       // 50,000 pairs of 8 bytes. There stands a table of 50,000 names, so reading it anew for
       // each property would take 2500 million steps.
       const uint32_t names = 8 + 8 * kCount;
       const std::string set = BytesOf(0u, kCount) + Repeated(BytesOf(0u, names), kCount) + BytesOf(kCount) +
                               Repeated(BytesOf(7u, 1u, "a"), kCount);
       // The 48 is where the set begins: 24 + 4 + 16 + 4 bytes stand before it.
       return CompoundFile(
           {{"PARASOLID/STREAM0.X_B", Balls({"0.01"})},
            {"\5Rfunnyd1AvtdbfkuIaamtae3Ie", BytesOf(std::string(24, '\0'), 1u, std::string(16, '\0'), 48u) + set}});
     }}};

// A class of its own lets the second table run through the same Use and LiveObjects without the
// random damage of the first test.
class HarmfulFiles : public DamagedFiles {};

// Whether these files load isn't checked, as either outcome will do. What counts is the time limit
// within Use and that no objects stay behind.
TEST_P(HarmfulFiles, EndSoonAndLeaveNothing) {
  const size_t before = LiveObjects();
  Use(GetParam().content());
  EXPECT_EQ(LiveObjects(), before);
}

INSTANTIATE_TEST_SUITE_P(Formats, HarmfulFiles, testing::ValuesIn(kHarmfulFiles), NameOf);

}  // namespace
}  // namespace kvn::kernel

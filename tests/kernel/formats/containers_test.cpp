// Files of CAD systems that keep Parasolid's bodies among much else. All of them are built here.
#include <sstream>

#include "base/files.h"
#include "frame/handles.h"
#include "host.h"
#include "kernel/formats/described/described.h"
#include "kernel/formats/file_information.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/incremental_load.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/write.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

using ContainersTest = MadeFilesTest;

// Read reports lengths in millimetres while the made bodies are in metres, so a radius of "0.01"
// is seen as r10. The part written first has to stay in the folder, because the assembly below
// refers to it.
TEST_F(ContainersTest, SolidEdge) {
  const std::string part = Write("ball.par", CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01"})}}));
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));

  // One use of the part: a matrix of 16 doubles, then 48 zero bytes and the name in wide
  // characters with its terminator. The matrix has ones at 0, 5, 10 and 15 and the shift along x
  // at 12, where an untreated index would give 0. The 0.1 of "right" comes out as 100.
  const auto use = [](const std::string& name, double x) {
    std::string place;
    for (int i = 0; i < 16; ++i) place += BytesOf(i == 12 ? x : i % 5 == 0 ? 1. : 0.);
    return place + std::string(48, '\0') + Sized(Sized(Wide(name + '\0')));
  };
  // The folder and the upper case differ from what was written, ball.par in the test's own folder,
  // and the part must be found all the same. The suffix s keeps the zero at the end of the path,
  // which a plain literal would lose.
  const std::string file = std::string(18, '\0') + Sized("C:\\parts\\BALL.PAR\0"s) +
                           BytesOf(uint16_t{}, uint16_t{0xDEAD}) + std::string(20, '\0') + Sized("");
  const std::string attachments = std::string(20, '\0') + BytesOf(1u, 2u) + std::string(20, '\0') + file +
                                  BytesOf(0u, 2u) + std::string(12, '\0') + use("left", 0) + use("right", 0.1);
  const LoadedModel assembly =
      Read(Write("two.asm", CompoundFile({{"Attachments", attachments}, {"PSMroots", "roots"}})));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r10"));
  // The root takes its name from the file, the children theirs from the attachments. Each leading
  // space is one level of depth.
  EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("two", " left", " right"));
}

// A small ball and, a bit away, a large one: configurations of the same part.
std::string SolidWorksAssembly() {
  // The references lead from the configuration to model o, from there to m and n, and from both to
  // file f. Model m gives its configuration by name alone, n by number too. The third reference is
  // suppressed, so just two balls are expected. Tests have to write ball.sldprt before they read
  // this, since it only names the part.
  return SolidWorksFile({{"swXmlContents/COMPINSTANCETREE",
                          "<a><swFile id='f' swPath='D:\\Ball.SLDPRT' swDocType='PART'/>"
                          "<swFile id='g' swDocType='ASSEMBLY'/>"
                          "<swModel id='m' swFileRef='f' swConfigurationName='Small'/><swModel id='n' swFileRef='f' "
                          "swConfigurationId='2' swConfigurationName='Large'/><swModel id='o' swFileRef='g'>"
                          "<swReference swName='Ball' swReferenceNumber='1' swID='21' swModelRef='m'/>"
                          "<swReference swName='Ball' swReferenceNumber='2' swID='22' swModelRef='n' "
                          "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/>"
                          "<swReference swName='Ball' swReferenceNumber='3' swModelRef='n' swSuppressed='YES'/>"
                          "</swModel><swConfiguration swID='0' swName='Default' swModelRef='o'/></a>"}});
}

TEST_F(ContainersTest, SolidWorks) {
  // The poles of a ball and their normals. The other body was hidden.
  const std::string list = BytesOf(12u, 100u, 2u, 2u);
  // Two points of three floats, at 0.02 and -0.02 on the z axis, fit the ball of radius 0.02.
  // Nothing is drawn at 0.03, which is how the larger body counts as hidden. The 24 zero bytes
  // fill the second list, again two times three floats.
  const std::string drawn = list + BytesOf(0.f, 0.f, 0.02f, 0.f, 0.f, -0.02f) + list + std::string(24, '\0');
  const std::string part = Write(
      "ball.sldprt", SolidWorksFile({{"swXmlContents/Features",
                                      "<a><swConfiguration swID='0' swName='Small'/>"
                                      "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                                     {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                     {"Contents/Config-2-Partition", SolidWorksBalls({"0.02", "0.03"})},
                                     {"Contents/DisplayLists", drawn}}));
  const LoadedModel open = Read(part);
  // With two stored configurations and none asked for, the status says that there was a choice,
  // and the most recent one is loaded. The other stays in the tree without content.
  EXPECT_EQ(open.status, ReadStatus::SeveralModels);
  EXPECT_THAT(NamesBelow(*open.model->roots.at(0)), testing::ElementsAre("ball", " Small", " Large"));
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r20"));
  // Entries are matched regardless of case: "small" finds "Small". The drawn points don't lie on
  // this ball, but that must not hide it.
  options_.entries = {"small"};
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));
  options_.entries = {"Medium"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);

  // Components come in the configuration that the assembly uses.
  options_.entries.clear();
  // The entries had to be cleared first, because options_ is shared by all reads of a test and
  // still held "Medium". The second ball is r20 alone: the hidden body of radius 0.03 stays out
  // here too.
  const LoadedModel assembly = Read(Write("two.sldasm", SolidWorksAssembly()));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));
}

// Parts that no other assembly has. One that can't be read is missing, and costs nothing else.
TEST_F(ContainersTest, SolidWorksFilesWithinAssemblies) {
  const std::string ball = SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})}});
  // The model "two" is described once and used twice, so its two balls appear four times. Its file
  // h has no stream of its own; its structure comes entirely from this tree. Files f and g belong
  // to the streams VirtualComp/Ball and VirtualComp/Bad, whose names are the part of the file name
  // before the ^.
  const std::string tree =
      "<a><swFile id='f' swPath='D:\\Ball^all.SLDPRT' swDocType='PART'/><swFile id='g' swPath='D:\\Bad^all.SLDPRT' "
      "swDocType='PART'/><swFile id='h' swPath='D:\\two.SLDASM' swDocType='ASSEMBLY'/>"
      "<swModel id='all'><swReference swName='two' swReferenceNumber='1' swModelRef='two'/>"
      "<swReference swName='two' swReferenceNumber='2' swModelRef='two' swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0 1 0 1'/>"
      "<swReference swName='Bad' swReferenceNumber='1' swModelRef='bad'/></swModel>"
      "<swModel id='two' swFileRef='h'><swReference swName='Ball' swReferenceNumber='1' swModelRef='ball'/>"
      "<swReference swName='Ball' swReferenceNumber='2' swModelRef='ball' "
      "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/></swModel>"
      "<swModel id='ball' swFileRef='f'/><swModel id='bad' swFileRef='g'/>"
      "<swConfiguration swID='0' swName='Default' swModelRef='all'/></a>";
  const LoadedModel assembly = Read(Write("all.sldasm", SolidWorksFile({{"swXmlContents/COMPINSTANCETREE", tree},
                                                                        {"VirtualComp/Ball", ball},
                                                                        {"VirtualComp/Bad", "no file"}})));
  EXPECT_EQ(assembly.status, ReadStatus::MissingComponents);
  // Places add up along the tree: the second "two" is shifted by 1 along y and its second ball by
  // 0.1 along x, which gives 100 1000 0.
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r10", "0 1000 0 r10", "100 1000 0 r10"));
  const ProductOccurrence& root = *assembly.model->roots.at(0);
  // Names join swName and swReferenceNumber with a hyphen. "Bad-1" keeps its node, so that a host
  // can still see which file is missing.
  EXPECT_THAT(NamesBelow(root), testing::ElementsAre("all", " two-1", "  Ball-1", "  Ball-2", " two-2", "  Ball-1",
                                                     "  Ball-2", " Bad-1"));
  EXPECT_EQ(Child(root, 0).information()->original_file, "D:\\two.SLDASM");
  EXPECT_EQ(Child(root, 2).MissingFile(), "D:\\Bad^all.SLDPRT");
}

// Files have streams that belong to no configuration, and configurations without any.
TEST_F(ContainersTest, OnlyStoredConfigurationsOfSolidWorksCount) {
  // Numbers 2 and 3 are described here, while the streams below have 0 and 2. Only 2 is in both,
  // so the part has a single configuration that counts.
  const std::string description =
      "<a><swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/>"
      "<swConfiguration swID='3' swName='Small'/></a>";
  const std::string part =
      Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                           {"Contents/Config-0-Partition", "nothing"},
                                           {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  // Asking for all entries must change nothing: the status is Read rather than SeveralModels, as
  // there is just one to choose.
  for (const bool all : {false, true}) {
    options_.all_entries = all;
    const LoadedModel loaded = Read(part);
    EXPECT_EQ(loaded.status, ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r20"));
  }
  // Resets all_entries too, which the loop left on. "Small" is described but has no stream, so
  // asking for it by name fails.
  options_ = {};
  options_.entries = {"Small"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);
  options_.entries.clear();
  // The first component wants "Small", which isn't stored. Unlike a direct request, an assembly
  // then falls back to the configuration that is there.
  EXPECT_THAT(Seen(Read(Write("two.sldasm", SolidWorksAssembly()))), testing::ElementsAre("0 0 0 r20", "100 0 0 r20"))
      << "better than nothing";

  // Replaces the file that part still points to. Now both described configurations have a stream,
  // but one is damaged. All entries have to be requested so that the damaged one is tried as well,
  // and it must not take the good one with it.
  Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                       {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})},
                                       {"Contents/Config-3-Partition", "damaged"}}));
  options_.all_entries = true;
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r20"));
}

// Hosts take parts out of their model, and ask for them again.
TEST_F(ContainersTest, PartsOfSolidWorksComeAndGo) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  const std::string path = Write("two.sldasm", SolidWorksAssembly());
  const LoadedModel loaded = Read(path);
  // The model owns this occurrence, so the bare pointer is good only while loaded lives. Index 1
  // is Ball-2, the large ball.
  ProductOccurrence* const large = loaded.model->roots[0]->children()[1].get();
  // Taken before unloading and without owning anything, so it can show that the content was really
  // freed and not just detached from the tree.
  const Weak<ProductOccurrence> content = large->external_data();
  EXPECT_EQ(test::api.KVNAsmProductOccurrenceUnload(HandleOf(large)), KVN_SUCCESS);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10"));
  EXPECT_EQ(content.get(), nullptr);
  // Unloading takes the content only. The occurrence keeps its name and place in the tree, which
  // is why the same pointer can be handed to LoadContent next.
  EXPECT_EQ(large->name(), "Ball-2");
  EXPECT_EQ(LoadContent(Source::File(path), options_, *loaded.model, {{large}}), ReadStatus::Read);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));

  // A configuration that nobody had asked for.
  const std::string part = folder_ + "ball.sldprt";
  // Opened without entries, the part has only its most recent configuration, r20. Child 0 is
  // "Small", present but empty until LoadContent fills it, and r10 then comes first because it is
  // first in the tree.
  const LoadedModel open = Read(part);
  EXPECT_EQ(LoadContent(Source::File(part), options_, *open.model, {{open.model->roots[0]->children()[0].get()}}),
            ReadStatus::Read);
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
}

TEST_F(ContainersTest, DescriptionsInXmlBringAllOfASolidWorksAssembly) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  const KVNAsmModelFileExportToXMLData all{sizeof all, 1, 1, 1, 1};
  // Both kinds of file go through the same steps: an assembly that refers to a part, and a part
  // with configurations of its own.
  for (const std::string& file : {Write("two.sldasm", SolidWorksAssembly()), folder_ + "ball.sldprt"}) {
    const LoadedModel loaded = Read(file);
    const std::string xml = folder_ + "model.xml";
    EXPECT_EQ(test::api.KVNAsmModelFileExportToXMLFile(HandleOf(loaded.model.get()), &all, xml.c_str(), 0, 0, 0),
              KVN_SUCCESS);
    // Compared with what was loaded rather than with fixed values, so one check serves both files.
    // For the part this also means that the configuration that wasn't loaded must not turn up.
    EXPECT_EQ(Seen(LoadDescribedAssembly(Source::File(xml), options_)), Seen(loaded)) << file;
  }
}

TEST_F(ContainersTest, Nx) {
  Write("ball.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}}));

  // Two objects, the second of which has the components, and a third one with their places: only the second component
  // has one. Inches, where the mask says so.
  const auto structure = [](bool in_inches) {
    const std::string mask = in_inches ? "\x84\x80\x80\x80\0"s : "\0"s;
    const std::string root = "\x41\0\0\5\3\0\0"s;
    const std::string components = "\2\2\2"s + mask + "\2\2\1\3\x44\x45"s + "\0\0\0\0"s +
                                   "\1\x0A\1\0\0\0\1\0\x50\x79\0\0\0\0"s + "\0\0\0\0\0\0\xFF\xFF\xFF"s +
                                   "\1\3\4\5ONE\0\4\5TWO\0\1\3\1\2"s + "\1\2\xF0\0\1\3\1\1"s;
    const std::string places = "\3\5\3\1\5\1\2\1\1\1\2\x5A\1\5\0\1\1\1"s;
    return NxObjects({{1, root}, {3, components}, {4, places}});
  };
  // The 8 and the 2 are the lengths of "ball.prt" and "D:" and have to change with them. The
  // folder is again not where the part lies.
  const std::string references = "EXTREFSTREAM" + BytesOf(3u, 59u, '\2', 1u, 7u, 33u) + BytesOf(1u, '\0') + "\2\1"s +
                                 BytesOf(0u, 1u, 1u, 1u) + "\1\1\1"s + BytesOf(2u) + BytesOf(uint16_t{8}) + "ball.prt" +
                                 BytesOf(uint16_t{2}) + "D:";
  for (const bool in_inches : {false, true}) {
    const LoadedModel assembly = Read(Write("two.prt", NxFile({{"FastLoad/Structure", structure(in_inches)},
                                                               {"FastLoad/ExternalReferences", references}})));
    EXPECT_EQ(assembly.status, ReadStatus::Read);
    // The same bytes mean 100 millimetres or 100 inches, and 100 times 25.4 is 2540. The radius
    // stays at 10, since it comes from the part and not from the structure.
    EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", in_inches ? "2540 0 0 r10" : "100 0 0 r10"));
    ASSERT_TRUE(assembly.model);
    EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("two", " ONE", " TWO"));
  }

  // The loop wrote two.prt twice, and the version in inches came last. That is why 2540 is
  // expected below.
  const Source source = Source::File(folder_ + "two.prt");
  const LoadedModel tree = LoadTree(source, options_);
  EXPECT_EQ(tree.status, ReadStatus::Read);
  // LoadTree brings the structure without any bodies. Content then comes for the requested child
  // alone, so the first component remains empty.
  EXPECT_THAT(Seen(tree), testing::IsEmpty());
  EXPECT_EQ(LoadContent(source, options_, *tree.model, {{tree.model->roots[0]->children()[1].get()}}),
            ReadStatus::Read);
  EXPECT_THAT(Seen(tree), testing::ElementsAre("2540 0 0 r10"));
}

// Colours are numbers in a table of the part: 6 and 201.
std::string NxPalette() {
  std::string palette = "\x01\x80\xD9"s;
  // The count 217 is the 0xD9 that ends the opening bytes, so both must change together. The entry
  // with the name "Sky" is longer than the others, so entries can't be found by multiplying an
  // index by a fixed size.
  for (int i = 0; i < 217; ++i)
    palette += i == 5 ? "\2\1\0\3\5\7\1"s : i == 200 ? "\2\0\0\1\4\5Sky\0\1"s : "\2\0\0\0\5\7\1"s;
  return palette;
}
// The bytes for the faces are put in as they are, as one byte or two. Callers pass plain literals,
// which would end at a zero byte.
std::string NxBody(const std::string& color_of_faces) {
  return "\1\2\3\x80\x8B\4\4\1\xC0\x44\4\0\6\2"s + "\3\1\1\0\0\0\1\4\x14"s + "\1\3\x40\x41"s + "\1\2\1\1\2"s +
         color_of_faces + "\1\2\1"s;
}

// Faces may have other ones than their body.
TEST_F(ContainersTest, NxColors) {
  // Object 9 is too short to be a body. It must yield no colour and leave those of 7 and 8 intact.
  const std::string objects = NxObjects({{7, NxBody("\6")}, {8, NxBody("\x80\xC8")}, {9, "\1\2"}});
  const nx::BodyColors colors(NxPalette(), objects);
  EXPECT_EQ(colors.Of(7), (Color{1, 0, 0.5}));
  EXPECT_EQ(colors.Of(8), (Color{0, 0, 1}));
  EXPECT_EQ(colors.Of(9), std::nullopt);
}

// Programs that chose the same container are told apart by what is in it.
TEST_F(ContainersTest, SayWhoseTheyAre) {
  // The length counts characters, not bytes, and includes the terminating zero.
  const auto text = [](const std::string& value) {
    return BytesOf(31u, static_cast<uint32_t>(value.size() + 1)) + Wide(value + '\0');
  };
  // Steps of 100 nanoseconds since 1601, as Windows counts file times. The value is
  // 2024-01-02T03:04:05.
  const std::string time = BytesOf(64u, 133'486'382'450'000'000u);
  const std::string summary = PropertySet({{13, time}, {18, text("Solid Edge")}});
  // Versions are derived from what each container holds. In 0xDE000084 the first byte is 222 and
  // the last 132, hence 222.00.00.132. The thousands of _MO_VERSION_ plus 2007 give the year: 6000
  // is 2013 and 11000 is 2018. For NX the version is the number after "NX", without the blank that
  // follows it. The last two cases are recognised by their streams but tell nothing more, so their
  // fields stay empty.
  const struct {
    std::string_view family;
    std::string content;
    FileInformation told;
  } cases[] = {
      {"SE",
       CompoundFile({{"PSMroots", "roots"},
                     {"BuildVersions", BytesOf(0xDC000D04, 0xDE000084)},
                     {"\5SummaryInformation", summary}}),
       {"Solid Edge", "Solid Edge", "222.00.00.132", "2024-01-02T03:04:05"}},
      {"INV",
       CompoundFile(
           {{"RSeStorage/RSeDb", "-"},
            {"\5a", PropertySet({{255, text("Design Tracking Properties")}, {67, text("2021 (Build 250183000)")}})},
            {"\5b", PropertySet({{255, text("Design Tracking Control")}, {17, time}})}}),
       {"Inventor", "Inventor", "2021 (Build 250183000)", "2024-01-02T03:04:05"}},
      {"SLW",
       CompoundFile({{"Contents/Config-0", "-"}, {"_MO_VERSION_6000/History", "-"}, {"\5SummaryInformation", summary}}),
       {"SolidWorks", "SolidWorks", "2013", "2024-01-02T03:04:05"}},
      {"SLW",
       SolidWorksFile({{"_MO_VERSION_11000/History", "-"}, {"docProps/core.xml", "<a><modified>2024</modified></a>"}}),
       {"SolidWorks", "SolidWorks", "2018", "2024"}},
      {"UNIGRAPHICS", CompoundFile({{"UG_PART/UG_PART", "NX\0V\0NX 8.5.3 \0me"s}}), {"NX", "NX 8.5.3", "8.5.3", ""}},
      {"UNIGRAPHICS",
       NxFile({{"UG_PART/UG_PART", "\x19STEP214TOUG NX2506.3001\0A"s},
               {"qafmetadata", "<a><modifyTime>2024</modifyTime><modifyTime>2023</modifyTime></a>"}}),
       {"NX", "STEP214TOUG NX2506.3001", "2506.3001", "2024"}},
      {"REVIT", CompoundFile({{"BasicFileInfo", "-"}}), {}},
      {"DGN", CompoundFile({{"Dgn~H", "-"}}), {}},
  };
  for (const auto& [family, content, told] : cases) {
    // The name gives no hint of the format, so it has to be found from the content alone.
    const Source source = Source::Memory("upload.tmp", content);
    const Format* const format = FindFormat(source);
    ASSERT_TRUE(format) << family;
    EXPECT_EQ(format->family, family);
    EXPECT_THAT(InformationOf(source, *format), testing::FieldsAre(told.system, told.program, told.version, told.time));
  }
  // Being a compound file is not enough: without a stream that a format knows, none is found.
  EXPECT_FALSE(FindFormat(Source::Memory("letter.doc", CompoundFile({{"WordDocument", "-"}}))));
}

// As JT, in metres: a tetrahedron that fills the box around a ball.
std::string NxMesh(double x, double radius) {
  // Every other corner of a cube from -1 to 1. Scaled by the radius, they touch all six sides of
  // the ball's box, so mesh and ball have equal bounds.
  const Vec3 corners[] = {{-1, -1, -1}, {1, 1, -1}, {1, -1, 1}, {-1, 1, 1}};
  std::ostringstream text;
  text << "solid\n";
  for (int i = 0; i < 4; ++i) {
    text << "facet normal 0 0 0\nouter loop\n";
    // Three corners in a row, starting at i, leave out a different one each time. The four facets
    // are thus the four sides of the tetrahedron.
    for (int k = 0; k < 3; ++k) {
      const Vec3 corner = corners[(i + k) % 4] * radius;
      text << "vertex " << x + corner.x << ' ' << corner.y << ' ' << corner.z << '\n';
    }
    text << "endloop\nendfacet\n";
  }
  const Ref<ModelFile> model = Load(Source::Memory("body.stl", text.str() + "endsolid\n"), {}).model;
  // STL has no unit. Setting 1000 millimetres makes the numbers metres, so that 0.01 is 10
  // millimetres, like the bodies in the part.
  model->unit = 1000;
  WriteOptions options;
  options.jt_version = JtVersion::V9_5;
  const std::string path = TemporaryPath(".jt");
  EXPECT_EQ(kernel::Write(*model, format::Jt, path, options), WriteStatus::Written);
  return ReadFile(path).value();
}

// Two of three bodies were steps on the way, and one that is shown exists as a mesh only.
TEST_F(ContainersTest, NxPartsShowWhatHasAMesh) {
  const std::string ball = NxMesh(0, 0.01), other = NxMesh(0.1, 0.02);
  // Seven numbers of four bytes make the 28 bytes before the first mesh. Mesh 7 therefore starts
  // at 28 and mesh 8 right behind the first one. Another number in front would move both.
  const std::string meshes = BytesOf(8u, 2u, 0u, 7u, 28u, 8u, static_cast<uint32_t>(28 + ball.size())) + ball + other;
  // Numbers 7 and 8 tie the meshes to the objects that hold their colours. Of the three bodies
  // only the one of radius 0.01 fits a mesh; 0.03 and 0.05 fit none and are left out. Mesh 8 lies
  // at 0.1, where no body is, and is shown as it is.
  const LoadedModel part =
      Read(Write("part.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.03", "0.01", "0.05"}) + NxPalette()},
                                     {"FastLoad/RMFastLoad", NxObjects({{7, NxBody("\6")}, {8, NxBody("\x80\xC8")}})},
                                     {"FastLoad/JT", meshes}})));
  ASSERT_EQ(part.status, ReadStatus::Read);
  // The item that is only a mesh comes before the body, so the colours below are in that order
  // too: first that of object 8, then that of 7.
  EXPECT_THAT(Seen(part), testing::ElementsAre("100 0 0 r20", "0 0 0 r10"));
  const auto& items = part.model->roots.at(0)->part->items;
  EXPECT_EQ(ColorOf(*items.at(0)), (Color{0, 0, 1}));
  EXPECT_EQ(ColorOf(*items.at(1)), (Color{1, 0, 0.5}));
}

}  // namespace
}  // namespace kvn::kernel

// Parts and assemblies of NX.
#include <sstream>

#include "base/files.h"
#include "base/packing.h"
#include "base/report.h"
#include "kernel/formats/incremental_load.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/shown_bodies.h"
#include "kernel/formats/write.h"
#include "kernel/graphics/scene.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/flat_drawing.h"
#include "kernel/markup/view.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

using NxTest = MadeFilesTest;

// Two objects, the second of which has the components, and a third one with their places: only the second component has
// one. Inches, where the mask says so.
std::string NxStructure(bool in_inches, const std::string& names, const std::string& references,
                        const std::string& numbers = "\x44\x45") {
  // The s suffix keeps the zero bytes: without it a literal would end at its first \0 and the
  // object would come out short.
  const std::string mask = in_inches ? "\x84\x80\x80\x80\0"s : "\0"s;
  const std::string root = "\x41\0\0\5\3\0\0"s;
  // Callers pass names, references and numbers already packed, and these must fit two components.
  const std::string components = "\2\2\2"s + mask + "\2\2\1\3" + numbers + "\0\0\0\0"s +
                                 "\1\x0A\1\0\0\0\1\0\x50\x79\0\0\0\0"s + "\0\0\0\0\0\0\xFF\xFF\xFF"s + names +
                                 "\1\3\1\2"s + references;
  const std::string places = "\3\5\3\1\5\1\2\1\1\1\2\x5A\1\5\0\1\1\1"s;
  return NxObjects({{1, root}, {3, components}, {4, places}});
}

// The files that components refer to, all in one folder.
std::string NxReferences(const std::vector<std::string>& files) {
  const auto count = static_cast<uint32_t>(files.size());
  // The texts are the files followed by their folder, hence count + 1 of them. For one file these
  // are ball.prt with index 0 and D: with index 1.
  std::string list = BytesOf(1u, '\0') + static_cast<char>(count + 1), texts = BytesOf(count + 1);
  for (uint32_t i = 0; i < count; ++i) {
    // An entry gives its file by i and the folder by count, which is the index of the last text.
    // With three files the second entry holds 1, 3, 3, 3.
    list += "\1" + BytesOf(i, count, count, count) + "\1\1\1"s;
    texts += BytesOf(static_cast<uint16_t>(files[i].size())) + files[i];
  }
  // 33 is the length of the header: 12 characters, five numbers of 4 bytes and a single byte. The
  // list begins right there, and the texts begin where the list ends.
  const auto at = static_cast<uint32_t>(33 + list.size());
  return "EXTREFSTREAM" + BytesOf(3u, at, '\2', 1u, 7u, 33u) + list + texts + BytesOf(uint16_t{2}) + "D:";
}

TEST_F(NxTest, Assemblies) {
  // The ball has to be in the folder before the assembly is read, since both components refer to
  // it.
  Write("ball.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}}));
  // The byte before a name is its length plus 2: \5 for ONE, and \7 for the five bytes of the name
  // with an umlaut further down.
  const std::string names = "\1\3\4\5ONE\0\4\5TWO\0"s, references = "\1\2\xF0\0\1\3\1\1"s;
  // The file in inches comes last and stays on disk, which the steps behind the loop rely on.
  for (const bool in_inches : {false, true}) {
    const LoadedModel assembly =
        Read(Write("two.prt", NxFile({{"FastLoad/Structure", NxStructure(in_inches, names, references)},
                                      {"FastLoad/ExternalReferences", NxReferences({"ball.prt"})}})));
    EXPECT_EQ(assembly.status, ReadStatus::Read);
    // A place of 100 becomes 100 * 25.4 = 2540 when the assembly is in inches. The radius stays
    // 10, because the unit of the assembly doesn't touch what is in ball.prt.
    EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", in_inches ? "2540 0 0 r10" : "100 0 0 r10"));
    ASSERT_TRUE(assembly.model);
    EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("two", " ONE", " TWO"));
  }

  const Source source = Source::File(folder_ + "two.prt");
  // LoadTree brings the occurrences without their shapes, so nothing is seen until LoadContent is
  // called for some of them.
  const LoadedModel tree = LoadTree(source, options_);
  EXPECT_EQ(tree.status, ReadStatus::Read);
  EXPECT_THAT(Seen(tree), testing::IsEmpty());
  // Only the second component is asked for. The first one refers to the same ball.prt and still
  // stays empty: content goes to the chosen occurrence, not to all that use the file.
  EXPECT_EQ(LoadContent(source, options_, *tree.model, {{tree.model->roots[0]->children()[1].get()}}),
            ReadStatus::Read);
  EXPECT_THAT(Seen(tree), testing::ElementsAre("2540 0 0 r10"));
}

// Colours are numbers in a table of the part: 6 and 201.
std::string NxPalette() {
  std::string palette = "\x01\x80\xD9"s;
  // i counts from 0 and colours from 1, so i == 5 makes colour 6 and i == 200 makes colour 201.
  // The tests expect them as 1 0 0.5 and 0 0 1.
  for (int i = 0; i < 217; ++i)
    palette += i == 5 ? "\2\1\0\3\5\7\1"s : i == 200 ? "\2\0\0\1\4\5Sky\0\1"s : "\2\0\0\0\5\7\1"s;
  return palette;
}

// How a component is drawn, where it stands along x, and whether it lies in another.
std::string NxShown(bool is_hidden, const std::string& x, bool is_within) {
  // x comes in packed. For the second component it is the same \x50\x79\0\0 that NxStructure
  // holds, so both descriptions put it at one place.
  return "\x40\2\4\1\xC0\x45\4"s + (is_hidden ? '\4' : '\0') + "\6\2\1\0\0"s + x + "\0\1\0\0\0\0\1\0\0\0\0\1"s +
         "\xFF\xFF\0\xFF"s + (is_within ? '\x3F' : '\xFF');
}

TEST_F(NxTest, HiddenComponents) {
  Write("ball.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}}));
  // The assembly itself stands where its first component does.
  const std::string shown =
      NxShown(false, "\0"s, false) + NxShown(true, "\0"s, true) + NxShown(false, "\x50\x79\0\0"s, true);
  const std::string names = "\1\3\4\5ONE\0\4\5TWO\0"s, references = "\1\2\xF0\0\1\3\1\1"s;
  // 28 is the size of the seven numbers in front, so the shown objects begin right behind them.
  // OldSections and OldAssemblies have a page of 540 bytes before such numbers and therefore say
  // 568.
  const LoadedModel assembly =
      Read(Write("two.prt", NxFile({{"UG_PART/UG_PART", BytesOf(1u, 1u, 0u, 1u, 6u, 28u, 0u) + shown + NxPalette()},
                                    {"FastLoad/Structure", NxStructure(false, names, references)},
                                    {"FastLoad/ExternalReferences", NxReferences({"ball.prt"})}})));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  // ONE is hidden and TWO isn't, so the ball at 0 is missing and the one at 100 is left.
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("100 0 0 r10"));
  // The colour is told by the assembly: ball.prt holds only a ball and has no palette.
  EXPECT_EQ(ColorOf(Child(*assembly.model->roots.at(0), 0)), (Color{1, 0, 0.5}));
}

// Near objects are told by how far away they are: 0x56 and 0x8055 are two. Nobody needs their file, which isn't there.
TEST_F(NxTest, NearAndFarComponents) {
  // Here both components are hidden, and there is no entry for the assembly itself as in
  // HiddenComponents.
  const std::string shown = NxShown(true, "\0"s, true) + NxShown(true, "\x50\x79\0\0"s, true);
  const std::string names = "\1\3\4\5ONE\0\4\5TWO\0"s, references = "\1\2\xF0\0\1\3\1\1"s;
  // The numbers take three bytes instead of the usual two, because the second one is written in
  // two bytes.
  const LoadedModel assembly =
      Read(Write("two.prt", NxFile({{"UG_PART/UG_PART", BytesOf(1u, 1u, 0u, 1u, 6u, 28u, 0u) + shown + NxPalette()},
                                    {"FastLoad/Structure", NxStructure(false, names, references, "\x56\x80\x55")},
                                    {"FastLoad/ExternalReferences", NxReferences({"ball.prt"})}})));
  // The status is Read although ball.prt was not written: a hidden component is left out without a
  // need for its file.
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::IsEmpty());
}

// In older files only the name tells which file a component has. One that was renamed has the file that is left.
TEST_F(NxTest, ComponentsThatReferToNoFile) {
  // The file has a small umlaut and its component a capital one, so names have to be compared
  // without regard to case beyond ASCII too.
  Write("b\xC3\xA4ll.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}}));
  Write("large.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.02"})}}));
  // There are three files for two components. two.prt is the assembly itself and the first name
  // finds its own file, which leaves large.prt for BIG. The radius of 20 at the second place
  // proves it.
  const LoadedModel assembly = Read(Write(
      "two.prt", NxFile({{"FastLoad/Structure", NxStructure(false, "\1\3\4\7B\xC3\x84LL\0\4\5BIG\0"s, "")},
                         {"UG_PART/ExternalReferences", NxReferences({"two.prt", "b\xC3\xA4ll.prt", "large.prt"})}})));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));
}

// As JT, in metres: a tetrahedron that fills the box around a ball.
std::string NxMesh(double x, double radius) {
  // These are every second corner of a cube. They reach -1 and 1 along each axis, so a radius of
  // 0.01 gives the box of a ball of that size, and Seen tells the same numbers for both.
  const Vec3 corners[] = {{-1, -1, -1}, {1, 1, -1}, {1, -1, 1}, {-1, 1, 1}};
  std::ostringstream text;
  text << "solid\n";
  for (int i = 0; i < 4; ++i) {
    text << "facet normal 0 0 0\nouter loop\n";
    for (int k = 0; k < 3; ++k) {
      // Facet i takes the corners i, i + 1 and i + 2, counted around, and leaves out the fourth.
      // Facet 3 has the corners 3, 0 and 1.
      const Vec3 corner = corners[(i + k) % 4] * radius;
      text << "vertex " << x + corner.x << ' ' << corner.y << ' ' << corner.z << '\n';
    }
    text << "endloop\nendfacet\n";
  }
  // The mesh is loaded from STL in memory and written as JT to a temporary file, so the tests that
  // use it depend on the STL reader and the JT writer as well.
  const Ref<ModelFile> model = Load(Source::Memory("body.stl", text.str() + "endsolid\n"), {}).model;
  // STL has no unit. With 1000 the numbers are metres like those of the balls, and 0.01 becomes
  // 10. This has to be set before the model is written.
  model->unit = 1000;
  WriteOptions options;
  options.jt_version = JtVersion::V9_5;
  const std::string path = TemporaryPath(".jt");
  // EXPECT and not ASSERT, since a fatal assertion returns without a value and compiles only in
  // void functions.
  EXPECT_EQ(kernel::Write(*model, format::Jt, path, options), WriteStatus::Written);
  return ReadFile(path).value();
}

// A list of all objects with the names of their kinds, which are numbered from 1 on: kinds without objects stand behind
// the others, the last one is what all objects are. The numbers of objects begin with 7.
std::string NxStore(const std::vector<std::pair<std::string, std::vector<std::string>>>& kinds, char version = 9) {
  // A text has its length in 2 bytes in front and no zero at its end.
  const auto text = [](const std::string& s) { return BytesOf(static_cast<uint16_t>(s.size())) + s; };
  std::string bases, names, counts, places, objects;
  std::vector<uint32_t> sizes;
  for (const auto& [name, made] : kinds) {
    // A kind with objects is based on the last kind, given by its index from 0, and 0xFFFF stands
    // for no base. The last kind has to be empty, or it would become its own base.
    bases += BytesOf(static_cast<uint16_t>(made.empty() ? 0xFFFF : kinds.size() - 1));
    names += "\6" + text("") + BytesOf(1u) + text("UGS::" + name) + BytesOf(1u);
    counts += BytesOf(static_cast<uint32_t>(made.size()));
    // Objects are laid end to end with nothing between them. Their sizes are kept, because their
    // places are known only when all tables in front of them are complete.
    for (const std::string& object : made) sizes.push_back(object.size()), objects += object;
  }
  const std::string fields =
      "opt_att" + BytesOf(1u) + "\7" + text("") + BytesOf(1u) + text("") + text("first_record_area") + BytesOf(1u);
  const auto object_count = static_cast<uint32_t>(sizes.size()), kind_count = static_cast<uint32_t>(kinds.size());
  // The first object begins here: behind 59 bytes of header, the tables, 4 bytes for the count of
  // objects, and 8 bytes for each object, half of them in places and half in numbers. Whatever is
  // added in front of the objects has to be counted here as well.
  auto at =
      static_cast<uint32_t>(59 + bases.size() + names.size() + fields.size() + counts.size() + 8 * object_count + 4);
  // This is the size of the whole store. It has to be taken before the loop below moves at along.
  const uint32_t end = at + objects.size();
  std::string numbers = BytesOf(object_count);
  // With a first object of 5 bytes at 300, places gets 300 and then 305.
  for (const uint32_t size : sizes) places += BytesOf(at), at += size;
  // Objects are numbered in the order in which the kinds list them: the first is 7, the second 8.
  // The tables of meshes in the tests refer to these numbers.
  for (uint32_t i = 0; i < object_count; ++i) numbers += BytesOf(7 + i);
  // 19 single bytes and ten numbers of 4 bytes make up the 59 counted above.
  return "OM\1\1\0\0\0"s + version + "\0\0\0\4"s + std::string(7, '\0') +
         BytesOf(0u, 0u, object_count, 1u, 0u, kind_count, 1u, 1u, 0u, end) + bases + names + fields + counts + places +
         numbers + objects;
}

// Links to the next object.
const std::string kLinked = "\1\1\xFF\1\0\xF0\0\1\0\1\x41"s;

// Two of three bodies were steps on the way, and one that is shown exists as a mesh only. Faces may have other colours
// than their body.
TEST_F(NxTest, PartsShowWhatHasAMesh) {
  const std::string ball = NxMesh(0, 0.01), other = NxMesh(0.1, 0.02);
  // Seven numbers take 28 bytes, so the first mesh begins at 28 and the second where the first
  // ends. 7 and 8 are the two objects of Facet::JT::Body, which therefore have to be the first
  // objects in the store.
  const std::string meshes = BytesOf(8u, 2u, 0u, 7u, 28u, 8u, static_cast<uint32_t>(28 + ball.size())) + ball + other;
  for (const char version : {7, 9}) {
    const auto look = [&](const std::string& color, const std::string& fields = "\0"s) {  // the layer is 1
      // Below version 8 a \1 stands at the end, from then on it stands in front of the colour. The
      // length is the same in both.
      return "\1\1\xFF" + fields + "\1\1\1\1" + (version < 8 ? color + "\2\1" : "\1" + color + "\2");
    };
    const std::string see_through = "\1\0\xF0\0\1\0\xA1\x1E\xE0\x29"s;  // 40 %
    const std::string store = NxStore({{"RM_one_int_record_area", {}},
                                       {"Facet::JT::Body", {look("\7"), look("\x80\xC8", see_through)}},
                                       {"Solid::Body", {look("\7") + "\1\1"}},
                                       {"Solid::Face", {look("\6") + "\1\6", look("\xC0\x7F\xFF") + "\1\6"}},
                                       {"OM::StorableObject", {}}},
                                      version);
    // Of the three balls only the one of 0.01 has a mesh of its size, so those of 0.03 and 0.05
    // are left out. The mesh at 0.1 fits none of them and is shown as it is.
    const LoadedModel part =
        Read(Write("part.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.03", "0.01", "0.05"}) + store + NxPalette()},
                                       {"FastLoad/JT", meshes}})));
    ASSERT_EQ(part.status, ReadStatus::Read);
    // The body that is a mesh only comes first, which the indices below rely on.
    EXPECT_THAT(Seen(part), testing::ElementsAre("100 0 0 r20", "0 0 0 r10"));
    const auto& items = part.model->roots.at(0)->part->items;
    EXPECT_EQ(ColorOf(*items.at(0)), (Color{0, 0, 1}));
    EXPECT_EQ(ColorOf(*items.at(1)), (Color{1, 0, 0.5}));
    // 40 % see-through leaves 60 % of 255, which is 153: the number grows with opacity.
    EXPECT_EQ(Tables().StyleAt(items[0]->graphics()->style)->transparency, 153);
  }
}

TEST_F(NxTest, PartsOfSketchesHaveNoBody) {
  // Static, because a lambda without captures can't use a local variable of the test. told keeps
  // the last report only.
  static std::string told;
  SetReportSink([](Severity, const char*, const char* text) { told = text; });
  const LoadedModel sketches = Read(Write("part.prt", NxFile({{"UG_PART/UG_PART", NxPalette()}})));
  // The sink is taken away before the other files are read, so told is what the first one caused.
  SetReportSink(nullptr);
  EXPECT_EQ(sketches.status, ReadStatus::Read);
  EXPECT_THAT(told, testing::StartsWith("The model has no body: "));
  // The content is the same under another name: without the section UG_PART/UG_PART the file can't
  // be read as a part.
  EXPECT_EQ(Read(Write("part.prt", NxFile({{"UG_PART/Other", NxPalette()}}))).status, ReadStatus::CannotRead);
  const std::string references = NxReferences({"two.prt", "ball.prt"});
  // The palette alone reads as a part without bodies. With references to other files, and nothing
  // that places components, the same content is too old.
  EXPECT_EQ(
      Read(Write("two.prt", NxFile({{"UG_PART/UG_PART", NxPalette()}, {"UG_PART/ExternalReferences", references}})))
          .status,
      ReadStatus::TooOld)
      << "an assembly of before 2012";
}

// Some bodies have a mesh and aren't seen: pieces of views that cut the model lie on a layer of their own, others were
// removed, or are hidden.
TEST_F(NxTest, MeshesOfUnseenBodies) {
  const std::string ball = NxMesh(0, 0.01), other = NxMesh(0, 0.02), start = "\1\1\xFF\0"s;
  const std::string meshes = BytesOf(8u, 2u, 0u, 7u, 28u, 8u, static_cast<uint32_t>(28 + ball.size())) + ball + other;
  // hidden differs from look in a single byte, \4 instead of \1.
  const std::string look = "\1\1\1\1\1\2\2", hidden = "\1\1\1\1\4\2\2";
  const std::string number = "\6\1";  // and the one within the body, which only its pieces have
  // In each round one thing keeps the second mesh from being seen, in the order told above: its
  // layer, its own state, or the hidden body that it links to.
  for (const auto& [unseen, body] : {std::pair(start + "\1\1\1\1\1\2\x81\x0F", look),
                                     std::pair(start + "\1\1\7\1\1\2\2", look), std::pair(kLinked + look, hidden)}) {
    // The first mesh is the same visible one in all rounds, so an empty result would be wrong too.
    const std::string store = NxStore({{"RM_one_link_record_area", {}},
                                       {"Facet::JT::Body", {start + look, unseen}},
                                       {"Solid::Body", {start + body + number}},
                                       {"OM::StorableObject", {}}});
    const LoadedModel part = Read(
        Write("part.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01", "0.02"}) + store}, {"FastLoad/JT", meshes}})));
    // Both balls are in the model, so the unseen one would show up as r20.
    EXPECT_THAT(Seen(part), testing::ElementsAre("0 0 0 r10"));
  }
}

// Of two balls at the same place the second is shown. The first was a step on the way: nobody waits for it, nor hears
// that it is damaged.
TEST_F(NxTest, BodiesAreToldByTheirNumbers) {
  // number is the last value in the text of the ball. It tells the two bodies apart, which are
  // otherwise made alike.
  const auto ball = [](const std::string& number) { return BallWith("body_id", "11 0 0", "82 1 11 " + number, true); };
  std::string damaged = ball("4");
  // 6 is the length of the radius with its two spaces. If it weren't found, replace would get npos
  // and throw, so the ball can't stay whole unnoticed.
  damaged.replace(damaged.find(" 0.01 "), 6, " -1 ");
  // Five numbers take 20 bytes, so the only mesh begins at 20. It belongs to object 7, the first
  // in the store.
  const std::string mesh = NxMesh(0, 0.01), meshes = BytesOf(8u, 1u, 0u, 7u, 20u) + mesh;
  const std::string look = "\x47\1\4\1\1\2\2", hidden = "\x47\1\4\1\5\2\2", number = "\6\1\x93\x8E";
  // A field of the second kind in the store below, RM_unheard_of, stands in front of what the body
  // tells, and the reader has to get past it.
  const std::string unknown = "\1\1\xFF\1\0\xF0\0\2\0G\xFF\xFFGG"s;
  // Without meshes the section FastLoad/JT is still there, but empty, so the choice of the body
  // has to work without them.
  const auto read = [&](const std::string& body, bool has_meshes) {
    const std::string store = NxStore({{"RM_one_link_record_area", {}},
                                       {"RM_unheard_of", {}},
                                       {"Facet::JT::Body", {kLinked + look}},
                                       {"Solid::Body", {unknown + body + number}},
                                       {"OM::StorableObject", {}}});
    const std::string model = NxBodies({damaged, ball("5")}) + store;
    return Read(Write("part.prt", NxFile({{"UG_PART/UG_PART", model}, {"FastLoad/JT", has_meshes ? meshes : ""}})));
  };
  options_.read_features = false;  // nobody hears that there are none
  static std::string told;
  for (const bool has_meshes : {true, false}) {
    // Reports are added up here, so a later one can't hide an earlier one.
    SetReportSink([](Severity, const char*, const char* text) { told += text; });
    const LoadedModel part = read(look, has_meshes);
    SetReportSink(nullptr);
    EXPECT_EQ(told, "");
    ASSERT_THAT(Seen(part), testing::ElementsAre("0 0 0 r10"));
    // The number tells which body was taken: 5 is the second, undamaged one.
    EXPECT_EQ(nx::NumberOf(part.model->roots.at(0)->part->items.at(0)->attributes()), 5u);
    EXPECT_THAT(Seen(read(hidden, has_meshes)), testing::IsEmpty());
    // When asked for, a hidden body is read as well, but it comes without the flag that shows it.
    options_.read_hidden = true;
    const LoadedModel all = read(hidden, has_meshes);
    ASSERT_THAT(Seen(all), testing::ElementsAre("0 0 0 r10"));
    EXPECT_FALSE(all.model->roots.at(0)->part->items.at(0)->graphics()->behaviour & GraphicsBehaviourShow);
    // The next round again expects that the hidden body is missing.
    options_.read_hidden = false;
  }
}

// Until 2017 the table of sections stands behind a page, and these began in another way with nearly each version.
TEST_F(NxTest, OldSections) {
  // The page has 6 + 534 = 540 bytes. With the seven numbers behind it that makes 568, which is
  // the position given among these numbers.
  const std::string ball = Balls({"0.01"}), packed = PackZlib(ball), page = "\0\0UGII"s + std::string(534, '\0');
  struct Case {
    // 0x80000000 goes with a packed body and 0x40000000 with a header in front. The last digit is
    // the length of a text before the body: 5 for "lines".
    uint32_t flags;
    std::string header;
  };
  // size and version take 8 bytes, and rest is the number of zeros that follow them.
  const auto header = [](uint32_t size, uint32_t version, size_t rest) {
    return BytesOf(size, version) + std::string(rest, '\0');
  };
  for (const auto& [flags, start] :
       {Case{0, ""}, Case{5, "lines"}, Case{0x40000000, header(20, 1, 4)}, Case{0xC0000000, header(29, 3, 13)},
        Case{0xC0000005, header(37, 4, 17) + "lines"}, Case{0xC0000000, header(45, 5, 29)}}) {
    const std::string& body = flags & 0x80000000 ? packed : ball;
    // The size is that of the body as it is stored, packed or not, without the header and the text
    // in start.
    const std::string model =
        page + BytesOf(1u, 1u, 0u, 0u, 16u, 568u, 0u, flags, static_cast<uint32_t>(body.size())) + start + body;
    EXPECT_THAT(Seen(Read(Write("part.prt", NxFile({{"UG_PART/UG_PART", model}})))), testing::ElementsAre("0 0 0 r10"))
        << flags << ' ' << start.size();
  }
}

// What objects have, by the numbers of these kinds.
constexpr char Link = 1, Links = 2, Piece = 3, Pieces = 4, Numbers = 5, TextPlace = 6, LinePlace = 7, Text = 8,
               Name = 9, Style = 10, DesignersView = 11;
// areas has one char for each field, which is the number of its kind, and a zero ends them. kPlain
// below begins an object that has no such fields.
std::string With(const std::string& areas) { return "\1\1\xFF\1\0\xF0\0"s + areas + '\0'; }

const std::string kPlain = "\1\1\xFF\0"s, kOnPlane = "\xE0\x40\1\0\x61"s;
const std::string kDepth = BytesOf(0.f, 0.f, 100.f) + std::string(28, '\0') + "\1\1";  // at the end of texts
const std::string kFace = kPlain + "\1\1\1\1\1\1\2\1\6"s;

// A ball with objects that lie on a plane: the first one is a view of the second from above.
std::string NxAnnotated(const std::vector<std::pair<std::string, std::string>>& objects) {
  std::vector<std::pair<std::string, std::vector<std::string>>> kinds;
  // The order gives these kinds their numbers and has to stay that of the constants above, from
  // Link = 1 to DesignersView = 11.
  for (const char* const kind :
       {"RM_one_link_record_area", "RM_link_record_area", "RM_one_complex_record_area", "RM_complex_record_area",
        "RM_double_record_area", "TXTBL1", "LINEBK", "EDTEXT", "NAMREC", "PBDIMR", "VIEW_modeling"})
    kinds.push_back({kind, {}});
  // The kinds before have no objects, so this is object 7, the view is 8, and those of the caller
  // follow from 9 on.
  kinds.push_back({"MATRIX", {kPlain + "\1\1\1\1\1\0\0\0\1\0"s}});
  kinds.push_back({"VIEW_base",
                   {With({Links, Piece, Link}) + kOnPlane + "\x3F\1" + Name + "\4\5Top\0\1"s + "\xC8\1\1\x81\1\2\x41"s +
                    "\1\1\1\1\1\1\1"s + "\0\0\0\0\2\0\2\0\2\1\0"s + DesignersView}});
  // Objects keep the order of the caller, and links depend on it: \x41 leads to the next object
  // and \x42 to the one after that. Moving an object or putting one between others breaks them.
  for (const auto& [kind, object] : objects) kinds.push_back({kind, {object}});
  // This has to come last, as NxStore makes the last kind the base of those that have objects.
  kinds.push_back({"OM::StorableObject", {}});
  return NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"}) + NxStore(kinds)}});
}

// Two lines in a circle, whose group is about the face of a ball, or about something in another file. They stand
// outside of what the view shows.
TEST_F(NxTest, NotesInGroups) {
  static std::string told;
  const std::string note =
      With({Pieces, Link}) + kOnPlane + "\x3E" + "\1\1\2"s + TextPlace + "\2\2\0\1\1\2\1\1\0\1\x41\1\1\1\1\1"s;
  const std::string text = With({Pieces}) + "\1\1\3"s + Text + "\4\3\x41\0\1"s + Text + "\4\3\x42\0\1"s + kDepth;
  const std::string group = kPlain + "\1\1\1\1\1\1\2"s + "\1\xFF\1\xFF\xFF\xFF\xFF\xFF\1\0\0\1\0\0\0\0\0"s +
                            std::string(28, '\0') + "\1\xFF\xFF" + std::string(5, '\0');
  // The symbol reaches its words by \x41 and the circle by \x42, so ANN_SYMBOL,
  // ANN_SYMBOL_main_text and ARC have to follow one another in the list.
  const std::string symbol = "\1\1\4\2\0\1\2\x42\0\1\2\x41"s, words = "\1\1\4\2\0\x3A"s;
  const std::string circle = kPlain + "\1\1\1\1\1\1\2\1\1"s + "\2\2\0\1\0\1\x37"s;
  for (const bool is_here : {true, false}) {
    // \x41 is the face, which is the next object in the list, while \xF0\0 leads to nothing in
    // this file.
    const std::string subject = kPlain + "\1\1\1\1\1\1\2"s + (is_here ? "\x41"s : "\xF0\0"s);
    told.clear();
    SetReportSink([](Severity, const char*, const char* report) { told += report; });
    const LoadedModel part =
        Read(Write("part.prt", NxAnnotated({{"Annot::BasicNote", note},
                                            {"ANN_TEXT_dim_or_main_text", text},
                                            {"SMSP_INST_combined", group + "\xFF\xFF\0\1\2\x41"s},
                                            {"SMSP_INST_balloon_sym", group + "\xFF\xFF\xFF\x41"s},
                                            {"Annot::UserSymbol", group + "\0\0\0\xFF"s + std::string(18, '\0') + "\1" +
                                                                      std::string(8, '\0') + "\x41"},
                                            {"ANN_SYMBOL", symbol},
                                            {"ANN_SYMBOL_main_text", words},
                                            {"ARC", circle},
                                            {"SMSP_PD", kPlain + "\1\1\1\1\0\1\x41\1\2\x3A"s},
                                            {"SMSP_GEOM", subject},
                                            {"Solid::Face", kFace}})));
    SetReportSink(nullptr);
    // The test stops here rather than go through a null pointer or an empty list below.
    ASSERT_TRUE(part.model && part.model->roots.at(0)->part && part.model->roots[0]->part->views.size() == 1);
    const View& view = *part.model->roots[0]->part->views[0];
    // Annotations gets a width of 2 from the same view. Here it has to grow, or the note would lie
    // outside of the picture.
    EXPECT_GT(view.scene_display_parameters->camera->x_fov, 10);
    // Text, circle and group arrive together as one markup, not as one for each object.
    ASSERT_EQ(MarkupsOf(view.annotations).size(), 1u);
    const Markup& shown = *MarkupsOf(view.annotations)[0];
    const auto items = ItemsOf(*shown.tessellation);
    ASSERT_TRUE(items);
    // The lines are the letters \x41 and \x42, so joining the texts of all items also checks their
    // order.
    std::string written;
    for (const DrawnItem& item : *items) written += item.text;
    EXPECT_EQ(written, "AB");
    // The circle is drawn as a polyline, which is found by the kind of the item and not by its
    // index.
    const auto line = std::ranges::find(*items, Drawing::Polyline, &DrawnItem::kind);
    ASSERT_TRUE(line != items->end());
    EXPECT_EQ(line->points.at(0), (Vec3{3, 2, 0}));
    EXPECT_EQ(shown.linked_items.size(), is_here ? 1u : 0u);
    // The report has to come just when the subject is in another file. The note is shown then too,
    // but without a link.
    EXPECT_EQ(told.find("Annotations without what they are about") == told.npos, is_here) << told;
  }
}

// A basic dimension of 2 with one line, 100 above the origin, about the face of a ball.
TEST_F(NxTest, Annotations) {
  const std::string style = "\1"s + Style + std::string(14, '\0') + "\1\x09" + std::string(32, '\1');
  // \x41 leads to the text, the next object in the list, and \x42 to the line behind it.
  const std::string dimension = With({Piece, Pieces, Pieces, Link}) + kOnPlane + "\x3E" + "\1\1\2"s + TextPlace +
                                "\0\0\0\1\1\1\1\1\0\1\x41\1\1\1\1\1"s + "\1\1\2"s + LinePlace + "\x42\1\1"s + style;
  const LoadedModel part = Read(Write(
      "part.prt", NxAnnotated({{"PMI::PerpendicularDimension", dimension},
                               {"ANN_TEXT_dim_or_main_text", With({Piece}) + "\1" + Text + "\4\3\x32\0\1"s + kDepth},
                               {"ANN_LINE_dimension_line1", With({Numbers}) + "\1\1\5\0\0\2\0"s},
                               {"SMSP_PD", kPlain + "\1\1\1\1\0\1\x41\1\2\x3D"s},
                               {"SMSP_GEOM", kPlain + "\1\1\1\1\1\1\3\xFF\x41"s},
                               {"Solid::Face", kFace}})));
  ASSERT_TRUE(part.model && part.model->roots.at(0)->part);
  const PartDefinition& read = *part.model->roots[0]->part;
  ASSERT_EQ(read.views.size(), 1u);
  EXPECT_EQ(read.views[0]->name(), "Top");
  EXPECT_EQ(read.views[0]->scene_display_parameters->camera->x_fov, 2);
  ASSERT_EQ(MarkupsOf(read.views[0]->annotations).size(), 1u);
  const auto* const shown = As<DimensionMarkup>(MarkupsOf(read.views[0]->annotations)[0]);
  ASSERT_TRUE(shown && shown->tessellation);
  EXPECT_EQ(shown->value, 2);
  // The frame of a basic dimension shows up as a bracket in the prefix.
  EXPECT_EQ(shown->prefix, "[");
  const auto items = ItemsOf(*shown->tessellation);
  ASSERT_TRUE(items);
  const auto line_of = std::ranges::find(*items, Drawing::Polyline, &DrawnItem::kind);
  ASSERT_TRUE(line_of != items->end());
  // The line object holds no height. The 100 is the last of the three floats in kDepth, at the end
  // of the text.
  EXPECT_THAT(line_of->points, testing::ElementsAre(Vec3{0, 0, 100}, Vec3{2, 0, 100}));

  ASSERT_EQ(shown->linked_items.size(), 1u);
  const auto* const subject = As<ReferenceOnTopology>(shown->linked_items[0]->target());
  ASSERT_TRUE(subject);
  EXPECT_EQ(subject->item_kind, Kind::Face);
  // The link has to share the very brep that the ball in the part has, not an equal copy, hence
  // the comparison of pointers.
  EXPECT_EQ(subject->brep.get(), As<BrepModel>(read.items.at(0).get())->brep.get());
}

// Until 2017 the places of components stand among the objects of the model, behind a page that has the unit.
TEST_F(NxTest, OldAssemblies) {
  Write("ball.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01"})}}));
  // place has the same \x50\x79\0\0 for 100 along x as NxStructure.
  const std::string start = "\1\1\xFF\0\1\1\1\1"s, place = "\1\0\0\x50\x79\0\0\0\1\0\0\0\0\1\0\0\0\0"s;
  const std::string foreign = "\5\1\4\4\1\x4E";  // in the first file
  struct Case {
    uint16_t unit;
    char factor;  // the last number of the place
    const char* seen;
  };
  // The factor divides the place, 100 / 2 = 50, and leaves the radius of the ball at 10. Unit 2 is
  // inches, so 100 becomes 2540.
  for (const auto& [unit, factor, seen] :
       {Case{1, 1, "100 0 0 r10"}, Case{2, 1, "2540 0 0 r10"}, Case{1, 2, "50 0 0 r10"}}) {
    const std::string store = NxStore({{"OCC_part", {"\0"s}},
                                       {"OCC::BasicInstance", {start + place + factor + "\x3F\xF0\0"s}},
                                       {"OM::StorableObject", {}}});
    // The unit stands at byte 408, behind 6 + 402 others, and 130 zeros fill the page up to 540
    // bytes as in OldSections.
    const std::string page = "\0\0UGII"s + std::string(402, '\0') + BytesOf(unit) + std::string(130, '\0');
    // The store begins at 568, behind the page and the 28 bytes of the seven numbers. The link to
    // the first file comes after the store.
    const std::string model = page + BytesOf(1u, 1u, 0u, 6u, 6u, 568u, 0u) + store + foreign;
    const LoadedModel assembly = Read(Write(
        "one.prt", NxFile({{"UG_PART/UG_PART", model}, {"UG_PART/ExternalReferences", NxReferences({"ball.prt"})}})));
    EXPECT_EQ(assembly.status, ReadStatus::Read);
    EXPECT_THAT(Seen(assembly), testing::ElementsAre(seen));
  }
}

}  // namespace
}  // namespace kvn::kernel

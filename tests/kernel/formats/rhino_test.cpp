// Rhino files, written piece by piece as the modeller does.
#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <numbers>

#include "base/files.h"
#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/made_files.h"
#include "kernel/tessellation/wires.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Builds small Rhino files in memory, byte by byte, loads them and compares the resulting model
// with sizes worked out by hand. Writer wraps content in typed, length-prefixed pieces and picks
// the layout by format number; Cone, Tube and the Model functions nest such pieces into records,
// objects, tables and finally a file. Objects, layers, components and patterns refer to each other
// by ids or indices, so those numbers must agree across the tables. The tests load from memory,
// except for the linked component, which needs real files in one folder.
constexpr double kPi = std::numbers::pi;

// The count is in 16-bit units and includes the closing zero: u"Pipe" gives a count of 5, then 10
// bytes. Empty text is a bare count of 0 with no closing zero.
std::string Text(std::u16string text) {
  if (text.empty()) return BytesOf(0);
  text += u'\0';
  return BytesOf(static_cast<int>(text.size())) +
         std::string(reinterpret_cast<const char*>(text.data()), 2 * text.size());
}

// Only the first byte differs.
std::string Id(uint8_t number) { return std::string(1, static_cast<char>(number)) + std::string(15, '\x17'); }
const std::string kNobody(16, '\0');

// As users see them, without lines between.
std::string IdOf(std::string_view digits) {
  std::string bytes;
  // In the file the first three groups of an id have their low byte first, the rest stay in
  // reading order. So 4ED7D4DB E947 11d3 becomes DB D4 D7 4E, 47 E9, D3 11.
  for (const int i : {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15})
    bytes += static_cast<char>(std::stoi(std::string(digits.substr(2 * i, 2)), nullptr, 16));
  return bytes;
}
// These ids tell the reader which class a record holds. kAnyClass is shared by layers, component
// definitions and hatch patterns, so for those the surrounding table has to say what they are.
const std::string kLine = IdOf("4ED7D4DBE94711d3BFE50010830122F0"), kCircle = IdOf("CF33BE2909B411d4BFFB0010830122F0"),
                  kCurveOfCurves = IdOf("4ED7D4E0E94711d3BFE50010830122F0"),
                  kPlane = IdOf("4ED7D4DFE94711d3BFE50010830122F0"), kTurned = IdOf("A16220D3163B11d480000010830122F0"),
                  kBrep = IdOf("60B5DBC5E66011d3BFE40010830122F0"), kTube = IdOf("36F5317572B84D47BF1FB4E6FC24F4B9"),
                  kUse = IdOf("F9CFB638B9D4434087E3C56E7865D96A"), kAnyClass = Id(99),
                  kHatch = IdOf("0559733B533249d1A9360532AC76ADE5"), kPoints = IdOf("2488F347F8FA11d3BFEC0010830122F0");

// Until 2009 lengths had four bytes, and attributes stood in a fixed order.
class Writer {
 public:
  explicit Writer(int format) : format_(format) {}

  std::string Piece(uint32_t type, const std::string& content) const {
    // The length covers the content and the four checksum bytes, but not the type or the length
    // itself: 8 bytes of content give a length of 12. The checksum is written as 0 whatever the
    // content.
    return BytesOf(type) + Length(content.size() + 4) + content + BytesOf(0);  // a checksum at the end
  }
  // A short piece has its value where others have their length, with no content or checksum after
  // it. Its width therefore changes with the format too.
  std::string Short(uint32_t type, int64_t value) const { return BytesOf(type) + Length(value); }
  std::string Versioned(const std::string& content, int minor = 0) const {
    // The major version is fixed at 1, and the length of the piece lets a reader skip what a later
    // minor version adds.
    return Piece(0x40008000, BytesOf(1, minor) + content);
  }
  std::string Record(const std::string& kind, const std::string& content) const {
    // A class id and its data lie in separate inner pieces, closed by an end mark, and the outer
    // length spans all three.
    return Piece(0x00027ffa, Piece(0x0002fffb, kind) + Piece(0x0002fffc, content) + Short(0x80027fff, 0));
  }
  std::string Table(uint32_t type, const std::string& entries) const {
    // The end mark closes the table, as no count of entries is written.
    return Piece(type, entries + Short(0xffffffff, 0));
  }

  struct Attributes {
    uint8_t id = 0;
    std::u16string name;
    int layer = 0;
    bool is_member = false;  // of a component
  };
  std::string Object(const std::string& record, const Attributes& a) const {
    // State 3 marks an object as part of a component, so that it appears where the component is
    // used and not on its own.
    const uint8_t state = a.is_member ? 3 : 0;
    std::string attributes = BytesOf('\x20') + Id(a.id) + BytesOf(a.layer);
    // From format 50 on, a number byte goes before each optional value and a zero byte ends them.
    // Older files have no such numbers, so the other branch must fill each place in order, even
    // for values that don't matter here.
    if (format_ >= 50) attributes += BytesOf('\x01') + Text(a.name) + BytesOf('\x0c', state, '\0');
    else
      attributes += BytesOf(-1, 0, 0, 0., 1., 0) + std::string(1, static_cast<char>(state)) + std::string(3, '\0') +
                    Text(a.name) + Text(u"");
    return Piece(0x20008070, Short(0x82000071, 0) + record + Piece(0x02008072, attributes) + Short(0x8200007f, 0));
  }

  // A layer's id is its index plus one, and parent takes such an id, not an index. Layer 0 has id
  // 1, so a parent of 1 puts a layer below layer 0, while 0 means no parent.
  std::string Layer(int index, const std::u16string& name, uint8_t parent, const std::string& color) const {
    return Piece(0x20008050,
                 Record(kAnyClass, BytesOf('\x16', 0, index, 0, -1, 0, color, 0, 0., 1.) + Text(name) +
                                       BytesOf('\x01', 0, 0, 0., '\0') + Id(static_cast<uint8_t>(index + 1)) +
                                       (parent ? Id(parent) : kNobody)));
  }

  std::string File(const std::string& tables) const {
    std::string digits = std::to_string(format_);
    // The number is padded on the left to eight characters, so 50 becomes six spaces and "50", and
    // the header has 32 bytes in total.
    digits.insert(0, 8 - digits.size(), ' ');
    return "3D Geometry File Format " + digits + Piece(1, "by hand") + Table(0x10000014, Short(0xa0000026, 200912310)) +
           tables + Piece(0x7fff, BytesOf(int64_t{0}));
  }

 private:
  std::string Length(int64_t length) const {
    // Both the pieces and the short values go through here, so one file never mixes the two
    // widths.
    return format_ >= 50 ? BytesOf(length) : BytesOf(static_cast<int>(length));
  }

  const int format_;
};

// Sixteen numbers: origin, x axis, y axis, normal, then the plane equation. The last one is -z so
// that the equation gives zero on the plane: at z = 5 it is 0, 0, 1, -5.
std::string PlaneAt(double z) { return BytesOf(0., 0., z, 1., 0., 0., 0., 1., 0., 0., 0., 1., 0., 0., 1., -z); }
// Counts numbers of eight bytes, not bytes: Zeros(6) fills 48 bytes, enough for a bounding box.
std::string Zeros(int count) { return std::string(8 * count, '\0'); }

// A cone of height 6 on a disc of radius 2: one side is a turned line, with a seam and a point where it closes.
std::string Cone(const Writer& writer) {
  const auto list = [](const std::vector<std::string>& items) {
    std::string all = BytesOf('\x10', static_cast<int>(items.size()));
    for (const std::string& item : items) all += item;
    return all;
  };
  // The edge and its curve share an index, and the end must match the curve's own interval, here 0
  // to 1.
  const auto edge = [](int curve, double end) { return BytesOf(curve, curve, 0, 0., end, 0, 0, 0, 0., 0., end); };
  // An edge of -1 means that the side shrinks to a point there and has no edge.
  const auto trim = [](int edge, int is_backwards) {
    return BytesOf(0, 0, 0., 1., edge, 0, 0, is_backwards, 0, 0, 0) + Zeros(10);
  };
  const auto loop = [](std::vector<int> trims) {
    std::string all = BytesOf(0, static_cast<int>(trims.size()));
    for (const int trim : trims) all += BytesOf(trim);
    return all + BytesOf(0, 0);
  };
  // From (2, 0, 0) on the rim to the tip at (0, 0, 6). Turned about the z axis it gives the side
  // of the cone, and it serves as the seam edge too.
  const std::string line = BytesOf('\x10', 2., 0., 0., 0., 0., 6., 0., 1., 3);
  const std::string circle = BytesOf('\x10', PlaneAt(0), 2., Zeros(9), 0., 1., 3);
  const std::string turned = BytesOf('\x20', 0., 0., 0., 0., 0., 1., 0., 2 * kPi, 0., 2 * kPi, Zeros(6), 0, '\x01') +
                             writer.Record(kLine, line);
  // The plane reaches from -3 to 3, beyond the disc of radius 2, so the loop has to cut it to
  // size.
  const std::string plane = BytesOf('\x10', PlaneAt(0), -3., 3., -3., 3.);
  const std::string empty = writer.Piece(0x40008000, BytesOf('\x10', 0));
  const auto piece = [&](const std::string& content) { return writer.Piece(0x40008000, content); };
  // The order of the lists is fixed, since they refer to each other by index. The two empty ones
  // stand for parameter curves and vertices, so the reader must do without them.
  return BytesOf('\x30') + empty +
         piece(list({BytesOf(1) + writer.Record(kCircle, circle), BytesOf(1) + writer.Record(kLine, line)})) +
         piece(list({BytesOf(1) + writer.Record(kTurned, turned), BytesOf(1) + writer.Record(kPlane, plane)})) + empty +
         piece(list({edge(0, 1), edge(1, 1)})) +
         piece(list({trim(0, 0), trim(1, 0), trim(-1, 0), trim(1, 1), trim(0, 0)})) +
         piece(list({loop({0, 1, 2, 3}), loop({4})})) +
         piece(list({BytesOf(0, 1, 0, 0, 0, 0), BytesOf(0, 1, 1, 1, 1, 0)})) + Zeros(6);
}

// A tube of radii 3 and 2 and length 10, cut at 45 degrees at its upper end.
std::string Tube(const Writer& writer) {
  const auto circle = [&](double radius) {
    return writer.Record(kCircle, BytesOf('\x10', PlaneAt(0), radius, Zeros(9), 0., 1., 2));
  };
  // Outer and inner circle are two segments of one curve, although they don't touch. The three
  // parameters 0, 1 and 2 bound the two segments.
  const std::string profile = BytesOf('\x10', 2, 0, 0, Zeros(6), 3, 0., 1., 2.) + circle(3) + circle(2);
  // Half the root of 2 is the x and z part of a unit normal tilted by 45 degrees. The upper end
  // then lies on x + z = 10, while the lower end stays square.
  const double cut = std::numbers::sqrt2 / 2;
  return writer.Versioned(
      writer.Record(kCurveOfCurves, profile) + BytesOf(0., 0., 0., 0., 0., 10., 0., 1., 0., 1., 0., '\0', '\x01', 0.,
                                                       0., 1., cut, 0., cut, 0., 1., '\0', 2, '\x01', '\x01'),
      2);
}

// A cone on its own, and a component with a tube that is used twice.
std::string Model(int format) {
  const Writer writer(format);
  // The transform is written row by row, so x is the fourth number of the first row and shifts the
  // component along x.
  const auto use = [&](double x) {
    return writer.Record(
        kUse, BytesOf('\x10', Id(50), 1., 0., 0., x, 0., 1., 0., 0., 0., 0., 1., 0., 0., 0., 0., 1.) + Zeros(6));
  };
  // The component lists its members by object id: Id(2) is the tube below, which is also marked as
  // a member. Id(50) is what the uses refer to.
  const std::string definition = BytesOf('\x10', Id(50), 1, Id(2)) + Text(u"Pipe") + Text(u"") + Text(u"") + Text(u"") +
                                 Zeros(6) + BytesOf(0) + Text(u"");
  constexpr int kInches = 8;
  return writer.File(
      writer.Table(0x10000015, writer.Piece(0x20008031, BytesOf(100, kInches, 0.001, 0.01, 0.001))) +
      writer.Table(0x10000011,
                   writer.Layer(0, u"Parts", 0, BytesOf(0x302010)) + writer.Layer(1, u"Steel", 1, BytesOf(0x0000ff))) +
      writer.Table(0x10000021, writer.Piece(0x20008076, writer.Record(kAnyClass, definition))) +
      writer.Table(0x10000013, writer.Object(writer.Record(kBrep, Cone(writer)), {1, u"Cone", 1}) +
                                   writer.Object(writer.Record(kTube, Tube(writer)), {2, u"Tube", 1, true}) +
                                   writer.Object(use(0), {3, u"Left"}) + writer.Object(use(20), {4, u"Right"})));
}

// A component that lies in a file of its own, within another one.
std::string ModelWithLink() {
  const Writer writer(50);
  // A linked component has a file name and no members of its own. Definition 50 holds object 2,
  // which uses definition 51, so the reader has to follow a use inside a component to a definition
  // that comes later.
  const auto definition = [&](uint8_t id, const std::string& members, int kind, const std::u16string& file) {
    return writer.Piece(
        0x20008076, writer.Record(kAnyClass, BytesOf('\x10', Id(id)) + members + Text(u"Part") + Text(u"") + Text(u"") +
                                                 Text(u"") + Zeros(6) + BytesOf(kind) + Text(file)));
  };
  const auto use = [&](uint8_t id) {
    return writer.Record(kUse, BytesOf('\x10', Id(id), 1., Zeros(4), 1., Zeros(4), 1., Zeros(4), 1., Zeros(6)));
  };
  constexpr int kLinked = 3;
  // The stored folder doesn't exist where the test runs, so the linked file has to be found by its
  // name, beside the file that refers to it.
  return writer.File(writer.Table(0x10000021, definition(50, BytesOf(1) + Id(2), 0, u"") +
                                                  definition(51, BytesOf(0), kLinked, u"C:\\Parts\\made.3dm")) +
                     writer.Table(0x10000013, writer.Object(use(51), {2, u"Linked", 0, true}) +
                                                  writer.Object(use(50), {3, u"Left"}) +
                                                  writer.Object(use(50), {4, u"Right"})));
}

// The name matters: the root is called "made" after it.
LoadedModel Read(const std::string& file) { return Load(Source::Memory("made.3dm", file), Everything()); }

TEST(RhinoTest, BodiesComponentsAndLayers) {
  // One format on each side of the change in lengths and attributes; both must give the same
  // model.
  for (const int format : {4, 50}) {
    SCOPED_TRACE(format);
    const LoadedModel loaded = Read(Model(format));
    ASSERT_TRUE(loaded.model);
    // An inch in millimetres. The coordinates stay in inches, which is why the sizes below are the
    // plain numbers from Cone and Tube.
    EXPECT_EQ(loaded.model->unit, 25.4);
    const ProductOccurrence& root = *loaded.model->roots.at(0);
    EXPECT_THAT(NamesBelow(root), ElementsAre("made", " Left", " Right"));
    ASSERT_EQ(root.layers.size(), 2u);
    EXPECT_EQ(root.layers[1].name, "Parts::Steel");

    const auto& cone = dynamic_cast<const BrepModel&>(FirstItem(root));
    EXPECT_EQ(cone.name(), "Cone");
    // The cone has no colour of its own and takes that of its layer, 0x0000ff, whose lowest byte
    // is red.
    EXPECT_EQ(ColorOf(cone), (Color{1, 0, 0}));
    EXPECT_TRUE(cone.solid);
    EXPECT_EQ(cone.brep->Faces().size(), 2u);
    const MassProperties whole = PropertiesOf(*cone.brep);
    // Volume is a third of base times height: 4 pi * 6 / 3 = 8 pi. The surface is the disc, 4 pi,
    // plus pi * 2 * sqrt(40) for the side, with sqrt(4 + 36) as the slant length.
    EXPECT_NEAR(whole.volume.mass, 8 * kPi, 1e-6);
    EXPECT_NEAR(whole.surface.mass, (4 + 2 * std::sqrt(40)) * kPi, 1e-6);

    auto& tube = dynamic_cast<BrepModel&>(FirstItem(Child(root, 1)));
    EXPECT_TRUE(tube.solid);
    // The ring has an area of (9 - 4) pi = 5 pi, and the slanted cut leaves a mean length of 10.
    // The highest point is at x = -3, where the cut reaches z = 13.
    EXPECT_NEAR(PropertiesOf(*tube.brep).volume.mass, 50 * kPi, 1e-4);
    EXPECT_NEAR(BoxOf(tube).max.z, 13, 1e-6);
    // Compares addresses: both uses must share one body, not hold equal copies.
    EXPECT_EQ(&FirstItem(Child(root, 0)), &tube);
  }
}

TEST(RhinoTest, ComponentsMayLieInOtherFiles) {
  const std::string folder = testing::TempDir() + "rhino/";
  std::filesystem::create_directory(folder);
  EXPECT_TRUE(WriteFile(folder + "made.3dm", Model(50)) && WriteFile(folder + "all.3dm", ModelWithLink()));
  const LoadedModel loaded = Load(Source::File(folder + "all.3dm"), Everything());
  // The checks below work on the loaded model alone, so the folder can go first, even if one of
  // them ends the test early.
  std::filesystem::remove_all(folder);
  ASSERT_TRUE(loaded.model);
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  // Two levels down: Left or Right, then the linked use inside it, whose first item is the cone of
  // made.3dm.
  for (const size_t side : {0, 1})
    EXPECT_EQ(FirstItem(Child(Child(*loaded.model->roots.at(0), side), 0)).name(), "Cone");
}

// Lines at a distance of 1, turned and drawn twice as large, in a square that stands up.
std::string ModelWithHatch(int format) {
  const Writer writer(format);
  const std::string lines = BytesOf(0., 0., 0., 0., 1., 0), kind = BytesOf(1);
  // From format 60 on, the pattern lies in nested versioned pieces. In both layouts it has index
  // 7, which the hatch names; as the sole entry of its table, it can't be found by position.
  const std::string pattern = format < 60
                                  ? BytesOf('\x11', 7) + kind + Text(u"Lines") + Text(u"") + BytesOf(1, '\x11') + lines
                                  : writer.Versioned(writer.Versioned(BytesOf(4, 7)) + kind + Text(u"") +
                                                     writer.Piece(0x40008000, BytesOf(1) + writer.Versioned(lines)));
  const auto side = [&](double x, double y, double to_x, double to_y) {
    return writer.Record(kLine, BytesOf('\x10', x, y, 0., to_x, to_y, 0., 0., 1., 2));
  };
  const std::string border = BytesOf('\x10', 4, 0, 0, Zeros(6), 5, 0., 1., 2., 3., 4.) + side(0, 0, 8, 0) +
                             side(8, 0, 8, 8) + side(8, 8, 0, 8) + side(0, 8, 0, 0);
  // The plane's second axis is the world's z, so the square stands up. Scale 2 and a quarter turn
  // make the lines vertical and 2 apart, and the base point (1, 0) at the end shifts them to x =
  // 1, 3, 5 and 7.
  const std::string hatch = BytesOf('\x12', 0., 0., 0., 1., 0., 0., 0., 0., 1., 0., -1., 0., 0., -1., 0., 0., 2.,
                                    kPi / 2, 7, 1, '\x11', 0, writer.Record(kCurveOfCurves, border), 1., 0.);
  // Three points at the same place, coloured red, blue and red, so only the colours can tell them
  // apart.
  const std::string cloud =
      BytesOf('\x11', 3, Zeros(9), Zeros(16 + 6), 0, 0, 3, uint32_t{0x0000ff}, uint32_t{0xff0000}, uint32_t{0x0000ff});
  return writer.File(writer.Table(0x10000022, writer.Piece(0x20008072, writer.Record(kAnyClass, pattern))) +
                     writer.Table(0x10000013, writer.Object(writer.Record(kHatch, hatch), {1, u"Hatch"}) +
                                                  writer.Object(writer.Record(kPoints, cloud), {2, u"Cloud"})));
}

TEST(RhinoTest, HatchesAndColoredPoints) {
  for (const int format : {50, 60}) {
    SCOPED_TRACE(format);
    const LoadedModel loaded = Read(ModelWithHatch(format));
    ASSERT_TRUE(loaded.model);
    const auto& items = loaded.model->roots.at(0)->part->items;
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[0]->name(), "Hatch");
    const auto& wire = dynamic_cast<const TessellationWire&>(*items[0]->tessellation());
    std::vector<double> places;
    ForEachPolyline(wire, [&](const Polyline& line) {
      // Each line crosses the whole square, so it is 8 long and keeps its x.
      EXPECT_NEAR(Distance(wire.Point(line[0]), wire.Point(line[1])), 8, 1e-6);
      EXPECT_NEAR(wire.Point(line[0]).x, wire.Point(line[1]).x, 1e-6);
      places.push_back(std::round(wire.Point(line[0]).x));
    });
    // The lines may come in any order, and rounding removes tiny errors before the exact
    // comparison.
    std::ranges::sort(places);
    EXPECT_THAT(places, ElementsAre(1, 3, 5, 7));

    const auto& cloud = dynamic_cast<const ItemSet&>(*items[1]);
    std::vector<std::pair<Color, size_t>> sets;
    // Points are grouped by colour: the two red ones share a set although a blue one lies between
    // them.
    for (const auto& set : cloud.items()) sets.emplace_back(*ColorOf(*set), As<PointSet>(set.get())->points.size());
    EXPECT_THAT(sets, UnorderedElementsAre(std::pair(Color{1, 0, 0}, 2), std::pair(Color{0, 0, 1}, 1)));
  }
}

TEST(RhinoTest, FilesThatCantBeRead) {
  // The failures below are intended, so their reports are swallowed. The sink must be reset at the
  // end, or later tests would lose their reports too.
  SetReportSink([](Severity, const char*, const char*) {});
  EXPECT_EQ(Read(Writer(1).File("")).status, ReadStatus::TooOld);
  const Writer writer(60);
  // The pieces around it are well formed, but the line's data stops after its version byte, so
  // reading fails inside the object.
  const std::string damaged = writer.Object(writer.Record(kLine, "\x10"), {1, u"Line"});
  EXPECT_EQ(Read(writer.File(writer.Table(0x10000013, damaged))).status, ReadStatus::CannotRead);
  SetReportSink(nullptr);
}

}  // namespace

// Outside the unnamed namespace, so that other source files can link to these. They return the
// bytes of a file, not a path.
std::string RhinoFile() { return Model(50); }
std::string RhinoHatchFile() { return ModelWithHatch(60); }

}  // namespace kvn::kernel

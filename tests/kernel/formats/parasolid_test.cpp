// Parasolid files, written here node by node in all the forms that they come in.
#include "kernel/formats/parasolid/parasolid.h"

#include <gmock/gmock.h>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>

#include <bit>
#include <map>
#include <numbers>

#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/parasolid/contact.h"
#include "kernel/formats/parasolid/fillet.h"
#include "kernel/formats/parasolid/layouts.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/parasolid/traced.h"
#include "kernel/formats/write.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

using namespace parasolid;

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// Stands for a null number until a form writes its own mark for it: '?' in text, -3.14158e13 in
// binary.
constexpr double kUnset = std::numeric_limits<double>::quiet_NaN();
// Types of field that are written as reals. Their null is kUnset, that of the others 0.
constexpr std::string_view kReals = "fvhbi";

// One node, whatever the form. All values are doubles: characters by their code, links by the
// index of the node they lead to. A misspelt name goes out as a null field without a word, since
// Write asks for the fields of the layout and not for those given.
struct Written {
  uint16_t type;
  uint32_t index;
  std::map<std::string, std::vector<double>> values;  // the others are null
  std::string text = {};                              // of the last field

  // Given values are not checked: unless a fixed field gets count times Size of them, all that
  // follows in the file is shifted. A field left out gets that many nulls, and so none at all if
  // its length is variable, where count is 0.
  std::vector<double> Of(const NodeField& field) const {
    if (field.count == 0 && !text.empty()) return {text.begin(), text.end()};
    for (const auto& [name, given] : values)
      if (FieldName::Of(name) == field.name) return given;
    const size_t count = field.count * field.Size();
    return std::vector<double>(count, kReals.find(field.type) != std::string_view::npos ? kUnset : 0);
  }
};

// What every form has in common: the order of the fields is that of the version.
class Form {
 public:
  virtual ~Form() = default;
  // Puts down each node as type, length if its last field is variable, index and fields. The
  // derived forms decide how a number looks; their Begin has to start out_ anew, as Number only
  // appends.
  std::string Write(const std::vector<Written>& nodes, int version, const std::string& schema) {
    Begin(schema);
    std::map<uint16_t, bool> known;
    for (const Written& node : nodes) {
      // value() throws if the version has no such type of node, so a test must pick a version that
      // knows all its nodes.
      const NodeLayout layout = LayoutOf(static_cast<NodeType>(node.type), version).value();
      Number('n', node.type);
      if (describes_itself_ && !std::exchange(known[node.type], true)) Number('u', 255);
      if (layout.IsVariable()) {
        const NodeField& last = layout.fields.back();
        Number('d', static_cast<double>(node.Of(last).size() / last.Size()));
      }
      Number('p', node.index);
      for (const NodeField& field : layout.fields) {
        const std::vector<double> values = node.Of(field);
        // One round is one element, perhaps a vector. Unset must be asked after isnan, because
        // asking may write the mark: in text, one '?' replaces the whole vector, while binary
        // answers false and marks each number by itself.
        for (size_t i = 0; i < values.size(); i += field.Size())
          if (!std::isnan(values[i]) || !Unset(field.Size()))
            for (uint32_t k = 0; k < field.Size(); ++k) Number(field.type, values[i + k]);
      }
    }
    Number('n', 1), Number('p', 0);
    return out_;
  }

 protected:
  virtual void Begin(const std::string& schema) = 0;
  virtual void Number(char type, double value) = 0;
  virtual bool Unset(uint32_t) { return false; }  // true when one mark stands for all of a vector

  std::string out_;
  bool describes_itself_ = false;
};

const std::string kCreator = ": TRANSMIT FILE created by modeller version 2000000";

// Numbers end with a blank, but characters, logical values and '?' do not, so a reader has to know
// the type of a field to find where the next begins.
class Text final : public Form {
  void Begin(const std::string& schema) override {
    describes_itself_ = std::ranges::count(schema, '_') == 3;
    out_ = "**ABCDEFGHIJKLMNOPQRSTUVWXYZ**\n**END_OF_HEADER*****\n";
    // Both texts have their length in front and nothing behind: "16 SCH_2000000_50590 " is a
    // schema of 16 characters and then a 0.
    out_ += "T" + std::to_string(kCreator.size()) + " " + kCreator + std::to_string(schema.size()) + " " + schema;
    out_ += describes_itself_ ? "200 0 " : "0 ";
  }
  void Number(char type, double value) override {
    std::string text;
    if (type == 'c') text = static_cast<char>(value == 0 ? '?' : value);
    else if (type == 'l') text = value ? "T" : "F";
    else text = (value == std::floor(value) ? std::to_string(std::llround(value)) : NumberText(value)) + " ";
    // Lines end anywhere, also within a number, but never with a blank.
    for (const char c : text) {
      out_ += c;
      if (c != ' ' && out_.size() % 37 == 0) out_ += '\n';
    }
  }
  bool Unset(uint32_t) override { return out_ += '?', true; }
};

class Binary final : public Form {
 public:
  explicit Binary(bool is_little) : is_little_(is_little) {}

 private:
  void Begin(const std::string& schema) override {
    describes_itself_ = std::ranges::count(schema, '_') == 3;
    // The lengths are given because these marks hold zeros, at which a plain literal would end.
    out_ = is_little_ ? std::string("PS\0\1\1\0\0", 7) : std::string("PS\0\0", 4);
    Put(kCreator.size(), 2), out_ += kCreator;
    Put(schema.size(), 4), out_ += schema;
    if (describes_itself_) Put(200, 2);
    Put(0, 4);
  }
  void Number(char type, double value) override {
    if (kReals.find(type) != std::string_view::npos)
      return Put(std::bit_cast<uint64_t>(std::isnan(value) ? -3.14158e13 : value), 8);
    const auto whole = static_cast<int64_t>(value);
    // A link is stored one higher, so null is 1. From 32767 on, that no longer fits a signed
    // number of two bytes: the remainder goes first, negated to say that the quotient follows.
    // 40007 becomes -7241 and 1, which is 7241 - 1 + 1 * 32767.
    if (type == 'p' && whole >= 32767) Put(-(whole % 32767 + 1), 2), Put(whole / 32767, 2);
    else if (type == 'p') Put(whole + 1, 2);
    else Put(whole, type == 'd' ? 4 : type == 'n' || type == 'w' ? 2 : 1);
  }
  // Keeps the lowest bytes, which suits negative numbers too. In two bytes, 258 is 02 01 when
  // little and 01 02 when not.
  void Put(uint64_t bits, int bytes) {
    for (int i = 0; i < bytes; ++i) out_ += static_cast<char>(bits >> 8 * (is_little_ ? i : bytes - 1 - i));
  }
  const bool is_little_;
};

// A cylinder of 5 x 10 mm; its top is red.
std::vector<Written> Cylinder(uint32_t far = 0, uint32_t body = 1) {
  // The braces matter: they make a list of one character code, where parentheses would make 45
  // zeros of '-'.
  const auto minus = std::vector<double>{'-'}, plus = std::vector<double>{'+'};
  // Files are in metres, but what is read is in millimetres: 0.01 becomes 10.
  const std::vector<double> x{1, 0, 0}, z{0, 0, 1}, low{0, 0, 0}, high{0, 0, 0.01}, radius{0.005};
  const double top = 7 + far;  // a large number, which binary files write in two parts
  // Links are indices, with 0 for none. The shell of region 2 leads to the chain of faces: bottom
  // 6, top 7 + far and side 8. The side has two loops, one for each circle. A circle is one edge
  // with two halfedges of opposite sense, one for the side and one for a disc. The bottom's plane
  // looks up into the cylinder, hence the '-' of its face. An attribute (81) leads to its
  // definition, whose text says what it is, and to its values: name and density for the body, red
  // for the top.
  return {
      {12,
       body,
       {{"region", {2}}, {"shell", {5}}, {"body_type", {1}}, {"attributes_features", {30}}, {"res_size", {1e3}}}},
      {19, 2, {{"next", {3}}, {"shell", {4}}, {"type", {'V'}}}},
      {19, 3, {{"shell", {5}}, {"type", {'S'}}}},
      {13, 4, {{"region", {2}}, {"front_face", {6}}}},
      {13, 5, {{"region", {3}}, {"face", {6}}}},
      {14,
       6,
       {{"node_id", {61}}, {"next", {top}}, {"loop", {9}}, {"surface", {19}}, {"sense", minus}, {"front_shell", {4}}}},
      {14,
       7 + far,
       {{"node_id", {62}},
        {"next", {8}},
        {"loop", {10}},
        {"surface", {20}},
        {"sense", plus},
        {"front_shell", {4}},
        {"attributes_features", {33}}}},
      {14, 8, {{"node_id", {63}}, {"loop", {11}}, {"surface", {21}}, {"sense", plus}, {"front_shell", {4}}}},
      {15, 9, {{"halfedge", {15}}}},
      {15, 10, {{"halfedge", {17}}}},
      {15, 11, {{"halfedge", {16}}, {"next", {12}}}},
      {15, 12, {{"halfedge", {18}}}},
      {16, 13, {{"halfedge", {16}}, {"curve", {22}}}},
      {16, 14, {{"halfedge", {17}}, {"curve", {23}}}},
      {17, 15, {{"forward", {15}}, {"other", {16}}, {"edge", {13}}, {"sense", minus}}},
      {17, 16, {{"forward", {16}}, {"other", {15}}, {"edge", {13}}, {"sense", plus}}},
      {17, 17, {{"forward", {17}}, {"other", {18}}, {"edge", {14}}, {"sense", plus}}},
      {17, 18, {{"forward", {18}}, {"other", {17}}, {"edge", {14}}, {"sense", minus}}},
      {50, 19, {{"sense", plus}, {"pvec", low}, {"normal", z}, {"x_axis", x}}},
      {50, 20, {{"sense", plus}, {"pvec", high}, {"normal", z}, {"x_axis", x}}},
      {51, 21, {{"sense", plus}, {"pvec", low}, {"axis", z}, {"radius", radius}, {"x_axis", x}}},
      {31, 22, {{"sense", plus}, {"centre", low}, {"normal", z}, {"x_axis", x}, {"radius", radius}}},
      {31, 23, {{"sense", plus}, {"centre", high}, {"normal", z}, {"x_axis", x}, {"radius", radius}}},
      {81, 30, {{"definition", {31}}, {"next", {36}}, {"fields", {32}}}},
      {80, 31, {{"identifier", {40}}, {"fields", {3}}}},
      {84, 32, {}, "pin"},
      {81, 33, {{"definition", {34}}, {"fields", {35}}}},
      {80, 34, {{"identifier", {41}}, {"fields", {2}}}},
      {83, 35, {{"values", {1, 0, 0}}}},
      {81, 36, {{"definition", {37}}, {"fields", {38}}}},
      {80, 37, {{"identifier", {42}}, {"fields", {2}}}},
      {83, 38, {{"values", {7800}}}},
      {79, 40, {}, "SDL/TYSA_NAME"},
      {79, 41, {}, "SDL/TYSA_COLOUR"},
      {79, 42, {}, "SDL/TYSA_DENSITY"},
  };
}

void ExpectCylinder(const std::string& file) {
  const std::vector<TransmittedItem> items = ReadTransmittedBodies(file);
  ASSERT_EQ(items.size(), 1u);
  EXPECT_EQ(items[0].body, 1u);
  EXPECT_EQ(items[0].item->name(), "pin");
  auto& pin = dynamic_cast<BrepModel&>(*items[0].item);
  EXPECT_TRUE(pin.solid);
  EXPECT_THAT(items[0].faces, UnorderedElementsAre(61, 62, 63));
  // Places in `faces` are those of Faces() too, so the place of node_id 62 tells which face has to
  // be red, whatever their order.
  const size_t top = std::ranges::find(items[0].faces, 62u) - items[0].faces.begin();
  for (size_t i = 0; i < 3; ++i)
    EXPECT_EQ(ColorOf(*pin.brep->Faces()[i]), i == top ? std::optional(Color{1, 0, 0}) : std::nullopt);
  // The volume, 5 * 5 * 10 * pi in cubic millimetres. The density in the file, 7800, has no part
  // in it.
  EXPECT_NEAR(PropertiesOf(*pin.brep).volume.mass, 250 * std::numbers::pi, 1e-3);
  const Box box = pin.brep->BoundingBox().value();
  EXPECT_NEAR(Distance(box.min, {-5, -5, 0}), 0, 1e-6);
  EXPECT_NEAR(Distance(box.max, {5, 5, 10}), 0, 1e-6);
}

TEST(ParasolidTest, TextAndBinarySayTheSameInEveryVersion) {
  for (const int version : {5059, 8008, 10004, 12006, 13006, 20000, 25001, 28002, 30000, 32001, 34000, 35102, 37102}) {
    SCOPED_TRACE(version);
    const std::string schema = "SCH_2000000_" + std::to_string(version);
    ExpectCylinder(Text().Write(Cylinder(), version, schema));
    // Here the top gets the index 40007, which needs the two parts that Binary::Number makes.
    ExpectCylinder(Binary(false).Write(Cylinder(40000), version, schema));
    ExpectCylinder(Binary(true).Write(Cylinder(), version, schema));
  }
}

TEST(ParasolidTest, FilesThatEndBeforeTheirFacesAreDamaged) {
  for (const int version : {5059, 20000}) {
    const std::string file = Text().Write(Cylinder(), version, "SCH_2000000_" + std::to_string(version));
    EXPECT_EQ(Load(Source::Memory("a.x_t", file.substr(0, file.size() / 4)), Everything()).status,
              ReadStatus::CannotRead)
        << version;
  }
}

TEST(ParasolidTest, FilesDescribeTheFieldsOfTheirNodes) {
  // A field more at the second place and at the end, another instead of the last but one, and a node nobody knows.
  const std::string file =
      "T50 : TRANSMIT FILE created by modeller version 280000023 SCH_2800000_28002_13006200 0 "
      "12 25 CI5 extra0 0 1 dCCCCCCCCCCCCCCCCCCCCDI7 another16 0 CA4 more12 0 Z"
      "1 9 77 0 0 0 0 0 0 1e3 1e-8 0 0 0 1 0 2 1 3 0 0 0 2 0 0 0 "
      "250 2 3 NEW5 thing4 size0 0 1 d6 values0 1 1 dT3 7 5 1 2 3 "
      "19 255 2 0 0 1 0 0 3 V13 255 3 0 0 1 0 0 0 4 2 0 18 255 4 0 0 0 0 0 5 ?3 29 255 5 0 0 4 0 0 .001 .002 .003 1 0 ";
  const std::vector<TransmittedItem> items = ReadTransmittedBodies(file);
  ASSERT_EQ(items.size(), 1u);
  EXPECT_THAT(dynamic_cast<PointSet&>(*items[0].item).points, ElementsAre(Vec3{1, 2, 3}));
}

TEST(ParasolidTest, InstancesShareTheirPart) {
  std::vector<Written> nodes = Cylinder(0, 100);
  // Matrices row by row: the second takes (1, 0, 0) to (0, 1, 0).
  const std::vector<double> no_turn{1, 0, 0, 0, 1, 0, 0, 0, 1}, from_x_to_y{0, -1, 0, 1, 0, 0, 0, 0, 1};
  // Two instances of the same part, each with a transform of its own. Just the first has a name,
  // through attribute 105, which borrows definition 31 from the nodes of Cylinder. The body has
  // index 100 to leave 1 to the assembly.
  const std::vector<Written> assembly = {
      {10, 1, {{"sub_instance", {101}}}},
      {11, 101, {{"part", {100}}, {"transform", {103}}, {"next_in_part", {102}}, {"attributes_features", {105}}}},
      {11, 102, {{"part", {100}}, {"transform", {104}}}},
      {100, 103, {{"rotation_matrix", no_turn}, {"translation_vector", {0.1, 0, 0}}, {"scale", {1}}}},
      {100, 104, {{"rotation_matrix", from_x_to_y}, {"translation_vector", {0, 0, 0.2}}, {"scale", {1}}}},
      {81, 105, {{"definition", {31}}, {"fields", {106}}}},
      {84, 106, {}, "left pin"}};
  nodes.insert(nodes.begin(), assembly.begin(), assembly.end());
  const LoadedModel loaded =
      Load(Source::Memory("pins.x_t", Text().Write(nodes, 13006, "SCH_1300000_13006")), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  EXPECT_EQ(loaded.model->unit, 1);
  const ProductOccurrence& top = *loaded.model->roots.at(0);
  // The second instance has no name of its own; ShownName then falls back to that of the part.
  EXPECT_THAT(NamesBelow(top), ElementsAre("pins", " left pin", " "));
  EXPECT_EQ(Child(top, 0).prototype(), Child(top, 1).prototype());
  EXPECT_EQ(Child(top, 1).ShownName(), "pin");
  // 0.1 m are 100 mm, so x = 1 comes to 101. In the second instance x turns into y, and 0.2 m lift
  // it to 200.
  EXPECT_NEAR(Distance(Child(top, 0).location->ToMatrix().TransformPoint({1, 0, 0}), {101, 0, 0}), 0, 1e-9);
  EXPECT_NEAR(Distance(Child(top, 1).location->ToMatrix().TransformPoint({1, 0, 0}), {0, 1, 200}), 0, 1e-9);
}

TEST(ParasolidTest, ConstructionGeometryComesWhereItIsWanted) {
  // The sink is a lambda without captures, so the text that it gathers has to be static.
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  std::vector<Written> nodes = Cylinder();
  nodes[0].values["surface"] = {50}, nodes[0].values["curve"] = {51}, nodes[0].values["point"] = {53};
  const std::vector<double> origin{0, 0, 0}, x{1, 0, 0}, z{0, 0, 1};
  const std::vector<Written> more = {
      {50, 50, {{"sense", {'+'}}, {"pvec", origin}, {"normal", z}, {"x_axis", x}}},
      {31, 51, {{"sense", {'+'}}, {"next", {52}}, {"centre", origin}, {"normal", z}, {"x_axis", x}, {"radius", {1}}}},
      {30, 52, {{"sense", {'+'}}, {"pvec", origin}, {"direction", z}}},
      {29, 53, {{"pvec", {0.001, 0.002, 0.003}}}}};
  nodes.insert(nodes.end(), more.begin(), more.end());
  const std::string file = Text().Write(nodes, 13006, "SCH_1300000_13006");
  EXPECT_EQ(Load(Source::Memory("pin.x_t", file), {}).model->Parts().at(0)->items.size(), 1u);
  const LoadedModel loaded = Load(Source::Memory("pin.x_t", file), Everything());
  // Comes before the ASSERT below, which could otherwise leave the test with the sink still set.
  SetReportSink(nullptr);
  const auto& items = dynamic_cast<const ItemSet&>(*loaded.model->Parts().at(0)->items.at(1)).items();
  // Four were given: a plane, a circle, a line and a point. The line has no end, so it is reported
  // instead.
  ASSERT_EQ(items.size(), 3u);
  EXPECT_TRUE(IsUnboundedPlane(*dynamic_cast<const PlaneItem&>(*items[0]).brep));
  EXPECT_NEAR(BoxOf(*items[1]).max.x, 1000, 1);
  EXPECT_THAT(dynamic_cast<const PointSet&>(*items[2]).points, ElementsAre(Vec3{1, 2, 3}));
  EXPECT_THAT(said, HasSubstr("can't be read: 1 (curve without end)"));
}

// Body 1 just groups bodies 2 and 3, so its own index must not come out. Its region link leads
// into the same chain as theirs, and only `owner` tells whose a region is: by the chain alone,
// body 2 would get the vertex of body 3 as well.
TEST(ParasolidTest, BodiesThatMakeUpAnotherAreReadOnce) {
  // The regions of both are in one chain.
  const std::vector<Written> nodes = {
      {12, 1, {{"region", {4}}, {"child", {2}}}},
      {12, 2, {{"region", {4}}, {"owner", {1}}, {"next", {3}}}},
      {12, 3, {{"region", {5}}, {"owner", {1}}}},
      {19, 4, {{"next", {5}}, {"owner", {2}}, {"shell", {6}}, {"type", {'V'}}}},
      {19, 5, {{"owner", {3}}, {"shell", {7}}, {"type", {'V'}}}},
      {13, 6, {{"region", {4}}, {"vertex", {8}}}},
      {13, 7, {{"region", {5}}, {"vertex", {9}}}},
      {18, 8, {{"point", {10}}}},
      {18, 9, {{"point", {11}}}},
      {29, 10, {{"pvec", {0, 0, 0}}}},
      {29, 11, {{"pvec", {0.01, 0, 0}}}},
  };
  std::vector<uint32_t> bodies;
  for (const TransmittedItem& item : ReadTransmittedBodies(Text().Write(nodes, 30000, "SCH_3000000_30000")))
    bodies.push_back(item.body);
  EXPECT_THAT(bodies, ElementsAre(2, 3));
}

TEST(ParasolidTest, WhatIsMissingIsSaid) {
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  const std::string file = Binary(false).Write(Cylinder(), 13006, "SCH_1300000_13006");
  // With so little of the file there is no body to keep, so reading throws. A loss at the end,
  // where Cylinder has its attributes, costs no geometry and is only reported.
  for (const size_t size : {size_t{3}, size_t{40}, file.size() / 20}) {
    EXPECT_THROW(ReadTransmittedBodies(file.substr(0, size)), ReadFailure) << size;
  }
  ReadTransmittedBodies(file.substr(0, file.size() - 100));
  EXPECT_THAT(said, HasSubstr("ends too early"));
  said.clear();
  std::vector<Written> nodes = Cylinder();
  // Face 6 still leads to index 19, where nothing is now. One face lost is reported, and the body
  // is kept but is no longer solid.
  std::erase_if(nodes, [](const Written& node) { return node.index == 19; });  // the plane of a face
  const std::vector<TransmittedItem> items =
      ReadTransmittedBodies(Binary(false).Write(nodes, 13006, "SCH_1300000_13006"));
  EXPECT_THAT(said, HasSubstr("can't be read: 1"));
  ASSERT_EQ(items.size(), 1u);
  EXPECT_FALSE(dynamic_cast<BrepModel&>(*items[0].item).solid);
  SetReportSink(nullptr);
  // With these gone too, no face has a surface left.
  std::erase_if(nodes, [](const Written& node) { return node.index == 20 || node.index == 21; });
  const std::string empty = Binary(false).Write(nodes, 13006, "SCH_1300000_13006");
  EXPECT_EQ(Load(Source::Memory("pin.x_b", empty), {}).status, ReadStatus::CannotRead)
      << "an empty model is no success";
}

// Between two circles, no surface can be made up.
TEST(ParasolidTest, FacesWithoutAReadableSurfaceAreTriangles) {
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  std::vector<Written> nodes = Cylinder();
  for (Written& node : nodes) {
    // The side loses its own surface, and its upper circle shrinks from 5 to 2 mm.
    if (node.index == 21) node.values["radius"] = {kUnset};
    if (node.index == 23) node.values["radius"] = {0.002};
  }
  const std::vector<TransmittedItem> items =
      ReadTransmittedBodies(Binary(false).Write(nodes, 13006, "SCH_1300000_13006"));
  SetReportSink(nullptr);
  EXPECT_THAT(said, HasSubstr("triangles only, since their surfaces can't be read: 1"));
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(dynamic_cast<BrepModel&>(*items[0].item).brep->Faces().size(), 2u);
  const auto& side = dynamic_cast<Tessellation3D&>(*dynamic_cast<PolyBrepModel&>(*items[1].item).tessellation());
  // The side is now that of a cone cut off: pi * (5 + 2) times the slant, the root of 3 * 3 + 10 *
  // 10, or about 230 square millimetres. Flat triangles miss this a little, hence the 5 percent.
  EXPECT_NEAR(PropertiesOf(side).surface.mass / (7 * std::numbers::pi * std::hypot(3, 10)), 1, 0.05);
  ForEachTriangle(side, side.faces[0], [&](const Triangle& triangle) {
    const auto at = [&](int i) { return side.Point(triangle.corners[i].point); };
    // The axis is z, so x and y of a point lead straight away from it, and the normal must not run
    // against them.
    const Vec3 normal = Cross(at(1) - at(0), at(2) - at(0));
    EXPECT_GE(normal.x * at(0).x + normal.y * at(0).y, 0) << "it looks outwards";
  });
}

// `shift` gives the size of a piece as a power of two: 1 for two points, 3 for eight indices.
// Index 8 is therefore the first number of node 14, and with 12 in all, its last four are not part
// of the mesh. Triangle 0 1 2 looks to +z, into the body, so the '-' of the face has to turn it.
TEST(ParasolidTest, TrianglesMakeAClosedMesh) {
  // A tetrahedron. Its arrays are in pieces of two points and of eight numbers; the face looks against its mesh.
  const std::vector<Written> nodes = {{12, 1, {{"region", {2}}, {"body_type", {1}}}},
                                      {19, 2, {{"next", {3}}, {"shell", {4}}, {"type", {'V'}}}},
                                      {19, 3, {{"shell", {5}}, {"type", {'S'}}}},
                                      {13, 4, {{"region", {2}}, {"front_face", {6}}}},
                                      {13, 5, {{"region", {3}}, {"face", {6}}}},
                                      {14, 6, {{"surface", {7}}, {"sense", {'-'}}, {"front_shell", {4}}}},
                                      {201, 7, {{"sense", {'+'}}, {"psm_imesh", {8}}}},
                                      {189, 8, {{"position_pool", {9}}, {"position_indices", {12}}}},
                                      {193, 9, {{"n_vectors", {4}}, {"shift", {1}}, {"teeth", {10, 11}}}},
                                      {192, 10, {{"values", {0, 0, 0, 0.001, 0, 0}}}},
                                      {192, 11, {{"values", {0, 0.001, 0, 0, 0, 0.001}}}},
                                      {191, 12, {{"n_integers", {12}}, {"shift", {3}}, {"teeth", {13, 14}}}},
                                      {190, 13, {{"values", {0, 1, 2, 0, 3, 1, 0, 2}}}},
                                      {190, 14, {{"values", {3, 1, 3, 2, 0, 0, 0, 0}}}}};
  const std::vector<TransmittedItem> items =
      ReadTransmittedBodies(Binary(false).Write(nodes, 34000, "SCH_3400000_34000"));
  ASSERT_EQ(items.size(), 1u);
  auto& mesh = dynamic_cast<PolyBrepModel&>(*items[0].item);
  EXPECT_TRUE(mesh.closed);
  EXPECT_NEAR(PropertiesOf(dynamic_cast<Tessellation3D&>(*mesh.tessellation())).volume.mass, 1 / 6., 1e-6);
}

// --- geometry that others define

Handle(Geom_Surface) PlaneAcross(const gp_Dir& normal) { return new Geom_Plane(gp_Pnt(0, 0, 0), normal); }

TEST(ParasolidTest, FilletsTouchBothSurfaces) {
  // A ball of 2 mm rolls along the edge between two planes, from outside.
  SurfaceContact floor(PlaneAcross({0, 0, 1}), false), wall(PlaneAcross({1, 0, 0}), false);
  // The line is the path of the ball's centre, 2 mm from both planes. So the ball touches the
  // floor at x = 2 and the wall at z = 2.
  Fillet fillet(new Geom_Line(gp_Pnt(2, 0, 2), gp_Dir(0, 1, 0)), {}, floor, wall, 2);
  const Handle(Geom_Surface) surface = fillet.Surface({{2, 0, 0}, {2, 10, 0}, {0, 10, 2}, {0, 0, 2}}, 1e-6);
  double low[2], high[2];
  // The first direction runs along the edge, the second across it from one plane to the other.
  surface->Bounds(low[0], high[0], low[1], high[1]);
  EXPECT_LE(low[0], 0);
  EXPECT_GE(high[0], 10);
  EXPECT_LT(high[0], 11);
  for (int i = 0; i <= 10; ++i) {
    const gp_Pnt at = surface->Value(5, low[1] + (high[1] - low[1]) * i / 10);
    EXPECT_NEAR(std::hypot(at.X() - 2, at.Z() - 2), 2, 1e-6);
    // Halfway along the right arc, x and z are both 2 - 1.41 = 0.59; on the opposite one they
    // would be 3.41.
    EXPECT_LT(std::min(at.X(), at.Z()), 1);  // the side of the edge
  }
  EXPECT_NEAR(fillet.At(5, 0).Z(), 0, 1e-9);
  EXPECT_NEAR(fillet.At(5, 1).X(), 0, 1e-9);
}

// Where its turns are closer to each other than the places to begin from.
TEST(ParasolidTest, PlacesAreFoundOnTheRightTurnOfAThread) {
  // 60 poles at 7.3 to a turn make about eight turns. Each rises by 1 mm and the band is 0.6 mm
  // wide, which leaves 0.4 mm to the next turn.
  constexpr int kPoles = 60;
  constexpr double kPerTurn = 7.3;
  std::vector<gp_Pnt> poles;
  Knots along;
  for (const double edge : {-0.3, 0.3})
    for (int i = 0; i < kPoles; ++i) {
      const double turns = i / kPerTurn, angle = 2 * std::numbers::pi * turns;
      poles.emplace_back(10 * std::cos(angle), 10 * std::sin(angle), turns + edge);
    }
  // A cubic spline needs as many knots, counted with their multiplicities, as it has poles plus 4.
  // The 58 values from 0 to 57, with both ends fourfold, give 56 + 8 = 64.
  for (int i = 0; i <= kPoles - 3; ++i) {
    along.values.push_back(i);
    along.multiplicities.push_back(i == 0 || i == kPoles - 3 ? 4 : 1);
  }
  const Handle(Geom_Surface) thread = MakeSurface({1, 3}, poles, {}, 2, {{0, 1}, {2, 2}}, along);
  SurfaceContact contact(thread, false);
  for (double v = 0.1; v < kPoles - 4; v += 0.7) {
    const gp_XYZ point = thread->Value(0.4, v).XYZ();
    contact.Restart();
    EXPECT_LT((contact.At(point).point - point).Modulus(), 1e-6) << v;
  }
}

TEST(ParasolidTest, IntersectionsRunWhereBothSurfacesDo) {
  // Two pipes of 5 and 3 mm, at a right angle: four points are all that is known of the curve.
  const Handle(Geom_Surface) wide = new Geom_CylindricalSurface(gp_Ax3({0, 0, 0}, {0, 0, 1}), 5);
  const Handle(Geom_Surface) narrow = new Geom_CylindricalSurface(gp_Ax3({0, 0, 0}, {1, 0, 0}), 3);
  SurfaceContact a(wide, false), b(narrow, false);
  // Moves a guess onto both pipes. The parameter and the length of the speed stay those of the
  // guess; point and direction are corrected.
  const TruePlace onto = [&](const CurvePlace& guess) {
    const std::optional<Meeting> meeting = MeetingNear(a, b, guess.point, guess.speed);
    if (!meeting) throw Unreadable{""};
    return CurvePlace{guess.parameter, meeting->point, meeting->tangent * guess.speed.Modulus()};
  };
  // The points lie on both pipes: for the first, 4 * 4 + 3 * 3 = 25 and 3 * 3 + 0 = 9. It is
  // repeated at the end to close the curve.
  const TracedCurve traced({{4, 3, 0}, {5, 0, 3}, {4, -3, 0}, {5, 0, -3}, {4, 3, 0}}, onto, 0, 1);
  const Handle(Geom_BSplineCurve) curve = traced.Spline(1e-5);
  for (int i = 0; i <= 100; ++i) {
    const double share = i / 100., first = curve->FirstParameter(), last = curve->LastParameter();
    const gp_Pnt at = curve->Value(first + share * (last - first));
    // The limit is twice the tolerance that Spline was given.
    EXPECT_NEAR(std::hypot(at.X(), at.Y()), 5, 2e-5);
    EXPECT_NEAR(std::hypot(at.Y(), at.Z()), 3, 2e-5);
    // On this branch x is at least 4, the root of 25 - 9, and on the other at most -4, so a jump
    // between them would show.
    EXPECT_GT(at.X(), 3);
  }
}

// The next turn of a thread may be nearer to some places than its own.
TEST(ParasolidTest, IntersectionsStayOnTheirTurn) {
  // Between the angles 0.3 and 0.5 the place comes out 1 mm too high, as if on the next turn. The
  // given points, at 0, 0.8, 1.6 and so on, miss that stretch, so only guesses between the first
  // two meet it.
  const TruePlace onto = [](const CurvePlace& guess) {
    const double angle = std::atan2(guess.point.Y(), guess.point.X()), turn = angle > 0.3 && angle < 0.5 ? 1 : 0;
    return CurvePlace{guess.parameter, {10 * std::cos(angle), 10 * std::sin(angle), turn}, guess.speed};
  };
  std::vector<gp_XYZ> points;
  for (int i = 0; i <= 4; ++i) points.emplace_back(10 * std::cos(0.8 * i), 10 * std::sin(0.8 * i), 0);
  const Handle(Geom_BSplineCurve) curve = TracedCurve(points, onto, 0, 1).Spline(1e-3);
  // The curve has to refuse the places at height 1 and pass below them.
  for (double t = curve->FirstParameter(); t < curve->LastParameter(); t += 0.1)
    EXPECT_LT(curve->Value(t).Z(), 0.1) << t;
}

using TransmitDataTest = MadeFilesTest;

// Whatever file they come in, the modeller can read each body again by itself.
TEST_F(TransmitDataTest, BodiesKeepItWhereItIsWanted) {
  const auto balls = testing::ElementsAre("0 0 0 r10", "0 0 0 r20");
  std::vector<std::string> paths{
      Write("balls.x_t", Balls({"0.01", "0.02"})),
      Write("balls.par", CompoundFile({{"PARASOLID/STREAM0.X_B", Balls({"0.01", "0.02"})}})),
      Write("balls.prt", NxFile({{"UG_PART/UG_PART", NxBalls({"0.01", "0.02"})}})),
      Write("balls.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01", "0.02"})}}))};
  // This file is written from paths[0], so balls.x_t has to stay first in the list.
  paths.push_back(folder_ + "balls.jt");
  WriteOptions exact;
  exact.jt_content = JtContent::Bodies;
  ASSERT_EQ(kernel::Write(*Read(paths[0]).model, format::Jt, paths.back(), exact), WriteStatus::Written);
  for (const std::string& path : paths)
    for (const bool is_wanted : {false, true}) {
      options_.parasolid.keep_data = is_wanted;
      const LoadedModel loaded = Read(path);
      EXPECT_THAT(Seen(loaded), balls) << path;
      std::vector<std::string> again;
      ForEachItem(*loaded.model, [&](const RepresentationItem& item, const Place&) {
        const auto* const body = As<BrepModel>(&item);
        // A failed ASSERT leaves just this lambda, not the test; the loop over the items goes on.
        ASSERT_TRUE(body && body->brep) << path;
        const auto& data = body->brep->parsed_data;
        ASSERT_EQ(data.has_value(), is_wanted) << path;
        // Each payload is loaded as a file of its own. If it held more than its one body, more
        // than two balls would come together in `again`.
        if (data)
          std::ranges::copy(Seen(Load(Source::Memory("ball.x_t", data->payload), {})), std::back_inserter(again));
      });
      if (is_wanted) {
        EXPECT_THAT(again, balls) << path;
      }
    }
}

}  // namespace
}  // namespace kvn::kernel

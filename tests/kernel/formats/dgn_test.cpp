/*
 * Checks that DGN files built in memory are read as bodies, flat drawings and coloured faces.
 * Bytes writes single numbers, Element puts a head before them, Complex adds components, and
 * FileOf sets the file's settings in front and an end mark behind; ReadElements then loads the
 * result. Points and Circle take millimetres and add the origin that FileOf writes, so those three
 * must change together. The expected areas and volumes are thus those of plain shapes around 0.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <numbers>

#include "kernel/drawing/drawing.h"
#include "kernel/formats/made_files.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/markup/text.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::SizeIs;

constexpr double kPi = std::numbers::pi;

// Writes elements as the machines of the format had their numbers.
class Bytes {
 public:
  Bytes& Short(int value) { return bytes_ += static_cast<char>(value), bytes_ += static_cast<char>(value >> 8), *this; }
  // The high half goes first, though each half has its low byte first: 65538 becomes 01 00 02 00.
  // The way through 64 bits keeps the lower 32 bits of both -1 and 2147483648; casting a negative
  // double straight to an unsigned type is undefined.
  Bytes& Long(double value) {
    const auto bits = static_cast<uint32_t>(static_cast<int64_t>(std::llround(value)));
    return Short(static_cast<int>(bits >> 16)).Short(static_cast<int>(bits & 0xffff));
  }
  Bytes& Longs(std::initializer_list<double> values) {
    for (const double value : values) Long(value);
    return *this;
  }
  Bytes& Real(double value) {
    int exponent = 0;
    // frexp gives digits from 0.5 up to 1, so bit 55 is set for each number but 0. The format
    // leaves that bit out, and the mask 0x7f below drops it.
    const auto digits = static_cast<uint64_t>(std::ldexp(std::frexp(std::abs(value), &exponent), 56));
    // Written like the others, zero would get the exponent 128 and be read as 0.5.
    if (value == 0) return Longs({0, 0});
    // Sign, exponent plus 128 and the seven highest digits share a word. For 1, frexp gives 0.5
    // and the exponent 1, so the word is 129 << 7, or 0x4080, and the others are 0.
    Short(static_cast<int>((value < 0) << 15 | (exponent + 128) << 7 | (digits >> 48 & 0x7f)));
    for (const int shift : {32, 16, 0}) Short(static_cast<int>(digits >> shift & 0xffff));
    return *this;
  }
  Bytes& Reals(std::initializer_list<double> values) {
    for (const double value : values) Real(value);
    return *this;
  }
  Bytes& Text(const std::string& text) { return bytes_ += text, *this; }
  const std::string& str() const { return bytes_; }

 private:
  std::string bytes_;
};

struct Head {
  int color = 0, rule = 0;  // the class of lines between the profiles of a body
  bool is_component = false;
};
std::string Element(int type, const Bytes& values, const Head& head = {}) {
  // Counts the words after the first two. Of the 36 bytes of the head 32 are counted, hence 16; an
  // odd byte is rounded up, and the resize below fills the gap.
  const int words = static_cast<int>(values.str().size() + 1) / 2 + 16;
  Bytes element;
  element.Short(type << 8 | 5 | (head.is_component ? 0x80 : 0)).Short(words);
  element.Longs({0, 0, 0, -1, -1, -1}).Short(0).Short(0).Short(head.rule).Short(head.color << 8);  // everywhere
  std::string bytes = element.str() + values.str();
  bytes.resize(2 * static_cast<size_t>(words) + 4);
  return bytes;
}
std::string Part(int type, const Bytes& values, int rule = 0) { return Element(type, values, {0, rule, true}); }

// Components follow their header, which begins with their length.
std::string Complex(int type, const Bytes& values, const std::string& components) {
  // Counts the words behind the length itself. HalfDisk has 2 bytes of values, a line of 60 and an
  // arc of 100, which makes 81.
  const int rest = static_cast<int>(values.str().size() + components.size()) / 2;
  return Element(type, Bytes().Short(rest).Text(values.str())) + components;
}

// 1000 numbers for a millimetre, from (1, 2, 0) on.
std::string FileOf(const std::string& elements, bool is_flat) {
  std::string settings(1536, '\0');
  const auto put = [&](size_t at, const Bytes& bytes) { settings.replace(at, bytes.str().size(), bytes.str()); };
  put(0, Bytes().Short(is_flat ? 0x0908 : 0x09c8).Short(766));
  // Ten times 100 gives the 1000 units of a millimetre.
  put(1112, Bytes().Longs({10, 100}).Text("mmxx"));
  settings[1214] = is_flat ? 0 : 0x40;
  put(1240, Bytes().Reals({1000, 2000, 0}));
  return settings + elements + "\xff\xff";
}
Ref<ModelFile> ReadElements(const std::string& elements, bool is_flat) {
  return Load(Source::Memory("plan.dgn", FileOf(elements, is_flat)), Everything()).model;
}

Bytes Points(std::initializer_list<std::array<double, 3>> points, bool is_counted = true) {
  Bytes bytes;
  if (is_counted) bytes.Short(static_cast<int>(points.size()));
  for (const auto& [x, y, z] : points) bytes.Longs({1000 * x + 1000, 1000 * y + 2000, 1000 * z});
  return bytes;
}
Bytes Square(double size, double z) {
  return Points({{0, 0, z}, {size, 0, z}, {size, size, z}, {0, size, z}, {0, 0, z}});
}
// The 1 of numbers stored as 32-bit fractions: those of the rotation in Circle, and places on the
// spline surface, where kOne / 4 is a quarter of the way.
const double kOne = 2147483647;
Bytes Circle(double radius, double z) {
  return Bytes().Reals({1000 * radius, 1000 * radius}).Longs({kOne, 0, 0, 0}).Reals({1000, 2000, 1000 * z});
}
// Angles count 360000 to a degree, and the top bit of a sweep makes it negative while the others
// keep its size. So -90 degrees are asked for as 90 - 2147483648 / 360000, and Long writes 2^31 +
// 32400000.
Bytes ArcAround(double radius, double start, double sweep, double z) {
  return Bytes().Longs({start * 360000, sweep * 360000}).Text(Circle(radius, z).str());
}

struct BodyCase {
  const char* name;
  std::string elements;
  double area, volume;
};
void PrintTo(const BodyCase& c, std::ostream* out) { *out << c.name; }

class DgnBodies : public testing::TestWithParam<BodyCase> {};

TEST_P(DgnBodies, AreWhole) {
  const Ref<ModelFile> model = ReadElements(GetParam().elements, false);
  ASSERT_TRUE(model);
  const auto* body = As<BrepModel>(&FirstItem(Child(*model->roots.at(0), 0)));
  ASSERT_TRUE(body);
  GProp_GProps area, volume;
  BRepGProp::SurfaceProperties(ShapeOf(*body->brep), area);
  BRepGProp::VolumeProperties(ShapeOf(*body->brep), volume);
  EXPECT_NEAR(area.Mass(), GetParam().area, 1e-3);
  // An open shell has no volume, yet the integral over its faces can give some number, so only
  // that of solids is compared.
  EXPECT_NEAR(body->solid ? volume.Mass() : 0, GetParam().volume, 1e-3);
  EXPECT_EQ(body->solid, GetParam().volume > 0);
}

constexpr int kRule = 4;
const Bytes kSwept = Bytes().Short(2).Short(0);
// Tapered has ends of 100 + 16, two upright sides of 7 * 6 and two slanting ones of 7 * sqrt(72),
// as the squares share a corner seen from above. Revolved needs the negative sweep to reach (0,
// -2) from (2, 0) by a quarter turn. The cone has radii 3 and 1 and the height 4. The hole takes
// 2.5 * 2.5 from 100. A volume of 0 stands for bodies that aren't solid.
INSTANTIATE_TEST_SUITE_P(
    Elements, DgnBodies,
    testing::Values(
        BodyCase{"Prism",
                 Complex(19, kSwept,
                         Part(6, Square(10, 0)) + Part(6, Square(10, 5)) +
                             Part(3, Points({{0, 0, 0}, {0, 0, 5}}, false), kRule)),
                 400, 500},
        BodyCase{"RoundPrism", Complex(19, kSwept, Part(15, Circle(2, 0)) + Part(15, Circle(2, 5))), 28 * kPi,
                 20 * kPi},
        BodyCase{"Tapered", Complex(19, kSwept, Part(6, Square(10, 0)) + Part(6, Square(4, 6))),
                 116 + 14 * 6 + 14 * std::sqrt(72), 312},
        BodyCase{
            "Revolved",
            Complex(18, Bytes().Short(2).Short(8),
                    Part(3, Points({{2, 0, 0}, {2, 0, 3}}, false)) + Part(3, Points({{0, -2, 0}, {0, -2, 3}}, false)) +
                        Part(16, ArcAround(2, 0, 90 - 2147483648 / 360000., 0), kRule)),
            3 * kPi, 0},
        BodyCase{
            "Cone",
            Element(23, Bytes().Short(0).Longs({kOne, 0, 0, 0}).Reals({1000, 2000, 0, 3000, 1000, 2000, 4000, 1000})),
            (10 + 4 * std::sqrt(20)) * kPi, 52 * kPi / 3},
        BodyCase{
            "SplineWithHole",
            Element(24,
                    Bytes().Long(0).Short(0).Short(2).Short(0).Short(0).Short(0).Short(2).Short(0).Short(0).Short(1)) +
                Part(25, Bytes().Short(1).Short(4).Longs({kOne / 4, kOne / 4, kOne / 2, kOne / 4, kOne / 2, kOne / 2,
                                                          kOne / 4, kOne / 2})) +
                Part(21, Points({{0, 0, 0}, {10, 0, 0}})) + Part(21, Points({{0, 10, 0}, {10, 10, 0}})),
            93.75, 0},
        BodyCase{"HalfDisk",
                 Complex(14, Bytes().Short(2),
                         Part(3, Points({{-3, 0, 1}, {3, 0, 1}}, false)) + Part(16, ArcAround(3, 0, 180, 1))),
                 4.5 * kPi, 0}),
    [](const auto& info) { return std::string(info.param.name); });

// A cell within another, an arc that runs backwards from 90 degrees, a text that runs up, and a deleted line.
TEST(DgnTest, FlatFilesAreDrawings) {
  const auto flat = [](std::initializer_list<double> points) {
    Bytes bytes;
    for (const double value : points) bytes.Long(1000 * value);
    return bytes;
  };
  const std::string line = Part(3, flat({1, 2, 4, 6}));
  // Three letters share a word as digits to the base 40, with A as 1; the second word is R and two
  // blanks.
  const Bytes cell = Bytes().Short(4 * 1600 + 15 * 40 + 15).Short(18 * 1600);  // "DOOR"
  const std::string inner =
      Element(2, Bytes().Short(static_cast<int>(line.size() + 4) / 2).Text(cell.str()), {0, 0, true}) + line;
  Bytes arc, text;
  // The long axis of 2 is turned by 90 degrees and points up, which puts the short one at (-1, 0).
  // The arc starts there, at 90 degrees, and its negative sweep ends on the long axis at (0, 2).
  arc.Longs({90 * 360000, 90 * 360000 - 2147483648}).Reals({2000, 1000}).Long(90 * 360000).Reals({1000, 2000});
  text.Short(0).Longs({1e6, 5e5, 90 * 360000, 2000, 3000}).Short(3).Text("M12");
  std::string deleted = Element(3, flat({0, 0, 9, 9}));
  // The type is in the second byte, and its top bit marks the element as deleted. Without it, the
  // sheet would have two entities.
  deleted[1] |= static_cast<char>(0x80);
  const Ref<ModelFile> model =
      ReadElements(Complex(2, cell, inner) + Element(16, arc, {3}) + Element(17, text) + deleted, true);
  ASSERT_TRUE(model);
  EXPECT_TRUE(model->unit_from_cad);
  const ProductOccurrence& root = *model->roots.at(0);
  ASSERT_THAT(root.layers, SizeIs(1));
  EXPECT_EQ(root.layers[0].index, 5);
  const DrawingBlock& sheet = *root.part->drawings.at(0)->sheets.at(0)->blocks.at(0);

  const DrawingBlock& door = *sheet.blocks.at(0);
  EXPECT_EQ(door.name(), "DOOR");
  const auto curve = [](const DrawingBlock& block) -> const Curve& {
    return *As<DrawingCurve>(block.entities.at(0).get())->curve;
  };
  const Curve& diagonal = curve(*door.blocks.at(0));
  EXPECT_LT(Distance(diagonal.Point(diagonal.interval().min), {0, 0, 0}), 1e-9);
  EXPECT_LT(Distance(diagonal.Point(diagonal.interval().max), {3, 4, 0}), 1e-9);

  ASSERT_THAT(sheet.entities, SizeIs(1));
  EXPECT_EQ(ColorOf(*sheet.entities[0]), (Color{1, 0, 0}));
  const Curve& quarter = curve(sheet);  // of an ellipse that stands upright
  EXPECT_LT(Distance(quarter.Point(quarter.interval().min), {-1, 0, 0}), 1e-9);
  EXPECT_LT(Distance(quarter.Point(quarter.interval().max), {0, 2, 0}), 1e-9);

  const auto* note = As<TextMarkup>(sheet.markups.at(0).get());
  ASSERT_TRUE(note);
  EXPECT_THAT(note->texts, ElementsAre("M12"));
  const auto& numbers = note->tessellation->coordinates;
  ASSERT_GE(numbers.size(), 18u);
  // A matrix comes first, column by column, and then the width. As the text is turned by 90
  // degrees, its height of 3 points along -x, and its place (2000, 3000) less the origin is (1,
  // 1).
  EXPECT_LT(Distance({numbers[12], numbers[13]}, {1, 1}), 1e-9);
  EXPECT_LT(Distance({numbers[4], numbers[5]}, {-3, 0}), 1e-9);
  EXPECT_THAT(numbers[1] * numbers[16], DoubleNear(16, 1e-6)) << "three letters and the space between them";
}

TEST(DgnTest, AreasKeepTheirColors) {
  const Ref<ModelFile> model = ReadElements(Element(6, Square(10, 0), {3}) + Element(6, Square(10, 5), {1}), false);
  ASSERT_TRUE(model);
  // Both squares end up in one body, whose faces keep the order of the file.
  const auto* sheets = As<BrepModel>(&FirstItem(Child(*model->roots.at(0), 0)));
  ASSERT_TRUE(sheets);
  std::vector<Color> colors;
  for (const Face* face : sheets->brep->Faces()) colors.push_back(ColorOf(*face).value_or(Color{}));
  EXPECT_THAT(colors, ElementsAre(Color{1, 0, 0}, Color{0, 0, 1}));
}

}  // namespace

std::string DgnFile() {
  return FileOf(Complex(19, kSwept, Part(15, Circle(2, 0)) + Part(15, Circle(2, 5))) +
                    Part(16, ArcAround(3, 0, 180, 1)) + Part(6, Square(10, 0)),
                false);
}

}  // namespace kvn::kernel

// Drawings from DXF files, written here line by line.
#include <filesystem>
#include <numbers>

#include "kernel/drawing/drawing.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/graphics/pattern.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/text.h"
#include "kernel/model/filter.h"
#include "kernel/tessellation/markup_stream.h"
#include "models.h"

namespace kvn::kernel {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::SizeIs;

// The content has to end with a bar, since the end of the section is added right behind it.
// Section("ENTITIES", "0|LINE|") gives "0|SECTION|2|ENTITIES|0|LINE|0|ENDSEC|", where codes and
// values take turns; a missing bar would join a value to the next code.
std::string Section(const std::string& name, const std::string& content) {
  return "0|SECTION|2|" + name + '|' + content + "0|ENDSEC|";
}

// Bars stand for line ends.
Ref<ModelFile> ReadLines(std::string text) {
  // The text comes by value, so it can be changed here. Each bar becomes a line end, so a value
  // can't contain a bar itself; a test whose data has some must build its file on its own. The end
  // of the file is added here, and callers give sections alone.
  std::ranges::replace(text, '|', '\n');
  return Load(Source::Memory("plan.dxf", text + "0\nEOF\n"), Everything()).model;
}

// The result belongs to the model, so the caller has to keep its reference to the model while
// using it. A missing root or drawing throws from at() instead of being read past the end.
const DrawingModel& DrawingOf(const ModelFile& model) { return *model.roots.at(0)->part->drawings.at(0); }

// What the first sheet shows.
const DrawingBlock& BlockOf(const ModelFile& model) { return *DrawingOf(model).sheets.at(0)->blocks.at(0); }

// Entity i must be a curve, as the cast is used without a look at its result. Filled areas and
// pictures are in the same list, so the index counts them too.
const Curve& CurveAt(const DrawingBlock& block, size_t i) {
  return *As<DrawingCurve>(block.entities.at(i).get())->curve;
}

// One record and the curve it should become. The points are taken at the least, the mean and the
// greatest parameter, which fixes the direction of the curve as well as its place.
struct CurveCase {
  const char* name;
  // Starts with the type of the record, without the code 0 before it, and ends with a bar, as
  // Section needs it.
  std::string record;
  Kind kind;
  // The middle is halfway by parameter, not by length. In LineAndArc the line is 2 long and the
  // arc pi, yet the middle is their joint at (0, 0), since each piece takes the same share of the
  // interval. In Polyline half of three sides is 1.5, so the middle is (3, 2), halfway up the
  // second side.
  Vec2 start, middle, end;  // by the parameter
  // Tells apart curves whose three points agree. The closed Polyline has sides of 3, 4 and 5, so
  // 12 in all, and the Dot, whose two points are the same, is a line of length 0.
  double length;
};
// GoogleTest finds this by its name and calls it to describe a parameter; without it the bytes of
// the struct would be printed.
void PrintTo(const CurveCase& c, std::ostream* out) { *out << c.name; }

class DxfCurves : public testing::TestWithParam<CurveCase> {};

// Reads a file with nothing but the record, so its curve must be the first entity of the first
// sheet.
TEST_P(DxfCurves, LieWhereTheRecordSays) {
  const CurveCase& expected = GetParam();
  const Ref<ModelFile> model = ReadLines(Section("ENTITIES", "0|" + expected.record));
  ASSERT_TRUE(model);
  const Curve& curve = CurveAt(BlockOf(*model), 0);
  EXPECT_EQ(curve.kind(), expected.kind);
  EXPECT_TRUE(curve.is_2d);
  const auto [min, max] = curve.interval();
  // Adds the parameter to the message, as three calls share these two checks and a failure would
  // otherwise not tell which point is wrong.
  const auto expect = [&](double t, Vec2 point) {
    EXPECT_THAT(curve.Point(t).x, DoubleNear(point.x, 1e-9)) << t;
    EXPECT_THAT(curve.Point(t).y, DoubleNear(point.y, 1e-9)) << t;
  };
  expect(min, expected.start), expect((min + max) / 2, expected.middle), expect(max, expected.end);
  EXPECT_THAT(Length(curve, curve.interval()), DoubleNear(expected.length, 1e-6));
}

constexpr double kPi = std::numbers::pi;
// Sine and cosine of 45 degrees, about 0.7071. It is const and not constexpr because std::sqrt
// isn't a constant expression by the standard.
const double kDiagonal = std::sqrt(0.5);

// Angles count by whole turns: -450 and 450 degrees are the same as 270 and 90, so ArcWithTurns
// must equal ArcOverZero. The end 6.2831854820251465 is slightly more than 2 pi, and must still
// give a whole ellipse instead of a tiny rest. Code 42 of a polyline is the tangent of a quarter
// of the arc's angle: 1 is tan 45°, so half a turn, and -0.4142 is -tan 22.5°, so a quarter turn,
// clockwise because of its sign.
INSTANTIATE_TEST_SUITE_P(
    Records, DxfCurves,
    testing::Values(
        CurveCase{"Line", "LINE|10|1|20|2|11|4|21|6|", Kind::CurveLine, {1, 2}, {2.5, 4}, {4, 6}, 5},
        CurveCase{"Circle", "CIRCLE|10|1|20|2|40|2|", Kind::CurveCircle, {3, 2}, {-1, 2}, {3, 2}, 4 * kPi},
        CurveCase{"ArcOverZero", "ARC|10|0|20|0|40|1|50|270|51|90|", Kind::CurveCircle, {0, -1}, {1, 0}, {0, 1}, kPi},
        CurveCase{
            "ArcWithTurns", "ARC|10|0|20|0|40|1|50|-450|51|450|", Kind::CurveCircle, {0, -1}, {1, 0}, {0, 1}, kPi},
        // Seen from below: x runs the other way.
        CurveCase{"ArcFromBelow",
                  "ARC|10|5|20|0|40|1|50|0|51|90|230|-1|",
                  Kind::CurveCircle,
                  {-6, 0},
                  {-5 - kDiagonal, kDiagonal},
                  {-5, 1},
                  kPi / 2},
        CurveCase{"Ellipse",
                  "ELLIPSE|10|0|20|0|11|0|21|2|40|0.5|41|0|42|3.141592653589793|",
                  Kind::CurveEllipse,
                  {0, 2},
                  {-1, 0},
                  {0, -2},
                  4.844224110273838},
        CurveCase{"EllipseOfSinglePrecision",
                  "ELLIPSE|10|0|20|0|11|2|21|0|40|1|41|0|42|6.2831854820251465|",
                  Kind::CurveEllipse,
                  {2, 0},
                  {-2, 0},
                  {2, 0},
                  4 * kPi},
        CurveCase{"Polyline",
                  "LWPOLYLINE|90|3|70|1|10|0|20|0|10|3|20|0|10|3|20|4|",
                  Kind::CurvePolyline,
                  {0, 0},
                  {3, 2},
                  {0, 0},
                  12},
        CurveCase{"Dot", "LWPOLYLINE|90|2|10|1|20|2|10|1|20|2|", Kind::CurveLine, {1, 2}, {1, 2}, {1, 2}, 0},
        CurveCase{"OldPolyline",
                  "POLYLINE|66|1|70|0|0|VERTEX|10|0|20|0|0|VERTEX|10|2|20|0|0|VERTEX|10|2|20|2|0|SEQEND|",
                  Kind::CurvePolyline,
                  {0, 0},
                  {2, 0},
                  {2, 2},
                  4},
        CurveCase{"HalfTurnToTheLeft",
                  "LWPOLYLINE|90|2|70|0|10|0|20|0|42|1|10|2|20|0|",
                  Kind::CurveCircle,
                  {0, 0},
                  {1, -1},
                  {2, 0},
                  kPi},
        CurveCase{"QuarterTurnToTheRight",
                  "LWPOLYLINE|90|2|70|0|10|0|20|0|42|-0.41421356237309503|10|1|20|1|",
                  Kind::CurveCircle,
                  {0, 0},
                  {1 - kDiagonal, kDiagonal},
                  {1, 1},
                  kPi / 2},
        CurveCase{"LineAndArc",
                  "LWPOLYLINE|90|3|70|0|10|-2|20|0|10|0|20|0|42|-1|10|0|20|2|",
                  Kind::CurveComposite,
                  {-2, 0},
                  {0, 0},
                  {0, 2},
                  2 + kPi},
        CurveCase{"Spline",
                  "SPLINE|71|2|40|0|40|0|40|0|40|1|40|1|40|1|10|0|20|0|10|1|20|2|10|2|20|0|",
                  Kind::CurveNurbs,
                  {0, 0},
                  {1, 1},
                  {2, 0},
                  2.957885715089195},
        CurveCase{"SplineInPieces",
                  "SPLINE|71|1|40|0|40|0|40|1|40|1|40|2|40|2|10|0|20|0|10|1|20|2|10|1|20|2|10|2|20|0|",
                  Kind::CurveNurbs,
                  {0, 0},
                  {1, 2},
                  {2, 0},
                  2 * std::sqrt(5.0)},
        CurveCase{"SplineThroughPoints",
                  "SPLINE|71|3|74|3|11|0|21|0|11|1|21|0|11|2|21|0|",
                  Kind::CurveNurbs,
                  {0, 0},
                  {1, 0},
                  {2, 0},
                  2}),
    [](const auto& info) { return info.param.name; });

// A block with a line, shown twice as large and turned a quarter at (10, 0); and within another block.
TEST(DxfTest, InsertsPlaceTheirBlocks) {
  // The block "loop" inserts itself, which would never end if it were followed. The inserts write
  // LOOP and ARROW where the blocks are called loop and arrow, so names must be found whatever
  // their case.
  const std::string blocks =
      "0|BLOCK|2|arrow|10|1|20|0|0|LINE|8|0|62|0|10|1|20|0|11|2|21|0|0|LINE|8|0|10|1|20|0|11|2|21|0|0|ENDBLK|"
      "0|BLOCK|2|loop|0|INSERT|2|LOOP|0|INSERT|2|ARROW|0|ENDBLK|";
  // Layer 0 is white and "walls" is blue, so the colour of an entity shows which of the two layers
  // it was taken from.
  const std::string layers = "0|LAYER|2|0|62|7|0|LAYER|2|walls|62|5|70|0|";
  const Ref<ModelFile> model = ReadLines(
      Section("TABLES", layers) + Section("BLOCKS", blocks) +
      Section("ENTITIES", "0|INSERT|8|walls|62|1|2|ARROW|10|10|20|0|41|2|42|2|50|90|0|INSERT|8|0|2|loop|10|5|"));
  ASSERT_TRUE(model);
  const DrawingBlock& sheet = BlockOf(*model);
  ASSERT_THAT(sheet.blocks, SizeIs(2));
  // An insert becomes a block that holds the placement, and the content of the inserted block is a
  // block within it. Hence the two steps down to the arrow.
  const Matrix4x4 placement = sheet.blocks[0]->coordinate_system()->transformation->ToMatrix();
  const DrawingBlock& arrow = *sheet.blocks[0]->blocks.at(0);
  // The line ends at (2, 0) and the base of its block is (1, 0), which leaves (1, 0). Twice as
  // large that is (2, 0), after the quarter turn (0, 2), and moved to the insert (10, 2). Another
  // order of these steps would give another point.
  const Vec3 tip = placement.TransformPoint(CurveAt(arrow, 0).Point(1));
  EXPECT_THAT(tip.x, DoubleNear(10, 1e-9));
  EXPECT_THAT(tip.y, DoubleNear(2, 1e-9));
  // One leaves its colour to the insert, the other to the layer, which is that of the insert.
  EXPECT_EQ(ColorOf(*arrow.entities[0]), (Color{1, 0, 0}));
  // This line has no colour of its own and lies on layer 0, so it takes the layer of its insert:
  // the blue of "walls", neither the white of layer 0 nor the red that the insert itself has.
  EXPECT_EQ(ColorOf(*arrow.entities[1]), (Color{0, 0, 1}));
  // The block has two inserts, itself and the arrow, and the one that would repeat it is left out.
  EXPECT_THAT(sheet.blocks[1]->blocks.at(0)->blocks, SizeIs(1)) << "without the block itself";
}

// The entities are checked by their place in the list, so a new record belongs at the end, or the
// indices below have to move with it.
TEST(DxfTest, ColorsComeFromRecordsAndLayers) {
  const Ref<ModelFile> model =
      ReadLines(Section("TABLES",
                        "0|LTYPE|2|DASHED|49|0.5|49|-0.25|0|LAYER|2|axes|62|30|6|DASHED|370|50|0|LAYER|2|off|62|-3|"
                        "0|LAYER|2|Defpoints|") +
                Section("ENTITIES",
                        "0|CIRCLE|8|AXES|40|1|0|CIRCLE|8|axes|62|21|40|1|0|CIRCLE|420|1193046|40|1|0|CIRCLE|8|off|40|1|"
                        "0|CIRCLE|40|1|440|33554559|0|CIRCLE|8|Defpoints|40|1|0|CIRCLE|62|255|40|1|"
                        "0|HATCH|420|16777215|70|1|91|1|92|2|72|0|73|1|93|3|10|0|20|0|10|4|20|0|10|4|20|4|"));
  ASSERT_TRUE(model);
  const auto& entities = BlockOf(*model).entities;
  EXPECT_EQ(ColorOf(*entities.at(0)), (Color{1, 0.5f, 0}));
  EXPECT_EQ(ColorOf(*entities[1]), (Color{1, 0.625f, 0.5f}));
  // The number 1193046 is 0x123456, one byte each for red, green and blue. The bytes are divided
  // by 255 as floats here, so that the comparison can be exact.
  EXPECT_EQ(ColorOf(*entities[2]), (Color{0x12 / 255.f, 0x34 / 255.f, 0x56 / 255.f}));
  // Hidden entities stay in the list and lose just their flag. The layer of the first has a
  // negative colour, which means it is off; that of the second has nothing but the name Defpoints,
  // so the name alone must hide it.
  for (const size_t hidden : {3, 5}) EXPECT_FALSE(entities.at(hidden)->graphics()->behaviour & GraphicsBehaviourShow);
  EXPECT_EQ(ColorOf(*entities.at(6)), (Color{0, 0, 0})) << "white lines are seen on white";
  // The area keeps the index of its pattern, and the pattern the index of its colour, so two
  // lookups in the shared tables lead to the colour.
  const auto* fill = As<SolidPattern>(Tables().fill_patterns.At(As<FilledArea>(entities.at(7).get())->pattern));
  EXPECT_EQ(*Tables().ColorAt(fill->color), (Color{1, 1, 1})) << "white areas hide";
  // The circle says nothing about its width or pattern, so both come from its layer. The width 50
  // is in hundredths of a millimetre, hence 0.5, and the gap of -0.25 is kept as a positive
  // length.
  const Style& style = *Tables().StyleAt(entities[0]->graphics()->style);
  EXPECT_EQ(style.width, 0.5f);
  EXPECT_THAT(Tables().line_patterns.At(style.pattern)->values.lengths, ElementsAre(0.5f, 0.25f));
  EXPECT_FALSE(style.has_transparency);
  // 33554559 is 0x0200007F, and its lowest byte, 0x7F, is the 127 expected here. The higher bits
  // mustn't get into the value.
  EXPECT_EQ(Tables().StyleAt(entities[4]->graphics()->style)->transparency, 127);
  // The name keeps the spelling of the layer's own record, though an entity before wrote it as
  // AXES.
  EXPECT_EQ(model->roots[0]->layers.at(1).name, "axes");
}

TEST(DxfTest, HatchesHaveClosedBoundaries) {
  // In the third hatch the edges come as bottom, top and right side. The reader has to find the
  // neighbours by their ends, turn the top round and add the left side.
  const Ref<ModelFile> model = ReadLines(Section(
      "ENTITIES",
      // A square with a round hole, which runs clockwise and has an edge without a length.
      "0|HATCH|10|0|20|0|30|0|2|SOLID|62|1|70|1|71|0|91|2|92|3|72|0|73|1|93|4|10|0|20|0|10|4|20|0|10|4|20|4|10|0|20|4|"
      "97|"
      "0|92|16|93|3|72|1|10|3|20|2|11|3|21|2|72|2|10|2|20|2|40|1|50|0|51|180|73|0|72|2|10|2|20|2|40|1|50|180|51|360|73|"
      "0|97|0|75|1|76|1|98|0|"
      "0|HATCH|10|0|20|0|30|0|2|ANSI31|70|0|91|1|92|3|72|1|73|1|93|2|10|0|20|0|42|1|10|2|20|0|42|1|97|0|75|0|78|1|53|"
      "45|43|"
      "0|44|0|45|-3|46|3|79|0|"
      // A square without a left side. What follows an edge isn't next to it.
      "0|HATCH|10|0|20|0|30|0|2|SOLID|70|1|91|1|92|33|93|3|72|1|10|0|20|0|11|4|21|0|72|1|10|0|20|4|11|4|21|4|72|1|10|4|"
      "20|0|11|4|21|4|97|0|"));
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  const auto& square = *As<FilledArea>(block.entities.at(0).get());
  ASSERT_THAT(square.boundaries, SizeIs(2));
  // The edge without a length mustn't leave a gap or a piece of its own between the two half
  // circles.
  EXPECT_TRUE(IsClosed(*square.boundaries[0]) && IsClosed(*square.boundaries[1]));
  // The hole is a circle around (2, 2) of radius 1. Its arcs are marked as clockwise, so their
  // angles run the other way: from (3, 2) the first goes down through (2, 1). Read as
  // counterclockwise it would pass (2, 3), and y would be 3 here.
  const Curve& hole = *square.boundaries[1];
  EXPECT_THAT(hole.Point(0.5).y, DoubleNear(1, 1e-9)) << "clockwise";
  EXPECT_EQ(square.mode, FillMode::Outermost);
  EXPECT_EQ(*Tables().ColorAt(As<SolidPattern>(Tables().fill_patterns.At(square.pattern))->color), (Color{1, 0, 0}));

  const auto& round = *As<FilledArea>(block.entities.at(1).get());
  // Two points 2 apart, each followed by a bulge of 1, make two half circles of radius 1, so one
  // full circle of length 2 pi.
  EXPECT_THAT(Length(*round.boundaries.at(0), round.boundaries[0]->interval()), DoubleNear(2 * kPi, 1e-6));
  const auto& lines = As<HatchingPattern>(Tables().fill_patterns.At(round.pattern))->lines.at(0);
  EXPECT_THAT(lines.direction.x, DoubleNear(kDiagonal, 1e-9));
  // The step from one line to the next is (-3, 3), square to the lines at 45 degrees, so their
  // distance is its length, 3 times the root of 2, about 4.243.
  EXPECT_THAT(lines.offset, testing::FloatNear(3 * std::numbers::sqrt2_v<float>, 1e-6f));

  const Curve& open = *As<FilledArea>(block.entities.at(2).get())->boundaries.at(0);
  // Four sides of 4, with the missing one filled in. Edges joined in the order of the file would
  // need diagonals and give a greater length.
  EXPECT_EQ(Length(open, open.interval()), 16);
}

TEST(DxfTest, TextsLoseTheirCodes) {
  const Ref<ModelFile> model = ReadLines(Section(
      "ENTITIES",
      "0|TEXT|10|1|20|2|40|3|1|%%c20 %%p0.1|"
      "0|MTEXT|10|0|20|0|40|1|71|7|3|{\\fArial;One} \\H2x;two\\Pthree|1| \\S1^2; m\\S2^ ;\\P7{\\H1x;\\S3/4;}\"|"));
  ASSERT_TRUE(model);
  const auto& markups = BlockOf(*model).markups;
  ASSERT_THAT(markups, SizeIs(2));
  // %%c and %%p are short forms of the signs for diameter and plus or minus.
  EXPECT_THAT(As<TextMarkup>(markups.front().get())->texts, ElementsAre("⌀20 ±0.1"));
  // The part after code 3 comes before the one after code 1, and they are joined as they are, so
  // "three" meets " 1/2". Fonts, heights and braces vanish. Stacked texts become fractions, the
  // one with nothing below stays a plain 2, and a space is put between 7 and 3/4, which would
  // otherwise read as 73/4.
  EXPECT_THAT(As<TextMarkup>(markups.back().get())->texts, ElementsAre("One two", "three 1/2 m2", "7 3/4\""));
}

TEST(DxfTest, FontsForTolerancesHaveSigns) {
  const Ref<ModelFile> model =
      ReadLines(Section("TABLES", "0|DIMSTYLE|2|Large|40|2|140|1.5|") +
                Section("ENTITIES",
                        "0|MTEXT|10|0|20|0|40|1|1|4x {\\Fgdt;n}12 mm|"
                        "0|TOLERANCE|3|LARGE|10|1|20|9|11|0|21|1|"
                        "1|{\\Fgdt;j}%%v{\\Fgdt;n}0.1{\\Fgdt;m}%%vA%%vB%%v^J{\\Fgdt;b}%%v0.02%%vA%%v%%v|"));
  ASSERT_TRUE(model);
  const auto& markups = BlockOf(*model).markups;
  ASSERT_THAT(markups, SizeIs(2));
  // In the font gdt a letter stands for a sign: n for the diameter, j for position, m for the most
  // material and b for square to. Outside the braces the letters keep their meaning, so "mm" stays
  // as it is.
  EXPECT_EQ(markups[0]->name(), "4x ⌀12 mm");
  // %%v parts the cells and ^J the rows. The empty cells at the start and the end of the second
  // row leave no trace in the name.
  EXPECT_EQ(markups[1]->name(), "⌖ ⌀0.1Ⓜ A B\n⟂ 0.02 A");
  const auto rows = As<GdtMarkup>(markups[1].get())->Rows();
  ASSERT_THAT(rows, SizeIs(2));
  EXPECT_EQ(rows[0]->characteristic, GeometricCharacteristic::Position);
  // The value must arrive as a number and not as the text "0.1", apart from its diameter sign and
  // its modifier.
  EXPECT_EQ(rows[0]->value->value, NumberOrText(0.1));
  EXPECT_EQ(rows[0]->value->modifier, ToleranceModifier::MaximumMaterial);
  EXPECT_EQ(rows[0]->secondary->label, "B");
  // Its rows are twice as high as their letters, and run upwards here.
  const DrawingSheet& sheet = *model->roots[0]->part->drawings[0]->sheets[0];
  // The letters are 1.5 high and the style doubles them to 3, so a row takes 6. The text runs
  // upwards from x = 1, so the rows lie side by side: half of the first reaches 3 to the right,
  // and the second takes 6 more, which ends at 10.
  EXPECT_NEAR(sheet.corner.x + sheet.size.x, 1 + 3 + 6, 1e-9);
}

TEST(DxfTest, CodesChangeHowTextsLook) {
  const Ref<ModelFile> model =
      ReadLines(Section("TABLES", "0|STYLE|2|Standard|41|0.75|") +
                Section("ENTITIES", "0|MTEXT|10|0|20|0|40|2|71|1|62|5|1|a b {\\C1;\\H2x;red} \\Lline\\P\\H1;small|"));
  ASSERT_TRUE(model);
  const auto& drawing = *As<TessellationMarkup>(BlockOf(*model).markups.at(0)->tessellation.get());
  std::vector<std::string> pieces;
  std::string look;
  double height = 0, top = 0, hangs_from = -1, stretch = 0;
  // The drawing is a stream in which colour, font and matrix hold for the texts after them, so the
  // variables outside keep the state from one entry to the next. A piece is noted when its text
  // comes, with whatever was set last.
  ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
    const auto numbers = CoordinatesOf(drawing, entry);
    // Starts the description anew, so a font must come after the colour for its underline to be
    // seen. The blue of the record counts as plain.
    if (entry.kind == Drawing::Color) look = *Tables().ColorAt(entry.codes[0]) == Color{1, 0, 0} ? "red" : "plain";
    if (entry.kind == Drawing::Font && fonts::FontOf(*FontOf(entry))->Has(fonts::Underlined)) look += " underlined";
    // Entries without numbers are passed over, as they place nothing. In the others the columns of
    // the matrix follow each other: [0] and [5] are the scales along x and y, and [13] is the
    // shift along y. Width over height gives the 0.75 of the style.
    if (entry.kind == Drawing::Matrix && !numbers.empty())
      height = numbers[5], top = numbers[13] + height, stretch = numbers[0] / height;
    if (entry.kind == Drawing::Text) {
      pieces.push_back(*TextOf(drawing, entry) + ", " + look + ' ' + std::to_string(std::lround(height)));
      if (pieces.size() == 2) hangs_from = top;
    }
  });
  // With "x" a height is a factor, so 2 becomes 4, and the closing brace brings back both height
  // and colour. Without "x" it is the height itself, here 1. The underline isn't closed, so it
  // goes on into the next paragraph.
  EXPECT_THAT(pieces,
              ElementsAre("a b, plain 2", "red, red 4", "line, plain underlined 2", "small, plain underlined 1"));
  EXPECT_NEAR(stretch, 0.75, 1e-9);
}

// By its number, in a font that few machines have, which Russian ones store as a letter, and in one for tolerances: that
// of the style, which others attach more to.
TEST(DxfTest, DiametersHaveSeveralSigns) {
  // Exactly three digits belong to the number of a character, so %%12916 is sign 129 and then 16.
  // The letter Ж is byte 0xC6 in the Russian code page, the same as the end of U+F0C6, so both
  // must give the same sign. The last text takes its font from what is attached to the style,
  // whose own font file is just "txt".
  const Ref<ModelFile> model = ReadLines(
      Section("TABLES", "0|STYLE|2|Signs|3|txt|1001|AcadAnnotative|1000|AnnotativeData|1001|ACAD|1000|AMGDT|") +
      Section("ENTITIES",
              "0|TEXT|40|1|1|%%12916|0|MTEXT|40|1|1|{\\fSymbol;\\U+F0C6}|0|MTEXT|40|1|1|{\\FSymbol;Ж}16|"
              "0|TEXT|40|1|7|Signs|1|n16|"));
  ASSERT_TRUE(model);
  std::vector<std::string> texts;
  // The label has the text after all codes are replaced, in one line, so markups of different
  // kinds compare alike.
  for (const auto& markup : BlockOf(*model).markups) texts.push_back(markup->tessellation->label);
  EXPECT_THAT(texts, ElementsAre("⌀16", "∅", "∅16", "⌀16"));
}

TEST(DxfTest, TextsMayHaveColumnsOrParagraphsWithin) {
  // After code 101 follows an object of its own that uses the same codes again. In the first text
  // its 11 and 21 would make the direction (3, 4) if they were taken for those of the text. In the
  // second the text outside is empty and the one within must be used.
  const Ref<ModelFile> model =
      ReadLines(Section("ENTITIES",
                        "0|MTEXT|10|3|20|4|40|1|1|Straight|101|Embedded Object|10|1|20|0|11|3|21|4|"
                        "0|ATTRIB|10|3|20|4|40|1|1||101|Embedded Object|10|3|20|4|40|1|1|two\\Plines|"));
  ASSERT_TRUE(model);
  const auto& markups = BlockOf(*model).markups;
  ASSERT_THAT(markups, SizeIs(2));
  EXPECT_THAT(As<TextMarkup>(markups[1].get())->texts, ElementsAre("two", "lines"));
  const auto& drawing = *As<TessellationMarkup>(markups[0]->tessellation.get());
  std::vector<double> turns;
  ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
    const auto numbers = CoordinatesOf(drawing, entry);
    // The second number of a matrix is the rise of its x axis: 0 for level text, and not 0 for a
    // text along (3, 4). The one element expected below also shows that there was a matrix to look
    // at.
    if (entry.kind == Drawing::Matrix && !numbers.empty()) turns.push_back(numbers[1]);
  });
  EXPECT_THAT(turns, ElementsAre(0));
}

TEST(DxfTest, LeadersPointFromTheirNotes) {
  const Ref<ModelFile> model = ReadLines(
      Section("TABLES", "0|DIMSTYLE|2|Fine|40|2|41|3|0|BLOCK_RECORD|5|2A|2|tag|") +
      Section("BLOCKS", "0|BLOCK|2|tag|0|CIRCLE|40|1|0|ATTDEF|5|3A|10|0|20|0|40|1|1|?|0|ENDBLK|") +
      Section("ENTITIES",
              "0|MULTILEADER|100|AcDbMLeader|300|CONTEXT_DATA{|41|1|140|2|304|Weld|12|10|22|0|13|1|23|0|302|LEADER{|"
              "290|1|291|1|10|5|20|0|11|1|21|0|40|2|304|LEADER_LINE{|10|0|20|5|30|0|305|}|303|}|301|}|170|1|"
              "0|LEADER|3|fine|10|0|20|0|10|-9|20|0|"
              "0|MULTILEADER|100|AcDbMLeader|300|CONTEXT_DATA{|296|1|341|2A|15|9|16|2|26|2|36|2|301|}|330|3A|302|17|"
              "0|MULTILEADER|60|1|100|AcDbMLeader|300|CONTEXT_DATA{|41|1|304|Hidden|301|}|"));
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  // The first note and the plain leader give a line and an arrow each. The note that shows a block
  // has no leader, and the hidden one gives just its text.
  ASSERT_THAT(block.entities, SizeIs(4));
  // The line starts at its tip (0, 5), goes to the end of the leader at (5, 0), and then takes the
  // short piece of length 2 along (1, 0) to (7, 0), next to the text.
  EXPECT_EQ(As<CurvePolyline>(&CurveAt(block, 0))->points, (std::vector<Vec3>{{0, 5, 0}, {5, 0, 0}, {7, 0, 0}}));
  EXPECT_THAT(As<TextMarkup>(block.markups.at(0).get())->texts, ElementsAre("Weld"));
  // A hidden note is kept as a markup without its flag, so it still counts in the list.
  EXPECT_FALSE(block.markups.at(1)->graphics()->behaviour & GraphicsBehaviourShow);
  const auto arrow = [&](size_t i) {
    return As<CurvePolyline>(As<FilledArea>(block.entities[i].get())->boundaries.at(0).get())->points;
  };
  // The first point of an arrow is its tip, which the test of dimensions relies on too.
  EXPECT_EQ(arrow(1).at(0), (Vec3{0, 5, 0}));
  // The style has arrows of 3 and a scale of 2, so the arrow is 6 long. Its tip is at 0 and the
  // leader goes to x = -9, so its back is at -6. The leader writes "fine" for the style "Fine".
  EXPECT_EQ(arrow(3).at(1).x, -6);
  const DrawingBlock& tag = *block.blocks.at(0);
  // The block stands at (9, 0) and is twice as large, so (1, 0) lands at 9 + 2 = 11.
  EXPECT_EQ(tag.coordinate_system()->transformation->ToMatrix().TransformPoint({1, 0, 0}), (Vec3{11, 0, 0}));
  // The note gives 17 for the attribute with the handle 3A, which replaces the "?" of its
  // definition.
  EXPECT_THAT(As<TextMarkup>(tag.markups.at(0).get())->texts, ElementsAre("17"));
}

TEST(DxfTest, DimensionsTellWhatTheyMeasure) {
  const Ref<ModelFile> model = ReadLines(
      Section("BLOCKS",
              "0|BLOCK|2|*D1|0|MTEXT|10|0|20|0|40|1|41|3|1|12.5 H7|0|ENDBLK|"
              "0|BLOCK|2|*D2|0|TEXT|10|0|20|0|40|1|1|45%%d|0|ENDBLK|") +
      Section("ENTITIES", "0|DIMENSION|2|*D1|70|32|42|12.4996|0|DIMENSION|2|*D2|70|34|42|0.7853981633974483|"));
  ASSERT_TRUE(model);
  // The value has to come from the dimension and not from the text in its block: 12.4996 is what
  // was measured, while the text has the rounded 12.5. Angles are stored in radians and expected
  // in degrees, so 0.785398 becomes 45.
  std::vector<double> values;
  for (const auto& insert : BlockOf(*model).blocks)
    values.push_back(As<TextMarkup>(insert->blocks.at(0)->markups.at(0).get())->value);
  // The text is 3 wide at most and may be broken when drawn, but its label must not be.
  EXPECT_EQ(BlockOf(*model).blocks.at(0)->blocks.at(0)->markups.at(0)->tessellation->label, "12.5 H7") << "in one line";
  EXPECT_THAT(values, ElementsAre(12.4996, DoubleNear(45, 1e-9)));
}

// A dimension whose file has no picture of it, in a style of lengths twice as large as they say.
struct DimensionCase {
  // The style goes behind the values that the cases share, and continues the same record, so it
  // must not start with a code 0. An empty text means that no markup is drawn at all.
  const char *name, *record, *style, *text;
  // Compared one by one, so they have to be in the order in which the arrows are drawn. The list
  // is empty where strokes or nothing stand for arrows.
  std::vector<Vec3> tips;  // of arrows
  // Counts whatever isn't a filled area. The case "level" has 4: two lines from the measured
  // points, and the line between the arrows in two pieces.
  size_t lines;
};
void PrintTo(const DimensionCase& c, std::ostream* out) { *out << c.name; }

class DxfDimensions : public testing::TestWithParam<DimensionCase> {};

TEST_P(DxfDimensions, AreDrawnAsTheySay) {
  const DimensionCase& expected = GetParam();
  const std::string style = "0|DIMSTYLE|2|S|40|2|41|0.5|42|0.5|44|1|140|1|147|0.25|";
  const Ref<ModelFile> model = ReadLines(Section("TABLES", style + expected.style) +
                                         Section("ENTITIES", "0|DIMENSION|3|S|" + std::string(expected.record)));
  ASSERT_TRUE(model);
  // As with other inserts, the outer block places the picture and the one within has its content.
  const DrawingBlock& insert = *BlockOf(*model).blocks.at(0);
  const DrawingBlock& picture = *insert.blocks.at(0);
  EXPECT_EQ(picture.markups.empty() ? "" : As<TextMarkup>(picture.markups[0].get())->texts.at(0), expected.text);
  std::vector<Vec3> tips;
  size_t lines = 0;
  for (const auto& entity : picture.entities) {
    const auto* const arrow = As<FilledArea>(entity.get());
    if (arrow) tips.push_back(As<CurvePolyline>(arrow->boundaries.at(0).get())->points.at(0));
    else ++lines;
  }
  EXPECT_EQ(lines, expected.lines);
  // Stops here if the numbers differ, since the loop below uses one index for both lists.
  ASSERT_EQ(tips.size(), expected.tips.size());
  for (size_t i = 0; i < tips.size(); ++i) EXPECT_LT(Distance(tips[i], expected.tips[i]), 1e-9);
}

// In "aligned" the points are (0, 0) and (3, 4), so 5 apart, and the line is shifted by (-4, 3),
// which puts the second tip at (-1, 7). In "angle of lines" the lines meet at (0, 0), and the arc
// passes (-12, -12), so its radius is 12 times the root of 2, about 16.97. In "feet" 30.5 inches
// are 2 feet and 6 1/2. In the last case 20.126 times 10 is 201.26, rounded to steps of 0.25 it is
// 201.25, and 44 is the code of the comma.
INSTANTIATE_TEST_SUITE_P(
    Kinds, DxfDimensions,
    testing::Values(
        // The line is broken for its text.
        DimensionCase{"level", "70|32|10|0|20|9|13|0|23|0|14|20|24|5|", "271|1|", "20.0", {{0, 9, 0}, {20, 9, 0}}, 4},
        DimensionCase{"upright, text above, one line left out",
                      "70|0|10|9|20|0|13|0|23|0|14|5|24|20|50|90|",
                      "73|0|75|1|77|1|78|8|",
                      "20",
                      {{9, 0, 0}, {9, 20, 0}},
                      2},
        // Arrows of a short one stand outside.
        DimensionCase{"aligned",
                      "70|1|10|-4|20|3|13|0|23|0|14|3|24|4|1|<> H7|",
                      "73|0|77|1|78|8|172|1|",
                      "5 H7",
                      {{-4, 3, 0}, {-1, 7, 0}},
                      5},
        DimensionCase{"strokes", "70|0|10|0|20|9|13|0|23|0|14|20|24|0|1| |", "142|1|", "", {}, 5},
        DimensionCase{"angle of lines",
                      "70|2|13|0|23|0|14|20|24|0|15|0|25|0|10|0|20|20|16|-12|26|-12|",
                      "77|1|",
                      "90°",
                      {{-16.970562748477143, 0, 0}, {0, -16.970562748477143, 0}},
                      4},
        DimensionCase{"angle of points, the long way",
                      "70|5|15|0|25|0|13|9|23|0|14|0|24|9|10|-9|20|0|",
                      "77|1|",
                      "270°",
                      {{0, 9, 0}, {9, 0, 0}},
                      2},
        DimensionCase{"radius", "70|4|10|0|20|0|15|12|25|0|", "73|0|77|1|271|0|", "R12", {{12, 0, 0}}, 1},
        DimensionCase{"diameter",
                      "70|3|10|-12|20|0|15|12|25|0|",
                      "73|0|77|1|271|0|3|<> mm|",
                      "⌀24 mm",
                      {{-12, 0, 0}, {12, 0, 0}},
                      1},
        DimensionCase{"ordinate", "70|70|10|1|20|0|13|9|23|0|14|9|24|8|", "271|0|", "8", {}, 1},
        DimensionCase{"feet",
                      "70|0|10|0|20|9|13|0|23|0|14|30.5|24|0|",
                      "277|4|271|2|77|1|",
                      "2'-6 1/2\"",
                      {{0, 9, 0}, {30.5, 9, 0}},
                      3},
        DimensionCase{"tolerance of what is drawn at a tenth",
                      "70|0|10|0|20|9|13|0|23|0|14|20.126|24|0|",
                      "144|10|45|0.25|278|44|271|2|272|1|71|1|47|0.5|48|0.5|77|1|",
                      "201,25±0,5",
                      {{0, 9, 0}, {20.126, 9, 0}},
                      3}));

// A label with its text, made for a scale that only a window of a paper has, and for one that nothing has.
TEST(DxfTest, NotesForOtherScalesAreHidden) {
  // The file is the same both times but for the scale of the note. The current scale is 50, so
  // neither note fits it; 52 is used by the record for a window, and 51 by nothing.
  for (const bool is_shown : {true, false}) {
    const std::string scale = is_shown ? "52" : "51";
    // The way from the note to its scale goes by handles: the insert A1 owns dictionary 20, which
    // leads over 21 and 22 to object 23 with the scale. The insert writes its handle as a1. In 21
    // the owner comes after a group in braces with another 330, which mustn't be taken for it.
    const Ref<ModelFile> model = ReadLines(
        Section("BLOCKS", "0|BLOCK|2|Label|0|LINE|10|0|20|0|11|5|21|5|0|ENDBLK|") +
        Section("ENTITIES", "0|INSERT|5|a1|2|Label|0|ATTRIB|5|A2|330|A1|40|1|1|17|") +
        Section("OBJECTS",
                "0|DICTIONARY|5|10|330|0|3|CANNOSCALE|350|11|3|ANNOALLVISIBLE|350|12|0|DICTIONARYVAR|5|11|280|0|1|1:50|"
                "0|DICTIONARYVAR|5|12|280|0|1|0|0|DICTIONARY|5|13|3|ASDK_XREC_ANNOTATION_SCALE_INFO|360|14|"
                "0|XRECORD|5|14|340|52|0|SCALE|5|50|300|1:50|0|SCALE|5|51|300|1:100|0|SCALE|5|52|300|1:20|"
                "0|DICTIONARY|5|20|330|A1|100|AcDbDictionary|3|AcDbContextDataManager|360|21|"
                "0|DICTIONARY|5|21|102|{ACAD_REACTORS|330|FF|102|}|330|20|3|ACDB_ANNOTATIONSCALES|360|22|"
                "0|DICTIONARY|5|22|330|21|3|*A1|360|23|"
                "0|ACDB_BLKREFOBJECTCONTEXTDATA_CLASS|5|23|330|22|340|" +
                    scale + '|'));
    ASSERT_TRUE(model);
    const DrawingBlock& block = BlockOf(*model);
    // An entity without graphics has nothing that could hide it, so it counts as shown.
    const auto shows = [](const GraphicEntity& entity) {
      return !entity.graphics() || entity.graphics()->behaviour & GraphicsBehaviourShow;
    };
    EXPECT_EQ(shows(*block.blocks.at(0)), is_shown);
    // The scales belong to the insert alone, so its attribute must follow it, or the text would
    // stay without its label.
    EXPECT_EQ(shows(*block.markups.at(0)), is_shown);
  }
}

// The papers of the file, one with a view of the model at half its size, turned.
constexpr const char* kTables =
    "0|BLOCK_RECORD|5|1F|2|*Paper_Space|0|BLOCK_RECORD|5|2F|2|*Paper_Space0|0|BLOCK_RECORD|5|3F|2|*Paper_Space1|"
    "0|LAYER|5|10|2|shown|0|LAYER|5|11|2|frozen here|";
// A circle, and a text that is seen from behind.
constexpr const char* kBlocks =
    "0|BLOCK|2|*Paper_Space0|0|ENDBLK|0|BLOCK|2|*Paper_Space1|0|CIRCLE|67|1|40|3|"
    "0|TEXT|67|1|10|-5|20|0|40|2|1|I|230|-1|0|ENDBLK|";
// "Plan" is 210 by 297 and turned by a quarter. "Unused" has a size, but its block is empty.
// "Details" has no size, so that of its sheet must come from what is drawn. The last code of each
// layout is the handle of its block record in kTables.
constexpr const char* kLayouts =
    "0|LAYOUT|100|AcDbPlotSettings|4|A4|40|5|41|10|44|210|45|297|72|1|73|1|100|AcDbLayout|1|Plan|71|1|330|1F|"
    "0|LAYOUT|100|AcDbPlotSettings|4|A4|44|210|45|297|72|1|100|AcDbLayout|1|Unused|71|2|330|2F|"
    "0|LAYOUT|100|AcDbLayout|1|Details|71|3|330|3F|";
// Code 67 puts an entity on the paper, and without it the entity is in the model. The viewport
// with number 1 is the paper itself and must not become a view.
constexpr const char* kEntities =
    "0|CIRCLE|40|8|0|LINE|67|1|10|0|20|0|11|50|21|0|"
    "0|VIEWPORT|67|1|10|100|20|100|40|60|41|40|68|2|69|2|12|0|22|10|45|80|51|90|331|11|0|VIEWPORT|67|1|40|9|41|9|45|9|"
    "69|1|";

Ref<ModelFile> ReadPapers() {
  return ReadLines(Section("TABLES", kTables) + Section("BLOCKS", kBlocks) + Section("ENTITIES", kEntities) +
                   Section("OBJECTS", kLayouts));
}

TEST(DxfTest, LayoutsAreSheetsWithViews) {
  const Ref<ModelFile> model = ReadPapers();
  ASSERT_TRUE(model);
  const auto& sheets = DrawingOf(*model).sheets;
  // The model and two papers; the layout with the empty block gives no sheet.
  ASSERT_THAT(sheets, SizeIs(3));
  EXPECT_EQ(sheets[0]->name(), "Model");
  EXPECT_EQ(sheets[0]->size, (Vec2{16, 16}));
  const DrawingSheet& paper = *sheets[1];
  EXPECT_EQ(paper.name(), "Plan");
  EXPECT_EQ(paper.format->name, "A4");
  // Width and height are exchanged, because the paper is turned.
  EXPECT_EQ(paper.Size(), (Vec2{297, 210}));
  EXPECT_THAT(paper.blocks.at(0)->entities, SizeIs(1));
  ASSERT_THAT(paper.views, SizeIs(1));
  const DrawingView& view = *paper.views[0];
  // Compares the references, not the content: the view has to show the very block of the model's
  // sheet and not a copy.
  EXPECT_EQ(view.blocks.at(0), sheets[0]->blocks.at(0));
  // The window is 40 high and shows 80 of the model, hence 0.5.
  EXPECT_EQ(view.scale, 0.5);
  // The centre (0, 10) is given in the turned view. Turned back by 90 degrees it is (10, 0) in the
  // model.
  EXPECT_THAT(view.target.x, DoubleNear(10, 1e-9));
  // The window is 60 wide around x = 100, so it goes from 70 to 130 on the paper.
  EXPECT_EQ(std::get<Domain>(view.clip_frame->shape).u, (Interval{70, 130}));
  ASSERT_TRUE(view.filter && view.filter->active);
  EXPECT_THAT(view.filter->layers, ElementsAre(2));
  EXPECT_EQ(sheets[2]->name(), "Details");
  EXPECT_EQ(sheets[2]->corner, (Vec2{-3, -3}));
  // The circle reaches from -3 to 3. The text is seen from behind, so its start at -5 is at x = 5
  // and it runs to the left from there. Together that is -3 to 5, a width of 8, and the circle
  // alone sets the height of 6.
  EXPECT_EQ(sheets[2]->size, (Vec2{8, 6}));
}

TEST(DxfTest, WhatStandsOutIsAModelInSpace) {
  const Ref<ModelFile> model = ReadLines(
      Section("BLOCKS", "0|BLOCK|2|box|0|3DFACE|10|0|11|1|12|1|22|1|32|1|13|0|23|1|33|1|0|ENDBLK|") +
      Section(
          "ENTITIES",
          "0|LINE|8|post|10|0|20|0|30|0|11|0|21|0|31|3|0|LINE|8|floor|10|0|20|0|11|4|21|0|"
          // Two triangles, the first with a hidden edge.
          "0|POLYLINE|8|roof|62|3|70|64|71|4|72|2|0|VERTEX|70|192|10|0|0|VERTEX|70|192|10|1|0|VERTEX|70|192|10|1|20|1|"
          "0|VERTEX|70|192|10|0|20|1|30|1|0|VERTEX|70|128|71|-1|72|2|73|3|0|VERTEX|70|128|71|1|72|3|73|4|0|SEQEND|"
          // Three rows of two points.
          "0|POLYLINE|8|slope|70|16|71|3|72|2|0|VERTEX|0|VERTEX|20|1|0|VERTEX|10|1|0|VERTEX|10|1|20|1|0|VERTEX|10|2|30|"
          "1|"
          "0|VERTEX|10|2|20|1|30|1|0|SEQEND|0|INSERT|2|box|10|7|20|0|43|2|"));
  ASSERT_TRUE(model);
  const ProductOccurrence& root = *model->roots.at(0);
  // The spaces before a name show its depth. The root is called after the file, lines and meshes
  // after their layers, and the insert after its block.
  EXPECT_THAT(NamesBelow(root), ElementsAre("plan", " post", " floor", " roof", " slope", " box"));
  EXPECT_EQ(BoxOf(FirstItem(Child(root, 0))).max, (Vec3{0, 0, 3}));
  EXPECT_EQ(ColorOf(FirstItem(Child(root, 2))), (Color{0, 1, 0}));
  const auto triangles = [&](int child) {
    // Gives the number of triangles in the first face. The roof has two, its negative index
    // marking a hidden edge and not another point. The slope has 3 rows of 2 points, so 2 fields
    // of two triangles each, which makes 4.
    return As<Tessellation3D>(FirstItem(Child(root, child)).tessellation())->faces.at(0).triangulated_sizes.at(0);
  };
  EXPECT_EQ(triangles(2), 2u);
  EXPECT_EQ(triangles(3), 4u);
  // The insert is at (7, 0) and stretches z alone by 2, so (1, 1, 1) goes to (8, 1, 2).
  EXPECT_EQ(Child(root, 4).InheritedLocation()->ToMatrix().TransformPoint({1, 1, 1}), (Vec3{8, 1, 2}));
  EXPECT_THAT(BlockOf(*model).entities, SizeIs(1)) << "what lies flat is on the sheet too";
}

// The text of a solid lies in its record, each character turned round, that of newer files in a section of its own.
TEST(DxfTest, SolidsAreBodies) {
  // A body with a single face, a whole sphere around (5, 0, 0) with radius 3, so its box ends at x
  // = 8.
  const std::string text =
      "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 0  \n1 1e-6 1e-10\nbody $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\n"
      "shell $-1 $-1 $-1 $3 $-1 $1 #\nface $-1 $-1 $-1 $2 $-1 $4 forward single #\n"
      "sphere-surface $-1 5 0 0 3 1 0 0 0 0 1 forward_v I I I I #\nEnd-of-ACIS-data";
  std::string scrambled, bytes;
  for (const char c : text) {
    // Each line of the text becomes a value of its own after code 1. A character c turns into 159
    // - c, and doing so again brings it back. Spaces stay. An A would become ^, which starts an
    // escape, so it is written with a space behind it.
    if (c == '\n') scrambled += "\n1\n";
    else if (c == 'A') scrambled += "^ ";
    else scrambled += c == ' ' ? ' ' : static_cast<char>('!' + '~' - c);
    // The newer form has the text as it is, with two hexadecimal digits for each byte: b is 98, so
    // "62".
    constexpr char kDigits[] = "0123456789ABCDEF";
    (bytes += kDigits[c / 16]) += kDigits[c % 16];
  }
  const std::string record = "0|3DSOLID|5|2F|8|ball|62|1|100|AcDbModelerGeometry|";
  // In the first form the text is within the record itself. In the second the record has none, and
  // the handle 2F leads to the data in the other section.
  for (const auto& [lines, data] :
       {std::pair(Section("ENTITIES", record + "70|1|1|@|"), scrambled),
        std::pair(
            Section("ENTITIES", record) + Section("ACDSDATA", "0|ACDSRECORD|2|AcDbDs::ID|320|2F|2|ASM_Data|310|@|"),
            bytes)}) {
    std::string file = lines;
    std::ranges::replace(file, '|', '\n');
    // Must come after the bars are replaced, since # turns into a bar when scrambled and would be
    // broken into lines. That is why ReadLines can't be used here. The mark is searched for once,
    // so an @ from the data, which _ turns into, does no harm.
    file.replace(file.find('@'), 1, data);
    const Ref<ModelFile> model = Load(Source::Memory("ball.dxf", file + "0\nEOF\n"), Everything()).model;
    ASSERT_TRUE(model);
    RepresentationItem& ball = FirstItem(Child(*model->roots.at(0), 0));
    EXPECT_TRUE(Is<BrepModel>(&ball));
    EXPECT_EQ(ColorOf(ball), (Color{1, 0, 0}));
    EXPECT_NEAR(BoxOf(ball).max.x, 8, 1e-6);
  }
}

// Two lines left and right of a path with a corner.
TEST(DxfTest, BundlesOfLinesHaveAllTheirLines) {
  // The numbers after code 41 begin with the distance of each line from the path, here 1 and -1,
  // measured along the vector that codes 13 and 23 give at each point.
  const std::string vertex = "|31|0|12|1|22|0|32|0|", line = "74|2|41|1|41|0|75|0|74|2|41|-1|41|0|75|0|";
  const Ref<ModelFile> model =
      ReadLines(Section("ENTITIES", "0|MLINE|2|STANDARD|40|1|70|1|71|1|72|3|73|2|10|0|20|0|30|0|11|0|21|0" + vertex +
                                        "13|0|23|1|33|0|" + line + "11|10|21|0" + vertex + "13|-1|23|1|33|0|" + line +
                                        "11|10|21|10" + vertex + "13|-1|23|0|33|0|" + line));
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  ASSERT_THAT(block.entities, SizeIs(2));
  // At the corner (10, 0) the vector is (-1, 1), so the lines bend at (9, 1) and (11, -1). Its
  // length is the root of 2 and not 1, which keeps both lines at a distance of 1 on either side of
  // the corner.
  EXPECT_THAT(As<CurvePolyline>(&CurveAt(block, 0))->points, ElementsAre(Vec3{0, 1}, Vec3{9, 1}, Vec3{9, 10}));
  EXPECT_THAT(As<CurvePolyline>(&CurveAt(block, 1))->points, ElementsAre(Vec3{0, -1}, Vec3{11, -1}, Vec3{11, 10}));
}

TEST(DxfTest, LinesWithoutEndReachAsFarAsTheDrawing) {
  // The endless lines come first in the file, so their ends can't be known when they are read.
  // They follow the finite line in the list, which is why it has index 0 below.
  const Ref<ModelFile> model = ReadLines(
      Section("ENTITIES", "0|XLINE|10|5|20|5|11|1|21|0|0|RAY|10|5|20|5|11|0|21|2|0|LINE|10|0|20|0|11|20|21|10|"));
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  ASSERT_THAT(block.entities, SizeIs(3));
  const auto ends = [&](size_t i) {
    const Curve& curve = CurveAt(block, i);
    return std::pair{curve.Point(curve.interval().min), curve.Point(curve.interval().max)};
  };
  EXPECT_EQ(ends(1), std::pair(Vec3{0, 5}, Vec3{20, 5}));
  // The ray starts at its point and goes one way, up to the top of the drawing at y = 10, while
  // the line before it reaches both sides.
  EXPECT_EQ(ends(2), std::pair(Vec3{5, 5}, Vec3{5, 10}));
  // The endless lines must not add to the size, which is that of the finite line alone.
  EXPECT_EQ(DrawingOf(*model).sheets[0]->size, (Vec2{20, 10}));
}

// Beside the drawing, once as it lies and once turned.
TEST(DxfTest, DamagedNumbersCostTheirRecord) {
  // The least 32-bit number has no positive counterpart, so it can't simply be negated as the
  // colour of something switched off. The square of 1E300 overflows a double, and that of 1E-300
  // becomes 0, which matters wherever a length is computed.
  const Ref<ModelFile> model = ReadLines(Section("ENTITIES",
                                                 "0|LINE|62|-2147483648|10|0|20|0|11|1|21|0|"
                                                 "0|SPLINE|71|3|11|1E300|21|0|11|-1E300|21|1|11|0|21|1E300|"
                                                 "0|XLINE|10|1E300|20|0|11|1E-300|21|0|"
                                                 "0|LINE|10|0|20|0|11|1|21|0|"));
  ASSERT_TRUE(model);
  // The two plain lines have to be there. Whether something comes of the damaged records is left
  // open.
  EXPECT_THAT(BlockOf(*model).entities, SizeIs(testing::Ge(2)));
}

TEST(DxfTest, PicturesComeFromTheFolderOfTheDrawing) {
  const std::string path = TemporaryPath(".dxf"), folder = SplitPath(path).folder;
  // The picture must be next to the drawing before it is loaded. It may be there from an earlier
  // run, hence the overwriting.
  std::filesystem::copy_file(kModels + "checker.png", folder + "checker.png",
                             std::filesystem::copy_options::overwrite_existing);
  // The folder in the file is one of another machine, so the name alone can be used to look for
  // the picture. The image whose file is missing leaves neither an entity nor a block.
  std::string text = Section("ENTITIES",
                             "0|IMAGE|340|2A|10|3|20|4|11|0.5|21|0|12|0|22|0.5|13|8|23|4|"
                             "0|IMAGE|340|2A|10|0|20|0|11|0|21|1|12|-1|22|0|13|8|23|4|0|IMAGE|340|2B|10|0|13|8|23|4|") +
                     Section("OBJECTS", "0|IMAGEDEF|5|2A|1|C:\\Users\\checker.png|0|IMAGEDEF|5|2B|1|none.png|") +
                     "0|EOF|";
  std::ranges::replace(text, '|', '\n');
  ASSERT_TRUE(WriteFile(path, text));
  // Read from the disk and not from memory, as the reader needs the path to know the folder.
  const Ref<ModelFile> model = Load(Source::File(path), Everything()).model;
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  ASSERT_THAT(block.entities, SizeIs(1));
  const auto& picture = *As<DrawingPicture>(block.entities[0].get());
  EXPECT_EQ(picture.corner, (Vec2{3, 4}));
  // 8 by 4 pixels, each 0.5 wide and high.
  EXPECT_EQ(picture.size, (Vec2{4, 2}));
  EXPECT_FALSE(Tables().pictures.At(picture.picture)->values.bytes.empty());
  ASSERT_THAT(block.blocks, SizeIs(1));
  // A turned picture can't be told by corner and size, so it gets a block with a placement. Its
  // pixels go along (0, 1) and (-1, 0), so (8, 4) lands at (-4, 8).
  EXPECT_EQ(block.blocks[0]->coordinate_system()->transformation->ToMatrix().TransformPoint({8, 4, 0}),
            (Vec3{-4, 8, 0}));
}

// Doubles and 16-bit numbers after codes of two bytes.
TEST(DxfTest, BinaryFilesAreTheSame) {
  // The length is given because the mark ends with a zero byte, at which a string made from the
  // pointer alone would stop.
  std::string bytes("AutoCAD Binary DXF\r\n\x1a\0", 22);
  const auto add = [&](uint16_t code, const auto& value) {
    bytes.append(reinterpret_cast<const char*>(&code), 2);
    // The type of the argument decides how many bytes are written, so 3.0 must not become 3, and
    // the colour has to be an int16_t. Texts end with a zero byte instead of a line end.
    if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(value)>>)
      bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    else bytes.append(value).push_back('\0');
  };
  add(0, "SECTION"), add(2, "ENTITIES"), add(0, "CIRCLE"), add(62, int16_t{1}), add(10, 3.0), add(40, 2.5);
  add(0, "ENDSEC"), add(0, "EOF");
  const Ref<ModelFile> model = Load(Source::Memory("round.dxf", bytes), Everything()).model;
  ASSERT_TRUE(model);
  // The centre is at x = 3 and the radius 2.5, so the circle starts at 5.5.
  EXPECT_EQ(CurveAt(BlockOf(*model), 0).Point(0).x, 5.5);
  EXPECT_EQ(ColorOf(*BlockOf(*model).entities[0]), (Color{1, 0, 0}));
}

TEST(DxfTest, DrawingsSurvivePrcFiles) {
  // The drawing has papers, a view and a shared block already. What a DXF file doesn't give here,
  // such as a block tied to a view, is added by hand before it is written.
  const Ref<ModelFile> model = ReadPapers();
  ASSERT_TRUE(model);
  auto area = Make<FilledArea>();
  // A copy, so that the area has a boundary of its own and doesn't share the circle of the sheet.
  area->boundaries.push_back(CurveAt(BlockOf(*model), 0).Clone());
  area->mode = FillMode::All;
  area->pattern = 77'777;
  auto text = Make<TextMarkup>();
  text->set_name("note");
  auto added = Make<OperatorBlock>();
  added->entities.push_back(area);
  added->markups.emplace_back(text.get());
  added->type = 1;
  auto system = Make<CoordinateSystem>(MakeTransformation(Matrix4x4(Placement{{1, 2, 0}})));
  ASSERT_TRUE(added->SetCoordinateSystem(system.get()));
  // The model is const, but its sheets are held by references that still allow changes, so the
  // sheet can be extended here.
  DrawingSheet& sheet = *DrawingOf(*model).sheets.at(1);
  sheet.blocks.push_back(added);
  // The block points to a view of the same sheet, so writing has to keep the link between the two
  // and not just their content.
  added->view = sheet.views.at(0);
  sheet.views[0]->references = {"bolt"};

  const LoadedModel again = Load(Source::Memory("plan.prc", WritePrc(*model)), Everything());
  ASSERT_TRUE(again.model);
  const DrawingModel& drawing = DrawingOf(*again.model);
  ASSERT_THAT(drawing.sheets, SizeIs(3));
  const DrawingSheet& paper = *drawing.sheets[1];
  EXPECT_EQ(paper.name(), "Plan");
  EXPECT_EQ(paper.Size(), sheet.Size());
  const DrawingView& view = *paper.views.at(0);
  // Both sheets must lead to one block again after loading; two equal blocks would fail here.
  EXPECT_EQ(view.blocks.at(0), drawing.sheets[0]->blocks.at(0)) << "shared as before";
  EXPECT_THAT(view.references, ElementsAre("bolt"));
  EXPECT_EQ(std::get<Domain>(view.clip_frame->shape).u, (Interval{70, 130}));
  EXPECT_EQ(CurveAt(*view.blocks[0], 0).Point(0), (Vec3{8, 0, 0}));

  const auto* block = As<OperatorBlock>(paper.blocks.at(1).get());
  ASSERT_TRUE(block);
  // Compares addresses: the block has to point to the view within the loaded sheet itself.
  EXPECT_EQ(block->view.get(), &view);
  EXPECT_EQ(block->coordinate_system()->transformation->ToMatrix().TransformPoint({}), (Vec3{1, 2, 0}));
  EXPECT_EQ(block->markups.at(0)->name(), "note");
  const auto* filled = As<FilledArea>(block->entities.at(0).get());
  EXPECT_EQ(filled->pattern, 77'777u);
  EXPECT_EQ(filled->mode, FillMode::All);
  EXPECT_THAT(filled->boundaries, SizeIs(1));
}

}  // namespace
}  // namespace kvn::kernel

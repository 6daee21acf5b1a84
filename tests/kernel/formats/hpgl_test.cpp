#include <numbers>

#include "kernel/drawing/drawing.h"
#include "kernel/formats/models.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/graphics/pattern.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/text.h"

namespace kvn::kernel {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::SizeIs;

Ref<ModelFile> ReadPlot(const std::string& text) { return Load(Source::Memory("plot.plt", text), Everything()).model; }
const DrawingBlock& BlockOf(const ModelFile& model, size_t sheet = 0) {
  return *model.roots.at(0)->part->drawings.at(0)->sheets.at(sheet)->blocks.at(0);
}

constexpr double kPi = std::numbers::pi;

struct LineCase {
  const char* name;
  std::string text;
  Kind kind;
  Vec2 start, end;  // in millimetres, by the parameter
  double length;
  size_t lines = 1;  // of which this is the last
};
void PrintTo(const LineCase& c, std::ostream* out) { *out << c.name; }

class HpglLines : public testing::TestWithParam<LineCase> {};

TEST_P(HpglLines, LieWhereThePenGoes) {
  const LineCase& expected = GetParam();
  const Ref<ModelFile> model = ReadPlot(expected.text);
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  ASSERT_THAT(block.entities, SizeIs(expected.lines));
  const Curve& curve = *As<DrawingCurve>(block.entities.back().get())->curve;
  EXPECT_EQ(curve.kind(), expected.kind);
  const auto [min, max] = curve.interval();
  EXPECT_LT(Distance(curve.Point(min), {expected.start.x, expected.start.y, 0}), 1e-9);
  EXPECT_LT(Distance(curve.Point(max), {expected.end.x, expected.end.y, 0}), 1e-9);
  EXPECT_THAT(Length(curve, curve.interval()), DoubleNear(expected.length, 1e-6));
}

constexpr Kind kLine = Kind::CurvePolyline, kArc = Kind::CurveCircle;
INSTANTIATE_TEST_SUITE_P(
    Commands, HpglLines,
    testing::Values(
        LineCase{"Points", "IN;SP1;PU400,0;PD800,0,800,400;PU;SP0;PD0,0;", kLine, {10, 0}, {20, 10}, 20},
        LineCase{"StepsWithoutSeparators", "INPA400 0PDPR400,0-0-400PUSP", kLine, {10, 0}, {20, -10}, 20},
        LineCase{
            "CornersAfterTheScale", "IN;SC0,10,0,10;IP400,0,4400,-4000;PU0,0;PD3,4", kLine, {10, 0}, {40, -40}, 50},
        LineCase{"EvenScale", "IN;IP0,0,8000,4000;SC0,10,0,10,1,0,0;PU0,0;PD10,0", kLine, {0, 0}, {100, 0}, 100},
        LineCase{"AxesTurnedOnTheWay",
                 "IN;PS8000,4000;PU0,0;PD400,0;PU;RO90;PU0,8000;PD400,8000",
                 kLine,
                 {0, 0},
                 {0, 10},
                 10,
                 2},
        // 40 and -80 in digits of six bits, and what a program makes of them that takes the file for text.
        LineCase{"Packed", "IN;PE<=\xbf\xbfO\xc0`\xc1;", kLine, {0, 0}, {1, -2}, std::sqrt(5)},
        LineCase{"PackedAndTakenForText",
                 "IN;PE<=\xc2\xbf\xc2\xbfO\xc3\x80`\xc3\x81;",
                 kLine,
                 {0, 0},
                 {1, -2},
                 std::sqrt(5)},
        LineCase{"PackedInSevenBits", "IN;PE7>a<=__?s_;", kLine, {0, 0}, {4, 0}, 4},  // 320 halves in digits of five
        LineCase{"Arc", "IN;PU400,0;PD;AA0,0,-90;PU", kArc, {0, -10}, {10, 0}, 5 * kPi},
        LineCase{"ArcOnTurnedAxis",
                 "IN;IP0,0,4000,-4000;SC0,4000,0,4000;PU400,0;PD;AA0,0,90",
                 kArc,
                 {10, 0},
                 {0, -10},
                 5 * kPi},
        LineCase{"ArcThroughPoints", "IN;PU400,0;PD;AT0,400,-400,0", kArc, {10, 0}, {-10, 0}, 10 * kPi},
        LineCase{"CutByAWindow", "IN;IW400,0,800,400;PU0,200;PD600,200,600,900;IW;", kLine, {10, 5}, {15, 10}, 10},
        LineCase{"CircleWithThePenUp", "\33.(\33.I81;;17:IN;PU400,0;CI400", kArc, {20, 0}, {20, 0}, 20 * kPi}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(HpglTest, PatternsOfDotsAreAsDarkAsTheyLookFromAfar) {
  const Ref<ModelFile> model = ReadPlot("IN;SP1;RF2,2,2,1,0,0,0;FT11,2;PU0,0;RA400,400;");
  ASSERT_TRUE(model);
  const auto* area = As<FilledArea>(BlockOf(*model).entities.at(0).get());
  const auto* solid = As<SolidPattern>(Tables().fill_patterns.At(area->pattern));
  EXPECT_EQ(*Tables().ColorAt(solid->color), (Color{0.75f, 0.75f, 0.75f}));
}

TEST(HpglTest, AreasAndTextsLookAsTheirPenDoes) {
  const Ref<ModelFile> model = ReadPlot(
      "IN;NP8;PC2,255,0,0;SP2;PU0,0;PM0;PD400,0,400,400,0,400;PM1;PU100,100;PD300,100,300,300,100,300;PM2;FP;PW0.5;EP;"
      "DT*;SI.2,.4;DI0,1;LO6;PU400,0;LBBolt\r\nM8*FT3,40,90;RA400,400;PG;SP3;CI400;IW0,0,200,400;PU0,0;RA400,400;");
  ASSERT_TRUE(model);
  const DrawingBlock& block = BlockOf(*model);
  ASSERT_THAT(block.entities, SizeIs(4));
  const auto* area = As<FilledArea>(block.entities[0].get());
  ASSERT_TRUE(area);
  EXPECT_THAT(area->boundaries, SizeIs(2));
  const auto* solid = As<SolidPattern>(Tables().fill_patterns.At(area->pattern));
  ASSERT_TRUE(solid);
  EXPECT_EQ(*Tables().ColorAt(solid->color), (Color{1, 0, 0}));
  const auto* edge = As<DrawingCurve>(block.entities[2].get());
  ASSERT_TRUE(edge);
  EXPECT_THAT(Length(*edge->curve, edge->curve->interval()), DoubleNear(20, 1e-9)) << "around the hole";
  EXPECT_EQ(Tables().StyleAt(edge->graphics()->style)->width, 0.5f);
  EXPECT_TRUE(Is<HatchingPattern>(Tables().fill_patterns.At(As<FilledArea>(block.entities[3].get())->pattern)));

  // Two lines that run up the sheet, their middle at the point and their tops to the left.
  ASSERT_THAT(block.markups, SizeIs(2));
  const auto* text = As<TextMarkup>(block.markups[1].get());
  ASSERT_TRUE(text);
  EXPECT_THAT(text->texts, ElementsAre("M8"));
  const auto& numbers = text->tessellation->coordinates;
  ASSERT_GE(numbers.size(), 18u);
  EXPECT_EQ((Vec3{numbers[4], numbers[5]}), (Vec3{-4, 0})) << "upwards, as high as the letters";
  EXPECT_LT(Distance({numbers[12], numbers[13]}, {22, -2.5}), 1e-9);

  ASSERT_THAT(BlockOf(*model, 1).entities, SizeIs(2)) << "on a page of its own";
  const Curve& border = *As<FilledArea>(BlockOf(*model, 1).entities[1].get())->boundaries.at(0);
  EXPECT_THAT(Length(border, border.interval()), DoubleNear(30, 1e-9)) << "half of it lies outside the window";
}

TEST(HpglTest, OtherFilesWithTheirNameAreNone) {
  EXPECT_FALSE(ReadPlot("set terminal png\nplot sin(x)\n"));
  EXPECT_FALSE(ReadPlot("IN;SP1;PU0,0;SP0;PD100,100;")) << "nothing is drawn";
}

}  // namespace
}  // namespace kvn::kernel

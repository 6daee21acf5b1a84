// Drawings of markups with the digits, units, fonts and colours that a host wishes for.
#include "kernel/markup/rebuild.h"

#include <gmock/gmock.h>

#include <limits>

#include "kernel/fonts/text_shape.h"
#include "kernel/formats/rebuild_markups.h"
#include "kernel/graphics/scene.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/text.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr double kInch = 25.4;
const fonts::Font kFont{"DejaVu Sans", 0, 0, 0};

std::vector<std::string> TextsOf(const Markup& markup) {
  std::vector<std::string> texts;
  for (const auto& text : markup.tessellation->texts) texts.push_back(text.value_or(""));
  return texts;
}

Ref<DimensionMarkup> Dimension(double value, double upper = 0, double lower = 0) {
  auto dimension = Make<DimensionMarkup>();
  dimension->value = value;
  dimension->first_value = Make<DimensionValue>();
  dimension->first_value->value = value;
  dimension->first_value->upper_tolerance = upper, dimension->first_value->lower_tolerance = lower;
  dimension->tessellation = Make<TessellationMarkup>();
  return dimension;
}

// --- drawings with texts

TEST(RebuildTest, NumbersInTextsBecomeWhatTheHostWants) {
  const struct {
    std::string before;
    double value, upper, lower;
    int digits;  // 0 for no wish
    bool in_inches;
    std::string after;
  } cases[] = {{"2X \u230035", 35, 0, 0, 2, false, "2X \u230035.00"},
               {"35H7", 35, 0, 0, 2, false, "35.00H7"},
               {"M8 8", 8, 0, 0, 2, false, "M8 8.00"},
               {"12,345 \u00B10,1", 12.345, 0.1, -0.1, 2, false, "12,35 \u00B10,10"},
               {".75", 0.75, 0, 0, 3, false, ".750"},
               {"35.2 / 34.8", 35, 0.2, -0.2, 2, false, "35.20 / 34.80"},
               {"50.8", 50.8, 0, 0, 0, true, "2.000"},
               {"35 mm", 35, 0, 0, 0, true, "1.378 inch"},
               {"35 \u00B10.2", 35, 0.2, -0.2, 1, true, "1.4 \u00B10.008"},  // no tolerance is 0
               {"45\u00B0", 45, 0, 0, 0, true, "45\u00B0"},
               {"35 \u00B10.3", 35, 0.2, -0.2, 0, true, "35 \u00B10.3"},  // of whatever
               {"30\u00B015'", 30.25, 0, 0, 2, false, "30\u00B015'"},     // one value in two numbers
               {"1 1/4", 1.25, 0, 0, 2, false, "1 1/4"},
               {"36", 35, 0, 0, 2, false, "36"}};
  for (const auto& test : cases) {
    const auto dimension = Dimension(test.value, test.upper, test.lower);
    MarkupWriter writer(*dimension->tessellation);
    writer.SetFont(fonts::KeyOf(kFont));
    writer.AddText(test.before, fonts::WidthOf(test.before, kFont), 1);
    PmiOptions options;
    if (test.digits) options.digits = test.digits;
    if (test.in_inches) options.unit = kInch;
    Rebuild(*dimension, options, 1);
    EXPECT_THAT(TextsOf(*dimension), ElementsAre(test.after));
  }
}

// --- letters drawn as triangles and lines

// Runs upwards, seen from the left.
const Placement kPlane{{1, 2, 3}, {0, 0, 1}, {0, 1, 0}};

Vec3 At(double x, double y) { return kPlane.origin + kPlane.x * x + kPlane.y * y; }

// Where it ends.
double DrawLetters(const std::string& text, double x, double y, Markup& markup, double size = 1) {
  MarkupWriter writer(*markup.tessellation);
  const fonts::TextShape shape = fonts::ShapeOf(text, kFont);
  for (const Triangle2& triangle : shape.triangles)
    for (const Vec2& corner : triangle)
      writer.AddPoint(Drawing::Triangles, At(x + size * corner.x, y + size * corner.y));
  markup.reading = kPlane;
  return x + size * shape.width;
}
void DrawLine(std::initializer_list<Vec2> points, Markup& markup) {
  MarkupWriter writer(*markup.tessellation);
  for (const Vec2& point : points) writer.AddPoint(Drawing::Polyline, At(point.x, point.y));
}

TEST(RebuildTest, LettersAreReadByTheMeaning) {
  for (const double size : {1., 0.6}) {  // of the tolerances
    const auto dimension = Dimension(20, 0.05, -0.1);
    const double end = DrawLetters("20", 0, 0, *dimension);
    DrawLetters("+0.05", end + 1, 0.6, *dimension, size);
    DrawLetters("-0.10", end + 1, -0.6, *dimension, size);
    Rebuild(*dimension, {.digits = 3}, 1);
    EXPECT_THAT(TextsOf(*dimension), ElementsAre("20.000", "0.050", "0.100"));
  }
}

TEST(RebuildTest, SignsAreNotTakenForOthers) {
  const auto dimension = Dimension(20);
  dimension->prefix = "2X[", dimension->suffix = "]";
  DrawLetters("2X \u230020 \u00B1", 0, 0, *dimension);
  Rebuild(*dimension, {.digits = 1}, 1);
  EXPECT_THAT(TextsOf(*dimension), ElementsAre("2X", "20.0"));
}

TEST(RebuildTest, OutlinesOfLettersAreReadToo) {
  const auto dimension = Dimension(0.7);
  DrawLine({{0, 2}, {1, 0}, {3, 0}, {4, 2}, {4, 5}, {3, 7}, {1, 7}, {0, 5}, {0, 2}}, *dimension);
  DrawLine({{1, 2}, {1.5, 1}, {2.5, 1}, {3, 2}, {3, 5}, {2.5, 6}, {1.5, 6}, {1, 5}, {1, 2}}, *dimension);
  DrawLine({{5, 0}, {6, 0}, {6, 1}, {5, 1}, {5, 0}}, *dimension);
  DrawLine({{8, 0}, {9, 0}, {11, 6}, {11, 7}, {7, 7}, {7, 6}, {10, 6}, {8, 0}}, *dimension);
  dimension->reading = kPlane;
  Rebuild(*dimension, {.digits = 2}, 1);
  EXPECT_THAT(TextsOf(*dimension), ElementsAre("0.70"));
}

TEST(RebuildTest, WhatIsNotUnderstoodStaysAsItIs) {
  const auto draw = [](double value, const std::string& text) {
    const auto dimension = Dimension(value);
    DrawLetters(text, 0, 0, *dimension);
    return dimension;
  };
  const auto foreign = draw(47.3, "35.2"), half = draw(35, "35  0.25"), placeless = draw(35, "35"),
             same = draw(35.25, "35.25"), half_small = draw(35, "35");
  placeless->reading.reset();
  DrawLetters("0.25", 3, 0, *half_small, 0.6);
  for (const auto& dimension : {foreign, half, placeless, same, half_small}) {
    const Ref<TessellationMarkup> before(dimension->tessellation->Clone());
    Rebuild(*dimension, {.digits = 2}, 1);
    EXPECT_EQ(dimension->tessellation->codes, before->codes);
    EXPECT_EQ(dimension->tessellation->coordinates, before->coordinates);
  }
}

TEST(RebuildTest, FramesGrowAwayFromTheirLeader) {
  const auto gdt = Make<GdtMarkup>();
  auto frame = Make<FeatureControlFrame>();
  auto row = Make<DrawingRow>();
  row->value = Make<ToleranceValue>();
  row->value->value = 0.5;
  row->primary = Make<RowDatum>();
  row->primary->label = "A";
  frame->rows = {row};
  gdt->tolerances = {frame};
  gdt->tessellation = Make<TessellationMarkup>();
  DrawLetters("0.5", 0.5, 0, *gdt);
  DrawLetters("A", 3, 0, *gdt);
  DrawLine({{0, -0.5}, {4, -0.5}, {4, 1.2}, {0, 1.2}, {0, -0.5}}, *gdt);
  DrawLine({{2.5, -0.5}, {2.5, 1.2}}, *gdt);
  DrawLine({{4, 0.35}, {6, 0.35}, {9, 5}}, *gdt);
  Rebuild(*gdt, {.digits = 6}, 1);
  EXPECT_THAT(TextsOf(*gdt), ElementsAre("0.500000", "A"));

  std::vector<std::vector<double>> lines;  // where their points are along the text
  ForEachDrawing(gdt->tessellation->codes, [&](const DrawingEntry& entry) {
    if (entry.kind != Drawing::Polyline) return;
    const auto numbers = CoordinatesOf(*gdt->tessellation, entry);
    std::vector<double>& line = lines.emplace_back();
    for (size_t i = 2; i < numbers.size(); i += 3) line.push_back(numbers[i] - kPlane.origin.z);
  });
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_LT(lines[0][0], -1) << "the frame grows";
  EXPECT_NEAR(lines[0][1], 4, 1e-5) << "on one side";
  EXPECT_NEAR(lines[1][0], 2.5, 0.1);
  EXPECT_THAT(lines[2], testing::Pointwise(testing::DoubleNear(1e-5), {4, 6, 9}));
}

TEST(RebuildTest, TextsWithoutAPlaceCostNothingElse) {
  const auto dimension = Dimension(35);
  MarkupWriter writer(*dimension->tessellation);
  writer.BeginMatrix(Matrix4x4(Placement{{std::numeric_limits<double>::quiet_NaN(), 0, 0}}));
  writer.AddText("35", 2, 1);
  writer.EndMatrix();
  writer.AddText("35", 2, 1);
  Rebuild(*dimension, {.digits = 1}, 1);
  EXPECT_THAT(TextsOf(*dimension), ElementsAre("35.0", "35.0"));
}

// --- meaning, fonts and colours

TEST(RebuildTest, TheMeaningSaysWhatIsDrawn) {
  const auto dimension = Dimension(25.4);
  DrawLetters("25.4", 0, 0, *dimension);
  Rebuild(*dimension, {.unit = kInch}, 1);
  EXPECT_THAT(TextsOf(*dimension), ElementsAre("1.000"));
  EXPECT_EQ(dimension->first_value->format->unit, DimensionValueFormat::kInches);
  EXPECT_EQ(dimension->value, 25.4);

  auto text = Make<TextMarkup>();
  text->texts = {"25.4 +0.2/-0.1"};
  text->value = 25.4;
  text->tessellation = Make<TessellationMarkup>();
  MarkupWriter(*text->tessellation).AddText(text->texts[0], 2, 1);
  text->tessellation->label = text->texts[0];
  text->set_name(text->texts[0]);
  Rebuild(*text, {.unit = kInch}, 1);
  EXPECT_THAT(TextsOf(*text), ElementsAre("1.000 +0.008/-0.004"));
  EXPECT_THAT(text->texts, ElementsAre("1.000 +0.008/-0.004"));
  EXPECT_EQ(text->name(), text->texts[0]);

  auto gdt = Make<GdtMarkup>();
  auto frame = Make<FeatureControlFrame>();
  auto row = Make<DrawingRow>();
  row->value = Make<ToleranceValue>();
  row->value->value = 2.54;
  row->text = "2.54 A";
  frame->rows = {row}, gdt->tolerances = {frame};
  gdt->tessellation = Make<TessellationMarkup>();
  MarkupWriter(*gdt->tessellation).AddText("2.54", 2, 1);
  Rebuild(*gdt, {.unit = kInch}, 1);
  EXPECT_THAT(TextsOf(*gdt), ElementsAre("0.1000"));
  EXPECT_EQ(row->text, "0.1000 A");

  const auto in_inches = Dimension(1.5);
  MarkupWriter(*in_inches->tessellation).AddText("1.5", 2, 1);
  Rebuild(*in_inches, {.unit = 1}, kInch);
  EXPECT_THAT(TextsOf(*in_inches), ElementsAre("38.1"));
}

TEST(RebuildTest, NoModelShowsTwoUnits) {
  for (const char* const other : {"50.8", "2.00"}) {  // of a dimension that measures 50.8
    ModelFile model;
    const auto occurrence = Make<ProductOccurrence>();
    for (const auto& [value, text] : {std::pair(25.4, "25.4"), {50.8, other}}) {
      const auto dimension = Dimension(value);
      MarkupWriter(*dimension->tessellation).AddText(text, 2, 1);
      const auto item = Make<AnnotationItem>();
      item->markup = dimension.get();
      occurrence->annotations.push_back(item.get());
    }
    model.roots = {occurrence};
    RebuildMarkups({.unit = kInch}, model);
    const bool is_known = std::string(other) == "50.8";
    EXPECT_THAT(TextsOf(*MarkupsOf(occurrence->annotations).at(0)), ElementsAre(is_known ? "1.000" : "25.4"));
  }
}

TEST(RebuildTest, FontsAndColorsOfTheFileGiveWay) {
  const auto note = Make<TextMarkup>();
  note->tessellation = Make<TessellationMarkup>();
  MarkupWriter writer(*note->tessellation);
  writer.SetFont(fonts::KeyOf({"Arial", 0, 12, fonts::Bold}));
  writer.AddText("deburr", 4, 1);
  Rebuild(*note, {.color = {1, 0, 0}, .always_use_color = true, .font = "DejaVu Serif", .always_use_font = true}, 1);
  std::optional<Color> color;
  std::optional<fonts::Font> font;
  ForEachDrawing(note->tessellation->codes, [&](const DrawingEntry& entry) {
    if (entry.kind == Drawing::Color) color = *Tables().ColorAt(entry.codes[0]);
    if (entry.kind == Drawing::Font) font = fonts::FontOf(*FontOf(entry));
  });
  EXPECT_EQ(color, (Color{1, 0, 0}));
  ASSERT_TRUE(font);
  EXPECT_EQ(font->family, "DejaVu Serif");
  EXPECT_EQ(font->attributes, fonts::Bold);
  EXPECT_THAT(TextsOf(*note), ElementsAre("deburr"));
}

TEST(RebuildTest, ScenesMayHaveAColorForTheMarkupsBelow) {
  constexpr Color kHosts{1, 0, 0}, kScenes{0, 1, 0};
  const auto make_note = [] {
    const auto note = Make<TextMarkup>();
    note->tessellation = Make<TessellationMarkup>();
    MarkupWriter(*note->tessellation).AddText("deburr", 4, 1);
    return note;
  };
  const auto occurrence_with = [](const Ref<TextMarkup>& note) {
    const auto item = Make<AnnotationItem>();
    item->markup = note.get();
    const auto occurrence = Make<ProductOccurrence>();
    occurrence->annotations.push_back(item.get());
    return occurrence;
  };
  const auto color_of = [](const TextMarkup& note) {
    std::optional<Color> color;
    ForEachDrawing(note.tessellation->codes, [&](const DrawingEntry& entry) {
      if (entry.kind == Drawing::Color) color = *Tables().ColorAt(entry.codes[0]);
    });
    return color;
  };
  const auto inner = make_note(), beside = make_note();
  const auto green = occurrence_with(inner);
  const auto scene = Make<SceneDisplayParameters>();
  Style style;
  style.color = Tables().AddColor(kScenes);
  scene->styles_per_type = {{Tables().AddStyle(style), InfoOf(Kind::Markup).id}};
  green->scene_display_parameters.push_back(scene.get());
  ModelFile model;
  model.roots = {green, occurrence_with(beside)};
  RebuildMarkups({.color = kHosts}, model);
  EXPECT_EQ(color_of(*inner), kScenes);
  EXPECT_EQ(color_of(*beside), kHosts);
}

}  // namespace
}  // namespace kvn::kernel

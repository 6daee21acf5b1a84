#include "kernel/formats/shared/annotation_sketch.h"

#include <gmock/gmock.h>

#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

TEST(AnnotationMeaning, DimensionsSayWhatTheyMeasure) {
  struct Case {
    std::string_view text;
    DimensionType type;
    double value, upper, lower;
    uint32_t symbol;
    std::string_view prefix, suffix;
  };
  using enum DimensionType;
  const Case cases[] = {{"144,4±0,5", Distance, 144.4, 0.5, -0.5, 0, "", ""},
                        {"4X ⌀.188±.003 THRU", Diameter, .188, .003, -.003, 27, "4X", "THRU"},
                        {"4X⌀ 5.5 THRU ⌴ ⌀ 10 ↧ 4", Diameter, 5.5, 0, 0, 27, "4X", "THRU ⌴ ⌀ 10 ↧ 4"},
                        {"TYP R2 MAX", Radius, 2, 0, 0, 41, "TYP", "MAX"},
                        {"S ⌀20 H7", Diameter, 20, 0, 0, 40, "", "H7"},
                        {"45°±0.5°", Angle, 45, 0.5, -0.5, 0, "", ""},
                        {"20 +0.1/-0.2", Distance, 20, 0.1, -0.2, 0, "", ""},
                        {"⌀1.000 +.002 0", Diameter, 1, .002, 0, 27, "", ""},
                        {"⌀12.6 12.4", Diameter, 12.5, 0.1, -0.1, 27, "", ""},
                        {"⌴ ⌀.245 - .255 ↧.100", Diameter, .25, .005, -.005, 27, "⌴", "↧.100"},
                        {"[50]", Distance, 50, 0, 0, 0, "[", "]"},
                        {"2X M12x1.75-6H", Diameter, 12, 0, 0, 0, "2X M", "x1.75-6H"}};
  for (const Case& wanted : cases) {
    SCOPED_TRACE(wanted.text);
    const Ref<Markup> markup = DimensionFrom(wanted.text);
    const auto* const dimension = As<DimensionMarkup>(markup.get());
    ASSERT_TRUE(dimension);
    EXPECT_EQ(dimension->dimension_type, wanted.type);
    EXPECT_DOUBLE_EQ(dimension->value, wanted.value);
    ASSERT_TRUE(dimension->first_value);
    EXPECT_NEAR(dimension->first_value->upper_tolerance, wanted.upper, 1e-9);
    EXPECT_NEAR(dimension->first_value->lower_tolerance, wanted.lower, 1e-9);
    EXPECT_EQ(dimension->symbol, wanted.symbol);
    EXPECT_EQ(dimension->prefix, wanted.prefix);
    EXPECT_EQ(dimension->suffix, wanted.suffix);
  }
}

TEST(AnnotationMeaning, NobodyTakesANumberForTheValueThatIsNone) {
  for (const std::string_view text : {"", "THRU", "1/4-20 UNC", "10-32", "1 1/2", "45°30'", "SEE NOTE 5"}) {
    const Ref<Markup> markup = DimensionFrom(text);
    EXPECT_FALSE(Is<DimensionMarkup>(markup.get())) << text;
    EXPECT_EQ(markup->type(), MarkupType::Dimension);
  }
}

TEST(AnnotationSketch, IsReadAsItStands) {
  const auto at = [](double x, double y) { return Placement{{x, y, 0}}; };
  EXPECT_THAT(
      LinesAsRead({{"-0.2", at(5, -0.8), 1}, {"THRU", at(0, -3), 1}, {"20", at(0, 0), 1}, {"+0.1", at(5, 0.8), 1}}),
      ElementsAre(ElementsAre("20", "+0.1", "-0.2"), ElementsAre("THRU")));

  AnnotationSketch sketch{.kind = AnnotationKind::ToleranceFrame};
  sketch.AddFrame({"⌖", "⌀0.25Ⓜ", "A", "B"}, at(0, 0), 3, 6);
  const Ref<Markup> markup = MakeMarkup(sketch, {});
  const auto* const gdt = As<GdtMarkup>(markup.get());
  ASSERT_TRUE(gdt && gdt->Rows().size() == 1);
  const DrawingRow& row = *gdt->Rows()[0];
  EXPECT_EQ(row.characteristic, GeometricCharacteristic::Position);
  EXPECT_EQ(row.value->value, NumberOrText(0.25));
  EXPECT_EQ(row.value->modifier, ToleranceModifier::MaximumMaterial);
  EXPECT_EQ(row.secondary->label, "B");
  EXPECT_THAT(markup->tessellation->texts, ElementsAre("0.25", "A", "B"));
}

// The frame of one that is exact in theory is drawn, not written.
TEST(AnnotationSketch, BasicDimensions) {
  AnnotationSketch sketch{.kind = AnnotationKind::Dimension, .is_basic = true};
  sketch.texts.push_back({"2X 1.750", {}, 1});
  const Ref<Markup> markup = MakeMarkup(sketch, {});
  const auto* const dimension = As<DimensionMarkup>(markup.get());
  ASSERT_TRUE(dimension);
  EXPECT_EQ(dimension->prefix + "|" + dimension->suffix, "2X[|]");
  EXPECT_THAT(markup->tessellation->texts, ElementsAre("2X 1.750"));
}

TEST(AnnotationSketch, FramesMayHaveOneSignForTwoRows) {
  AnnotationSketch sketch{.kind = AnnotationKind::ToleranceFrame};
  const auto add = [&](double x, double y, const std::string& words) {
    sketch.texts.push_back({words, {{x, y, 0}}, 1});
  };
  add(0, 0, "⌖");
  add(2, 1, "⌀"), add(3, 1, "0.5"), add(6, 1, "A"), add(8, 1, "B");
  add(2, -1, "⌀"), add(3, -1, "0.1"), add(6, -1, "A");
  const Ref<Markup> markup = MakeMarkup(sketch, {});
  const auto* const gdt = As<GdtMarkup>(markup.get());
  ASSERT_TRUE(gdt);
  EXPECT_THAT(FrameTexts(gdt->Rows()), ElementsAre("⌖", "⌀", "0.5", "A", "B", "⌖", "⌀", "0.1", "A"));
}

TEST(ToleranceFrame, LeadsToTheDatumsOfItsPart) {
  auto datum = Make<DatumMarkup>();
  datum->upper_text = "B";
  auto gdt = Make<GdtMarkup>();
  gdt->tolerances = {FrameOf({"⌖", "0.5", "A-B", "⟂", "0.1", "B"})};
  LinkDatums({AnnotationFor(gdt), AnnotationFor(datum)});
  ASSERT_EQ(gdt->linked_items.size(), 1u);
  EXPECT_EQ(gdt->linked_items[0]->target(), datum.get());
  const std::vector<const DrawingRow*> rows = gdt->Rows();
  EXPECT_FALSE(rows.at(0)->primary->linked_item);  // no datum has this letter
  EXPECT_EQ(rows.at(0)->primary->next->linked_item, gdt->linked_items[0]);
  EXPECT_EQ(rows.at(1)->primary->linked_item, gdt->linked_items[0]);
}

// From behind, a text runs the other way around the same middle.
TEST(AnnotationSketch, FacesItsViewer) {
  AnnotationSketch sketch;
  sketch.texts.push_back({"wide", {}, 2, 10});
  Camera camera;
  camera.location = {0, 0, -100};
  sketch.FaceViewer(camera);
  const Placement& place = sketch.texts[0].place;
  EXPECT_EQ(place.origin, Vec3(10, 0, 0));
  EXPECT_EQ(place.x, Vec3(-1, 0, 0));
  EXPECT_EQ(place.y, Vec3(0, 1, 0));
}

}  // namespace
}  // namespace kvn::kernel

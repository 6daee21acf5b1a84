// Dimensions, tolerances and drawings of a STEP file as markups.
#include <gmock/gmock.h>

#include "base/files.h"
#include "base/report.h"
#include "kernel/formats/models.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/view.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const Markup* FindMarkup(const PartDefinition& part, std::string_view name) {
  for (const Markup* markup : MarkupsOf(part.annotations))
    if (markup->name() == name) return markup;
  return nullptr;
}

// The positions of the faces that a markup is about.
std::vector<uint32_t> FacesOf(const Markup& markup) {
  std::vector<uint32_t> faces;
  for (const auto& link : markup.linked_items)
    if (const auto* piece = As<ReferenceOnTopology>(link->target()); piece && piece->item_kind == Kind::Face)
      faces.push_back(piece->indices.at(0));
  return faces;
}

class StepPmiTest : public testing::Test {
 protected:
  static LoadedModel LoadText(const std::string& text, const LoadOptions& options = {}) {
    return Load(Source::Memory("pmi.stp", text), options);
  }
  const std::string text_ = ReadFile(kModels + "pmi.stp").value();
};

TEST_F(StepPmiTest, DimensionsHaveValuesTolerancesAndFaces) {
  const LoadedModel loaded = LoadText(text_);
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  struct Case {
    std::string_view name;
    DimensionType type;
    double value, upper, lower;
    std::vector<uint32_t> faces;
    std::string suffix = "";
  };
  // Faces of the plate: x = 0, y = 0, top, y = 60, bottom, x = 100, hole.
  const Case cases[] = {
      {"D16", DimensionType::Diameter, 16, 0.1, -0.05, {6}},
      {"W100", DimensionType::Distance, 100, 0.254, -0.254, {0, 5}},  // in inches
      {"corner", DimensionType::Angle, 90, 0.5, -0.5, {0, 1}},
      {"thickness", DimensionType::Length, 20, 0.1, -0.1, {2}},  // as limits
      {"bore", DimensionType::Length, 16, 0, 0, {6}, "H7"},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    const auto* dimension = As<DimensionMarkup>(FindMarkup(part, expected.name));
    ASSERT_TRUE(dimension);
    EXPECT_EQ(dimension->dimension_type, expected.type);
    EXPECT_NEAR(dimension->value, expected.value, 1e-3);
    EXPECT_NEAR(dimension->first_value->upper_tolerance, expected.upper, 1e-9);
    EXPECT_NEAR(dimension->first_value->lower_tolerance, expected.lower, 1e-9);
    EXPECT_EQ(dimension->suffix, expected.suffix);
    EXPECT_EQ(FacesOf(*dimension), expected.faces);
  }
}

TEST_F(StepPmiTest, MeshesStandForBodiesThatAreLeftOut) {
  LoadOptions options;
  options.geometry = false;
  const LoadedModel loaded = LoadText(text_, options);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  const MarkupLinkedItem& link = *FindMarkup(part, "D16")->linked_items.at(0);
  ASSERT_TRUE(Is<PolyBrepModel>(link.target()));
  EXPECT_EQ(link.target(), part.items.at(0).get());
  EXPECT_EQ(link.mesh_piece, MarkupLinkedItem::Face);
  EXPECT_THAT(link.indices, ElementsAre(6));
}

std::vector<std::string> LabelsOf(const RowDatum* datum) {
  std::vector<std::string> labels;
  for (; datum; datum = datum->next.get()) labels.push_back(datum->label);
  return labels;
}

TEST_F(StepPmiTest, TolerancesReferToDatums) {
  const LoadedModel loaded = LoadText(text_);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  const auto* datum = As<DatumMarkup>(FindMarkup(part, "A"));
  ASSERT_TRUE(datum);
  EXPECT_EQ(datum->upper_text, "A");
  EXPECT_FALSE(datum->is_target());
  EXPECT_THAT(FacesOf(*datum), ElementsAre(4));

  const auto row_of = [&](std::string_view name) {
    const auto* markup = As<GdtMarkup>(FindMarkup(part, name));
    const auto* frame = markup ? As<FeatureControlFrame>(markup->tolerances.at(0).get()) : nullptr;
    return frame ? As<DrawingRow>(frame->rows.at(0).get()) : nullptr;
  };
  const DrawingRow* const position = row_of("position of the hole");
  ASSERT_TRUE(position);
  EXPECT_EQ(position->characteristic, GeometricCharacteristic::Position);
  EXPECT_EQ(position->value->value, NumberOrText(0.05));
  EXPECT_EQ(position->value->zone_shape, ZoneShape::Diameter);
  EXPECT_EQ(position->value->modifier, ToleranceModifier::MaximumMaterial);
  ASSERT_TRUE(position->value->projected_zone);
  EXPECT_EQ(position->value->projected_zone->length, NumberOrText(30.0));
  EXPECT_THAT(LabelsOf(position->primary.get()), ElementsAre("A"));
  EXPECT_EQ(position->primary->linked_item->target(), datum);
  EXPECT_THAT(LabelsOf(position->secondary.get()), ElementsAre("B", "C"));
  EXPECT_EQ(position->secondary->modifier, ToleranceModifier::None);
  EXPECT_EQ(position->secondary->next->modifier, ToleranceModifier::MaximumMaterial);
  EXPECT_FALSE(position->tertiary);
  EXPECT_THAT(FacesOf(*FindMarkup(part, "position of the hole")), ElementsAre(6));
  EXPECT_TRUE(FindMarkup(part, "position of the hole")->tessellation);

  const DrawingRow* const flat = row_of("flat");
  ASSERT_TRUE(flat);
  EXPECT_EQ(flat->characteristic, GeometricCharacteristic::Flatness);
  EXPECT_EQ(flat->value->value, NumberOrText(0.02));
}

// The colour of a drawing's first line, and the box around all of them.
struct Drawn {
  Color color;
  Box box;
};
Drawn DrawnBy(const Markup& markup) {
  std::optional<Color> color;
  ForEachDrawing(markup.tessellation->codes, [&](const DrawingEntry& entry) {
    if (entry.kind == Drawing::Color && !color) color = *Tables().ColorAt(entry.codes[0]);
  });
  return {color.value(), markup.tessellation->BoundingBox()};
}

TEST_F(StepPmiTest, DrawingsBelongToWhatTheyAreAbout) {
  LoadOptions options;
  options.unit = 10;  // centimetres
  const LoadedModel loaded = LoadText(text_, options);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;

  const auto* diameter = As<DimensionMarkup>(FindMarkup(part, "D16"));  // polylines and a circle
  ASSERT_TRUE(diameter && diameter->tessellation);
  EXPECT_NEAR(diameter->value, 1.6, 1e-9);
  const Drawn red = DrawnBy(*diameter);
  EXPECT_NEAR(red.color.red, 0.8, 1e-6);
  EXPECT_NEAR(red.box.min.x, 4.1, 1e-6);  // of the ring around the hole
  EXPECT_NEAR(red.box.max.y, 3.9, 0.01);
  EXPECT_NEAR(red.box.max.z, 5.3, 1e-6);

  const Markup* const note = FindMarkup(part, "deburr");  // a tessellation, about a face
  ASSERT_TRUE(note && note->tessellation);
  EXPECT_EQ(note->type(), MarkupType::Text);
  EXPECT_THAT(FacesOf(*note), ElementsAre(5));
  EXPECT_NEAR(DrawnBy(*note).box.max.x, 12.3, 1e-6);

  const Markup* const frame = FindMarkup(part, "position of the hole");  // several things at once, partly filled
  ASSERT_TRUE(frame && frame->tessellation);
  uint32_t filled = 0;
  ForEachDrawing(frame->tessellation->codes, [&](const DrawingEntry& entry) {
    if (entry.kind == Drawing::Triangles) filled += entry.coordinate_count / 9;
  });
  EXPECT_EQ(filled, 2u);
  EXPECT_NEAR(DrawnBy(*frame).box.min.x, 5, 1e-6);

  options.pmi = {{0, 1, 0}, true};
  const LoadedModel green = LoadText(text_, options);
  EXPECT_EQ(DrawnBy(*FindMarkup(*green.model->roots.at(0)->part, "deburr")).color, (Color{0, 1, 0}));
  options.read_pmi = false;
  EXPECT_THAT(LoadText(text_, options).model->roots.at(0)->part->annotations, IsEmpty());
}

TEST_F(StepPmiTest, SavedViewsHaveACameraAndShowSomeMarkups) {
  const LoadedModel loaded = LoadText(text_);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  ASSERT_EQ(part.views.size(), 1u);
  const View& view = *part.views[0];
  EXPECT_EQ(view.name(), "Front");
  EXPECT_THAT(MarkupsOf(view.annotations), ElementsAre(FindMarkup(part, "W100"), FindMarkup(part, "deburr")));
  const Camera& camera = *view.scene_display_parameters->camera;
  EXPECT_TRUE(camera.is_orthographic);
  EXPECT_NEAR(Distance(camera.location, {50, -270, 20}), 0, 1e-9);
  EXPECT_NEAR(Distance(camera.look_at, {50, 30, 20}), 0, 1e-9);
  EXPECT_NEAR(Distance(camera.up, {0, 0, 1}), 0, 1e-9);
  EXPECT_EQ(camera.x_fov, 80);
  EXPECT_EQ(camera.y_fov, 60);
}

// Open CASCADE would break down over these.
TEST_F(StepPmiTest, DatumsMayHaveNoModifiersOrStrangeOnes) {
  const std::string_view sound = "(.MAXIMUM_MATERIAL_REQUIREMENT.));\n";
  for (const char* modifiers : {"());\n", "( ));\n", "('x'));\n", "(*));\n", "(.BASIC#9));\n"}) {
    std::string text = text_;
    const LoadedModel loaded = LoadText(text.replace(text.find(sound), sound.size(), modifiers));
    ASSERT_EQ(loaded.status, ReadStatus::Read) << modifiers;
    EXPECT_TRUE(FindMarkup(*loaded.model->roots.at(0)->part, "position of the hole")) << modifiers;
  }
}

TEST_F(StepPmiTest, DamageCostsTheMarkupThatHasIt) {
  SetReportSink([](Severity, const char*, const char*) {});
  struct Case {
    std::string_view sound, damaged;
    std::string_view name;  // of what is left of the markup
    bool has_meaning, has_drawing;
  };
  const Case cases[] = {
      {"(#216,'diameter')", "(#9999,'diameter')", "D16", false, true},
      {"POLYLINE('',(#299", "POLYLINE('',(#9999", "diameter", true, false},
      {"CIRCLE('',#295,9.)", "CIRCLE('',#295,0.)", "D16", true, true},
      {"CURVE_SET('',#363,((1,2)", "CURVE_SET('',#363,((0,2222)", "W100", true, true},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.damaged);
    std::string text = text_;
    text.insert(text.rfind("ENDSEC;"),
                "#9000=PRESENTATION_LAYER_ASSIGNMENT('7','',(#15,#362));\n");  // body and callout
    const size_t at = text.find(expected.sound);
    ASSERT_NE(at, std::string::npos);
    const LoadedModel loaded = LoadText(text.replace(at, expected.sound.size(), expected.damaged));
    ASSERT_EQ(loaded.status, ReadStatus::Read);
    const PartDefinition& part = *loaded.model->roots.at(0)->part;
    ASSERT_EQ(part.items.size(), 1u);
    EXPECT_EQ(part.items[0]->graphics() ? part.items[0]->graphics()->layer : Graphics::kNone, 7);
    EXPECT_TRUE(FindMarkup(part, "thickness"));
    const Markup* const markup = FindMarkup(part, expected.name);
    ASSERT_TRUE(markup);
    EXPECT_EQ(Is<DimensionMarkup>(markup), expected.has_meaning);
    EXPECT_EQ(bool(markup->tessellation), expected.has_drawing);
  }
  SetReportSink(nullptr);
}

}  // namespace
}  // namespace kvn::kernel

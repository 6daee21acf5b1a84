// Parts that come into an assembly from files of their own.
#include <filesystem>

#include "base/files.h"
#include "base/report.h"
#include "kernel/formats/models.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/markup/text.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

class ComponentsTest : public testing::Test {
 protected:
  void SetUp() override {
    std::filesystem::create_directory(folder_);
    SetReportSink([](Severity, const char*, const char*) {});
  }
  void TearDown() override {
    SetReportSink(nullptr);
    std::filesystem::remove_all(folder_);
  }

  std::string Write(const std::string& name, const std::string& content) const {
    EXPECT_TRUE(WriteFile(folder_ + name, content));
    return folder_ + name;
  }

  const std::string folder_ = TemporaryPath("") + "/";
};

// Texts stay in the unit of their file when the lengths of the model change to another.
TEST_F(ComponentsTest, MarkupsKnowTheirUnit) {
  ModelFile part;
  part.unit = 25.4;
  part.roots = {Make<ProductOccurrence>()};
  part.roots[0]->part = Make<PartDefinition>();
  const auto text = Make<TextMarkup>();
  text->texts = {"1.5"}, text->value = 1.5;
  text->tessellation = Make<TessellationMarkup>();
  MarkupWriter(*text->tessellation).AddText("1.5", 2, 1);
  const auto annotation = Make<AnnotationItem>();
  annotation->markup = text;
  part.roots[0]->part->annotations = {annotation};
  const Source file = Source::Memory("part.prc", WritePrc(part));

  LoadOptions options = Everything();
  options.unit = 1;
  for (const auto& [unit, shown] : {std::pair(25.4, "1.5"), std::pair(1., "38.1")}) {
    options.pmi.unit = unit;
    const LoadedModel loaded = Load(file, options);
    ASSERT_TRUE(loaded.model);
    const auto* const item = As<AnnotationItem>(loaded.model->Parts().at(0)->annotations.at(0).get());
    EXPECT_EQ(item->markup->tessellation->texts.at(0), shown);
  }
}

TEST_F(ComponentsTest, StandAndLookTheSameInEveryUse) {
  ModelFile part;
  part.unit = 25.4;
  const auto root = Make<ProductOccurrence>();
  part.roots = {root};
  root->location.Reset(MakeTransformation(Matrix4x4(Frame{{{10, 0, 0}}})).Release());
  root->EditGraphics().style = Tables().AddStyle({.color = Tables().AddColor({1, 0, 0})});
  root->AddAttribute("number", "4711");
  root->layers = {{"steel", 3}};
  root->part = Make<PartDefinition>();
  const auto points = Make<PointSet>();
  points->points = {{0, 0, 0}, {1, 2, 3}};
  root->part->items.push_back(points);
  const std::string file = Write("part.prc", WritePrc(part));

  LoadOptions options = Everything();
  options.component_files = {{"part_box.stp", file}, {"part_rod.stp", file}};
  const LoadedModel assembly = Load(Source::File(kModels + "references.stp"), options);
  ASSERT_EQ(assembly.status, ReadStatus::Read);
  int uses = 0;
  for (const auto& use : assembly.model->roots[0]->children()) {
    const Matrix4x4 location = use->location ? use->location->ToMatrix() : Matrix4x4();
    ForEachItem(*use, Place().Below(*use), [&](RepresentationItem& item, const Place& place) {
      for (const Vec3& point : As<PointSet>(&item)->points)
        EXPECT_LT(
            Distance(place.placement.TransformPoint(point), location.TransformPoint((point + Vec3{10, 0, 0}) * 25.4)),
            1e-9);
      EXPECT_EQ(place.appearance.style.color, Tables().StyleAt(root->graphics()->style)->color);
      ++uses;
    });
    const ProductOccurrence* const content = use->external_data();
    ASSERT_TRUE(content);
    EXPECT_EQ(content->attributes().size(), 1u);
    EXPECT_EQ(content->layers.size(), 1u);
  }
  EXPECT_EQ(uses, 3);
}

// A few hundred bytes can describe a scene without end.
TEST_F(ComponentsTest, EndlessScenesAreRefused) {
  ModelFile model;
  Ref<ProductOccurrence> below = Make<ProductOccurrence>();
  for (int level = 0; level < 40; ++level) {
    const auto above = Make<ProductOccurrence>();
    for (int i = 0; i < 2; ++i) {
      const auto use = Make<ProductOccurrence>();
      use->SetPrototype(below.get());
      above->AddChild(use.get());
    }
    below = above;
  }
  model.roots = {below};
  EXPECT_EQ(Load(Source::Memory("a.prc", WritePrc(model)), Everything()).status, ReadStatus::TooBig);
}

}  // namespace
}  // namespace kvn::kernel

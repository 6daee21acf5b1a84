#include "kernel/render/markup_shapes.h"

#include <gtest/gtest.h>

#include "kernel/graphics/pattern.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/model_file.h"
#include "kernel/model/node_names.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

// A red text that fills all of its room, 4 wide and 2 high, to the upper right of the origin.
class MarkupShapesTest : public testing::Test {
 protected:
  void SetUp() override {
    drawing = Make<TessellationMarkup>();
    markup = Make<Markup>();
    markup->tessellation = drawing;
    item = Make<AnnotationItem>();
    item->markup = markup;
    auto part = Make<PartDefinition>();
    part->annotations = {item};
    auto occurrence = Make<ProductOccurrence>();
    occurrence->part = part;
    model = Make<ModelFile>();
    model->roots.push_back(occurrence);
  }
  void AddText() {
    MarkupWriter writer(*drawing);
    writer.SetColor(Tables().AddColor({1, 0, 0}));
    writer.SetFont(fonts::KeyOf({"DejaVu Sans", 0, 12, 0}));
    writer.AddText("\u2588\u2588", 4, 2);
  }
  void BeginBlock(Drawing kind, Vec3 anchor) {
    drawing->codes.insert(drawing->codes.end(), {0x04000000 | static_cast<uint32_t>(kind) << 21, 3});
    drawing->coordinates.insert(drawing->coordinates.end(), {anchor.x, anchor.y, anchor.z});
  }
  static void AddSymbol(TessellationMarkup& to, uint32_t pattern, Vec3 place) {
    to.codes.insert(to.codes.end(), {0x04000001 | static_cast<uint32_t>(Drawing::Symbol) << 21, 3, pattern});
    to.coordinates.insert(to.coordinates.end(), {place.x, place.y, place.z});
  }
  // Whether the text is at a place of a picture that shows ten units, counted from its middle.
  bool IsSeen(const RenderCamera& camera, double x, double y, const View* view = nullptr) {
    const Pixels pixels = Collect(Render(*model, camera, {.width = 100, .height = 100}, view));
    const auto column = static_cast<uint32_t>(50 + 10 * x), row = static_cast<uint32_t>(50 - 10 * y);
    const uint8_t* const pixel = &pixels.rgba[4 * (row * pixels.width + column)];
    return pixel[0] > 200 && pixel[1] < 50;
  }

  const RenderCamera from_front{.position = {0, 0, 20}, .target = {}, .up = {0, 1, 0}, .extent = 10};
  const RenderCamera from_side{.position = {20, 0, 0}, .target = {}, .up = {0, 1, 0}, .extent = 10};
  Ref<TessellationMarkup> drawing;
  Ref<Markup> markup;
  Ref<AnnotationItem> item;
  Ref<ModelFile> model;
};

TEST_F(MarkupShapesTest, TextsFillTheirRoom) {
  MarkupWriter(*drawing).BeginMatrix(Matrix4x4(Placement{{-4, 0, 0}}));
  AddText();
  EXPECT_TRUE(IsSeen(from_front, -3.8, 0.2));
  EXPECT_TRUE(IsSeen(from_front, -0.2, 1.8));
  EXPECT_FALSE(IsSeen(from_front, 0.2, 1));
  EXPECT_FALSE(IsSeen(from_front, -4.2, 1));
  EXPECT_FALSE(IsSeen(from_side, 0, 1)) << "it is flat";
}

TEST_F(MarkupShapesTest, BlocksTurnToTheViewer) {
  BeginBlock(Drawing::FaceView, {1, 2, 0});
  AddText();
  EXPECT_TRUE(IsSeen(from_front, 1.2, 2.2));
  EXPECT_FALSE(IsSeen(from_front, 0.8, 2.2));
  EXPECT_TRUE(IsSeen(from_side, 0.2, 2.2));
  EXPECT_TRUE(IsSeen(from_side, 3.8, 3.8));
}

TEST_F(MarkupShapesTest, SymbolsStandAtTheirPlaces) {
  AddText();
  auto symbol = Make<VPicturePattern>();
  symbol->tessellation = drawing;
  const uint32_t pattern = Tables().fill_patterns.Add(symbol);
  for (int i = 0; i < 50; ++i) AddSymbol(*drawing, pattern, {-4, -4, 0});  // damaged: it shows itself
  markup->tessellation = Make<TessellationMarkup>();
  AddSymbol(*markup->tessellation, pattern, {0, 2, 0});
  EXPECT_TRUE(IsSeen(from_front, 0.2, 2.2));
  EXPECT_FALSE(IsSeen(from_front, -0.2, 2.2));
  symbol->tessellation = nullptr;
}

TEST_F(MarkupShapesTest, SomeMarkupsStayOnTheScreen) {
  AddText();
  drawing->behaviour = 0x28;
  auto position = Make<MarkupPosition2D>();
  position->point = {400, 80};  // in the middle, a tenth of the picture from its lower edge
  markup->position = position;
  RenderCamera perspective = from_side;
  perspective.orthographic = false;
  perspective.extent = 28.0725;  // degrees: ten units at the target
  for (const RenderCamera& camera : {from_front, from_side, perspective}) {
    EXPECT_TRUE(IsSeen(camera, 1.8, -4));
    EXPECT_TRUE(IsSeen(camera, -1.8, -4));
    EXPECT_FALSE(IsSeen(camera, 0, 0));
  }
}

TEST_F(MarkupShapesTest, MarkupsOfAPrototypeAreShownAndNamed) {
  AddText();
  const auto prototype = Make<ProductOccurrence>(), use = Make<ProductOccurrence>();
  prototype->annotations = {item};
  ASSERT_TRUE(use->SetPrototype(prototype.get()));
  model->roots = {use};
  EXPECT_TRUE(IsSeen(from_front, 1, 1));
  const NodeNames names(*model);
  const NodeNames::Node* const node = names.Find(*markup, use.get());
  ASSERT_TRUE(node);
  EXPECT_EQ(node->father.get(), use.get());
}

TEST_F(MarkupShapesTest, DeepTreesCostNoStack) {
  AddText();
  Ref<ProductOccurrence> top = Make<ProductOccurrence>();
  top->annotations = {item};
  for (int i = 0; i < 50'000; ++i) {
    const auto father = Make<ProductOccurrence>();
    ASSERT_TRUE(father->AddChild(top.get()));
    top = father;
  }
  model->roots = {top};
  EXPECT_TRUE(IsSeen(from_front, 1, 1));
  EXPECT_EQ(NodeNames(*model).nodes().size(), 50'003u);
}

TEST_F(MarkupShapesTest, ViewsShowTheirMarkups) {
  AddText();
  const auto view = Make<View>();
  EXPECT_FALSE(IsSeen(from_front, 1, 1, view.get()));
  view->annotations = {item};
  EXPECT_TRUE(IsSeen(from_front, 1, 1, view.get()));
  EXPECT_TRUE(IsSeen(from_front, 1, 1)) << "the view isn't one of the model";
  model->roots[0]->views = {view};
  EXPECT_FALSE(IsSeen(from_front, 1, 1)) << "its views show it";
  model->roots[0]->views.clear();
  SetShow(*markup, false);
  EXPECT_FALSE(IsSeen(from_front, 1, 1));
  EXPECT_TRUE(IsSeen(from_front, 1, 1, view.get()));
}

TEST_F(MarkupShapesTest, WhiteMarkupsShowOnWhite) {
  MarkupWriter writer(*drawing);
  writer.SetColor(Tables().AddColor({1, 1, 1}));
  for (const Vec3 corner : {Vec3{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}) writer.AddPoint(Drawing::Triangles, corner);
  for (const bool is_white : {true, false}) {
    const Color background = is_white ? Color{1, 1, 1} : Color{0, 0, 0};
    const Pixels pixels = Collect(Render(*model, from_front, {.width = 100, .height = 100, .background = background}));
    EXPECT_EQ(pixels.rgba[4 * (40 * pixels.width + 60)], is_white ? 0 : 255);
  }
}

}  // namespace
}  // namespace kvn::kernel

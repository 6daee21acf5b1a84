#include "kernel/render/renderer.h"

#include <gtest/gtest.h>

#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

// Squares that face the z axis, one behind the other.
class RendererTest : public testing::Test {
 protected:
  void AddSquare(float half, float z, Color color, float alpha = 1) {
    auto mesh = Make<Tessellation3D>();
    mesh->coordinates = {-half, -half, z, half, -half, z, half, half, z, -half, half, z};
    mesh->normals = {0, 0, 1};
    TessellationFace face;
    face.triangle_kinds = 0x0020;  // triangles with one normal
    face.triangulated_sizes = {2};
    mesh->triangulated_indexes = {0, 0, 3, 6, 0, 0, 6, 9};
    mesh->faces = {face};
    auto item = Make<PolyBrepModel>();
    item->SetTessellation(mesh.get());
    SetColor(*item, color, alpha);
    part->items.push_back(item);
  }
  void SetUp() override {
    part = Make<PartDefinition>();
    auto occurrence = Make<ProductOccurrence>();
    occurrence->part = part;
    model = Make<ModelFile>();
    model->roots.push_back(occurrence);
  }
  std::array<int, 3> PixelAt(const Pixels& pixels, uint32_t x, uint32_t y) {
    const uint8_t* const pixel = &pixels.rgba[4 * (y * pixels.width + x)];
    return {pixel[0], pixel[1], pixel[2]};
  }

  Ref<PartDefinition> part;
  Ref<ModelFile> model;
};

TEST_F(RendererTest, NearSurfacesHideFarOnes) {
  AddSquare(2, 0, {1, 0, 0});
  AddSquare(1, 5, {0, 0, 1});
  const RenderCamera camera{.position = {0, 0, 20}, .target = {}, .up = {0, 1, 0}, .extent = 8};
  const Pixels pixels = Collect(Render(*model, camera, {.width = 160, .height = 80, .background = {0, 1, 0}}));
  ASSERT_EQ(pixels.rgba.size(), 160u * 80 * 4);
  EXPECT_EQ(PixelAt(pixels, 5, 5), (std::array{0, 255, 0}));
  // Ten pixels for each unit of the model, from the middle.
  const auto red = PixelAt(pixels, 80 + 19, 40), blue = PixelAt(pixels, 80 + 9, 40);
  EXPECT_GT(red[0], 200);
  EXPECT_LT(red[2], 60);
  EXPECT_GT(blue[2], 200);
  EXPECT_LT(blue[0], 60);
  EXPECT_EQ(PixelAt(pixels, 80 + 20, 40), (std::array{0, 255, 0}));
}

TEST_F(RendererTest, GlassLetsLightThroughInAnyOrder) {
  AddSquare(1, 5, {0, 0, 1}, 0.5f);
  AddSquare(1, 0, {1, 0, 0});
  // From near by, so that both squares fill the picture.
  const RenderCamera camera{.position = {0, 0, 6}, .target = {}, .up = {0, 1, 0}, .orthographic = false, .extent = 5};
  const auto mixed = PixelAt(Collect(Render(*model, camera, {.width = 20, .height = 20})), 10, 10);
  EXPECT_NEAR(mixed[0], mixed[2], 12);
  EXPECT_GT(mixed[0], 100);
}

}  // namespace
}  // namespace kvn::kernel

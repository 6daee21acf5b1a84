#include "pdf/scene/poster.h"

#include <gtest/gtest.h>

#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::pdf {
namespace {

TEST(PosterTest, CamerasLookFromAboveWithAnyUpVector) {
  EXPECT_EQ(LookAt({0, 0, 20}, {}, {0, 0, 1}).to_world, LookAt({0, 0, 20}, {}, {0, 1, 0}).to_world);
}

TEST(PosterTest, ParallelCamerasScaleToTheSideThatTheyName) {
  // Ten units wide.
  auto mesh = kernel::Make<kernel::Tessellation3D>();
  mesh->coordinates = {-5, -5, 0, 5, -5, 0, 5, 5, 0, -5, 5, 0};
  mesh->normals = {0, 0, 1};
  mesh->triangulated_indexes = {0, 0, 3, 6, 0, 0, 6, 9};
  mesh->faces.emplace_back().triangle_kinds = 0x0020;  // triangles with one normal
  mesh->faces[0].triangulated_sizes = {2};
  auto item = kernel::Make<kernel::PolyBrepModel>();
  item->SetTessellation(mesh.get());
  SetColor(*item, {0, 0, 0});
  auto part = kernel::Make<kernel::PartDefinition>();
  part->items = {item};
  auto root = kernel::Make<kernel::ProductOccurrence>();
  root->part = part;
  auto model = kernel::Make<kernel::ModelFile>();
  model->roots = {root};

  View view;
  view.record.background = pdflib::Color{1, 1, 1};
  view.record.camera = LookAt({0, 0, 20}, {0, 0, 0}, {0, 1, 0});
  view.record.camera->orthographic = true;
  const struct {
    const char* side;
    double scale;
    int pixels;
  } cases[] = {{"Min", 1 / 20.0, 30},
               {"H", 1 / 20.0, 30},
               {"W", 1 / 20.0, 45},
               {"Max", 1 / 20.0, 45},
               {"Absolute", 2, 60}};  // two points for each unit
  for (const auto& [side, scale, pixels] : cases) {
    view.record.camera->scale_to = side, view.record.camera->scale = scale;
    const std::string file = MakePngSnapshot(*model, view, 90, 60);
    const auto picture = kernel::Decode({kernel::PictureFormat::Png, {file.begin(), file.end()}});
    ASSERT_TRUE(picture);
    int dark = 0;
    for (int x = 0; x < 90; ++x) dark += picture->rgba[4 * (30 * 90 + x)] < 128;
    EXPECT_NEAR(dark, pixels, 1) << side;
  }
}

}  // namespace
}  // namespace kvn::pdf

#include "kernel/render/renderer.h"

#include <gtest/gtest.h>

#include <BRepPrimAPI_MakeBox.hxx>

#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/transformation.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// Squares that face the z axis, one behind the other.
class RendererTest : public testing::Test {
 protected:
  static Ref<Tessellation3D> Square(float half, float z) {
    auto mesh = Make<Tessellation3D>();
    mesh->coordinates = {-half, -half, z, half, -half, z, half, half, z, -half, half, z};
    mesh->normals = {0, 0, 1};
    TessellationFace face;
    face.triangle_kinds = 0x0020;  // triangles with one normal
    face.triangulated_sizes = {2};
    mesh->triangulated_indexes = {0, 0, 3, 6, 0, 0, 6, 9};
    mesh->faces = {face};
    return mesh;
  }
  void AddSquare(float half, float z, Color color, float alpha = 1) {
    auto item = Make<PolyBrepModel>();
    item->SetTessellation(Square(half, z).get());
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

TEST_F(RendererTest, BodiesLookAsTheirFacesDoNow) {
  auto item = Make<BrepModel>(FromShape(BRepPrimAPI_MakeBox(gp_Pnt(-1, -1, -1), 2, 2, 2).Shape()));
  part->items = {item};
  const auto seen_from = [&](double z) {
    const RenderCamera camera{.position = {0, 0, z}, .target = {}, .up = {0, 1, 0}, .extent = 8};
    return PixelAt(Collect(Render(*model, camera, {.width = 40, .height = 40, .background = {0, 1, 0}})), 20, 20);
  };
  const std::array background{0, 255, 0};
  ASSERT_NE(seen_from(20), background);  // its mesh is made by now
  Graphics hidden, red;
  hidden.behaviour = GraphicsBehaviourRemoved;
  Style style;
  style.color = Tables().AddColor({1, 0, 0});
  red.style = static_cast<uint16_t>(Tables().AddStyle(style));
  for (uint32_t i = 0; i < 6; ++i) item->brep->SetFaceGraphics(i, red);
  EXPECT_GT(seen_from(20)[0], 200);
  EXPECT_LT(seen_from(20)[1], 60);
  for (uint32_t i = 0; i < 6; ++i) item->brep->SetFaceGraphics(i, hidden);
  EXPECT_EQ(seen_from(20), background);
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

TEST_F(RendererTest, GlassCoversWhatItLiesOn) {
  AddSquare(1, 0, {1, 0, 0});
  AddSquare(2, 0, {0, 0, 1}, 0.5f);
  const RenderCamera camera{.position = {3, 0, 6}, .target = {}, .up = {0, 1, 0}, .extent = 1.5};
  const Pixels pixels = Collect(Render(*model, camera, {.width = 20, .height = 20}));
  for (uint32_t y = 0; y < 20; ++y)
    for (uint32_t x = 0; x < 20; ++x) ASSERT_GT(PixelAt(pixels, x, y)[2], 80) << x << ", " << y;
}

TEST_F(RendererTest, TrianglesMeetWithoutGapOrOverlap) {
  // Glass tells both. The triangles turn around the middle, so their sides run in all directions.
  auto mesh = Make<Tessellation3D>();
  mesh->normals = {0, 0, 1};
  mesh->AddPoint({});
  constexpr uint32_t kCorners = 47;
  for (uint32_t i = 0; i < kCorners; ++i) {
    mesh->AddPoint({20 * std::cos(i * 6.2831853 / kCorners), 20 * std::sin(i * 6.2831853 / kCorners), 0});
    mesh->triangulated_indexes.insert(mesh->triangulated_indexes.end(),
                                      {0, 0, 3 * (i + 1), 3 * ((i + 1) % kCorners + 1)});
  }
  TessellationFace face;
  face.triangle_kinds = 0x0020;
  face.triangulated_sizes = {kCorners};
  mesh->faces = {face};
  auto item = Make<PolyBrepModel>();
  item->SetTessellation(mesh.get());
  SetColor(*item, {1, 0, 0}, 0.5f);
  part->items.push_back(item);
  const RenderCamera camera{.position = {0.37, 0.11, 9}, .target = {0.37, 0.11, 0}, .up = {0, 1, 0}, .extent = 8};
  const Pixels pixels = Collect(Render(*model, camera, {.width = 201, .height = 99}));
  const auto middle = PixelAt(pixels, 100, 50);
  for (uint32_t y = 0; y < pixels.height; ++y)
    for (uint32_t x = 0; x < pixels.width; ++x) ASSERT_EQ(PixelAt(pixels, x, y), middle) << x << ", " << y;
}

TEST_F(RendererTest, SolidsShowTheirOutside) {
  auto solid = Make<BrepModel>(nullptr, true);
  solid->SetTessellation(Square(1, 0).get());
  part->items = {solid};
  for (const double mirrored : {1.0, -1.0}) {
    model->roots[0]->location.Reset(Make<CartesianTransformation>(Frame{{}, {mirrored, 1, 1}}).get());
    for (const double eye : {5.0, -5.0}) {
      const RenderCamera camera{.position = {0, 0, eye}, .target = {}, .up = {0, 1, 0}, .extent = 1};
      const bool is_seen = PixelAt(Collect(Render(*model, camera, {.width = 9, .height = 9})), 4, 4)[0] < 255;
      EXPECT_EQ(is_seen, eye > 0) << mirrored;
    }
  }
}

TEST_F(RendererTest, SectionsAndTheEyeCutFacesAndEdges) {
  auto mesh = Square(100, 0);
  mesh->faces[0].wire_sizes = {2};
  mesh->wire_indexes = {0, 6};  // from the lower left corner to the upper right one
  auto item = Make<PolyBrepModel>();
  item->SetTessellation(mesh.get());
  SetColor(*item, {1, 0, 0});
  part->items = {item};
  RenderOptions options{.width = 99, .height = 99, .background = {0, 1, 0}, .edges = true};
  options.section = {{}, {1, 0, 0}};
  // Looks down to the right, from above the square, which goes on behind the eye.
  const RenderCamera camera{
      .position = {-10, 0, 10}, .target = {0, 0, 0}, .up = {0, 0, 1}, .orthographic = false, .extent = 60};
  const Pixels pixels = Collect(Render(*model, camera, options));
  const auto near = PixelAt(pixels, 49, 80), far = PixelAt(pixels, 20, 40), edge = PixelAt(pixels, 35, 39);
  EXPECT_EQ(near, (std::array{0, 255, 0}));  // away
  EXPECT_GT(far[0], 100);
  EXPECT_LT(far[1], 100);
  EXPECT_LT(edge[0] + edge[1], 150);
  options.section.reset();
  EXPECT_GT(PixelAt(Collect(Render(*model, camera, options)), 49, 80)[0], 100);
}

TEST_F(RendererTest, AllUsesOfAPartLookTheSame) {
  AddSquare(1, 0, {0, 0, 1});
  auto second = Make<ProductOccurrence>();
  second->part = part;
  second->location.Reset(Make<CartesianTransformation>(Frame{{{4, 0, 0}}}).get());
  model->roots.push_back(second);
  const RenderCamera camera{.position = {2, 0, 9}, .target = {2, 0, 0}, .up = {0, 1, 0}, .extent = 8};
  const Pixels pixels = Collect(Render(*model, camera, {.width = 80, .height = 80}));
  for (uint32_t y = 0; y < 80; ++y)
    for (uint32_t x = 0; x < 40; ++x) ASSERT_EQ(PixelAt(pixels, x, y), PixelAt(pixels, x + 40, y)) << x << ", " << y;
  EXPECT_LT(PixelAt(pixels, 60, 40)[0], 50);
}

TEST_F(RendererTest, CornersHaveColorsOfTheirOwn) {
  auto mesh = Square(4, 0);
  for (int i = 0; i < 6; ++i) {  // red at the left, blue at the right
    const bool is_left = i == 0 || i == 3 || i == 5;
    mesh->faces[0].colors.bytes.insert(mesh->faces[0].colors.bytes.end(),
                                       {uint8_t(is_left ? 255 : 0), 0, uint8_t(is_left ? 0 : 255)});
  }
  auto item = Make<PolyBrepModel>();
  item->SetTessellation(mesh.get());
  part->items = {item, item};  // the second use is drawn from a reduced mesh
  const RenderCamera camera{.position = {0, 0, 9}, .target = {}, .up = {0, 1, 0}, .extent = 8};
  RenderOptions options{.width = 80, .height = 80};
  for (const bool is_cut : {false, true}) {
    if (is_cut) options.section = {{0, 1, 0}, {0, 1, 0.01}};
    const Pixels pixels = Collect(Render(*model, camera, options));
    const auto left = PixelAt(pixels, 2, 60), middle = PixelAt(pixels, 40, 60), right = PixelAt(pixels, 77, 60);
    EXPECT_GT(left[0], 200) << is_cut;
    EXPECT_LT(left[2], 40) << is_cut;
    EXPECT_NEAR(middle[0], middle[2], 12) << is_cut;
    EXPECT_GT(right[2], 200) << is_cut;
    EXPECT_LT(right[0], 40) << is_cut;
  }
}

TEST_F(RendererTest, LinesAndPointsThatOnlyShineShowTheirLight) {
  MaterialValues values;
  values.diffuse = Tables().AddColor({}), values.emissive = Tables().AddColor({0, 1, 0});
  const uint32_t material = Tables().AddMaterial(values);
  auto wire = Make<TessellationWire>();
  wire->coordinates = {-3, 2, 0, 3, 2, 0};
  auto line = Make<PolyWire>();
  line->SetTessellation(wire.get());
  auto points = Make<PointSet>();
  points->points = {{0, -2, 0}};
  SetMaterial(*line, material);
  SetMaterial(*points, material);
  part->items = {line, points};
  const RenderCamera camera{.position = {0, 0, 9}, .target = {}, .up = {0, 1, 0}, .extent = 8};
  const Pixels pixels = Collect(Render(*model, camera, {.width = 80, .height = 80}));
  EXPECT_EQ(PixelAt(pixels, 40, 20), (std::array{0, 255, 0}));
  EXPECT_EQ(PixelAt(pixels, 40, 60), (std::array{0, 255, 0}));
  EXPECT_EQ(PixelAt(pixels, 40, 40), (std::array{255, 255, 255}));
}

TEST_F(RendererTest, PicturesLieOnFaces) {
  // From the top: red and green, blue and nothing.
  PictureValues picture{PictureFormat::RawRgba, {}, 2, 2};
  picture.bytes = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 0, 0, 0, 0};
  TextureDefinitionValues texture;
  texture.picture = Tables().AddPicture(picture);
  texture.transformation = Make<TextureTransformation>();
  texture.transformation->matrix.m[0] = 2;
  const uint32_t plain = Tables().AddMaterial({.diffuse = Tables().AddColor({1, 1, 1})});
  auto mesh = Square(4, 0);
  mesh->texture_coordinates = {0, 0, 0.5, 0, 0.5, 1, 0, 1};
  mesh->faces[0].triangle_kinds = 0x0200;  // triangles with normals and texture points
  mesh->triangulated_indexes = {0, 0, 0, 0, 2, 3, 0, 4, 6, 0, 0, 0, 0, 4, 6, 0, 6, 9};
  auto item = Make<PolyBrepModel>();
  item->SetTessellation(mesh.get());
  SetMaterial(*item, Tables().AddTextureApplication({plain, Tables().AddTextureDefinition(texture), 0, {}, kNoIndex}));
  part->items = {item};
  for (const bool is_parallel : {true, false}) {
    const RenderCamera camera{.position = {0, 0, 9},
                              .target = {},
                              .up = {0, 1, 0},
                              .orthographic = is_parallel,
                              .extent = is_parallel ? 8.0 : 47.9};
    const Pixels pixels = Collect(Render(*model, camera, {.width = 80, .height = 80}));
    const auto red = PixelAt(pixels, 8, 8), green = PixelAt(pixels, 71, 8), blue = PixelAt(pixels, 8, 71);
    EXPECT_TRUE(red[0] > 180 && red[1] + red[2] < 20) << is_parallel;
    EXPECT_TRUE(green[1] > 180 && green[0] + green[2] < 20) << is_parallel;
    EXPECT_TRUE(blue[2] > 180 && blue[0] + blue[1] < 20) << is_parallel;
    EXPECT_EQ(PixelAt(pixels, 71, 71), (std::array{255, 255, 255})) << is_parallel;
  }
}

TEST_F(RendererTest, SolidsThatAreCutOpenAreFull) {
  auto box = Make<BrepModel>(FromShape(BRepPrimAPI_MakeBox(gp_Pnt(-2, -2, -2), 4, 4, 4).Shape()));
  box->solid = true;
  SetColor(*box, {1, 0, 0});
  auto wire = Make<TessellationWire>();  // within the box, below the cut
  wire->coordinates = {-1, 0, -1, 1, 0, -1};
  auto line = Make<PolyWire>();
  line->SetTessellation(wire.get());
  part->items = {box, line};
  RenderOptions options{.width = 80, .height = 80};
  options.section = {{}, {0, 0, 1}};
  for (const bool is_parallel : {true, false}) {
    const RenderCamera camera{.position = {0, -8, 8},
                              .target = {},
                              .up = Normalized(Vec3{0, 1, 1}),
                              .orthographic = is_parallel,
                              .extent = is_parallel ? 8.0 : 40.0};
    const Pixels pixels = Collect(Render(*model, camera, options));
    const auto middle = PixelAt(pixels, 40, 40);
    EXPECT_GT(middle[0], 150);
    for (uint32_t y = 32; y < 48; ++y)
      for (uint32_t x = 32; x < 48; ++x) ASSERT_EQ(PixelAt(pixels, x, y), middle) << x << ", " << y;
  }
}

}  // namespace
}  // namespace kvn::kernel

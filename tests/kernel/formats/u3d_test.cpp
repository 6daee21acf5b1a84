// U3D files, written and read back; the coder by vectors that other programs agree on.
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "base/files.h"
#include "kernel/formats/models.h"
#include "kernel/formats/u3d/blocks.h"
#include "kernel/formats/u3d/plain_mesh.h"
#include "kernel/formats/u3d/u3d.h"
#include "kernel/markup/view.h"
#include "kernel/model/node_names.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/builder.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

using u3d::BlockReader;
using u3d::BlockWriter;

// Bytes are taken as unsigned, or those above 7F would be widened with their sign and not fit the
// buffer of two digits, a space and the closing zero. Each byte leaves a space behind it, so the
// expected texts end in one.
std::string Hex(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes) {
    char digits[4];
    std::snprintf(digits, sizeof digits, "%02X ", byte);
    text += digits;
  }
  return text;
}

TEST(U3dCoderTest, PacksValuesAsTheFormatWantsThem) {
  BlockWriter out;
  out.U16(0x1234);
  // Range takes the number of possible values, then the value, which must be below it: 2 of 3 and
  // 999 of 1000 are the highest allowed.
  out.Range(8, 5), out.Range(3, 2), out.Range(1000, 999);
  EXPECT_EQ(Hex(out.Finish()), "34 12 FD BF 02 00 00 00 ");

  // Finish() has emptied the writer, so the same one starts the next vector. The first argument is
  // the context; the type of the second chooses between whole numbers and bytes, which is why 7 is
  // spelled as uint8_t.
  for (const uint32_t value : {0, 0, 300, 0}) out.Adaptive(1, value);
  for (int i = 0; i < 2; ++i) out.Adaptive(20, uint8_t{7});
  out.U8(0xA5);
  EXPECT_EQ(Hex(out.Finish()), "00 00 00 00 CD 96 07 00 84 27 F1 03 00 00 00 ");

  // Squares modulo 97 take just 49 different values, so the coder can learn them: 14,281 bytes for
  // 20,000 values are about 5.7 bits each, close to the 5.6 that 49 equally likely values need.
  for (uint32_t i = 0; i < 20'000; ++i) out.Adaptive(5, i * i % 97);
  out.Put(1.5f);
  const std::string bytes = out.Finish();
  // FNV-1a in 32 bits stands in for the full list of bytes; the product is meant to wrap.
  uint32_t hash = 2166136261;
  for (const unsigned char byte : bytes) hash = (hash ^ byte) * 16777619;
  EXPECT_EQ(bytes.size(), 14'281u);
  EXPECT_EQ(hash, 0x063F9287u);
}

TEST(U3dCoderTest, GivesBackWhatItPacked) {
  struct Step {
    uint32_t kind, context, value;
  };
  // A fixed seed gives the same steps on every run, so a failure can be repeated.
  std::mt19937 random(1);
  std::vector<Step> steps;
  BlockWriter out;
  for (int i = 0; i < 100'000; ++i) {
    // The remainder is taken before the shift, so spread is a power of two from 1 to 2^19. Small
    // spreads make values recur, large ones bring new values.
    const uint32_t spread = 1u << random() % 20;
    const Step step{static_cast<uint32_t>(random() % 4), static_cast<uint32_t>(random() % 5),
                    static_cast<uint32_t>(random() % spread)};
    steps.push_back(step);
    // The reader must be given the same number of possible values as the writer, so for this kind
    // the spread replaces the context. The value was drawn below spread and thus fits.
    if (step.kind == 0) out.Range(spread, step.value), steps.back().context = spread;
    if (step.kind == 1) out.Adaptive(step.context, step.value);
    // Bytes get contexts 10 to 14, apart from the 0 to 4 of whole numbers. The cast keeps the low
    // eight bits, 300 becoming 44, hence the mask in the comparison below.
    if (step.kind == 2) out.Adaptive(step.context + 10, static_cast<uint8_t>(step.value));
    if (step.kind == 3) out.U32(step.value);
  }
  const std::string bytes = out.Finish();
  BlockReader in(bytes, false);
  in.Range(1);  // coding starts with the first coded value; here that comes at once
  // Reads have to follow the order and kinds of the writes, since nothing in the bytes tells one
  // kind from another.
  for (const Step& step : steps) {
    const uint32_t value = step.kind == 0   ? in.Range(step.context)
                           : step.kind == 1 ? in.Adaptive(step.context)
                           : step.kind == 2 ? in.Adaptive<uint8_t>(step.context + 10)
                                            : in.U32();
    ASSERT_EQ(value, step.kind == 2 ? step.value & 0xff : step.value);
  }
}

std::vector<std::string> NodeNamesOf(const ModelFile& model) {
  const NodeNames nodes(model);
  std::vector<std::string> names;
  for (const NodeNames::Node& node : nodes.nodes()) names.push_back(node.name);
  return names;
}

// Each item at each place: where it is, how it looks, and how much there is of it.
std::vector<std::string> ItemsOf(const ModelFile& model) {
  std::vector<std::string> items;
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
    std::string text(place.appearance.IsVisible() ? "shown" : "hidden");
    // Hundredths as whole numbers let two models compare as text in spite of small float errors:
    // 0.3 becomes 30, and a negative zero becomes plain 0.
    const auto add = [&](double value) { text += ' ' + std::to_string(std::lround(value * 100)); };
    const auto add_box = [&](const Box& box) {
      // Multiplied by the unit, sizes compare across models that store the same shape in different
      // units.
      for (const Vec3& corner : {box.min, box.max})
        for (const double value : {corner.x, corner.y, corner.z}) add(value * model.unit);
    };
    add_box(place.placement.TransformBox(BoxOf(item)));
    const auto add_look = [&](const Style& style) {
      // An item without colour shows as -100 three times, which no colour between 0 and 1 can
      // give.
      const Color color = ColorOf(style).value_or(Color{-1, -1, -1});
      for (const float part : {color.red, color.green, color.blue, style.transparency / 255.f}) add(part);
    };
    if (const auto* mesh = As<Tessellation3D>(item.tessellation())) {
      std::vector<Style> looks;
      size_t triangles = 0;
      for (const TessellationFace& face : mesh->faces)
        ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
          // Counted before the early return below, which leaves just the lambda; otherwise
          // triangles with a look already seen would be missing from the total.
          ++triangles;
          const Style look = place.appearance.BelowFace(item, 0, {.style = StyleOf(face, triangle)}).style;
          // Each look is listed once, in the order of its first triangle, so it makes no
          // difference how many faces share it.
          if (std::ranges::find(looks, look) != looks.end()) return;
          looks.push_back(look);
          add_look(look);
        });
      text += " triangles " + std::to_string(triangles);
    } else {
      add_look(place.appearance.style);
    }
    items.push_back(text);
  });
  return items;
}

// Expects rather than asserts, because gtest's ASSERT macros can't be used in a function that
// returns a value. After a failed load the caller still gets whatever model there is.
Ref<ModelFile> ReadBack(const ModelFile& model, const WriteOptions& options = {}) {
  const LoadedModel loaded = Load(Source::Memory("copy.u3d", WriteU3d(model, options)), Everything());
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  return loaded.model;
}

TEST(U3dTest, ModelsComeBackWithNodesPlacesAndLooks) {
  for (const char* name : {"assembly.stp", "cart.gltf", "inches.stp"}) {
    const Ref<ModelFile> original = Load(Source::File(kModels + name), Everything()).model;
    const Ref<ModelFile> model = ReadBack(*original);
    EXPECT_EQ(NodeNamesOf(*model), NodeNamesOf(*original)) << name;
    EXPECT_EQ(ItemsOf(*model), ItemsOf(*original)) << name;
    // Compared on its own, since ItemsOf multiplies by the unit and would not notice a changed
    // unit with coordinates scaled to match.
    EXPECT_EQ(model->unit, original->unit) << name;
  }
}

// Whatever no other fixture has.
Ref<ModelFile> MixedModel() {
  // The tests below rely on this model's order and names: the outline is item 0, the set with the
  // cloud is item 1.
  auto wire = Make<TessellationWire>();
  std::vector<uint32_t> points;
  for (const Vec3& point : {Vec3{0, 0, 0}, Vec3{100, 0, 0.3}, Vec3{100, 50.125, 0}})
    points.push_back(wire->AddPoint(point));
  const uint8_t green[] = {0, 255, 0};
  AddPolyline(*wire, points, true, green);
  auto lines = Make<PolyWire>();
  lines->set_name("Outline");
  lines->SetTessellation(wire.get());
  SetColor(*lines, {0, 1, 0});  // as its points

  auto cloud = Make<PointSet>();
  cloud->set_name("Cloud");
  cloud->points = {{1, 2, 3}, {-4000, 5, 6}, {7, 8, 9000.5}};
  SetColor(*cloud, {0.25f, 0.5f, 0.75f});
  Matrix4x4 moved;
  moved.m[13] = 11;
  EXPECT_TRUE(cloud->SetCoordinateSystem(Make<CoordinateSystem>(MakeTransformation(moved)).get()));

  auto set = Make<ItemSet>();
  set->set_name("Sketch, first");
  EXPECT_TRUE(set->Add(cloud.get()));
  // Just the outline is hidden, so that one model has both a hidden and a shown item.
  SetShow(*lines, false);

  auto part = Make<PartDefinition>();
  part->set_name("Part");
  part->items = {lines, set};
  part->AddAttribute("Mass", "2 kg");

  auto root = Make<ProductOccurrence>();
  root->set_name("Root");
  root->part = part;
  Attribute& attribute = root->AddAttribute("Order");
  // One value is a number, the other has quotes and an ampersand, which must survive any escaping
  // on the way.
  attribute.values = {{"Number", 17}, {"By", "\"A & B\""}};
  auto view = Make<View>();
  view->set_name("Front");
  auto display = Make<SceneDisplayParameters>();
  display->camera = Make<Camera>();
  display->camera->location = {0, -500, 0}, display->camera->look_at = {0, 0, 0};
  display->camera->up = {0, 0, 1}, display->camera->y_fov = 0.5;
  view->scene_display_parameters.Reset(display->Clone());
  root->views = {view};

  auto model = Make<ModelFile>();
  model->unit = 25.4;
  model->roots = {root};
  return model;
}

// As rooms are, whose furniture is shown.
TEST(U3dTest, HiddenPartsHideNothingBelowThem) {
  const Ref<ModelFile> original = MixedModel();
  ProductOccurrence& room = *original->roots.at(0);
  for (const auto& item : room.part->items) SetShow(*item, false);
  // The child comes from a second, fresh model whose cloud is still shown. If the room's hidden
  // items were read back as a hidden room, that cloud would turn up as hidden.
  EXPECT_TRUE(room.AddChild(MixedModel()->roots.at(0).get()));
  EXPECT_EQ(ItemsOf(*ReadBack(*original)), ItemsOf(*original));
}

TEST(U3dTest, LinesPointsSetsViewsAndAttributesComeBack) {
  const Ref<ModelFile> original = MixedModel(), model = ReadBack(*original);
  EXPECT_EQ(NodeNamesOf(*model), NodeNamesOf(*original));
  EXPECT_EQ(ItemsOf(*model), ItemsOf(*original));

  const ProductOccurrence& root = *model->roots.at(0);
  const auto& items = root.part->items;
  const auto* const wire = As<TessellationWire>(items.at(0)->tessellation());
  ASSERT_TRUE(wire);
  // A closed line keeps its three points; the way back to the start must not come back as a
  // fourth.
  ForEachPolyline(*wire, [](const Polyline& line) { EXPECT_TRUE(line.closed && line.size == 3); });
  EXPECT_THAT(ColorOf(*items.at(0)), testing::Optional(Color{0, 1, 0}));
  EXPECT_EQ(items.at(1)->name(), "Sketch, first");

  EXPECT_EQ(root.part->attributes().at(0)->values.at(0).value, AttributeValue({{}, "2 kg"}).value);
  const Attribute& order = *root.attributes().at(0);
  EXPECT_EQ(TextOf(order.title), "Order");
  // The number 17 returns as text. std::get throws if the value holds anything but a string.
  EXPECT_EQ(std::get<std::string>(order.values.at(0).value), "17");
  EXPECT_EQ(std::get<std::string>(order.values.at(1).value), "\"A & B\"");

  ASSERT_EQ(root.views.size(), 1u);
  EXPECT_EQ(root.views[0]->name(), "Front");
  const Camera& camera = *root.views[0]->scene_display_parameters->camera;
  EXPECT_LT(Distance(camera.location, {0, -500, 0}), 1e-3);
  // Only the direction is compared, from (0, -500, 0) towards the origin, so the point looked at
  // may lie at another distance.
  EXPECT_LT(Distance(Normalized(camera.look_at - camera.location), {0, 1, 0}), 1e-6);
  EXPECT_LT(Distance(camera.up, {0, 0, 1}), 1e-6);
  EXPECT_NEAR(camera.y_fov, 0.5, 1e-6);
}

TEST(U3dTest, PdfsThatCarryAFileLoad) {
  const std::string file = WriteU3d(*MixedModel());
  // Just one stream object, without cross-reference table or trailer, so the model has to be found
  // without them.
  const std::string pdf = "%PDF-1.7\n1 0 obj\n<< /Type /3D /Subtype /U3D /Length " + std::to_string(file.size()) +
                          " >>\nstream\n" + file + "\nendstream\nendobj\n";
  const LoadedModel loaded = Load(Source::Memory("sheet.pdf", pdf), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  EXPECT_EQ(ItemsOf(*loaded.model), ItemsOf(*MixedModel()));
}

// Points, normals, texture points and colours of all corners.
std::vector<double> ValuesOf(const Tessellation3D& mesh) {
  // Every corner gives 3 + 3 + 2 + 3 = 11 numbers. Missing texture points and colours are filled
  // with zeros, or the lists of two meshes would no longer line up.
  std::vector<double> values;
  for (const TessellationFace& face : mesh.faces)
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      for (const Corner& corner : triangle.corners) {
        for (const Vec3& v : {mesh.Point(corner.point), NormalOf(mesh, triangle, corner)})
          values.insert(values.end(), {v.x, v.y, v.z});
        const Vec2 texture = corner.texture == kNoIndex ? Vec2() : mesh.TexturePoint(corner.texture);
        values.insert(values.end(), {texture.x, texture.y});
        const uint8_t* const color = ColorAt(face.colors, corner.number);
        for (int i = 0; i < 3; ++i) values.push_back(color ? color[i] : 0);
      }
    });
  return values;
}

// The file is made by tests/tools/u3d/progressive.py.
TEST(U3dTest, ProgressiveMeshesAreTheWholeMeshInTheEnd) {
  const Ref<ModelFile> model = Load(Source::File(kModels + "progressive.u3d"), Everything()).model;
  const ProductOccurrence& root = *model->roots.at(0);
  // The leading space marks a name one level down; the order is the one by which the children are
  // picked below.
  EXPECT_THAT(NamesBelow(root), testing::ElementsAre("progressive", " refined", " whole"));
  std::vector<double> refined, whole;
  for (const auto& [child, values] : {std::pair(0, &refined), std::pair(1, &whole)})
    *values = ValuesOf(*As<Tessellation3D>(FirstItem(Child(root, child)).tessellation()));
  // More than 80 triangles of three corners with 11 numbers each. Without this, two empty lists
  // would pass as equal.
  ASSERT_GT(whole.size(), 80u * 3 * 11);
  // Pointwise also demands equal length and order, so the triangles have to come in the same
  // sequence in both meshes.
  EXPECT_THAT(refined, testing::Pointwise(testing::DoubleNear(1e-4), whole));
}

// --- the extension of widespread tools

std::string Bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

TEST(U3dPlainMeshTest, IntegersComePackedInManyWays) {
  struct Case {
    std::string bytes;
    std::vector<uint32_t> values;
  };
  const Case cases[] = {
      {Bytes({0}), {0, 0}},
      {Bytes({1, 7, 1, 0, 0}), {263, 263}},
      {Bytes({2, 2, 0x21, 0x03}), {1, 2, 3}},
      {Bytes({3, 2, 200, 1}), {200, 1}},
      {Bytes({0x45, 6, 0, 1, 0, 0, 2, 0, 1}), {1, 0x10002}},
      // Offset 300; two bytes, three times itself, three half bytes above it; one value of its own.
      {Bytes({7, 13, 0x71, 44, 1, 0x21, 5, 6, 0x52, 0x12, 0x21, 0x03, 0x40, 9, 0}),
       {305, 306, 300, 300, 300, 301, 302, 303, 9}},
      {Bytes({10, 15, 0x5B, 2, 0x00, 0x13, 0x04, 0x31, 0x21, 0x06, 0x4D, 0x0E, 0x5F, 0xBF, 1, 0, 1}),
       {37, 37, 2, 36, 38, 36, 34, 36, 36, 36, 36, 36, 255, 0x10001}},
  };
  for (const Case& test : cases) {
    BlockReader in(test.bytes, false);
    // The bytes don't say how many values they hold, so the caller passes the count: a single zero
    // byte serves here for two zeros.
    EXPECT_EQ(u3d::ReadPackedIntegers(in, test.values.size()), test.values) << Hex(test.bytes);
    // Exactly the packed bytes must be used up, or whatever follows in a block would be read from
    // the wrong place.
    EXPECT_EQ(in.position(), test.bytes.size()) << Hex(test.bytes);
  }
}

TEST(U3dPlainMeshTest, IsReadAsAnyOther) {
  std::string file;
  const auto add = [&](uint32_t type, BlockWriter& data) {
    std::string bytes = data.Finish();
    BlockWriter head;
    // The head is written before the padding and so names the true size: five bytes of data are
    // stored as eight, with 5 in the head.
    head.U32(type), head.U32(static_cast<uint32_t>(bytes.size())), head.U32(0);
    bytes.resize((bytes.size() + 3) / 4 * 4);
    file += head.Finish() + bytes;
  };
  BlockWriter out;
  for (const uint32_t value : {0, 4, 36, 0, 0, 106}) out.U32(value);  // with new types
  add(u3d::kHeader, out);
  out.Text("RHAdobeMeshResource");
  // The number that closes this block, 0x100, becomes the type of the blocks that hold such a
  // mesh; the last block below uses it.
  out.U32(1), out.Bytes(std::string(16, 'x')), out.U32(0x100);
  add(u3d::kNewObjectType, out);
  // The node refers to its mesh by the name Plate, which the mesh block repeats at its start.
  out.Text("Node"), out.U32(0), out.Text("Plate"), out.U32(3);
  add(u3d::kModelNode, out);
  out.Text("Plate");
  out.Bytes(Bytes({0, 0, 0, 0}));  // one material: no texture, first shader
  out.Bytes(Bytes({3, 2, 4, 0}));  // two faces, four positions, floats as they are
  // All x come first, then all y, then all z: 0 1 1 0, 0 0 2 2 and four times 5. That makes a
  // plate of 1 by 2 at height 5, hence the box 0 0 500 to 100 200 500.
  for (const float part : {0, 1, 1, 0, 0, 0, 2, 2, 5, 5, 5, 5}) out.Put(part);
  out.Bytes(Bytes({2, 3, 0x10, 0x02, 0x32}));
  add(0x100, out);

  const LoadedModel loaded = Load(Source::Memory("plate.u3d", file), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  // One matcher in the list also means exactly one item. The look between the box and the triangle
  // count is left open.
  EXPECT_THAT(ItemsOf(*loaded.model), testing::ElementsAre(testing::StartsWith("shown 0 0 500 100 200 500")));
  EXPECT_THAT(ItemsOf(*loaded.model), testing::ElementsAre(testing::EndsWith("triangles 2")));
}

}  // namespace
}  // namespace kvn::kernel

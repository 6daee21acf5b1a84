// What our glTF files hold beyond the format, and that it comes back.
#include "kernel/formats/gltf/gltf.h"

#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <set>

#include "base/files.h"
#include "kernel/formats/gltf/json_value.h"
#include "kernel/formats/models.h"
#include "kernel/formats/write.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

constexpr uint32_t kGltf = 49;

JsonValue TextOf(std::string_view file) {
  uint32_t size;
  std::memcpy(&size, &file[12], sizeof size);
  return ParseJson(file.substr(20, size));
}

Ref<ModelFile> ModelOf(const std::string& name) { return Load(Source::File(kModels + name), Everything()).model; }

JsonValue PageModelOf(const std::string& name) { return TextOf(GltfForPage(*ModelOf(name))); }

const JsonValue& NodeNamed(const JsonValue& document, std::string_view name) {
  for (const JsonValue& node : document["nodes"].items())
    if (node["name"].Text() == name) return node;
  return document["none"];
}

TEST(GltfTest, TellsViewersWhereFacesEndAndWhatIsHidden) {
  const JsonValue document = PageModelOf("assembly.stp");
  const JsonValue& box = NodeNamed(document, "blue box");
  double sharp = 0;
  for (const JsonValue& piece : document["meshes"][box["mesh"].Index()]["primitives"].items())
    sharp += piece["extras"]["sharp"].NumberOr(0);
  EXPECT_EQ(sharp, 2 * 12);  // each edge of the box once, though its faces have two colours
  EXPECT_EQ(box["extras"]["id"].Text(), "blue box.16");
  EXPECT_EQ(box["extras"]["items"][0].Text(), "BrepModel.18");
  EXPECT_FALSE(box["extensions"]);
  const JsonValue& visibility = NodeNamed(document, "hidden box")["extensions"]["KHR_node_visibility"];
  EXPECT_TRUE(visibility["visible"] && !visibility["visible"].Bool());
}

// As the rooms of a building.
TEST(GltfTest, ThePageHidesPartsWhoseOnlyBodyIsHidden) {
  const Ref<ModelFile> model = ModelOf("inches.stp");
  SetShow(*model->Parts().at(0)->items.at(0), false);
  EXPECT_THAT(GltfForPage(*model), testing::HasSubstr(R"("KHR_node_visibility":{"visible":false})"));
}

TEST(GltfTest, AnnotationsKnowTheirFacesAndViewsTheirAnnotations) {
  const JsonValue document = PageModelOf("pmi.stp");
  const JsonValue& extras = document["scenes"][0]["extras"];
  const JsonValue& width = extras["pmi"][1];
  EXPECT_EQ(width["name"].Text(), "W100");
  ASSERT_EQ(width["marks"].items().size(), 2);
  for (const JsonValue& mark : width["marks"].items())
    EXPECT_EQ(mark[3].NumberOr(0), 6);  // two triangles of a flat face
  const JsonValue& view = extras["views"][0];
  EXPECT_EQ(view["name"].Text(), "Front");
  EXPECT_EQ(view["pmi"][0].NumberOr(0), 1);
  EXPECT_EQ(view["camera"]["eye"][1].NumberOr(0), -270);
}

TEST(GltfTest, ViewsShowWhatIsHiddenOtherwise) {
  const Ref<ModelFile> model = ModelOf("pmi.stp");
  for (const auto& annotation : model->Parts().at(0)->annotations)
    SetShow(*As<AnnotationItem>(annotation.get())->markup, false);
  const JsonValue document = TextOf(GltfForPage(*model));
  const JsonValue& extras = document["scenes"][0]["extras"];
  EXPECT_EQ(extras["pmi"].items().size(), 2);  // those of the view
  EXPECT_EQ(extras["views"][0]["pmi"].items().size(), 2);
}

TEST(GltfTest, ComesBackAsItWas) {
  const Ref<ModelFile> model = ModelOf("inches.stp");
  ProductOccurrence& root = *model->roots.at(0);
  root.AddAttribute("id", "from the shop");
  const std::string path = TemporaryPath(".glb");
  ASSERT_EQ(Write(*model, kGltf, path), WriteStatus::Written);
  const Ref<ModelFile> again = Load(Source::File(path), Everything()).model;
  EXPECT_EQ(again->unit, model->unit);
  const ProductOccurrence& read = *again->roots.at(0);
  EXPECT_EQ(read.name(), root.name());
  EXPECT_FALSE(read.location);  // which the node above it had
  EXPECT_EQ(read.attributes().size(), root.attributes().size());
}

TEST(GltfTest, BodiesOfAPartStayApart) {
  const Ref<ModelFile> model = ModelOf("assembly.stp");
  PartDefinition* const part = model->Parts().at(0);
  const Ref<ModelFile> other = ModelOf("inches.stp");
  part->items.push_back(other->Parts().at(0)->items.at(0));
  part->items[0]->set_name("one"), part->items[1]->set_name("two");
  const std::string path = TemporaryPath(".glb");
  ASSERT_EQ(Write(*model, kGltf, path), WriteStatus::Written);
  const Ref<ModelFile> again = Load(Source::File(path), Everything()).model;
  std::vector<std::string> names;
  for (const PartDefinition* each : again->Parts())
    if (each->items.size() == 2) names = {each->items[0]->name(), each->items[1]->name()};
  EXPECT_THAT(names, ElementsAre("one", "two"));
}

// Readers take triangles without normals for plane ones: with normals the file would be three times as large.
TEST(GltfTest, LargeScansAreWrittenWithoutNormals) {
  constexpr uint32_t kSide = 240, kTriangles = 2 * kSide * kSide;
  std::string stl(80, ' ');
  const auto add = [&](const auto& value) { stl.append(reinterpret_cast<const char*>(&value), sizeof value); };
  add(kTriangles);
  const auto add_triangle = [&](std::array<std::pair<uint32_t, uint32_t>, 3> corners) {
    add(std::array<float, 3>{});
    for (const auto& [x, y] : corners) add(std::array{float(x), float(y), float(x * y % 7)});
    add(uint16_t{0});
  };
  for (uint32_t x = 0; x < kSide; ++x)
    for (uint32_t y = 0; y < kSide; ++y) {
      add_triangle({{{x, y}, {x + 1, y}, {x, y + 1}}});
      add_triangle({{{x + 1, y}, {x + 1, y + 1}, {x, y + 1}}});
    }
  const Ref<ModelFile> model = Load(Source::Memory("scan.stl", stl), Everything()).model;
  const std::string path = TemporaryPath(".glb");
  ASSERT_EQ(Write(*model, kGltf, path), WriteStatus::Written);
  EXPECT_LT(std::filesystem::file_size(path), 20 * kTriangles);
  const Ref<ModelFile> again = Load(Source::File(path), Everything()).model;
  const auto& mesh = *As<Tessellation3D>(again->Parts().at(0)->items.at(0)->tessellation());
  const auto normals_of = [](const Tessellation3D& mesh) { return std::set(mesh.normals.begin(), mesh.normals.end()); };
  EXPECT_EQ(normals_of(mesh).size(),
            normals_of(*As<Tessellation3D>(model->Parts().at(0)->items.at(0)->tessellation())).size());
}

}  // namespace
}  // namespace kvn::kernel

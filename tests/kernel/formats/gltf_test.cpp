// What our glTF files hold beyond the format, and that it comes back.
#include "kernel/formats/gltf/gltf.h"

#include <gmock/gmock.h>

#include <cstring>

#include "base/files.h"
#include "kernel/formats/gltf/json_value.h"
#include "kernel/formats/models.h"
#include "kernel/formats/write.h"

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

}  // namespace
}  // namespace kvn::kernel

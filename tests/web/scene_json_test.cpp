// The scene of a model as pages get it beside the model itself.
#include "web/scene_json.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>
#include <set>

#include "kernel/formats/load.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::web {
namespace {

using namespace kernel;
using nlohmann::json;

class SceneJsonTest : public testing::Test {
 protected:
  json Scene() { return json::parse(SceneJson(*model, NodeNames(*model), true)); }

  Ref<ModelFile> model = Load(Source::File(KVN_TEST_MODELS "/pmi.stp"), {}).model;
};

TEST_F(SceneJsonTest, NodesLeadToEachOther) {
  const json scene = Scene(), &nodes = scene["Nodes"];
  std::set<int> reached;
  for (size_t i = 0; i < nodes.size(); ++i) {
    for (int child = nodes[i]["firstChildID"]; child >= 0; child = nodes[child]["nextSiblingID"]) {
      EXPECT_EQ(nodes[child]["parentID"], i);
      EXPECT_TRUE(reached.insert(child).second) << nodes[child]["nodeID"];
    }
  }
  std::set<std::string> names, below;
  for (const json& node : nodes)
    if (node["parentID"] >= 0) below.insert(node["nodeID"]);
  for (const int node : reached) names.insert(nodes[node]["nodeID"]);
  EXPECT_EQ(names, below);
  EXPECT_GT(names.size(), 5u);
}

TEST_F(SceneJsonTest, TellsWhatANodeIs) {
  PartDefinition& part = *model->Parts().at(0);
  RepresentationItem& item = *part.items.at(0);
  item.set_name("a\"b");
  item.AddAttribute("Mass", "3/4 \"");
  item.AddAttribute("Mass").values = {{"kg", RealValue{2.5}}};
  item.AddAttribute("Pair").values = {{"x", 1}, {"y", 2}};
  SetColor(item, {0.25f, 0.5f, 1});
  const json scene = Scene();
  const json& nodes = scene["Nodes"];
  const auto found = std::find_if(nodes.begin(), nodes.end(), [](const json& node) { return node["type"] == "Mesh"; });
  ASSERT_NE(found, nodes.end());
  const json& node = *found;
  const std::string name = node["nodeID"];
  EXPECT_EQ(name.substr(0, 5), "a\\\"b.");
  EXPECT_EQ(name.substr(5), std::to_string(int(node["velocorId"])));
  EXPECT_EQ(node["NodeMetadatas"], json({{"Mass", "3\\/4 \\\""}, {"Mass\\/kg", "2.500000"}, {"Pair", ""}}));
  EXPECT_EQ(scene["MaterialColors"][int(node["colorIndex"])], json({{"red", 0.25}, {"green", 0.5}, {"blue", 1}}));
  EXPECT_LT(node["min_x"], node["max_x"]);
  EXPECT_EQ(node["visibility"], true);
  EXPECT_EQ(node["transform"].size(), 16u);
}

TEST_F(SceneJsonTest, MaterialsNameColorsThatAreThere) {
  SetMaterial(*model->Parts().at(0)->items.at(0), Tables().AddMaterial({.diffuse = Tables().AddColor({1, 0.5f, 0})}));
  const json scene = Scene();
  for (const json& material : scene["Materials"])
    for (const char* color : {"ambientColorIndex", "diffuseColorIndex", "emissiveColorIndex", "specularColorIndex"})
      EXPECT_LT(material[color], scene["MaterialColors"].size()) << color;
}

}  // namespace
}  // namespace kvn::web

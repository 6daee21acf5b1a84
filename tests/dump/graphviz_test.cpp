// The tree of a model as a graph; GraphViz itself says whether it can be drawn.
#include <kvnlibs/dump.h>

#include <filesystem>

#include "base/files.h"
#include "dump/graphviz/model_graph.h"
#include "frame/handles.h"
#include "io/io_test.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::test {
namespace {

using namespace kernel;

constexpr graphviz::GraphOptions kEverything{true, true, true, true, true};

class GraphVizTest : public IoTest {
 protected:
  // Empty when GraphViz had nothing to complain about.
  std::string ComplaintsAbout(const std::string& graph) {
    const std::string dot = Write("graph.dot", graph), svg = Path("graph.svg"), complaints = Path("complaints");
    const int status = std::system(("dot -Tsvg " + dot + " -o " + svg + " 2> " + complaints).c_str());
    return Content(complaints) + (status ? "failed" : "");
  }
};

Ref<ProductOccurrence> Occurrence(const std::string& name,
                                  std::initializer_list<Ref<ProductOccurrence>> children = {}) {
  auto occurrence = Make<ProductOccurrence>();
  occurrence->set_name(name);
  for (const auto& child : children) occurrence->AddChild(child.get());
  return occurrence;
}

TEST_F(GraphVizTest, DrawsEveryModel) {
  for (const char* name : {"assembly.stp", "pmi.stp", "references.stp", "house.ifc", "plan.dxf", "hinge.fbx"}) {
    ModelFile& model = *Find<ModelFile>(Load(kModels + name));
    for (const auto& options : {graphviz::GraphOptions(), kEverything}) {
      const graphviz::Graphs graphs = DrawModel(model, options);
      EXPECT_EQ(ComplaintsAbout(graphs.whole), "") << name;
      for (const auto& [part, text] : graphs.parts) EXPECT_EQ(ComplaintsAbout(text), "") << name << ": " << part;
    }
  }
}

TEST_F(GraphVizTest, NamesAreNeverSyntaxAndNeverChooseAPath) {
  const std::string long_name(3000, 'x');
  const std::string names[] = {"../../up",         "/a\\b",    "say \"so\"\\", "<b>R&D</i>", "&#0;&nope;",
                               "\x01\x1f\t\n\x7f", "\xff\xc0", "\xef\xbf\xbf", "\\N\\G\\",   " ",
                               long_name,          "50% #3?"};
  for (const std::string& name : names) {
    const auto part = Make<PartDefinition>();
    part->items = {Make<PointSet>()};
    part->items[0]->set_name(name);
    const auto definition = Occurrence(name), instance = Occurrence(name);
    definition->part = part;
    definition->EditInformation().file = definition->EditInformation().original_file = name;
    instance->SetPrototype(definition.get());
    Attribute& attribute = instance->AddAttribute(Title(name), name);
    attribute.values.push_back({name, name});
    SetPhysicalMaterial(*instance, {name, 1, PhysicalMaterialValues::None});
    const auto model = Make<ModelFile>();
    model->roots = {Occurrence(name, {instance})};
    const graphviz::Graphs graphs = DrawModel(*model, kEverything);
    EXPECT_EQ(ComplaintsAbout(graphs.whole), "") << name;
    for (const auto& [file, text] : graphs.parts) {
      EXPECT_EQ(ComplaintsAbout(text), "") << name;
      EXPECT_TRUE(WriteFile(Path(file + ".dot"), text)) << file;
      EXPECT_EQ(file.find_first_of("/\\"), std::string::npos) << file;
    }
  }
}

// A part that two occurrences show is drawn with the first; what a markup says of it before must not keep it away.
TEST_F(GraphVizTest, DrawsEachPartOnce) {
  const auto part = Make<PartDefinition>();
  part->set_name("wheel");
  part->items = {Make<PointSet>(), Make<PointSet>()};
  const auto left = Occurrence("left"), right = Occurrence("right");
  left->part = right->part = part;
  left->flags = kernel::ProductInternal;
  const auto reference = Make<EntityReference>();
  ASSERT_TRUE(reference->SetTarget(part.get()));
  const auto model = Make<ModelFile>();
  model->roots = {Occurrence("car", {left, right})};
  model->roots[0]->entity_references = {reference};
  const std::string graph = DrawModel(*model, kEverything).whole;
  const auto count = [&](const std::string& text) {
    size_t count = 0;
    for (size_t at = graph.find(text); at != std::string::npos; at = graph.find(text, at + 1)) ++count;
    return count;
  };
  EXPECT_EQ(count("label = \"2 Rep Items\""), 1u) << graph;
  EXPECT_EQ(count("taillabel=\"part\""), 2u) << graph;
  EXPECT_EQ(count("Entity Ref 0 : Part"), 1u) << graph;
  EXPECT_EQ(count("<TD COLOR=\"red\">"), 1u) << "of what is internal";
}

TEST_F(GraphVizTest, NumbersAreForPeople) {
  const std::pair<double, const char*> cases[] = {{0.5, "0.5"},   {3.14159, "3.14"}, {9.999, "10"},  {10.5, "10.50"},
                                                  {1000, "1000"}, {-0.25, "-0.25"},  {1e-5, "1e-05"}};
  for (const auto& [number, text] : cases) EXPECT_EQ(graphviz::Text(number).str(), text);
  EXPECT_EQ(graphviz::HexColor({0, 0, 0.5f}), "00007f");
}

TEST_F(GraphVizTest, WritesGraphsOfTheirOwnIntoAFolderBesideTheFile) {
  const KVNEntityHandle model = Load(kModels + "assembly.stp");
  const std::string path = Write("kept.dot", "old");
  const auto write = [&](KVNEntityHandle model, const std::string& path, uint8_t sub_graphs) {
    const KVNAsmModelFileExportToGraphVizData data{sizeof data, 0, 0, 0, sub_graphs, 0};
    return api.KVNAsmModelFileExportToGraphVizFile(model, &data, path.c_str());
  };
  EXPECT_EQ(write(nullptr, path, 1), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(write(model, Path("none/a.dot"), 1), KVN_WRITE_INVALID_FILE_NAME);
  EXPECT_EQ(Content(path), "old");
  ASSERT_EQ(write(model, path, 0), KVN_SUCCESS);
  EXPECT_FALSE(std::filesystem::exists(path + "_graph"));
  ASSERT_EQ(write(model, path, 1), KVN_SUCCESS);
  EXPECT_TRUE(Content(path).starts_with("digraph G\n{\nrankdir = LR;\n"));
  EXPECT_NE(Content(path + "_graph/top_1.dot").find("[URL = \"pair_3.svg\"]"), std::string::npos);
  EXPECT_TRUE(std::filesystem::exists(path + "_graph/pair_3.dot"));
  EXPECT_EQ(api.KVNAsmModelFileExportToGraphVizFile(model, nullptr, path.c_str()), KVN_SUCCESS);
}

}  // namespace
}  // namespace kvn::test

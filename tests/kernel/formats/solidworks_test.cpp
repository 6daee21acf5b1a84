// Parts and assemblies of SolidWorks.
#include <filesystem>

#include "frame/handles.h"
#include "host.h"
#include "kernel/formats/described/described.h"
#include "kernel/formats/incremental_load.h"
#include "kernel/formats/made_files.h"
#include "kernel/model/held_components.h"
#include "kernel/model/unloading.h"

namespace kvn::kernel {
namespace {

using SolidWorksTest = MadeFilesTest;

// A small ball and, a bit away, a large one: configurations of the same part.
std::string SolidWorksAssembly() {
  return SolidWorksFile({{"swXmlContents/COMPINSTANCETREE",
                          "<a><swFile id='f' swPath='D:\\Ball.SLDPRT' swDocType='PART'/>"
                          "<swFile id='g' swDocType='ASSEMBLY'/>"
                          "<swModel id='m' swFileRef='f' swConfigurationName='Small'/><swModel id='n' swFileRef='f' "
                          "swConfigurationId='2' swConfigurationName='Large'/><swModel id='o' swFileRef='g'>"
                          "<swReference swName='Ball' swReferenceNumber='1' swID='21' swModelRef='m'/>"
                          "<swReference swName='Ball' swReferenceNumber='2' swID='22' swModelRef='n' "
                          "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/>"
                          "<swReference swName='Ball' swReferenceNumber='3' swModelRef='n' swSuppressed='YES'/>"
                          "</swModel><swConfiguration swID='0' swName='Default' swModelRef='o'/></a>"}});
}

// The mesh of a ball: its poles and their normals.
std::string DrawnBall(float radius) {
  const std::string list = BytesOf(12u, 100u, 2u, 2u);
  return list + BytesOf(0.f, 0.f, radius, 0.f, 0.f, -radius) + list + std::string(24, '\0');
}

TEST_F(SolidWorksTest, Configurations) {
  const std::string part = Write(
      "ball.sldprt", SolidWorksFile({{"swXmlContents/Features",
                                      "<a><swConfiguration swID='0' swName='Small'/>"
                                      "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                                     {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                     {"Contents/Config-2-Partition", SolidWorksBalls({"0.02", "0.03"})},
                                     {"Contents/DisplayLists", DrawnBall(0.02f)}}));
  const LoadedModel open = Read(part);
  EXPECT_EQ(open.status, ReadStatus::SeveralModels);
  EXPECT_THAT(NamesBelow(*open.model->roots.at(0)), testing::ElementsAre("ball", " Small", " Large"));
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r20"));
  options_.entries = {"small"};
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));
  options_.entries = {"Medium"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);

  // Components come in the configuration that the assembly uses.
  options_.entries.clear();
  const LoadedModel assembly = Read(Write("two.sldasm", SolidWorksAssembly()));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));
}

// The third one was hidden.
TEST_F(SolidWorksTest, BodiesAreCalledAsTheirDrawings) {
  const auto name = [](const std::string& text) {
    return BytesOf(1u, 6u, 0u, 1u, 0u) + "\xFF\xFE\xFF" + static_cast<char>(text.size()) + Wide(text);
  };
  const LoadedModel part = Read(
      Write("balls.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01", "0.02", "0.03"})},
                                            {"Contents/DisplayLists", "-" + DrawnBall(0.02f) + name("Large") + "-" +
                                                                          DrawnBall(0.01f) + name("Small")}})));
  EXPECT_THAT(Seen(part), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
  const auto& items = part.model->roots.at(0)->part->items;
  EXPECT_EQ(items.at(0)->name(), "Small");
  EXPECT_EQ(items.at(1)->name(), "Large");
}

TEST_F(SolidWorksTest, Materials) {
  const std::string materials =
      "\xFF\xFE" + Wide(
                       "<a><material name='Mine|Steel'><DENS value='1'/></material><material name='Mine|ABS'>"
                       "<EX value='2e9'/><SIGXT value='3e7'/><DENS value='1020'/></material></a>");
  const LoadedModel part =
      Read(Write("ball.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                                {"swXmlContents/KeyWords", "<Configuration id='0' Material='ABS'/>"},
                                                {"swXmlContents/MATERIALTREE", materials}})));
  const auto* const material =
      Tables().physical_materials.At(part.model->roots.at(0)->part->graphics()->physical_material);
  ASSERT_TRUE(material);
  EXPECT_EQ(material->values,
            (PhysicalMaterialValues{"ABS", 1020, PhysicalMaterialValues::Isotropic, {2e9, 0, 0, 0, 0, 0, 0, 3e7}}));
}

// Components have the properties of their configuration, and of their file what that leaves open.
TEST_F(SolidWorksTest, PropertiesOfComponents) {
  const auto property = [](const std::string& name, const std::string& value) {
    return "<property name='" + name + "'><lpstr>" + value + "</lpstr></property>";
  };
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features", "<a><swConfiguration swID='2' swName='Large'/></a>"},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})},
                        {"docProps/Config-2-Properties.xml", "<a>" + property("Number", "B-2") + "</a>"},
                        {"docProps/custom.xml", "<a>" + property("NUMBER", "B") + property("Vendor", "me") +
                                                    property("Price", " ") + "</a>"}}));
  const LoadedModel assembly = Read(Write(
      "one.sldasm", SolidWorksFile({{"swXmlContents/COMPINSTANCETREE",
                                     "<a><swFile id='f' swPath='D:\\Ball.SLDPRT' swDocType='PART'/><swModel id='o'>"
                                     "<swReference swName='Ball' swReferenceNumber='1' swID='21' swModelRef='m' "
                                     "swFlexible='YES' swExcludeFromBOM='YES'/></swModel>"
                                     "<swModel id='m' swFileRef='f' swConfigurationId='2' swConfigurationName='Large'/>"
                                     "<swConfiguration swID='0' swName='Default' swModelRef='o'/></a>"}})));
  const ProductOccurrence& ball = Child(*assembly.model->roots.at(0), 0);
  std::vector<std::string> told;
  for (const Ref<Attribute>& attribute : ball.InheritedAttributes())
    told.push_back(TextOf(attribute->title) + ": " + std::get<std::string>(attribute->values.at(0).value));
  EXPECT_THAT(told, testing::ElementsAre("Exclude from BOM: Yes", "SW-Configuration Name: Large", "Number: B-2",
                                         "SW-File Name: ball", "Vendor: me"));
  EXPECT_EQ(FlexibleComponents(*assembly.model->roots[0]), Components{&Child(*assembly.model->roots[0], 0)});
  std::filesystem::remove(folder_ + "ball.sldprt");
  EXPECT_EQ(Child(*Read(folder_ + "one.sldasm").model->roots.at(0), 0).InheritedAttributes().size(), 2u)
      << "which configuration of the missing file";
  const auto* const information = ball.information()->Specific<SolidWorksInformation>();
  ASSERT_TRUE(information);
  EXPECT_EQ(information->node, "21");
  EXPECT_EQ(information->configuration, 2);
}

// Parts that no other assembly has: two balls, twice, and one that can't be read.
std::string AssemblyWithPartsWithin() {
  const std::string tree =
      "<a><swFile id='f' swPath='D:\\Ball^all.SLDPRT' swDocType='PART'/><swFile id='g' swPath='D:\\Bad^all.SLDPRT' "
      "swDocType='PART'/><swFile id='h' swPath='D:\\two.SLDASM' swDocType='ASSEMBLY'/>"
      "<swModel id='all'><swReference swName='two' swReferenceNumber='1' swModelRef='two'/>"
      "<swReference swName='two' swReferenceNumber='2' swModelRef='two' swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0 1 0 1'/>"
      "<swReference swName='Bad' swReferenceNumber='1' swModelRef='bad'/></swModel>"
      "<swModel id='two' swFileRef='h'><swReference swName='Ball' swReferenceNumber='1' swModelRef='ball'/>"
      "<swReference swName='Ball' swReferenceNumber='2' swModelRef='ball' "
      "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/></swModel>"
      "<swModel id='ball' swFileRef='f'/><swModel id='bad' swFileRef='g'/>"
      "<swConfiguration swID='0' swName='Default' swModelRef='all'/></a>";
  return SolidWorksFile(
      {{"swXmlContents/COMPINSTANCETREE", tree},
       {"VirtualComp/Ball", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})}})},
       {"VirtualComp/Bad", "no file"}});
}
const auto kAllBalls = testing::ElementsAre("0 0 0 r10", "100 0 0 r10", "0 1000 0 r10", "100 1000 0 r10");

TEST_F(SolidWorksTest, FilesWithinAssemblies) {
  const LoadedModel assembly = Read(Write("all.sldasm", AssemblyWithPartsWithin()));
  EXPECT_EQ(assembly.status, ReadStatus::MissingComponents);
  EXPECT_THAT(Seen(assembly), kAllBalls);
  const ProductOccurrence& root = *assembly.model->roots.at(0);
  EXPECT_THAT(NamesBelow(root), testing::ElementsAre("all", " two-1", "  Ball-1", "  Ball-2", " two-2", "  Ball-1",
                                                     "  Ball-2", " Bad-1"));
  EXPECT_EQ(Child(root, 0).information()->original_file, "D:\\two.SLDASM");
  EXPECT_EQ(Child(root, 2).MissingFile(), "D:\\Bad^all.SLDPRT");
}

// One by one, as hosts look at them. They share what they show.
TEST_F(SolidWorksTest, FilesWithinAssembliesComeAndGo) {
  const std::string path = Write("all.sldasm", AssemblyWithPartsWithin());
  const LoadedModel loaded = LoadTree(Source::File(path), options_);
  EXPECT_THAT(Seen(loaded), testing::IsEmpty());
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  std::vector<ProductOccurrence*> balls;
  for (const int assembly : {0, 1})
    for (const int ball : {0, 1}) balls.push_back(&Child(Child(root, assembly), ball));
  for (int i = 0; i < 2; ++i) {
    for (ProductOccurrence* const ball : balls)
      EXPECT_EQ(LoadContent(Source::File(path), options_, *loaded.model, {{ball}}), ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), kAllBalls);
    EXPECT_EQ(loaded.model->Parts().size(), 1u);
    DropContent(*loaded.model, balls);
    EXPECT_EQ(loaded.model->Parts().size(), 0u);
  }
}

// Files have streams that belong to no configuration, and configurations without any.
TEST_F(SolidWorksTest, OnlyStoredConfigurationsCount) {
  const std::string description =
      "<a><swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/>"
      "<swConfiguration swID='3' swName='Small'/></a>";
  const std::string part =
      Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                           {"Contents/Config-0-Partition", "nothing"},
                                           {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  for (const bool all : {false, true}) {
    options_.all_entries = all;
    const LoadedModel loaded = Read(part);
    EXPECT_EQ(loaded.status, ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r20"));
  }
  options_ = {};
  options_.entries = {"Small"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);
  options_.entries.clear();
  EXPECT_THAT(Seen(Read(Write("two.sldasm", SolidWorksAssembly()))), testing::ElementsAre("0 0 0 r20", "100 0 0 r20"))
      << "better than nothing";

  Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                       {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})},
                                       {"Contents/Config-3-Partition", "damaged"}}));
  options_.all_entries = true;
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r20"));
}

// Hosts take parts out of their model, and ask for them again.
TEST_F(SolidWorksTest, PartsComeAndGo) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  const std::string path = Write("two.sldasm", SolidWorksAssembly());
  const LoadedModel loaded = Read(path);
  ProductOccurrence* const large = loaded.model->roots[0]->children()[1].get();
  const Weak<ProductOccurrence> content = large->external_data();
  EXPECT_EQ(test::api.KVNAsmProductOccurrenceUnload(HandleOf(large)), KVN_SUCCESS);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10"));
  EXPECT_EQ(content.get(), nullptr);
  EXPECT_EQ(large->name(), "Ball-2");
  EXPECT_EQ(LoadContent(Source::File(path), options_, *loaded.model, {{large}}), ReadStatus::Read);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));

  // A configuration that nobody had asked for.
  const std::string part = folder_ + "ball.sldprt";
  const LoadedModel open = Read(part);
  EXPECT_EQ(LoadContent(Source::File(part), options_, *open.model, {{open.model->roots[0]->children()[0].get()}}),
            ReadStatus::Read);
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
}

TEST_F(SolidWorksTest, DescriptionsInXmlBringAllOfAnAssembly) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  const KVNAsmModelFileExportToXMLData all{sizeof all, 1, 1, 1, 1};
  for (const std::string& file : {Write("two.sldasm", SolidWorksAssembly()), folder_ + "ball.sldprt"}) {
    const LoadedModel loaded = Read(file);
    const std::string xml = folder_ + "model.xml";
    EXPECT_EQ(test::api.KVNAsmModelFileExportToXMLFile(HandleOf(loaded.model.get()), &all, xml.c_str(), 0, 0, 0),
              KVN_SUCCESS);
    EXPECT_EQ(Seen(LoadDescribedAssembly(Source::File(xml), options_)), Seen(loaded)) << file;
  }
}

}  // namespace
}  // namespace kvn::kernel

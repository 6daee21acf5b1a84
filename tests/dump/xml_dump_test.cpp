// Models as XML text.
#include <kvnlibs/dump.h>

#include <regex>

#include "dump/xml/model_dump.h"
#include "io/io_test.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::test {
namespace {

using namespace kernel;

class XmlDumpTest : public IoTest {
 protected:
  // Without addresses, which are others each time.
  static std::string Comparable(const std::string& xml) {
    return std::regex_replace(xml, std::regex(" pointer=\"[0-9A-F]{16}\""), "");
  }
  std::string Dump(ModelFile& model, const xml::DumpOptions& options) {
    const std::string path = Path("dump.xml");
    OutputFile file(path);
    TextOutput output(file);
    XmlWriter xml(output, "\t");
    WriteModel(model, options, xml);
    output.Flush();
    file.Commit();
    return Comparable(Content(path));
  }
  static std::string IdsIn(const std::string& xml) {
    std::string ids;
    const std::regex id(" Id=\"(\\d+)\"");
    for (std::sregex_iterator match(xml.begin(), xml.end(), id), end; match != end; ++match) ids += match->str(1) + ' ';
    return ids;
  }
};

template <class T>
Ref<T> Named(const char* name) {
  auto entity = Make<T>();
  entity->set_name(name);
  return entity;
}

TEST_F(XmlDumpTest, ShowsWhatAnOccurrenceIs) {
  const auto root = Named<ProductOccurrence>("a<b> & \"c\"\n");
  root->location.Reset(Make<CartesianTransformation>(Frame{{{10, 0, 0.1}}, {2, 2, -2}}).get());
  Attribute& attribute = root->AddAttribute(Title("Cost"));
  attribute.values = {{uint32_t{7}, int32_t{-3}}, {"", RealValue{0.5}}, {"", TimeValue{60}}, {"unit", "€"}, {"?", {}}};
  SetColor(*root, {0.2f, 1, 0}, 0.5f);
  PhysicalMaterialValues carbon{"carbon", 1.5, PhysicalMaterialValues::Fiber};
  for (size_t i = 0; i < 13; ++i) carbon.constants[i] = static_cast<double>(i);
  SetPhysicalMaterial(*root, carbon);
  InventorInformation inventor{2, {1, 0xabcde, 3, 4}, 5, {4, 9}, {}, false};
  root->EditInformation().specific = std::make_shared<ModellerInformation>(inventor);
  const auto model = Make<ModelFile>();
  model->roots = {root};
  EXPECT_EQ(Dump(*model, {true, true, true, true}), R"(<!--Version 24.0-->
<Root>
	<GlobalData>
		<ColorTable size="3" data="0.200000002980232 1. 0." />
		<Style ColorIndex="0" Transparency="128" Width="0" />
	</GlobalData>
	<ModelFile ModellerType="0" Unit="1" UnitFromCAD="0" VM="24" Vm="0">
		<ProductOccurrence Id="1" Name="a&lt;b> &amp; &quot;c&quot;&#10;" Layer="65535" Style="0" Behaviour="1" ModellerType="0" ProductLoadStatus="4" ProductFlag="0" Unit="1" DensityVolumeUnit="1" DensityMassUnit="1" UnitFromCAD="0" RGB="0.2 1 0" Transparency="true">
			<ProductInformationInv Type="ipt" CLSID="0001 abcde 0003 0004" NodeID="5" OccurrenceIDs="4 9" IsSubstituted="0" />
			<Transformation RelativeTransfo="2 0 0 0 0 2 0 0 0 0 -2 0 10 0 0.1000000000000000056 1" />
			<UserData Title="Cost">
				<UserValue Title="7" Type="Int" Value="-3" />
				<UserValue Type="Real" Value="0.5" />
				<UserValue Type="Time" Value="60" />
				<UserValue Title="unit" Type="String" Value="€" />
				<UserValue Title="?" />
			</UserData>
			<KVNMiscMaterialPropertiesData m_dDensity="1.5" m_pcMaterialName="carbon">
				<KVNMiscMaterialFiberData m_dYoungModulus_X="0" m_dYoungModulus_Y="1" m_dPoissonRatio_XY="2" m_dShearModulus_XY="3" m_dShearModulus_YZ="4" m_dThermalExpansion_X="5" m_dThermalExpansion_Y="6" m_dCompressiveStressLimit_X="8" m_dCompressiveStressLimit_Y="10" m_dTensileStressLimit_X="7" m_dTensileStressLimit_Y="9" m_dShearStressLimit_XY="11" m_dShearStressLimit_YZ="12" />
			</KVNMiscMaterialPropertiesData>
		</ProductOccurrence>
	</ModelFile>
</Root>
)");
}

// Two instances of an assembly with a child that has a part of its own, and items within a set.
TEST_F(XmlDumpTest, WritesEachOccurrenceOnceAndBehindWhatItRefersTo) {
  const auto set = Named<ItemSet>("set"), inner = Named<ItemSet>("inner");
  ASSERT_TRUE(set->Add(inner.get()));
  const auto part = Named<PartDefinition>("part");
  part->items = {set};
  const auto root = Named<ProductOccurrence>("root"), definition = Named<ProductOccurrence>("definition"),
             child = Named<ProductOccurrence>("child");
  child->part = part;
  definition->AddChild(child.get());
  for (const char* name : {"first", "second"}) {
    const auto instance = Named<ProductOccurrence>(name);
    instance->SetPrototype(definition.get());
    root->AddChild(instance.get());
  }
  const auto model = Make<ModelFile>();
  model->roots = {root};
  const std::string xml = Dump(*model, {});
  EXPECT_EQ(IdsIn(xml), "4 3 2 5 1 ");
  EXPECT_NE(xml.find(R"(Id="5" InstanceRef="3" Name="second" Children="4")"), std::string::npos) << xml;
  const size_t again = xml.find("<PartDefinition", xml.find("Name=\"second\""));
  EXPECT_LT(again, xml.find("Name=\"root\"")) << "the part as the second instance shows it";
  EXPECT_LT(xml.find("<RepItemID Name=\"inner\""), xml.find("<RepItemID Name=\"set\""));
}

TEST_F(XmlDumpTest, HandsOutTheNumbersOfOccurrences) {
  const KVNEntityHandle model = Load(kModels + "assembly.stp");
  KVNAsmModelFileExportToXMLData data{sizeof data, 0, 0, 0, 0};
  const std::string path = Path("assembly.xml");
  uint32_t count = 0, *ids = nullptr;
  KVNEntityHandle* occurrences = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileExportToXMLFile(model, &data, path.c_str(), &count, &ids, &occurrences), KVN_SUCCESS);
  ASSERT_EQ(count, 12u);
  const std::string xml = Content(path);
  for (uint32_t i = 0; i < count; ++i) {
    char start[64];
    std::snprintf(start, sizeof start, "pointer=\"%016zX\" Id=\"%u\"", reinterpret_cast<size_t>(occurrences[i]),
                  ids[i]);
    EXPECT_NE(xml.find(start), std::string::npos) << start;
  }
  EXPECT_TRUE(std::is_sorted(occurrences, occurrences + count));
  void (*release)(void*);
  api.KVNDllGetMemoryFunctions(nullptr, &release);
  release(ids);
  release(occurrences);
}

TEST_F(XmlDumpTest, RefusesWhatItCannotWrite) {
  const KVNEntityHandle model = Load(kModels + "part_box.stp");
  KVNAsmModelFileExportToXMLData data{};
  const std::string path = Write("kept.xml", "old");
  const auto dump = [&](KVNEntityHandle model, const KVNAsmModelFileExportToXMLData* data, const char* file) {
    return api.KVNAsmModelFileExportToXMLFile(model, data, file, nullptr, nullptr, nullptr);
  };
  EXPECT_EQ(dump(nullptr, &data, path.c_str()), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(dump(model, nullptr, path.c_str()), KVN_INVALID_DATA_STRUCT_NULL);
  data.m_usDataSize = 7;
  EXPECT_EQ(dump(model, &data, path.c_str()), KVN_INVALID_DATA_STRUCT_SIZE);
  data.m_usDataSize = 0;
  EXPECT_EQ(dump(model, &data, nullptr), KVN_ERROR);
  EXPECT_EQ(dump(model, &data, Path("none/a.xml").c_str()), KVN_WRITE_INVALID_FILE_NAME);
  EXPECT_EQ(Content(path), "old");
  EXPECT_EQ(dump(model, &data, path.c_str()), KVN_SUCCESS);
  EXPECT_TRUE(Content(path).starts_with("<!--Version 24.0-->\n<Root>\n\t<ModelFile "));
}

}  // namespace
}  // namespace kvn::test

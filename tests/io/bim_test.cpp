// Building information as hosts read it.
#include "io_test.h"

namespace kvn::test {
namespace {

class BimTest : public IoTest {
 protected:
  template <class D>
  D GetFrom(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
    D data = Prepared<D>();
    EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
    return data;
  }
};

TEST_F(BimTest, RelationshipsNameTheirObjects) {
  KVNEntityHandle file;
  auto parameters = KVNReadEverything();
  parameters.m_sSpecifics.m_sIFC.m_bReadRelationships = 1;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile((kModels + "house.ifc").c_str(), &parameters, &file), KVN_SUCCESS);
  auto model = GetFrom(api.KVNAsmModelFileGet, file);
  auto bim = GetFrom(api.KVNBIMDataGet, model.m_pBIMData);
  ASSERT_EQ(bim.m_uiRelationshipsSize, 5u);
  const KVNEntityHandle voids = bim.m_ppRelationships[3];
  KVNEntityType type;
  EXPECT_EQ(api.KVNEntityGetType(voids, &type), KVN_SUCCESS);
  EXPECT_EQ(type, kKVNTypeBIMRelVoidsElement);

  auto relation = GetFrom(api.KVNBIMRelVoidsElementGet, voids);
  ASSERT_EQ(relation.m_uiRelatedObjectsSize, 1u);
  auto wall = GetFrom(api.KVNBIMRootGet, relation.m_pRelatingObject);
  EXPECT_STREQ(wall.m_pcGlobalId, "wall0000000000000000001");
  EXPECT_STREQ(wall.m_pcName, "North 'wall'");
  EXPECT_STREQ(wall.m_pcDescription, "Carries the roof");
  EXPECT_STREQ(wall.m_pcTypeName, "IfcWall");
  EXPECT_TRUE(IsAlive(wall.m_pEntity));
  auto other = GetFrom(api.KVNBIMRelAggregatesGet, voids);
  EXPECT_EQ(other.m_pRelatingObject, nullptr) << "of another kind";
  api.KVNBIMRootGet(nullptr, &wall);
  EXPECT_EQ(api.KVNBIMRootGet(file, &wall), KVN_INVALID_ENTITY_TYPE);

  const std::string xml = Path("house.xml");
  EXPECT_EQ(api.KVNAsmModelFileExportToIfcXMLFile(file, xml.c_str()), KVN_SUCCESS);
  EXPECT_TRUE(Content(xml).starts_with(R"(<ifcXML>
    <Objects>
        <IfcProject id="1" GlobalId="project0000000000000001" Name="House" LongName="A small house" Phase="Design" />
        <IfcBuilding id="3" GlobalId="building000000000000001" Name="Gebäude §" />
)")) << Content(xml);
  EXPECT_NE(Content(xml).find(R"(
        <IfcRelVoidsElement id="14" GlobalId="rel00000000000000000004">
            <RelatingObject>
                <IfcWall ref="7" />
            </RelatingObject>
            <RelatedObjects>
                <IfcOpeningElement ref="15" />
            </RelatedObjects>
        </IfcRelVoidsElement>
)"),
            std::string::npos)
      << Content(xml);
  EXPECT_EQ(api.KVNAsmModelFileExportToIfcXMLFile(Load(kModels + "crate.obj"), xml.c_str()), -3001001);

  api.KVNBIMRootGet(nullptr, &wall);
  api.KVNBIMRelVoidsElementGet(nullptr, &relation);
  api.KVNBIMDataGet(nullptr, &bim);
  api.KVNAsmModelFileGet(nullptr, &model);
  api.KVNAsmModelFileDelete(file);
}

}  // namespace
}  // namespace kvn::test

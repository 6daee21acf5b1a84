// What hosts learn of the nodes of a model: bills of materials and attributes.
#include <gmock/gmock.h>

#include "host.h"

namespace kvn::test {
namespace {

class NodeInfoTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    const KVNRWParamsLoadData everything = KVNReadEverything();
    ASSERT_EQ(kvn.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/assembly.stp", &everything, &model), KVN_SUCCESS);
    const auto options = Prepared<KVNRWParamsExportPrcData>();
    ASSERT_EQ(kvn.KVNAsmModelFileExportToPrcForHelper(model, &options, &helper), KVN_SUCCESS);
  }
  void TearDown() override {
    kvn.KVNRWParamsPrcWriteHelperFree(helper);
    kvn.KVNAsmModelFileDelete(model);
    HostTest::TearDown();
  }

  KVNEntityHandle model = nullptr;
  KVNRWParamsPrcWriteHelper* helper = nullptr;
};

TEST_F(NodeInfoTest, BillsOfMaterialsHaveARowAndItsNodesEach) {
  uint32_t count = 9;
  KVNPDFBOMInfoElementInfo* rows = nullptr;
  KVNPDFBOMInfoNodesReferences* nodes = nullptr;
  std::vector<std::string> texts;
  const auto list = [&](uint8_t mode) {
    texts.clear();
    EXPECT_EQ(kvn.KVNPDFGetBOMInfo(model, helper, mode, &count, &rows, &nodes), KVN_SUCCESS);
    for (uint32_t i = 0; i < count; ++i) {
      texts.push_back(std::to_string(rows[i].m_iLevel) + " " + rows[i].m_pcName + ":");
      for (uint32_t j = 0; j < nodes[i].m_uiNbNodeNames; ++j) texts.back().append(" ") += nodes[i].m_ppcNodeNames[j];
    }
    return texts;
  };
  EXPECT_THAT(list(kKVNPDFBOMParts), testing::ElementsAre("-1 first: first.3 first.10 blue box.16 hidden box.19",
                                                          "-1 second: second.6 second.13"));
  EXPECT_EQ(kvn.KVNPDFFreeBOMInfo(count, rows, nodes), KVN_SUCCESS);
  EXPECT_THAT(list(kKVNPDFBOMAssembly),
              testing::ElementsAre("1 near: near.2 far.9", "2 first: first.3", "2 second: second.6",
                                   "1 blue box: blue box.16 hidden box.19"));
  EXPECT_EQ(kvn.KVNPDFFreeBOMInfoElementInfo(count, rows), KVN_SUCCESS);
  EXPECT_EQ(kvn.KVNPDFFreeBOMInfoNodesReferences(count, nodes), KVN_SUCCESS);
  EXPECT_THAT(list(2), testing::IsEmpty());
  EXPECT_EQ(kvn.KVNPDFGetBOMInfo(nullptr, helper, 0, &count, &rows, &nodes), KVN_INVALID_ENTITY_NULL);
}

TEST_F(NodeInfoTest, AttributesComeWithTheirNodes) {
  KVNPDFModelFileAttributesInfo *first = nullptr, *second = nullptr, *with_markups = nullptr;
  ASSERT_EQ(kvn.KVNPDFGetModelFileAttributesInfo(model, helper, nullptr, &first, &second), KVN_SUCCESS);
  ASSERT_EQ(kvn.KVNPDFGetModelFilePMIAttributesInfo(model, helper, nullptr, &with_markups), KVN_SUCCESS);
  EXPECT_NE(first, second);
  EXPECT_EQ(first->m_uiElementsSize, second->m_uiElementsSize);
  ASSERT_GT(first->m_uiElementsSize, 3u);
  EXPECT_EQ(first->m_pRoot, first->m_ppElements[0]);
  EXPECT_EQ(first->m_pRoot->m_bIsRoot, 1);
  uint32_t computed = 0;
  for (uint32_t i = 0; i < first->m_uiElementsSize; ++i) {
    const KVNPDFNodeAttributesInfo& element = *first->m_ppElements[i];
    EXPECT_STREQ(element.m_pcNodeName, first->m_ppcNodeNames[i]);
    for (uint32_t j = 0; j < element.m_uiAttributesSize; ++j) computed += !element.m_ppAttributes[j]->m_bFromModel;
  }
  EXPECT_GT(computed, 0u);
  for (auto* info : {first, second, with_markups}) EXPECT_EQ(kvn.KVNPDFFreeModelFileAttributesInfo(info), KVN_SUCCESS);
  EXPECT_EQ(kvn.KVNPDFFreeModelFileAttributesInfo(nullptr), KVN_SUCCESS);
}

}  // namespace
}  // namespace kvn::test

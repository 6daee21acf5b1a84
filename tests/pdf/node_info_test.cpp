// What hosts learn of the nodes of a model: bills of materials and attributes.
#include <gmock/gmock.h>

#include "host.h"

namespace kvn::test {
namespace {

// Each test gets the assembly loaded and exported to PRC anew. The calls that list nodes take the
// model together with the helper this export fills.
class NodeInfoTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    const KVNRWParamsLoadData everything = KVNReadEverything();
    ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/assembly.stp", &everything, &model), KVN_SUCCESS);
    const auto options = Prepared<KVNRWParamsExportPrcData>();
    ASSERT_EQ(api.KVNAsmModelFileExportToPrcForHelper(model, &options, &helper), KVN_SUCCESS);
  }
  // GoogleTest runs this even when an assertion ended SetUp early, so helper and model may still
  // be null here.
  void TearDown() override {
    api.KVNRWParamsPrcWriteHelperFree(helper);
    api.KVNAsmModelFileDelete(model);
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
  // rows[i] and nodes[i] describe the same row and share count. A row of level -1 named first with
  // two nodes becomes "-1 first: first.3 first.10". The arrays stay allocated, so the test frees
  // them between calls.
  const auto list = [&](uint8_t mode) {
    texts.clear();
    EXPECT_EQ(api.KVNPDFGetBOMInfo(model, helper, mode, &count, &rows, &nodes), KVN_SUCCESS);
    for (uint32_t i = 0; i < count; ++i) {
      texts.push_back(std::to_string(rows[i].m_iLevel) + " " + rows[i].m_pcName + ":");
      for (uint32_t j = 0; j < nodes[i].m_uiNbNodeNames; ++j) texts.back().append(" ") += nodes[i].m_ppcNodeNames[j];
    }
    return texts;
  };
  EXPECT_THAT(list(kKVNPDFBOMParts), testing::ElementsAre("-1 first: first.3 first.10 blue box.16 hidden box.19",
                                                          "-1 second: second.6 second.13"));
  EXPECT_EQ(api.KVNPDFFreeBOMInfo(count, rows, nodes), KVN_SUCCESS);
  // near.2 and far.9 share one row, and the rows of level 2 name only first.3 and second.6, not
  // the first.10 and second.13 of the parts list.
  EXPECT_THAT(list(kKVNPDFBOMAssembly),
              testing::ElementsAre("1 near: near.2 far.9", "2 first: first.3", "2 second: second.6",
                                   "1 blue box: blue box.16 hidden box.19"));
  // The arrays can also be freed one by one. Both calls need the count that came with them, so
  // they must run before the next list changes it.
  EXPECT_EQ(api.KVNPDFFreeBOMInfoElementInfo(count, rows), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFFreeBOMInfoNodesReferences(count, nodes), KVN_SUCCESS);
  // count still holds 4 and the arrays are freed, so the call itself must set count to 0;
  // otherwise the loop would read freed rows.
  EXPECT_THAT(list(2), testing::IsEmpty());
  EXPECT_EQ(api.KVNPDFGetBOMInfo(nullptr, helper, 0, &count, &rows, &nodes), KVN_INVALID_ENTITY_NULL);
}

TEST_F(NodeInfoTest, AttributesComeWithTheirNodes) {
  KVNPDFModelFileAttributesInfo *first = nullptr, *second = nullptr, *with_markups = nullptr;
  ASSERT_EQ(api.KVNPDFGetModelFileAttributesInfo(model, helper, nullptr, &first, &second), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFGetModelFilePMIAttributesInfo(model, helper, nullptr, &with_markups), KVN_SUCCESS);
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
  for (auto* info : {first, second, with_markups}) EXPECT_EQ(api.KVNPDFFreeModelFileAttributesInfo(info), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFFreeModelFileAttributesInfo(nullptr), KVN_SUCCESS);
}

TEST_F(NodeInfoTest, NodesKnowTheirOccurrences) {
  KVNPDFModelFileNodes* nodes = nullptr;
  ASSERT_EQ(api.KVNPDFGetModelFileNodes(model, helper, &nodes), KVN_SUCCESS);
  uint32_t items = 0;
  for (uint32_t i = 0; i < nodes->m_uiNodesSize; ++i) {
    const KVNPDFModelFileNode& node = *nodes->m_ppNodes[i];
    // Both sides are truth values: an item must have a parent, and a node of another kind must
    // have a negative index.
    EXPECT_EQ(node.m_iParentIndex >= 0, node.m_uiKind == kKVNPDFNodeItem);
    if (node.m_uiKind != kKVNPDFNodeItem) continue;
    ++items;
    char* name = nullptr;
    // m_iParentIndex points into the same array. The lookup takes the parent as well, as one
    // entity may occur under several parents.
    const KVNEntityHandle occurrence = nodes->m_ppNodes[node.m_iParentIndex]->m_pEntity;
    ASSERT_EQ(api.KVNEntityGetPrcIdFromWrite(node.m_pEntity, occurrence, helper, &name), KVN_SUCCESS);
    EXPECT_STREQ(name, node.m_pcNodeName);
    EXPECT_EQ(api.KVNEntityGetPrcIdFromWrite(nullptr, nullptr, helper, &name), KVN_SUCCESS);
  }
  EXPECT_GT(items, 3u);
  // With null handles the call succeeds while nodes holds a list, and sets it to null. The same
  // call again, with nothing held, reports an error.
  EXPECT_EQ(api.KVNPDFGetModelFileNodes(nullptr, nullptr, &nodes), KVN_SUCCESS);
  EXPECT_EQ(nodes, nullptr);
  EXPECT_EQ(api.KVNPDFGetModelFileNodes(nullptr, nullptr, &nodes), KVN_INVALID_ENTITY_NULL);
}

TEST_F(NodeInfoTest, IdentifiersLeadToNodesAndBack) {
  KVNPDFModelFileNodesData* nodes = nullptr;
  ASSERT_EQ(api.KVNPDFGetModelFileNodesFromWrite(model, helper, &nodes), KVN_SUCCESS);
  KVNPrcIdMap map = nullptr;
  ASSERT_EQ(api.KVNPrcIdMapCreate(model, &map), KVN_SUCCESS);
  ASSERT_GT(nodes->m_uiNodesSize, 9u);
  // Node 0 is skipped because the loop uses m_iParentIndex unchecked, so each node it visits needs
  // a parent.
  for (uint32_t i = 1; i < nodes->m_uiNodesSize; ++i) {
    const KVNPDFModelFileNodeData& node = *nodes->m_ppNodes[i];
    KVNEntityHandle entity = nullptr, father = nullptr;
    EXPECT_EQ(api.KVNPrcIdMapFindEntity(map, node.m_pcName, &entity, &father), KVN_SUCCESS);
    EXPECT_EQ(entity, node.m_pEntity);
    EXPECT_EQ(father, nodes->m_ppNodes[node.m_iParentIndex]->m_pEntity);
    const char* id = nullptr;
    EXPECT_EQ(api.KVNPrcIdMapFindId(map, entity, father, &id), KVN_SUCCESS);
    EXPECT_STREQ(id, node.m_pcName);
  }
  EXPECT_EQ(api.KVNPDFFreeModelFileNodes(nodes), KVN_SUCCESS);

  // The known start value shows that an unknown name is no error and leaves the output as it was.
  KVNEntityHandle untouched = model;
  EXPECT_EQ(api.KVNPrcIdMapFindEntity(map, "nobody.1", &untouched, nullptr), KVN_SUCCESS);
  EXPECT_EQ(untouched, model);
  // A lone 0xFF byte is not valid UTF-8, which counts as an error rather than as an unknown name.
  EXPECT_EQ(api.KVNPrcIdMapFindEntity(map, "\xff", &untouched, nullptr), KVN_ERROR);
  // Unlike the search by name, a search that finds no identifier writes null, which the non-null
  // start value reveals.
  const char* none = "";
  EXPECT_EQ(api.KVNPrcIdMapFindId(map, model, nullptr, &none), KVN_SUCCESS);
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(api.KVNPrcIdMapFindId(model, model, nullptr, &none), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNPrcIdMapCreate(nullptr, &map), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPrcIdMapFindId(map, model, nullptr, &none), KVN_INVALID_ENTITY_TYPE);
}

}  // namespace
}  // namespace kvn::test

// Widgets of a document work together in a viewer.
#include <gmock/gmock.h>

#include "pdf_test.h"
#include "pdflib/action.h"
#include "viewer.h"

namespace kvn::test {
namespace {

using testing::HasSubstr;
using testing::Not;

class DataModelTest : public PdfTest {
 protected:
  void SetUp() override {
    PdfTest::SetUp();
    page = AddPage();
    parts = Table(3, {"Bolt \"M8\"", "bolt.1", "steel",  //
                      "Nut", "nut.2", "brass",           //
                      "Washer\\", "washer.3", "two\nlines"});
  }

  KVNPDFDataTable Table(int columns, std::vector<const char*> texts, bool has_objects = false) {
    auto data = Prepared<KVNPDFDataTableData>();
    data.m_iNbColumns = columns;
    data.m_iNbRows = static_cast<int>(texts.size()) / columns;
    data.m_ppcTexts = const_cast<char**>(texts.data());
    KVNPDFDataTable table = nullptr;
    const auto create = has_objects ? kvn.KVNPDFObjectDataTableCreate : kvn.KVNPDFDataTableCreate;
    EXPECT_EQ(create(document, &data, &table), KVN_SUCCESS);
    return table;
  }
  template <class D>
  KVNPDFField Add(const char* name, KVNResultCode (*create)(KVNPDFDocument, const D*, KVNPDFField*)) {
    D data = Prepared<D>();
    data.m_pcName = name;
    data.m_iFontSize = 12;
    KVNPDFField field = nullptr;
    EXPECT_EQ(create(document, &data, &field), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 50, 50, 250, 75};
    EXPECT_EQ(kvn.KVNPDFPageInsertListBox(page, field, &rectangle), KVN_SUCCESS);
    return field;
  }
  KVNPDFField AddList(const char* name, KVNPDFDataTable table, uint32_t column = 0) {
    const KVNPDFField list = Add(name, kvn.KVNPDFListBoxCreate);
    EXPECT_EQ(kvn.KVNPDFListBoxBindToTable(list, table, column), KVN_SUCCESS);
    return list;
  }
  KVNPDFField AddText(const char* name, KVNPDFDataTable table, uint32_t column) {
    const KVNPDFField text = Add(name, kvn.KVNPDFTextFieldCreate);
    EXPECT_EQ(kvn.KVNPDFTextFieldBindToTable(text, table, column), KVN_SUCCESS);
    React(nullptr, text, kKVNPDFBehaviourFilter);
    return text;
  }
  void React(KVNPDFWidget source, KVNPDFWidget target, uint32_t behaviour) {
    EXPECT_EQ(kvn.KVNPDFWidgetSetTargetBehaviour(source, target, behaviour), KVN_SUCCESS);
  }
  std::string Run(const std::string& steps) { return RunInViewer(Saved(), steps, {"bolt.1", "nut.2", "washer.3"}); }

  KVNPDFPage page = nullptr;
  KVNPDFDataTable parts = nullptr;
};

TEST_F(DataModelTest, RowsAndNodesChooseEachOther) {
  const KVNPDF3DAnnot scene = AddScene(page, "Say \"A\"");
  KVNPDFWidget nodes, same;
  ASSERT_EQ(kvn.KVNPDF3DAnnotGet3DNodeScene(scene, &nodes), KVN_SUCCESS);
  ASSERT_EQ(kvn.KVNPDF3DAnnotGet3DNodeScene(scene, &same), KVN_SUCCESS);
  EXPECT_EQ(nodes, same);
  ASSERT_EQ(kvn.KVNPDF3DNodeSceneBindToTable(nodes, parts, 1), KVN_SUCCESS);
  const KVNPDFField list = AddList("List", parts);
  AddText("Material", parts, 2);
  React(list, nodes, kKVNPDFBehaviourSelect);
  React(nodes, list, kKVNPDFBehaviourSelect);

  EXPECT_EQ(Run(R"js(
function show() {
  var scene = getAnnots3D(0)[0].context3D, node = scene ? scene.scene.selectedNode : null;
  print(getField("List").currentValueIndices, getField("Material").value, node ? node.name : "");
}
print(getField("List").items);
show();
choose("List", 2); // the scene isn't there yet
getAnnots3D(0)[0].activated = true;
show();
choose("List", 1);
show();
var scene = getAnnots3D(0)[0].context3D;
scene.select("bolt.1");
show();
scene.doubleClick();
show();
print(dirty);
)js"),
            "[[\"Bolt \\\"M8\\\"\",\"0\"],[\"Nut\",\"1\"],[\"Washer\\\\\",\"2\"]]\n"
            "-1 \"\" \"\"\n"
            "2 \"two\\nlines\" \"washer.3\"\n"
            "1 \"brass\" \"nut.2\"\n"
            "0 \"steel\" \"bolt.1\"\n"
            "-1 \"\" \"bolt.1\"\n"
            "false\n");
}

}  // namespace
}  // namespace kvn::test

// Widgets of a document work together in a viewer.
#include <gmock/gmock.h>

#include <cstdlib>

#include "pdf_test.h"
#include "viewer.h"

namespace kvn::test {
namespace {

// Binds widgets to tables, saves the document, runs script steps in a viewer and compares what
// they log. Widgets share state through their table: a choice in one sets the current row, and the
// targets linked by React follow it. SetUp gives each test a page and the parts table, on which
// the Add helpers build. Run saves first, so whatever a test wants to see must be bound before it.
class DataModelTest : public PdfTest {
 protected:
  void SetUp() override {
    PdfTest::SetUp();
    page = AddPage();
    // Cells are counted row by row, so cell 8 is row 2, column 2. The quotes, the backslash and
    // the line break are there because these texts end up in script strings and must come out
    // unchanged.
    parts = AddTable(3, {"Bolt \"M8\"", "bolt.1", "steel",  //
                         "Nut", "nut.2", "brass",           //
                         "Washer\\", "washer.3", "two\nlines"});
  }

  // D is deduced from the signature of create, so passing KVNPDFListBoxCreate picks the matching
  // data struct without naming it.
  template <class D>
  KVNPDFField Add(const char* name, KVNResultCode (*create)(KVNPDFDocument, const D*, KVNPDFField*)) {
    D data = Prepared<D>();
    data.m_pcName = name;
    data.m_iFontSize = 12;
    KVNPDFField field = nullptr;
    EXPECT_EQ(create(document, &data, &field), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 50, 50, 250, 75};
    // This one insert call serves every kind of field made here. They share a rectangle, which
    // works because the steps address fields by name, not by place.
    EXPECT_EQ(api.KVNPDFPageInsertListBox(page, field, &rectangle), KVN_SUCCESS);
    return field;
  }
  KVNPDFField AddList(const char* name, KVNPDFDataTable table, uint32_t column = 0) {
    const KVNPDFField list = Add(name, api.KVNPDFListBoxCreate);
    EXPECT_EQ(api.KVNPDFListBoxBindToTable(list, table, column), KVN_SUCCESS);
    return list;
  }
  // The null source ties the text to the current row of its table, whichever widget chose it. With
  // no row chosen the text is empty, whereas a field bound without this link shows the first row
  // on paper.
  KVNPDFField AddText(const char* name, KVNPDFDataTable table, uint32_t column) {
    const KVNPDFField text = Add(name, api.KVNPDFTextFieldCreate);
    EXPECT_EQ(api.KVNPDFTextFieldBindToTable(text, table, column), KVN_SUCCESS);
    React(nullptr, text, kKVNPDFBehaviourFilter);
    return text;
  }
  void React(KVNPDFWidget source, KVNPDFWidget target, uint32_t behaviour) {
    EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(source, target, behaviour), KVN_SUCCESS);
  }
  std::string Run(const std::string& steps, const std::string& options = "") {
    return RunInViewer(Saved(), steps, {"bolt.1", "nut.2", "washer.3"}, options);
  }

  KVNPDFPage page = nullptr;
  KVNPDFDataTable parts = nullptr;
};

TEST_F(DataModelTest, RowsAndNodesChooseEachOther) {
  const KVNPDF3DAnnot scene = AddScene(page, "Say \"A\"");
  KVNPDFWidget nodes, same;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(scene, &nodes), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(scene, &same), KVN_SUCCESS);
  EXPECT_EQ(nodes, same);
  ASSERT_EQ(api.KVNPDF3DNodeSceneBindToTable(nodes, parts, 1), KVN_SUCCESS);
  const KVNPDFField list = AddList("List", parts);
  AddText("Material", parts, 2);
  // A link goes one way, so two are needed. They form a circle, and a choice must settle on one
  // row instead of going round in it.
  React(list, nodes, kKVNPDFBehaviourSelect);
  React(nodes, list, kKVNPDFBehaviourSelect);

  // Row 2 is chosen before the scene is active, and activation has to bring up washer.3 as
  // selected. The double click clears row, text and node together. After leave and activate a pick
  // must reach the list again, so the links have to outlast a reload of the scene.
  const std::string steps = R"js(
function show(selected) { log(getField("List").currentValueIndices, getField("Material").value, selected); }
log(field("List").items);
show("");
choose("List", 2); // the scene isn't there yet
activate();
show(selected());
choose("List", 1);
show(selected());
pick("bolt.1");
show(selected());
doubleClick();
show(selected());
leave();
activate();
pick("nut.2");
show(selected());
log(dirty);
)js";
  // Items are pairs of caption and row number as text, and -1 means that no row is chosen. The
  // closing false says that choosing rows leaves no unsaved changes.
  const std::string expected =
      "[[\"Bolt \\\"M8\\\"\",\"0\"],[\"Nut\",\"1\"],[\"Washer\\\\\",\"2\"]]\n"
      "-1 \"\" \"\"\n"
      "2 \"two\\nlines\" \"washer.3\"\n"
      "1 \"brass\" \"nut.2\"\n"
      "0 \"steel\" \"bolt.1\"\n"
      "-1 \"\" \"\"\n"
      "1 \"brass\" \"nut.2\"\n"
      "false\n";
  // Viewers differ in these.
  for (const char* const options :
       {"", "nodes=same none=null activated=empty viewEvent=before viewByScript=silent changeEx=number",
        "none=throw context=wrapped activated=after firstView=after selectByScript=event hiddenFocus=given"})
    EXPECT_EQ(Run(steps, options), expected) << options;
  // Those that only read have no mark for changes to take back.
  EXPECT_THAT(Run(steps, "reader=1"), testing::StartsWith(expected.substr(0, expected.find("false"))));
}

TEST_F(DataModelTest, NodesWithoutARowChooseNone) {
  KVNPDFWidget nodes;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(AddScene(page, "A"), &nodes), KVN_SUCCESS);
  // The scene has bolt.1 but this table doesn't. Picking nut.2 gives row 1; picking bolt.1 must
  // then clear the list to -1, neither staying on row 1 nor taking the row with the empty name.
  const KVNPDFDataTable table = AddTable(2, {"Glue", "", "Nut", "nut.2"});
  ASSERT_EQ(api.KVNPDF3DNodeSceneBindToTable(nodes, table, 1), KVN_SUCCESS);
  React(nodes, AddList("List", table), kKVNPDFBehaviourSelect);
  EXPECT_EQ(Run(R"js(
activate();
pick("nut.2");
log(getField("List").currentValueIndices);
pick("bolt.1");
log(getField("List").currentValueIndices);
)js"),
            "1\n-1\n");
}

TEST_F(DataModelTest, RowsAreChosenFromTheStartAndWithoutRelatives) {
  const KVNPDFDataTable drawings = AddTable(1, {"A", "B"});
  // An entry holds a source row, then a target row: part 0 goes with drawing 1, part 1 with
  // drawing 0. Part 2 has no entry, so choosing it sets Drawings to -1.
  const KVNPDFMapIndexData rows[] = {{sizeof rows[0], 0, 1}, {sizeof rows[0], 1, 0}};
  auto relationship = Prepared<KVNPDFDataRelationshipData>();
  relationship.m_iNbEntries = 2;
  relationship.m_pEntries = rows;
  relationship.m_pSourceTable = parts;
  relationship.m_pTargetTable = drawings;
  ASSERT_EQ(api.KVNPDFDataRelationshipCreate(document, &relationship), KVN_SUCCESS);
  const KVNPDFField list = AddList("List", parts);
  React(list, AddList("Drawings", drawings), kKVNPDFBehaviourSelect);
  // Row 1 is current from the start and the relationship applies to it too, hence 1 0 before
  // anything is chosen.
  ASSERT_EQ(api.KVNPDFDataTableSetInitIndex(parts, 1), KVN_SUCCESS);
  EXPECT_EQ(Run(R"js(
function show() { log(getField("List").currentValueIndices, getField("Drawings").currentValueIndices); }
show();
choose("List", 0);
show();
choose("List", 2);
show();
)js"),
            "1 0\n0 1\n2 -1\n");
}

TEST_F(DataModelTest, ScenesHighlightRowsAndFitThem) {
  const KVNPDF3DAnnot scene = AddScene(page, "A");
  KVNPDFWidget nodes;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(scene, &nodes), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DNodeSceneBindToTable(nodes, parts, 1), KVN_SUCCESS);
  const KVNPDFField list = AddList("List", parts), other = AddList("Other", parts);
  React(list, nodes, kKVNPDFBehaviourHighlight);
  React(other, nodes, kKVNPDFBehaviourSelect);
  // Until the box is pressed, the camera target stays at 0 even when nut.2 is selected. Afterwards
  // selecting it moves the target to 5, where the script has shifted the node.
  const KVNPDFField fit = Add("Fit", api.KVNPDFCheckBoxCreate);
  ASSERT_EQ(api.KVNPDFCheckBoxSetForFitSelectedMode(fit, scene), KVN_SUCCESS);

  // The first highlight paints bolt.1 red and fades nut.2 to 0.2. With COLORNODES and blue, row 1
  // paints nut.2, clears bolt.1 and fades nothing logged here. Other goes through row 0 again so
  // that its last choice is a change, not a repeat.
  EXPECT_EQ(Run(R"js(
activate();
var scene = getAnnots3D(0)[0].context3D, nodes = scene.scene.nodes, camera = scene.scene.cameras.getByIndex(0);
nodes.getByName("nut.2").transform.translateInPlace(new scene.Vector3(5, 0, 0));
function show() {
  log(node("bolt.1").color, node("nut.2").color, node("nut.2").opacity, camera.targetPosition.x);
}
choose("List", 0);
show();
getHighlightManagerFor3DAnnot(0, 0).setHighlightColor(0, 0, 1);
getHighlightManagerFor3DAnnot(0, 0).setHighlightMode(_ZB7N_HIGHLIGHTMODE.COLORNODES);
choose("List", 1);
show();
choose("Other", 0);
choose("Other", 1);
show();
press("Fit");
choose("Other", 0);
choose("Other", 1);
show();
)js"),
            "[1,0,0] null 0.2 0\n"
            "null [0,0,1] 1 0\n"
            "null [0,0,1] 1 0\n"
            "null [0,0,1] 1 5\n");
}

// A PMI has no row: it chooses that of what it is about.
TEST_F(DataModelTest, PmiChooseWhatTheyAreAbout) {
  const KVNPDF3DAnnot scene = AddScene(page, "A");
  const std::string scripts = KVN_TEST_MODELS "/../../resources/js/";
  const std::string highlight =
      ReadFile(scripts + "utf8to16.js").value() + ReadFile(scripts + "pmi_cross_highlight.js").value();
  KVNPDFAnnotItem item;
  ASSERT_EQ(api.KVNPDFFind3DAnnotFromUID(document, nullptr, &item), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DAnnotSetJavascriptChunk(nullptr, &item, "PMI", highlight.c_str()), KVN_SUCCESS);
  KVNPDFWidget nodes;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(scene, &nodes), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DNodeSceneBindToTable(nodes, AddTable(1, {"bolt.1", "nut.2"}), 0), KVN_SUCCESS);
  // Each run saves anew, so the second picks up the activation made in between. The metadata of
  // washer.3 refers to nut.2, which is row 1, while washer.3 itself has no row: -1 before
  // activation, 1 after it.
  const auto run = [&] {
    const char* const metadata = "<item name=\"PDF Referenced Item ID\" value=\"nut.2\"/>";
    return RunInViewer(Saved(), R"js(
activate();
pick("washer.3");
log(mapAnnot3DControls[getAnnots3D(0)[0].context3D.thisannotuid].idxrowdatainmapcurrent);
)js",
                       {"bolt.1", "nut.2", {{"name", "washer.3"}, {"metadata", metadata}}});
  };
  EXPECT_EQ(run(), "-1\n");
  ASSERT_EQ(api.KVNPDF3DAnnotActivatePMICrossHighlightAndSelect(scene, 1), KVN_SUCCESS);
  EXPECT_EQ(run(), "1\n");
}

TEST_F(DataModelTest, ViewsAreChosenFromListsAndInTheScene) {
  // Column 0 holds view indices as text, in an order unlike that of the rows. Row 0 stands for
  // view 2, so choosing it logs 2 0 and a mix-up of row and view would show.
  const KVNPDFDataTable views = AddTable(2, {"2", "Third", "1", "Second"});
  const KVNPDF3DAnnot scene = AddScene(page, "A");
  KVNPDFWidget list;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DViewList(scene, &list), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DViewListBindToTable(list, views), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DViewListEnableViewTransitions(list, 0), KVN_SUCCESS);
  const KVNPDFField names = AddList("Views", views, 1);
  React(names, list, kKVNPDFBehaviourSelect);
  React(list, names, kKVNPDFBehaviourSelect);
  EXPECT_EQ(api.KVNPDFDataTableSetInitIndex(views, 1), KVN_SUCCESS);
  React(nullptr, list, kKVNPDFBehaviourSelect);

  EXPECT_EQ(Run(R"js(
activate();
var scene = getAnnots3D(0)[0].context3D;
function show() { log(scene.ZB7N_getCurrentViewIndex(), getField("Views").currentValueIndices); }
show();
choose("Views", 0);
show();
view("Second");
show();
)js"),
            "1 1\n"
            "2 0\n"
            "1 1\n");
}

TEST_F(DataModelTest, FiltersChooseWhatOthersShow) {
  const KVNPDFDataTable materials = AddTable(1, {"steel", "brass"});
  const KVNPDFMapIndexData rows[] = {{sizeof rows[0], 0, 0}, {sizeof rows[0], 0, 2}, {sizeof rows[0], 1, 1}};
  auto relationship = Prepared<KVNPDFDataRelationshipData>();
  relationship.m_iNbEntries = 3;
  relationship.m_pEntries = rows;
  relationship.m_pSourceTable = materials;
  relationship.m_pTargetTable = parts;
  ASSERT_EQ(api.KVNPDFDataRelationshipCreate(document, &relationship), KVN_SUCCESS);
  Add("Filter", api.KVNPDFDropDownListCreate);
  KVNPDFWidget filter;
  EXPECT_EQ(api.KVNPDFPageGetDataFilterFromDropDownListField(page, "None", &filter), KVNPDF_UNKNOWN_FIELD);
  ASSERT_EQ(api.KVNPDFPageGetDataFilterFromDropDownListField(page, "Filter", &filter), KVN_SUCCESS);
  const uint32_t column = 0;
  // The last text becomes an extra item ahead of the materials, giving 3 items for 2 rows. Item 0
  // has the value -1 and lifts the filter, item 1 is row 0 and item 2 is row 1.
  ASSERT_EQ(api.KVNPDFDataFilterWidgetBindToTable(filter, materials, 1, &column, "all \"parts\""), KVN_SUCCESS);
  const KVNPDFField list = AddList("List", parts);
  React(filter, list, kKVNPDFBehaviourFilter);
  React(nullptr, filter, kKVNPDFBehaviourSelect);
  EXPECT_EQ(api.KVNPDFDataTableSetInitIndex(materials, 1), KVN_SUCCESS);

  // A filtered list numbers its items anew: Bolt and Washer, rows 0 and 2 of parts, get 0 and 1.
  EXPECT_EQ(Run(R"js(
function show() { log(field("Filter").items.length, getField("Filter").value, field("List").items); }
show();
choose("Filter", 1);
show();
choose("Filter", 2);
show();
choose("Filter", 0);
show();
)js"),
            "3 1 [[\"Nut\",\"0\"]]\n"
            "3 0 [[\"Bolt \\\"M8\\\"\",\"0\"],[\"Washer\\\\\",\"1\"]]\n"
            "3 1 [[\"Nut\",\"0\"]]\n"
            "3 -1 [[\"Bolt \\\"M8\\\"\",\"0\"],[\"Nut\",\"1\"],[\"Washer\\\\\",\"2\"]]\n");
}

// The file has what the host made by then, each time, and what it brought along.
TEST_F(DataModelTest, EverySaveHasAllWidgets) {
  AddList("First", parts);
  AddText("Material", parts, 2);
  ASSERT_EQ(api.KVNPDFPageFieldSetActionJavascript(page, "First", 15, "log(\"host\");"), KVN_SUCCESS);
  const std::string steps = R"js(
function show(list) { choose(list, 1); log(getField("Material").value); }
show("First");
)js";
  EXPECT_EQ(Run(steps), "\"host\"\n\"host\"\n\"brass\"\n");
  AddList("Second", parts);
  EXPECT_EQ(Run(steps + "show(\"Second\");"), "\"host\"\n\"host\"\n\"brass\"\n\"brass\"\n");

  // Handles such as parts and page belong to the closed document, so the page is fetched again and
  // Third gets a new table. First, Second and Material come from the file and must still work next
  // to it.
  const std::string path = Save();
  EXPECT_EQ(api.KVNPDFDocumentClose(document), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFDocumentCreateFromPDFFile(path.c_str(), &document), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFDocumentGetPage(document, 0, &page), KVN_SUCCESS);
  AddList("Third", AddTable(1, {"x", "y"}));
  EXPECT_EQ(Run(steps + "show(\"Second\"); log(field(\"Third\").items.length);"),
            "\"host\"\n\"host\"\n\"brass\"\n\"brass\"\n2\n");
}

TEST_F(DataModelTest, PaperShowsTheFirstRows) {
  AddList("List", parts);
  const KVNPDFField later = AddText("Later", parts, 2);
  // Later waits for a chosen row and keeps the host's value until then. Text is bound without that
  // link and shows row 0, steel. Annotations come in the order of insertion: List, Later, Text.
  ASSERT_EQ(api.KVNPDFTextFieldSetValue(later, "Choose a part"), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFTextFieldBindToTable(Add("Text", api.KVNPDFTextFieldCreate), parts, 2), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  const std::vector<pdflib::Object> fields = saved.page(0).Annotations();
  ASSERT_EQ(fields[0]["Opt"].size(), 3u);
  EXPECT_EQ(fields[0]["Opt"][2][1].Text(), "Washer\\");
  EXPECT_EQ(fields[1]["V"].Text(), "Choose a part");
  EXPECT_EQ(fields[2]["V"].Text(), "steel");
}

TEST_F(DataModelTest, LayersOfChosenRowsAreShown) {
  KVNPDFLayer layers[2];
  for (int i = 0; i < 2; ++i) {
    auto data = Prepared<KVNPDFLayerData>();
    data.m_pcName = i == 0 ? "Say \"A\"" : "B";
    data.m_bInitiallyVisible = i == 0;
    ASSERT_EQ(api.KVNPDFLayerCreate(document, &data, &layers[i]), KVN_SUCCESS);
  }
  // In a radio group, turning one layer on turns the others off. Choosing row 0 fills Material and
  // brings up its layer B, which hides the initially visible one, so the two logged states swap.
  ASSERT_EQ(api.KVNPDFDocumentSetLayersRBGroup(document, 2, layers), KVN_SUCCESS);
  AddList("List", parts);
  ASSERT_EQ(api.KVNPDFFieldSetLayer(AddText("Material", parts, 2), layers[1]), KVN_SUCCESS);
  EXPECT_EQ(Run(R"js(
function show() { log(getOCGs()[0].state, getOCGs()[1].state); }
show();
choose("List", 0);
show();
)js"),
            "false true\ntrue false\n");
}

TEST_F(DataModelTest, TablesGiveBackWhatScriptsHave) {
  // A line may end between the parts of an object, but not in a text.
  const KVNPDFDataTable objects = AddTable(2, {"{ caption: 'a\nb',\n  icon: \"c\" }", nullptr}, true);
  // Cells come back escaped for scripts, with a line break as a backslash and an n. In an object
  // this goes for the break inside quotes, while the one after the comma stays.
  for (const auto& [table, cell, text] : {std::tuple{parts, 0, "Bolt \\\"M8\\\""},
                                          {parts, 8, "two\\nlines"},
                                          {objects, 0, "{ caption: 'a\\nb',\n  icon: \"c\" }"}}) {
    auto data = Prepared<KVNPDFDataTableData>();
    ASSERT_EQ(api.KVNPDFDataTableGetData(table, &data), KVN_SUCCESS);
    EXPECT_STREQ(data.m_ppcTexts[cell], text);
    // The caller owns the texts and the array, and must release the cells before the array that
    // points to them.
    for (int i = 0; i < data.m_iNbRows * data.m_iNbColumns; ++i) std::free(data.m_ppcTexts[i]);
    std::free(data.m_ppcTexts);
  }
  AddList("List", objects);
  AddText("Text", objects, 0);
  AddText("Empty", objects, 1);
  EXPECT_EQ(Run("choose(\"List\", 0); log(getField(\"Text\").value, getField(\"Empty\").value);"), "\"a\\nb\" \"\"\n");
}

TEST_F(DataModelTest, ScriptsForOtherViewers) {
  const std::string path = TemporaryPath(".js");
  // Without widgets the call succeeds but writes nothing, so success doesn't mean that there is a
  // file.
  EXPECT_EQ(api.KVNExportModelDataJs(document, path.c_str()), KVN_SUCCESS);
  EXPECT_FALSE(ReadFile(path)) << "no widgets, no script";
  AddList("List", parts);
  EXPECT_EQ(api.KVNExportModelDataJs(document, "/no/such/folder/a.js"), KVNPDF_CANNOT_ACCESS_FILE);
  // The list is emptied first so that the script has something to restore. Loading it changes
  // nothing yet, hence 0; InitDataModelInstances then fills in the 3 rows.
  ASSERT_EQ(api.KVNExportModelDataJs(document, path.c_str()), KVN_SUCCESS);
  // Here they find the classes of the document.
  EXPECT_EQ(Run("getField(\"List\").setItems([]);\n" + ReadFile(path).value() +
                "log(field(\"List\").items.length);\nInitDataModelInstances(this);\n"
                "log(field(\"List\").items.length);"),
            "0\n3\n");
}

TEST_F(DataModelTest, WrongBindingsAreRefused) {
  const KVNPDFField list = AddList("List", parts), button = Add("Button", api.KVNPDFButtonCreate);
  const uint32_t columns[] = {0, 1, 2};
  EXPECT_EQ(api.KVNPDFListBoxBindToTable(nullptr, parts, 0), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNPDFListBoxBindToTable(list, nullptr, 0), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNPDFListBoxBindToTable(list, list, 0), KVN_INVALID_ENTITY_TYPE);
  // All three indices exist in parts, so it is their number that a button refuses.
  EXPECT_EQ(api.KVNPDFButtonBindToTable(button, parts, 3, columns), KVN_INVALID_DATA);
  EXPECT_EQ(api.KVNPDFButtonBindToTable(button, parts, 1, nullptr), KVN_INVALID_ENTITY_NULL);
  // A null source has a meaning, as in AddText, but a null target is refused.
  EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(list, nullptr, 0), KVN_INVALID_ENTITY_NULL);
  auto relationship = Prepared<KVNPDFDataRelationshipData>();
  relationship.m_pSourceTable = relationship.m_pTargetTable = parts;
  EXPECT_EQ(api.KVNPDFDataRelationshipCreate(document, &relationship), KVN_INVALID_DATA);
}

}  // namespace
}  // namespace kvn::test

// Scroll tables and carousels of views: how they stand on a page, and what users do with them in a viewer.
#include <gmock/gmock.h>

#include "pdf_test.h"
#include "pdflib/field_tree.h"
#include "pdflib/name_tree.h"
#include "viewer.h"

namespace kvn::test {
namespace {

using pdflib::FieldKind;
using testing::ElementsAre;

// Places scroll tables, carousels and scenes on a page, then checks the saved fields for what
// paper shows and runs script steps in a viewer for what users get. A scroll table is one widget
// to the host but many fields in the document, whose names start with what NameOf gives, as in
// Cell-1-0 for row 1, column 0. ScrollTableData describes a table and InsertScrollTable creates
// and places it; bindings must be made before the document is saved.
class DataWidgetTest : public PdfTest {
 protected:
  void SetUp() override {
    PdfTest::SetUp();
    page = AddPage();
  }

  // Three rows of 20 points.
  KVNPDFScrollTableData ScrollTableData(std::vector<int32_t> widths, const int32_t* types = nullptr) {
    // The data merely points at the widths, so the fixture keeps them alive. A second call
    // replaces them, hence a table must be created before the next one is described.
    widths_ = std::move(widths);
    auto data = Prepared<KVNPDFScrollTableData>();
    data.m_iNbRows = 3;
    data.m_iRowHeight = 20;
    data.m_iScrollBarWidth = 12;
    data.m_iNbColumns = static_cast<int32_t>(widths_.size());
    data.m_piColumnWidths = widths_.data();
    data.m_piColumnTypes = types;
    return data;
  }
  KVNPDFWidget InsertScrollTable(const KVNPDFScrollTableData& data) {
    KVNPDFWidget table = nullptr;
    EXPECT_EQ(api.KVNPDFScrollTableCreate(document, &data, &table), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFPageInsertScrollTable(page, table, 50, 700), KVN_SUCCESS);
    return table;
  }
  std::string NameOf(KVNPDFWidget widget) {
    char* name = nullptr;
    EXPECT_EQ(api.KVNPDFWidgetGetName(widget, &name), KVN_SUCCESS);
    // The name is copied before the second call, which passes null to hand the buffer back.
    const std::string text = name;
    api.KVNPDFWidgetGetName(nullptr, &name);
    return text;
  }

  KVNPDF3DAnnot InsertScene(KVNPDF3DStream stream) { return AddScene(page, "Scene", AddArtwork(stream)); }
  KVNPDFPage page = nullptr;

 private:
  std::vector<int32_t> widths_;
};

std::vector<double> RectOf(const pdflib::Object& widget) {
  const pdflib::Rectangle r = pdflib::RectangleOf(widget["Rect"]);
  return {r.left, r.bottom, r.right, r.top};
}

TEST_F(DataWidgetTest, ScrollTablesAreGridsOfFields) {
  // One type per column: 0 makes text cells, 1 buttons and 2 check boxes.
  const int32_t types[] = {0, 1, 2};
  auto data = ScrollTableData({100, 40, 30}, types);
  auto style = Prepared<KVNPDFTextFieldData>();
  style.m_bHasFillColor = 1;
  style.m_sFillColor = Rgb(0.9, 0.9, 1);
  style.m_iFontSize = 9;
  style.m_eVisibility = 1;  // counts for single fields only
  data.m_pCellStyle = &style;
  KVNPDFWidget table = nullptr;
  ASSERT_EQ(api.KVNPDFScrollTableCreate(document, &data, &table), KVN_SUCCESS);
  auto layer_data = Prepared<KVNPDFLayerData>();
  layer_data.m_pcName = const_cast<char*>("Lists");
  KVNPDFLayer layer;
  ASSERT_EQ(api.KVNPDFLayerCreate(document, &layer_data, &layer), KVN_SUCCESS);
  // The refused call must leave nothing on the page, or the count of fields below would be off.
  EXPECT_EQ(api.KVNPDFPageInsertScrollTableAndSetLayer(page, table, 50, 700, nullptr), KVN_INVALID_ENTITY_NULL);
  ASSERT_EQ(api.KVNPDFPageInsertScrollTableAndSetLayer(page, table, 50, 700, layer), KVN_SUCCESS);
  auto position = Prepared<KVNPDFRectDoubleData>();
  ASSERT_EQ(api.KVNPDFWidgetGetPosition(table, &position), KVN_SUCCESS);
  // The widths 100, 40 and 30 put the right edge at 50 + 170 = 220, and three rows of 20 put the
  // bottom at 700 - 60 = 640. The scroll bar lies outside this rectangle.
  EXPECT_EQ(position.m_dX1, 50);
  EXPECT_EQ(position.m_dY1, 640);
  EXPECT_EQ(position.m_dX2, 220);
  EXPECT_EQ(position.m_dY2, 700);

  const std::string name = NameOf(table);
  const pdflib::Document saved = Saved();
  std::map<std::string, pdflib::Object> fields;
  for (const pdflib::Object& widget : saved.page(0).Annotations()) {
    EXPECT_EQ(widget["OC"]["Name"].Text(), "Lists");
    // Cutting off the table's name leaves keys such as Cell-1-0, and an empty key for the field
    // that bears the name itself.
    fields[pdflib::FullName(widget).substr(name.size())] = widget;
  }
  // That is the field of the table itself, 3 rows, 3 times 3 cells and 4 more, among them the
  // arrow checked below.
  EXPECT_EQ(fields.size(), 1u + 3 + 9 + 4);
  EXPECT_EQ(fields[""]["ZB7N"]["FrmNbC"].Integer(), 3);
  EXPECT_EQ(pdflib::KindOf(fields["Cell-1-0"]), FieldKind::Text);
  EXPECT_EQ(pdflib::KindOf(fields["Cell-1-1"]), FieldKind::Button);
  EXPECT_EQ(pdflib::KindOf(fields["Cell-1-2"]), FieldKind::CheckBox);
  EXPECT_THAT(RectOf(fields["Cell-1-0"]), ElementsAre(50, 660, 150, 680));
  EXPECT_THAT(RectOf(fields["Cell-2-1"]), ElementsAre(150, 640, 190, 660));
  // A check box doesn't fill its cell. The cell spans 190 to 220 and 680 to 700, and a square of
  // 15 is centred in it at 205, 690.
  EXPECT_THAT(RectOf(fields["Cell-0-2"]), ElementsAre(197.5, 682.5, 212.5, 697.5));
  EXPECT_EQ(fields["Cell-1-0"]["F"].Integer(), 4);
  EXPECT_THAT(fields["Cell-1-0"]["DA"].Text(), testing::StartsWith("/Helv  9 Tf"));
  // Flag 2 hides an annotation. The row fields stay hidden until their row is chosen and then
  // serve to mark it.
  EXPECT_EQ(fields["Row-2"]["F"].Integer() & 2, 2);
  // The bar starts 1 point right of the grid's edge at 220 and ends at 220 + 12 = 232.
  EXPECT_THAT(RectOf(fields["ButScrollBarArrowUp"]), ElementsAre(221, 685, 232, 700));
}

TEST_F(DataWidgetTest, ScrollTablesWithoutSizeAreRefused) {
  KVNPDFWidget table = nullptr;
  // The base case is valid: with one column the second width of 0 isn't looked at. Each change
  // then spoils one thing, and raising the columns to 2 brings that 0 into play.
  const auto create = [&](auto change) {
    auto data = ScrollTableData({100, 0});
    data.m_iNbColumns = 1;
    change(data);
    return api.KVNPDFScrollTableCreate(document, &data, &table);
  };
  EXPECT_EQ(create([](auto&) {}), KVN_SUCCESS);
  EXPECT_EQ(create([](auto& data) { data.m_iNbRows = 0; }), KVN_INVALID_DATA);
  EXPECT_EQ(create([](auto& data) { data.m_iNbColumns = -1; }), KVN_INVALID_DATA);
  EXPECT_EQ(create([](auto& data) { data.m_iNbColumns = 2; }), KVN_INVALID_DATA);
  EXPECT_EQ(create([](auto& data) { data.m_iRowHeight = -20; }), KVN_INVALID_DATA);
  EXPECT_EQ(create([](auto& data) { data.m_piColumnWidths = nullptr; }), KVN_INVALID_DATA);
  // The first call succeeded and set a table, so null here shows that a refused call clears the
  // result.
  EXPECT_EQ(table, nullptr);
}

TEST_F(DataWidgetTest, ScrollTablesAndScenesChooseForEachOther) {
  const KVNPDFWidget table = InsertScrollTable(ScrollTableData({100, 60}));
  KVNPDFWidget nodes = nullptr;
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DNodeScene(InsertScene(StreamWithoutModel()), &nodes), KVN_SUCCESS);
  // Five rows for a table that shows three, so that scrolling matters. Columns 0 and 1 are shown,
  // while column 2 ties the rows to nodes and stays out of sight.
  const KVNPDFDataTable parts = AddTable(3, {"Bolt \"M8\"", "1", "Bolt.1", "Nut", "2", "Nut.2", "Pin", "3", "Pin.3",
                                             "Ring", "4", "Ring.4", "Gear", "5", "Gear.5"});
  const uint32_t columns[] = {0, 1};
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(table, parts, 2, columns), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDF3DNodeSceneBindToTable(nodes, parts, 2), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(table, nodes, kKVNPDFBehaviourSelect), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(nodes, table, kKVNPDFBehaviourSelect), KVN_SUCCESS);

  const pdflib::Document saved = Saved();
  // Paper shows the first rows.
  for (const pdflib::Object& widget : saved.page(0).Annotations())
    if (pdflib::FullName(widget) == NameOf(table) + "Cell-0-0") {
      EXPECT_EQ(widget["V"].Text(), "Bolt \"M8\"");
    }
  EXPECT_EQ(RunInViewer(saved, "var name = \"" + NameOf(table) + R"js(";
function show() {
  var texts = [], lit = [];
  for (var i = 0; i < 3; i++) {
    texts.push(getField(name + "Cell-" + i + "-0").value + getField(name + "Cell-" + i + "-1").value);
    if (getField(name + "Row-" + i).display == display.visible) lit.push(i);
  }
  log(texts, lit);
}
activate();
var scene = getAnnots3D(0)[0].context3D;
show();
press(name + "ButScrollBarArrowDown");
show();
press(name + "Cell-1-0");
show();
log(scene.scene.selectedNode.name);
pick("Gear.5");
show();
pick("Bolt.1");
show();
log(dirty);
)js",
                        {"Bolt.1", "Nut.2", "Pin.3", "Ring.4", "Gear.5"}),
            "[\"Bolt \\\"M8\\\"1\",\"Nut2\",\"Pin3\"] []\n"
            "[\"Nut2\",\"Pin3\",\"Ring4\"] []\n"
            "[\"Nut2\",\"Pin3\",\"Ring4\"] [1]\n"
            "\"Pin.3\"\n"
            "[\"Pin3\",\"Ring4\",\"Gear5\"] [2]\n"
            "[\"Bolt \\\"M8\\\"1\",\"Nut2\",\"Pin3\"] [0]\n"
            "false\n");
}

TEST_F(DataWidgetTest, ATableMayStandOnSeveralPages) {
  const uint32_t column = 0;
  const KVNPDFWidget table = InsertScrollTable(ScrollTableData({100}));
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(table, AddTable(1, {"Bolt", "Nut", "Pin", "Ring"}), 1, &column),
            KVN_SUCCESS);
  // The same table is inserted again rather than created again, so both pages show the same fields
  // under the same names.
  EXPECT_EQ(api.KVNPDFPageInsertScrollTable(AddPage(), table, 50, 700), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  for (int i = 0; i < 2; ++i) {
    std::map<std::string, std::string> values;
    // A field shown on two pages may keep its name and value above its widgets. FieldOf and
    // Inherited look there, where reading the widget directly could find nothing.
    for (const pdflib::Object& widget : saved.page(i).Annotations())
      values[pdflib::FullName(pdflib::FieldOf(widget)).substr(NameOf(table).size())] =
          pdflib::Inherited(widget, "V").Text();
    EXPECT_EQ(values["Cell-0-0"], "Bolt");
    EXPECT_EQ(values["Cell-2-0"], "Pin");
  }
}

TEST_F(DataWidgetTest, RemovedPagesTakeTheirTablesAlong) {
  const uint32_t column = 0;
  const KVNPDFDataTable parts = AddTable(1, {"Bolt", "Nut"});
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(InsertScrollTable(ScrollTableData({100})), parts, 1, &column),
            KVN_SUCCESS);
  page = AddPage();
  const KVNPDFWidget table = InsertScrollTable(ScrollTableData({100}));
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(table, parts, 1, &column), KVN_SUCCESS);
  // Saving before the removal matters: the first table has by then been written into the document,
  // and the next save must drop it without harming the second, which shares its data.
  Save();
  EXPECT_EQ(api.KVNPDFDocumentRemovePages(document, 0, 0), KVN_SUCCESS);
  EXPECT_EQ(RunInViewer(Saved(), "log(getField(\"" + NameOf(table) + "Cell-1-0\").value);", {}), "\"Nut\"\n");
}

TEST_F(DataWidgetTest, NewFieldsMayBearTheNamesOfRemovedOnes) {
  const auto insert = [&] {
    auto data = Prepared<KVNPDFTextFieldData>();
    data.m_pcName = "part";
    data.m_pcDefaultValue = "Gear";
    KVNPDFField field = nullptr;
    EXPECT_EQ(api.KVNPDFTextFieldCreate(document, &data, &field), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 10, 20, 110, 40};
    EXPECT_EQ(api.KVNPDFPageInsertTextField(page, field, &rectangle), KVN_SUCCESS);
    return field;
  };
  // This first field is bound and saved, then goes with its page. The second has the same name but
  // no binding, so it must show its default Gear; Bolt would mean that the old binding had passed
  // to it by name.
  EXPECT_EQ(api.KVNPDFTextFieldBindToTable(insert(), AddTable(1, {"Bolt"}), 0), KVN_SUCCESS);
  Save();
  EXPECT_EQ(api.KVNPDFDocumentRemovePages(document, 0, 0), KVN_SUCCESS);
  page = AddPage();
  insert();
  EXPECT_EQ(RunInViewer(Saved(), "log(getField(\"part\").value);", {}), "\"Gear\"\n");
}

TEST_F(DataWidgetTest, CellsLoseTheIconOfAnotherRow) {
  const int32_t types[] = {1};
  const KVNPDFWidget table = InsertScrollTable(ScrollTableData({100}, types));
  KVNPDFImage image = nullptr;
  ASSERT_EQ(api.KVNPDFImageCreateFromFile(document, KVN_TEST_MODELS "/checker.png", 0, &image), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFDocumentAddImageAsIcon(document, image, "bolt"), KVN_SUCCESS);
  const uint32_t column = 0;
  // A button cell takes its text as the name of an icon. One step down puts row 1, an empty text,
  // into Cell-0-0, which must then get the blank icon instead of keeping the bolt. Four rows are
  // needed, since three would leave nothing to scroll.
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(table, AddTable(1, {"bolt", "", "", ""}), 1, &column), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  const pdflib::Object first = pdflib::FindWidget(saved.page(0), NameOf(table) + "Cell-0-0");
  EXPECT_TRUE(static_cast<bool>(first["MK"]["I"])) << "on paper too";
  EXPECT_EQ(RunInViewer(saved, "var name = \"" + NameOf(table) + R"js(";
log(field(name + "Cell-0-0").icon);
press(name + "ButScrollBarArrowDown");
log(field(name + "Cell-0-0").icon);
)js",
                        {}),
            "\"bolt\"\n\"_zb7nicoblank\"\n");
}

TEST_F(DataWidgetTest, OneBoxChecksAColumn) {
  const int32_t types[] = {0, 2};
  const KVNPDFWidget table = InsertScrollTable(ScrollTableData({100, 30}, types));
  const uint32_t columns[] = {0, 1};
  const KVNPDFDataTable parts = AddTable(2, {"A", "1", "B", "0", "C", "", "D", "0"});
  EXPECT_EQ(api.KVNPDFScrollTableBindToTable(table, parts, 2, columns), KVN_SUCCESS);
  auto data = Prepared<KVNPDFCheckBoxData>();
  data.m_pcName = "All";
  KVNPDFField box = nullptr;
  ASSERT_EQ(api.KVNPDFCheckBoxCreate(document, &data, &box), KVN_SUCCESS);
  const KVNPDFRectData rectangle{sizeof rectangle, 150, 705, 165, 720};
  ASSERT_EQ(api.KVNPDFPageInsertCheckBox(page, box, &rectangle), KVN_SUCCESS);
  // The index counts the columns of the scroll table, here 0 and 1, so 2 is just past the end.
  EXPECT_EQ(api.KVNPDFCheckBoxSetForCheckAllColumn(box, table, 2), KVNPDF_INVALID_INDEX);
  EXPECT_EQ(api.KVNPDFCheckBoxSetForCheckAllColumn(box, table, 1), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  // A cell of 1 is checked and one of 0 isn't. AS names the appearance that paper shows.
  for (const auto& [cell, state] : {std::pair("Cell-0-1", "Yes"), {"Cell-1-1", "Off"}})
    EXPECT_TRUE(pdflib::FindWidget(saved.page(0), NameOf(table) + cell)["AS"].IsName(state)) << "on paper too";
  // Row A alone is checked at first. Pressing All checks all 4 rows, including D, which is out of
  // view. Unchecking one cell leaves 3 and clears All, as that box stands for the whole column.
  EXPECT_EQ(RunInViewer(saved, "var name = \"" + NameOf(table) + R"js(";
function show() {
  log(getScrollTableDataForCheckedRows(name, 1).nbrows, getField(name + "Cell-0-1").value, getField("All").value);
}
show();
press("All");
show();
press(name + "Cell-0-1");
show();
)js",
                        {}),
            "1 \"Yes\" \"Off\"\n4 \"Yes\" \"Yes\"\n3 \"Off\" \"Off\"\n");
}

TEST_F(DataWidgetTest, CarouselsShowAndChooseViews) {
  const KVNRWParamsLoadData everything = KVNReadEverything();
  KVNEntityHandle model = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/part_box.stp", &everything, &model), KVN_SUCCESS);
  const auto prc = Prepared<KVNRWParamsExportPrcData>();
  KVNPDF3DStream stream = nullptr;
  ASSERT_EQ(api.KVNPDF3DStreamCreateFromModelFileAsPRC(document, model, &prc, &stream, nullptr), KVN_SUCCESS);
  const KVNPDF3DAnnot scene = InsertScene(stream);

  const char* const names[] = {"V0", "V1", "Back", "On"};
  int32_t left = 50;
  for (const char* name : names) {
    auto data = Prepared<KVNPDFButtonData>();
    data.m_pcName = name;
    KVNPDFField button = nullptr;
    ASSERT_EQ(api.KVNPDFButtonCreate(document, &data, &button), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, left, 200, left + 50, 240};
    ASSERT_EQ(api.KVNPDFPageInsertButton(page, button, &rectangle), KVN_SUCCESS);
    left += 60;
  }
  auto data = Prepared<KVNPDF3DViewCarouselData>();
  // Two buttons are counted, so the carousel reads V0 and V1 from the names as its view buttons.
  // Back and On are given apart from them.
  data.m_uiNbButtons = 2;
  data.m_ppcButtonNames = names;
  data.m_pcPreviousButtonName = "Back";
  KVNPDFWidget carousel = nullptr;
  EXPECT_EQ(api.KVNPDF3DViewCarouselCreate(document, &data, &carousel), KVN_INVALID_DATA);
  data.m_pcNextButtonName = "On";
  data.m_iIncrement = 1;
  ASSERT_EQ(api.KVNPDF3DViewCarouselCreate(document, &data, &carousel), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFPageInsert3DViewCarousel(page, carousel), KVN_SUCCESS);
  auto position = Prepared<KVNPDFRectDoubleData>();
  EXPECT_EQ(api.KVNPDFWidgetGetPosition(carousel, &position), KVN_SUCCESS);
  EXPECT_EQ(position.m_dX1, 50);
  // The position covers the step buttons too: On is the fourth, starting at 50 + 3 * 60 = 230 and
  // ending at 280.
  EXPECT_EQ(position.m_dX2, 280);

  KVNPDFDataTable views = nullptr;
  KVNPDFWidget list = nullptr;
  ASSERT_EQ(api.KVNPDFDataTable3DViewsCreate(document, scene, model, kKVNPDFViewTableAll | kKVNPDFViewTablePosters,
                                             nullptr, &views),
            KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDF3DAnnotGet3DViewList(scene, &list), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDF3DViewListBindToTable(list, views), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDF3DViewCarouselBindToTable(carousel, views), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(carousel, list, kKVNPDFBehaviourSelect), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFWidgetSetTargetBehaviour(list, carousel, kKVNPDFBehaviourSelect), KVN_SUCCESS);
  // The model was needed for the stream and the posters. Both are made by now, so it can go before
  // the document is saved.
  api.KVNEntityDelete(model);

  const pdflib::Document saved = Saved();
  EXPECT_EQ(
      pdflib::NameTree(saved, "AP").at(NameOf(carousel) + "_v2")["Resources"]["XObject"]["Im0"]["Width"].Integer(),
      484);
  // On moves the buttons along by one view without changing the scene, so no view name is logged.
  // The second press finds no further view and stays at Second and Third. Pressing V1 then sets
  // Third and gives that button a black border. Setting First from the scene moves the carousel
  // back and marks V0, which shows the link in the other direction.
  EXPECT_EQ(RunInViewer(saved, R"js(
function show() {
  log(field("V0").caption, getField("V0").strokeColor, field("V1").caption, getField("V1").strokeColor);
}
activate();
var scene = getAnnots3D(0)[0].context3D, handler = new scene.CameraEventHandler();
handler.onEvent = function (event) { log(event.view.name); };
scene.runtime.addEventHandler(handler);
show();
press("On");
press("On");
show();
press("V1");
show();
scene.runtime.setView("First");
show();
)js",
                        {}),
            "\"First\" [\"T\"] \"Second\" [\"T\"]\n"
            "\"Second\" [\"T\"] \"Third\" [\"T\"]\n"
            "\"Third\"\n"
            "\"Second\" [\"T\"] \"Third\" [\"G\",0]\n"
            "\"First\"\n"
            "\"First\" [\"G\",0] \"Second\" [\"T\"]\n");
}

TEST_F(DataWidgetTest, TablesOfViewsAreAsTheHostSays) {
  const KVNPDF3DAnnot scene = InsertScene(StreamWithoutModel());
  // Rows follow the host's order, so view 2 comes first. The null text for view 0 is replaced by
  // the view's own name, First, while the null extra cell stays empty.
  int32_t views[] = {2, 0};
  const char* const texts[] = {"From \"above\"", nullptr};
  char* more[] = {const_cast<char*>("x"), nullptr};
  auto extra = Prepared<KVNPDFDataTableData>();
  extra.m_iNbRows = 2;
  extra.m_iNbColumns = 1;
  extra.m_ppcTexts = more;
  auto data = Prepared<KVNPDFDataTable3DViewsData>();
  data.m_iNbViews = 2;
  data.m_piViewIndices = views;
  data.m_ppcViewTexts = texts;
  data.m_pExtraColumns = &extra;
  KVNPDFDataTable table = nullptr;
  const auto create = [&](uint32_t options) {
    return api.KVNPDFDataTable3DViewsCreate(document, scene, nullptr, options, &data, &table);
  };
  ASSERT_EQ(create(kKVNPDFViewTableGiven), KVN_SUCCESS);
  auto cells = Prepared<KVNPDFDataTableData>();
  ASSERT_EQ(api.KVNPDFDataTableGetData(table, &cells), KVN_SUCCESS);
  ASSERT_EQ(cells.m_iNbRows * cells.m_iNbColumns, 10);
  // Building strings from these pointers needs each cell to be non-null, so empty cells must come
  // back as empty texts.
  std::vector<std::string> found(cells.m_ppcTexts, cells.m_ppcTexts + 10);
  EXPECT_THAT(found, ElementsAre("2", "Third", "From \\\"above\\\"", "", "x", "0", "First", "First", "", ""));
  for (int i = 0; i < 10; ++i) std::free(cells.m_ppcTexts[i]);
  std::free(cells.m_ppcTexts);

  // Without options there is nothing to list: the call succeeds, but clears the table left from
  // the call before.
  EXPECT_EQ(create(0), KVN_SUCCESS);
  EXPECT_EQ(table, nullptr);
  EXPECT_EQ(create(kKVNPDFViewTableAll | kKVNPDFViewTablePosters), KVN_INVALID_ENTITY_NULL);
  // Extra columns need one row for each view, here 2. They are then taken out again so that view
  // index 3 is the one fault left for the last call.
  extra.m_iNbRows = 1;
  EXPECT_EQ(create(kKVNPDFViewTableGiven), KVN_INVALID_DATA);
  data.m_pExtraColumns = nullptr;
  views[1] = 3;
  EXPECT_EQ(create(kKVNPDFViewTableGiven), KVNPDF_INVALID_VIEW_INDEX);
}

}  // namespace
}  // namespace kvn::test

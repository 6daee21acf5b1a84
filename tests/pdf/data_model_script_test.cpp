// Controls of the data model keep each other in step in a viewer.
#include <filesystem>
#include <set>

#include "pdflib/action.h"
#include "pdflib/layer.h"
#include "pdflib/name_tree.h"
#include "viewer.h"

namespace kvn::test {
namespace {

// For the steps of a test. Controls are made with their fields: "make" returns the control, "on" says what it does when
// a control chooses something.
constexpr const char* kHelpers = R"js(
var docObject = this;
oLayerHandler = new zb7nLayerHandler(this);
function on(source, option) { return { sControlSourceUid: source, OptionShowData: option }; }
function make(type, name, kind, table, columns, reactions, preset) {
  addField(name, kind, 0, [0, 0, 0, 0]);
  var control = new type(docObject, name, "");
  control.BindToTable(table, columns, reactions, "ALL", preset);
  control.InitDisplay();
  return control;
}
function list(name, table, reactions) { return make(zb7nControlListBox, name, "listbox", table, [0], reactions); }
function text(name, table, reactions) { return make(zb7nControlTextField, name, "text", table, [0], reactions); }
function drop(name, table, reactions, preset) {
  return make(zb7nControlDropDownList, name, "combobox", table, [0], reactions, preset);
}
var parts = new zb7nDataTable("P", false, [["Bolt"], ["Nut"], ["Washer"]], 3, 1);
var makers = new zb7nDataTable("M", false, [["Acme"], ["Best"]], 2, 1);
var orders = new zb7nDataTable("O", false, [["7"]], 1, 1);
new zb7nDataRelationShip(parts, makers, [[0, 1], [1, 0], [1, 1]], 3);
new zb7nDataRelationShip(makers, orders, [[0, 0], [1, 0]], 2);
)js";

std::string Printed(const std::string& steps, const std::vector<std::string>& icons = {},
                    const std::vector<std::string>& layers = {}) {
  const std::string folder = KVN_TEST_MODELS "/../../resources/js/";
  std::set<std::string> files;
  for (const auto& entry : std::filesystem::directory_iterator(folder + "data_model")) files.insert(entry.path());
  std::string classes;
  for (const std::string& file : files) classes += ReadFile(file).value();
  pdflib::Document document;
  document.AddPage(200, 100);
  pdflib::SetDocumentScript(document, "ZB7N_DocHelper", ReadFile(folder + "document_handler.js").value());
  pdflib::SetDocumentScript(document, "_zb7nDataModel classes", classes);
  for (const std::string& icon : icons) pdflib::NameTree(document, "AP")[icon] = pdflib::Dictionary();
  for (const std::string& layer : layers) pdflib::AddLayer(document, layer, layer == layers.front());
  return RunInViewer(document, kHelpers + steps, {});
}

TEST(DataModelScriptTest, ChoicesReachTheOtherControls) {
  EXPECT_EQ(Printed(R"js(
var source = list("List", parts, [on("", "Filter")]);
text("Part", parts, [on("", "Filter")]);
list("Lit", parts, [on("", "Highlight")]);
list("Makers", makers, [on("", "Filter")]);
list("Orders", orders, [on("", "Filter")]);
list("Chosen", makers, [on("", "Select")]);
function show() {
  log(field("List").items.length, getField("Part").value, getField("Lit").currentValueIndices,
        field("Makers").items, field("Orders").items.length, getField("Chosen").currentValueIndices);
}
dirty = false;
source.actionSelectRow(true, "1");
show();
source.actionSelectRow(true, "0");
show();
source.actionUnselectRows();
show();
log(dirty, delay);
)js"),
            "3 \"Nut\" 1 [[\"Acme\",\"0\"],[\"Best\",\"1\"]] 1 0\n"
            "3 \"Bolt\" 0 [[\"Best\",\"0\"]] 1 1\n"
            "3 \"Bolt\" -1 [[\"Acme\",\"0\"],[\"Best\",\"1\"]] 1 -1\n"
            "false false\n");
}

TEST(DataModelScriptTest, ControlsReactToSourcesInTheirOwnWay) {
  EXPECT_EQ(Printed(R"js(
var a = list("A", parts, []), b = list("B", parts, []);
list("Target", parts, [on("B", "Highlight"), on("", "FilterAndSelect")]);
text("Part", parts, [on("Target", "Filter")]);
function show() { log(field("Target").items.length, getField("Target").value, getField("Part").value); }
b.actionSelectRow(true, 2);
show();
a.actionSelectRow(true, 1);
show();
)js"),
            "3 2 \"Bolt\"\n"
            "1 0 \"Nut\"\n");
}

TEST(DataModelScriptTest, DropDownListsMayChooseNothing) {
  EXPECT_EQ(Printed(R"js(
var free = drop("Free", parts, [on("", "Select")], "any"), one = drop("One", makers, [on("", "Filter")]);
function show() { log(field("Free").items[0], getField("Free").currentValueIndices, field("One").items[0]); }
show();
parts.SetTblDataRowSelected(0, "");
show();
)js"),
            "[\"any\",\"-1\"] 0 [\"Acme\",\"0\"]\n"
            "[\"any\",\"-1\"] 1 [\"Best\",\"0\"]\n");
}

TEST(DataModelScriptTest, ListsThatFilterEachOtherComeToAnEnd) {
  EXPECT_EQ(Printed(R"js(
new zb7nDataRelationShip(makers, parts, [[0, 1], [1, 0], [1, 1]], 3);
var a = drop("A", parts, [on("", "Filter")], "all"), b = drop("B", makers, [on("", "Filter")], "all");
a.actionSelectRow(true, 0);
log(field("A").items.length, field("B").items);
)js"),
            "4 [[\"all\",\"-1\"],[\"Best\",\"0\"]]\n");
}

constexpr const char* kScrollTable = R"js(
var rows = [];
for (var i = 0; i < 25; i++) rows.push([{ caption: "part " + i }, { caption: i % 2 }, { icon: "i" + i }]);
function note(row, column, data) { log("callback", row, column, data); }
rows[23][0].actionjs = "log(this.getField('TCell-0-0').value)";
rows[24][0].actionurl = "https://example.org";
rows[24][0].actionjscallback = note;
rows[24][0].actionjscallbackdata = "x";
var data = new zb7nDataTable("T", true, rows, 25, 3);
for (var r = 0; r < 10; r++) {
  addField("TRow-" + r, "text", 0, [0, 0, 0, 0]);
  addField("TCell-" + r + "-0", "text", 0, [0, 0, 0, 0]);
  addField("TCell-" + r + "-1", "checkbox", 0, [0, 0, 0, 0]);
  addField("TCell-" + r + "-2", "button", 0, [0, 0, 0, 0]);
}
addField("TButScrollBarArrowUp", "button", 0, [100, 400, 110, 385]);
addField("TButScrollBarArrowDown", "button", 0, [100, 115, 110, 100]);
addField("TButScroller", "button", 0, [100, 385, 110, 115]);
addField("Page", "text", 0, [0, 0, 0, 0]);
addField("All", "checkbox", 0, [0, 0, 0, 0]);
var format = { formatcell: { fillcol: 0, textcol: 1, textsz: 9, fontidx: 0, textal: 1, multiln: 0 },
               mapFonts: ["Helv"], mapColors: [[1, 1, 0], [0, 0, 0]] };
function table(slider) {
  var made = new zb7nControlScrollTable(docObject, "T", "", slider, 10, 3, 0, format, ["RGB", 0, 0, 1],
                                        [undefined, getField("All")]);
  made.setFieldCurrentScrollPage("Page");
  made.BindToTable(data, [0, 1, 2], [], [on("", "Select")], "ALL", "");
  made.InitDisplay();
  return made;
}
function show() {
  var lit = "";
  for (var r = 0; r < 10; r++) if (getField("TRow-" + r).display == display.visible) lit += r;
  log(getField("TCell-0-0").value, getField("TCell-9-0").value, getField("Page").value, lit);
}
)js";

TEST(DataModelScriptTest, ScrollTablesShowPages) {
  EXPECT_EQ(Printed(std::string(kScrollTable) + R"js(
var t = table(0);
function hear(sender, object, row) { log(sender, row); }
zb7nRegisterDocumentCallback("test", 0, null, "BOM_ROW_SELECTED", hear);
show();
t.scrollToNextPage();
t.scrollToNextPage();
t.scrollToNextPage();
show();
log(getField("TCell-4-1").value, field("TCell-4-2").icon, getField("TCell-5-1").display);
t.SelectCell_MseUp("TCell-2-0");
show();
log(focused(), getField("TCell-2-0").fillColor, getField("TCell-3-0").fillColor);
t.scrollToPreviousPage();
show();
data.SetTblDataRowSelected(3, "");
show();
data.SetTblDataRowSelected(-1, "");
show();
)js",
                    {"i24"}),
            "\"part 0\" \"part 9\" \"1 / 3\" \"\"\n"
            "\"part 20\" \"\" \"3 / 3\" \"\"\n"
            "\"Off\" \"i24\" 1\n"
            "\"T\" 22\n"
            "\"part 20\" \"\" \"3 / 3\" \"2\"\n"
            "\"\" [\"T\"] [\"RGB\",1,1,0]\n"
            "\"part 10\" \"part 19\" \"2 / 3\" \"\"\n"
            "\"T\" 3\n"
            "\"part 0\" \"part 9\" \"1 / 3\" \"3\"\n"
            "\"part 0\" \"part 9\" \"1 / 3\" \"\"\n");
}

TEST(DataModelScriptTest, LongTextsOfCellsCanBeScrolled) {
  EXPECT_EQ(Printed(std::string(kScrollTable) + R"js(
format.formatcell.multiln = 1;
var t = table(0);
getField("TRow-1").setAction("OnFocus", "t.SelectRow_MseFocusInRow(event.targetName)");
t.SelectCell_MseUp("TCell-1-0");
log(focused(), getField("TRow-1").readonly);
)js"),
            "\"TCell-1-0\" false\n");
}

TEST(DataModelScriptTest, ScrollBarsScroll) {
  EXPECT_EQ(Printed(std::string(kScrollTable) + R"js(
var t = table(10);
function place() { log(getField("TCell-0-0").value, getField("TButScroller").rect); }
place();
t.butScrollArrowDownFunc();
place();
moveMouse(0, 120);
t.mouseDownOnScrollBar();
t.mouseUpOnScrollBar(); // a page towards the click
place();
t.mouseDownOnScroller();
moveMouse(0, 20);
t.mouseUpOnScroller(); // dragged below the end
place();
t.mouseExitOfScroller();
data.SetTblDataRowSelected(5, "");
place();
)js"),
            "\"part 0\" [101,384,109,276.8]\n"
            "\"part 1\" [101,373.28,109,266.08]\n"
            "\"part 11\" [101,266.08,109,158.88]\n"
            "\"part 15\" [101,223.2,109,116]\n"
            "\"part 5\" [101,330.4,109,223.2]\n");
}

TEST(DataModelScriptTest, CellsHaveActions) {
  EXPECT_EQ(Printed(std::string(kScrollTable) + R"js(
var t = table(0);
t.scrollToRow(20);
t.SelectCell_MseUp("TCell-3-0");
t.SelectCell_MseUp("TCell-4-0");
show();
getField("All").checkThisBox(0, true);
getField("TCell-0-1").checkThisBox(0, true);
t.SelectCell_MseUp("TCell-0-1");
t.SelectCell_MseUp("TCell-9-0"); // empty
log(data.data[20][1].caption, getField("All").value, getScrollTableDataForCheckedRows("T", 1).nbrows);
uncheckAllScrollTableData("T", 1);
enableScrollTableCheckBoxes("T", 1, false);
log(getField("TCell-0-1").value, getField("TCell-0-1").readonly, getField("TCell-0-0").readonly);
log(getScrollTableDataForCheckedRows("T", 1).nbrows, getScrollTableDataForCheckedRows("T", 0).nbrows);
)js"),
            "\"part 20\"\n"
            "\"callback\" 24 0 \"x\"\n"
            "\"part 20\" \"\" \"3 / 3\" \"\"\n"
            "\"1\" \"Off\" 13\n"
            "\"Off\" true false\n"
            "0 0\n"
            "console launchURL https://example.org\n");
}

TEST(DataModelScriptTest, CarouselsShowViewsInTurn) {
  EXPECT_EQ(Printed(R"js(
var rows = [];
for (var i = 0; i < 5; i++) rows.push([String(i), "View " + i, "Text " + i, "v" + i]);
var views = new zb7nDataTable("V", false, rows, 5, 4);
addField("B0", "button", 0, [0, 0, 0, 0]).buttonPosition = position.iconTextV;
addField("B1", "button", 0, [0, 0, 0, 0]).buttonPosition = position.iconTextV;
var carousel = new zb7nControl3DViewCarousel(this, "C", "", ["B0", "B1"], 2, true);
carousel.BindToTable(views, [0, 1, 2, 3], [on("", "Select")], "ALL");
carousel.InitDisplay();
text("Name", views, [on("C", "Filter")]);
function show() {
  var a = field("B0"), b = field("B1");
  log(a.caption, a.icon, getField("B0").strokeColor, b.caption, b.icon, getField("B1").strokeColor);
  log(getField("Name").value);
}
show();
carousel.scrollToNext();
carousel.scrollToNext();
carousel.selectButtonView("B1");
show();
views.SetTblDataRowSelected(1, "");
show();
)js",
                    {"_zb7nicoblank", "v0", "v3", "v4"}),
            "\"Text 0\" \"v0\" [\"T\"] \"Text 1\" \"_zb7nicoblank\" [\"T\"]\n0\n"
            "\"Text 3\" \"v3\" [\"T\"] \"Text 4\" \"v4\" [\"G\",0]\n4\n"
            "\"Text 1\" \"_zb7nicoblank\" [\"G\",0] \"Text 2\" \"_zb7nicoblank\" [\"T\"]\n1\n");
}

TEST(DataModelScriptTest, ButtonsGetTheirLayoutBack) {
  EXPECT_EQ(Printed(R"js(
var rows = new zb7nDataTable("B", false, [["a", "First"], ["b", "Second"]], 2, 2);
addField("Picture", "button", 0, [0, 0, 0, 0]).buttonPosition = position.iconTextV;
var button = new zb7nControlButton(this, "Picture", "");
button.BindToTable(rows, [0, 1], [on("", "Filter")], "EMPTY");
function show() { log(getField("Picture").buttonPosition, field("Picture").icon, field("Picture").caption); }
button.InitDisplay();
show();
rows.SetTblDataRowSelected(1, "");
show();
rows.SetTblDataRowSelected(-1, "");
show();
)js",
                    {"_zb7nicoblank", "b"}),
            "0 \"_zb7nicoblank\" \"\"\n"
            "2 \"b\" \"Second\"\n"
            "0 \"_zb7nicoblank\" \"\"\n");
}

TEST(DataModelScriptTest, LayersOfFilledControlsAreShown) {
  EXPECT_EQ(Printed(R"js(
var group = new zb7nArray;
group.push("Bolts");
group.push("Nuts");
oLayerHandler.aLayerRBGroups.push(group);
var source = list("List", parts, []);
drop("Makers", makers, [on("", "Filter")]);
text("Part", parts, [on("", "Filter")]).sLayerName = "Nuts";
source.actionSelectRow(true, 1);
for (var i = 0; i < 3; i++) log(getOCGs()[i].name, getOCGs()[i].state);
oLayerHandler.showLayer("Gone");
oLayerHandler.ActivateLayers();
)js",
                    {}, {"Bolts", "Nuts", "Notes"}),
            "\"Bolts\" false\n\"Notes\" false\n\"Nuts\" true\n"
            "console  ERROR - couldn't find index layer for layer Gone\n");
}

}  // namespace
}  // namespace kvn::test

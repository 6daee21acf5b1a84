// What PMI do in a viewer: show what they are about, come and go, and take their colours from views.
#include "pdf_test.h"
#include "viewer.h"

namespace kvn::test {
namespace {

class PmiScriptTest : public PdfTest {
 protected:
  // In a scene that runs these files of resources/js. The steps find it as "scene", and node(name).
  std::string Run(const std::vector<std::string>& files, const std::string& steps) {
    std::string script;
    for (const std::string& file : files)
      script += ReadFile(KVN_TEST_MODELS "/../../resources/js/" + file + ".js").value_or("throw 'missing';");
    AddScene(AddPage(), nullptr);
    KVNPDFAnnotItem item;
    EXPECT_EQ(kvn.KVNPDFFind3DAnnotFromUID(document, nullptr, &item), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDF3DAnnotSetJavascriptChunk(nullptr, &item, "PMI", script.c_str()), KVN_SUCCESS);
    return RunInViewer(Saved(), R"js(
getAnnots3D(0)[0].activated = true;
var scene = getAnnots3D(0)[0].context3D;
function node(name) { return scene.scene.nodes.getByName(name); }
function item(name, value) { return '<item name="' + name + '" value="' + value + '"/>'; }
)js" + steps,
                       {"B\u00f6lt & Nut.1", "Plate.2", "Flat.3", "Datum A.4", "Second.5", "A.3D PMI.6"});
  }
};

TEST_F(PmiScriptTest, SelectedPmiShowsWhatItIsAbout) {
  EXPECT_EQ(Run({"utf8to16", "pmi_cross_highlight", "pmi_colors_per_view"}, R"js(
function show() { print(node("B\u00f6lt & Nut.1").color, node("Plate.2").color, node("Datum A.4").color); }
node("Flat.3").metadataString =
    item("Material", "Plate.2") + item("PDF Referenced Item ID 0", "B\u00c3\u00b6lt &amp; Nut.1,3") +
    item("PDF Referenced Item ID 7", "Gone.9") + item("PDF Referenced Datum ID 0", "Datum A.4");
node("Second.5").metadataString = item("PDF Referenced Item ID 1", "Plate.2,-1,0.000000,0.000000,1.000000") +
    item("PDF Referenced Item ID 2", "Datum A.4,-1,-1.000000,-1.000000,-1.000000");
scene.select("Flat.3");
show();
print(scene.menu.has("LINKEDPMIS"), scene.menu.has("DATUMS"));
scene.choose("DATUMS");
show();
scene.runtime.setView("Second");  // its colours stay below the highlighted
show();
scene.select("Plate.2");
show();
print(scene.menu.has("DATUMS"));
scene.choose("CROSSHIGHLIGHT");
scene.select("Flat.3");
scene.runtime.setView("First");
show();
)js"),
            "[1,0,0,3] null null\n"
            "false true\n"
            "[1,0,0,3] null [0,1,0]\n"
            "null [0,0,1] null\n"
            "null [0,0,1] null\n"
            "false\n"
            "null null null\n");
}

TEST_F(PmiScriptTest, AllPmiComeAndGo) {
  EXPECT_EQ(Run({"pmi_status", "pmi_menu"}, R"js(
function show() { print(node("Plate.2").visible, node("Flat.3").visible, node("Datum A.4").visible); }
node("Flat.3").parent = node("Datum A.4").parent = node("A.3D PMI.6");
node("Datum A.4").visible = false;
scene.choose("PMISHOW");
show();
scene.choose("PMISHOW");
show();
scene.choose("PMISHOW");
node("Datum A.4").visible = true;  // as the next view has it
scene.runtime.setView("Second");
show();
scene.choose("PMISHOW");
show();
)js"),
            "true false false\n"
            "true true false\n"
            "true false false\n"
            "true false true\n");
}

}  // namespace
}  // namespace kvn::test

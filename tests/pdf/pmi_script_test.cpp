// What PMI do in a viewer: show what they are about, come and go, and take their colours from views.
#include "pdf_test.h"
#include "viewer.h"

namespace kvn::test {
namespace {

// An attribute as viewers hand it out.
std::string Item(const std::string& name, const std::string& value) {
  // Nothing is escaped here, so callers must write &amp; for an ampersand themselves.
  return "<item name=\"" + name + "\" value=\"" + value + "\"/>";
}

class PmiScriptTest : public PdfTest {
 protected:
  // In a scene that runs these files of resources/js.
  std::string Run(const std::vector<std::string>& files, const nlohmann::json& nodes, const std::string& steps) {
    std::string script;
    // The files are joined in the given order into one script. An unreadable file becomes a throw,
    // so it cannot pass unnoticed as empty text.
    for (const std::string& file : files)
      script += ReadFile(KVN_TEST_MODELS "/../../resources/js/" + file + ".js").value_or("throw 'missing';");
    AddScene(AddPage(), nullptr);
    KVNPDFAnnotItem item;
    // The scene was added without a name, and a null identifier is enough to find it.
    EXPECT_EQ(api.KVNPDFFind3DAnnotFromUID(document, nullptr, &item), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDF3DAnnotSetJavascriptChunk(nullptr, &item, "PMI", script.c_str()), KVN_SUCCESS);
    return RunInViewer(Saved(), "activate();\n" + steps, nodes);
  }
};

TEST_F(PmiScriptTest, SelectedPmiShowsWhatItIsAbout) {
  // The two bytes of ö in UTF-8 appear here as two characters, which the script must join to match
  // the node. The 3 after the comma returns as the last number of [1,0,0,3]. Gone.9 has no node
  // and must do no harm.
  const std::string about = Item("Material", "Plate.2") +
                            Item("PDF Referenced Item ID 0", "B\u00c3\u00b6lt &amp; Nut.1,3") +
                            Item("PDF Referenced Item ID 7", "Gone.9") + Item("PDF Referenced Datum ID 0", "Datum A.4");
  // Plate.2 turns blue in view Second, without a fourth number for its -1, while three colour
  // values of -1 leave Datum A.4 uncoloured.
  const std::string colors = Item("PDF Referenced Item ID 1", "Plate.2,-1,0.000000,0.000000,1.000000") +
                             Item("PDF Referenced Item ID 2", "Datum A.4,-1,-1.000000,-1.000000,-1.000000");
  const nlohmann::json nodes = {"B\u00f6lt & Nut.1",
                                "Plate.2",
                                {{"name", "Flat.3"}, {"metadata", about}},
                                "Datum A.4",
                                {{"name", "Second.5"}, {"metadata", colors}}};
  // Picking Flat.3 colours the bolt red, and DATUMS adds the green datum. View Second replaces
  // both with its own blue plate, which picking Plate.2 leaves alone. After CROSSHIGHLIGHT and
  // view First no colour remains.
  EXPECT_EQ(Run({"utf8to16", "pmi_cross_highlight", "pmi_colors_per_view"}, nodes, R"js(
function show() { log(node("B\u00f6lt & Nut.1").color, node("Plate.2").color, node("Datum A.4").color); }
pick("Flat.3");
show();
log(offers("LINKEDPMIS"), offers("DATUMS"));
menu("DATUMS");
show();
view("Second");  // its colours stay below the highlighted
show();
pick("Plate.2");
show();
log(offers("DATUMS"));
menu("CROSSHIGHLIGHT");
pick("Flat.3");
view("First");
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
  const nlohmann::json pmi = {{{"name", "Flat.3"}, {"box", {0, 0, 0, 1, 1, 0}}},
                              {{"name", "Datum A.4"}, {"box", {0, 0, 0, 1, 1, 0}}}};
  const nlohmann::json nodes = {"Plate.2", {{"name", "A.3D PMI.6"}, {"box", nullptr}, {"children", pmi}}};
  // The menu brings back what was visible before, not everything: Datum A.4, hidden at the start,
  // stays hidden after the second call. While PMI are off, a new view is hidden too, but its state
  // is kept, so the last call shows Datum A.4 and not Flat.3.
  EXPECT_EQ(Run({"pmi_status", "pmi_menu"}, nodes, R"js(
var nodes = getAnnots3D(0)[0].context3D.scene.nodes;
function show() { log(node("Plate.2").visible, node("Flat.3").visible, node("Datum A.4").visible); }
nodes.getByName("Datum A.4").visible = false;
menu("PMISHOW");
show();
menu("PMISHOW");
show();
menu("PMISHOW");
nodes.getByName("Datum A.4").visible = true;  // as the next view has it
view("Second");
show();
menu("PMISHOW");
show();
)js"),
            "true false false\n"
            "true true false\n"
            "true false false\n"
            "true false true\n");
}

}  // namespace
}  // namespace kvn::test

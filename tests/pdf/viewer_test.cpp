// The scripts of the library work together in a viewer.
#include "viewer.h"

#include "pdf_test.h"

namespace kvn::test {
namespace {

class ViewerTest : public PdfTest {
 protected:
  void SetUp() override {
    PdfTest::SetUp();
    page = AddPage();
    scene = AddScene(page, "Say \"B\"");
    KVNPDFAnnotItem item;
    EXPECT_EQ(api.KVNPDFFind3DAnnotFromUID(document, nullptr, &item), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDF3DAnnotAddJavascriptHelper(nullptr, &item, "ALL"), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDF3DAnnotAddJavascriptStandardEventOn3dAnnot(&item), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDF3DAnnotAddJavascriptClippingPlaneCalculationOn3dAnnot(&item), KVN_SUCCESS);
    AddScene(page, "Gear");
  }

  template <class Data, class Create>
  void AddLink(Data data, Create create) {
    data.m_p3DAnnot = scene;
    KVNPDFAction action = nullptr;
    EXPECT_EQ(create(&data, &action), KVN_SUCCESS);
    const auto link_data = Prepared<KVNPDFLinkData>();
    KVNPDFLink link = nullptr;
    EXPECT_EQ(api.KVNPDFLinkCreate(document, &link_data, &link), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFPageInsertLink(page, link, &rectangle), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFLinkAddAction(link, action), KVN_SUCCESS);
  }

  const KVNPDFRectData rectangle{sizeof rectangle, 10, 20, 110, 70};
  KVNPDFPage page = nullptr;
  KVNPDF3DAnnot scene = nullptr;
};

TEST_F(ViewerTest, LinksAndScenesTalkToEachOther) {
  auto view = Prepared<KVNPDFActionSetViewData>();
  view.m_iViewIndex = 2;
  AddLink(view, api.KVNPDFActionSetViewCreate);
  auto style = Prepared<KVNPDFActionSetRenderingStyleData>();
  style.m_eRenderingStyle = kKVNPDFRenderTransparent;
  AddLink(style, api.KVNPDFActionSetRenderingStyleCreate);
  AddLink(Prepared<KVNPDFActionPauseAnimationData>(), api.KVNPDFActionPauseAnimationCreate);

  EXPECT_EQ(RunInViewer(Saved(), R"js(
var heard = [];
function listen(type, value) {
  zb7nRegisterDocumentCallback(type, 0, null, type, function (sender, object, args) { heard.push(value(args)); });
}
link(0, 2); // opens the scene, which brings the functions of the document along
listen("VIEW_CHANGE", function (index) { return index; });
listen("3DNODE_SELECTED", function (args) { return args.node.name; });
link(0, 2);
link(0, 3);
link(0, 4);
var scene = getAnnots3D(0)[0].context3D;
pick("Bolt.1");
log(heard, scene.scene.renderMode, playing(), getAnnots3D(0)[1].activated);
log(ZB7N_getAnnot3DFromUUID(ZB7N_findAnnot3DUUID(0, 0)).name, dirty);
)js",
                        {"Bolt.1"}),
            "[2,\"Bolt.1\"] \"transparent\" false false\n"
            "\"Say \\\"B\\\"\" false\n");
}

TEST_F(ViewerTest, AnnotationsOfOneArtworkAreToldApart) {
  auto artwork = Prepared<KVNPDF3DArtworkData>();
  const std::string path = TemporaryPath(".prc");
  EXPECT_TRUE(WriteFile(path, "PRC"));
  EXPECT_EQ(api.KVNPDF3DStreamCreateFromFile(document, path.c_str(), 1, &artwork.m_pStream), KVN_SUCCESS);
  KVNPDF3DArtwork shared = nullptr;
  EXPECT_EQ(api.KVNPDF3DArtworkCreate(document, &artwork, &shared), KVN_SUCCESS);
  AddScene(page, "Left", shared);
  AddScene(page, "Right", shared);
  EXPECT_EQ(RunInViewer(Saved(), R"js(
activate(2);
var annots = getAnnots3D(0), uid = annots[2].context3D._zb7n_getAnnot3DUUID;
log(uid(annots[2]) == uid("Left"), uid(annots[3]) == uid("Right"), uid("Left") == uid("Right"));
)js",
                        {"Bolt.1"}),
            "true true false\n");
}

TEST_F(ViewerTest, LinksPlayAnimationsOfTheStream) {
  auto start = Prepared<KVNPDFActionStartAnimationData>();
  start.m_uiAnimationIndex = 1;
  start.m_bNativeAnimation = 1;
  start.m_dStartTime = 0.5;
  start.m_dEndTime = 2.25;
  AddLink(start, api.KVNPDFActionStartAnimationCreate);
  AddLink(Prepared<KVNPDFActionPauseAnimationData>(), api.KVNPDFActionPauseAnimationCreate);
  AddLink(Prepared<KVNPDFActionResumeAnimationData>(), api.KVNPDFActionResumeAnimationCreate);
  EXPECT_EQ(RunInViewer(Saved(), R"js(
link(0, 2);
var scene = getAnnots3D(0)[0].context3D;
function step(seconds) { tick(seconds); log(scene.theAnimation.length, scene.theAnimation.currentTime); }
step(1);
link(0, 3);
step(1);
link(0, 4);
step(1);
)js",
                        {"Bolt.1"}),
            "5 1.5\n5 1.5\n5 2.25\n");
}

TEST_F(ViewerTest, ScenesShowWhatIsSelected) {
  EXPECT_EQ(RunInViewer(Saved(), R"js(
var annot = getAnnots3D(0)[0];
annot.activated = true;
var scene = annot.context3D, nodes = scene.scene.nodes, camera = scene.scene.cameras.getByIndex(0);
nodes.getByIndex(1).transform.translateInPlace(new scene.Vector3(5, 0, 0));
tick(0);
log(camera.near, camera.far > 100);
var selection = new scene.zb7nSceneMultiSelectionMgr(scene, new scene.Color(1, 0, 0), this);
selection.addNodeToSelection("Nut.2");
selection.colorizeSelectedNodes();
log(nodes.getByIndex(0).opacity, node("Bolt.1").color, nodes.getByIndex(1).opacity, node("Nut.2").color);
ZB7N_fitSelectedNodes(scene, selection.getSelectedNodes());
log(camera.targetPosition.x, camera.targetPosition.y);
selection.resetSelection();
log(nodes.getByIndex(0).opacity, node("Nut.2").color);
)js",
                        {"Bolt.1", "Nut.2"}),
            "0.1 true\n"
            "0.2 null 1 [1,0,0]\n"
            "5 0\n"
            "1 null\n");
}

}  // namespace
}  // namespace kvn::test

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
    EXPECT_EQ(kvn.KVNPDFFind3DAnnotFromUID(document, nullptr, &item), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDF3DAnnotAddJavascriptHelper(nullptr, &item, "ALL"), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDF3DAnnotAddJavascriptStandardEventOn3dAnnot(&item), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDF3DAnnotAddJavascriptClippingPlaneCalculationOn3dAnnot(&item), KVN_SUCCESS);
    AddScene(page, "Gear");
  }

  template <class Data, class Create>
  void AddLink(Data data, Create create) {
    data.m_p3DAnnot = scene;
    KVNPDFAction action = nullptr;
    EXPECT_EQ(create(&data, &action), KVN_SUCCESS);
    const auto link_data = Prepared<KVNPDFLinkData>();
    KVNPDFLink link = nullptr;
    EXPECT_EQ(kvn.KVNPDFLinkCreate(document, &link_data, &link), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDFPageInsertLink(page, link, &rectangle), KVN_SUCCESS);
    EXPECT_EQ(kvn.KVNPDFLinkAddAction(link, action), KVN_SUCCESS);
  }

  const KVNPDFRectData rectangle{sizeof rectangle, 10, 20, 110, 70};
  KVNPDFPage page = nullptr;
  KVNPDF3DAnnot scene = nullptr;
};

TEST_F(ViewerTest, LinksAndScenesTalkToEachOther) {
  auto view = Prepared<KVNPDFActionSetViewData>();
  view.m_iViewIndex = 2;
  AddLink(view, kvn.KVNPDFActionSetViewCreate);
  auto style = Prepared<KVNPDFActionSetRenderingStyleData>();
  style.m_eRenderingStyle = kKVNPDFRenderTransparent;
  AddLink(style, kvn.KVNPDFActionSetRenderingStyleCreate);
  AddLink(Prepared<KVNPDFActionPauseAnimationData>(), kvn.KVNPDFActionPauseAnimationCreate);

  EXPECT_EQ(RunInViewer(Saved(), R"js(
var heard = [];
function listen(type, value) {
  zb7nRegisterDocumentCallback(type, 0, null, type, function (sender, object, args) { heard.push(value(args)); });
}
click(0, 2); // opens the scene, which brings the functions of the document along
listen("VIEW_CHANGE", function (index) { return index; });
listen("3DNODE_SELECTED", function (args) { return args.node.name; });
click(0, 2);
click(0, 3);
click(0, 4);
var scene = getAnnots3D(0)[0].context3D;
scene.select("Bolt.1");
print(heard, scene.scene.renderMode, scene.runtime.isPlaying, getAnnots3D(0)[1].activated);
print(ZB7N_getAnnot3DFromUUID(ZB7N_findAnnot3DUUID(0, 0)).name, dirty);
)js",
                        {"Bolt.1"}),
            "[2,\"Bolt.1\"] \"transparent\" false false\n"
            "\"Say \\\"B\\\"\" false\n");
}

TEST_F(ViewerTest, LinksPlayAnimationsOfTheStream) {
  auto start = Prepared<KVNPDFActionStartAnimationData>();
  start.m_uiAnimationIndex = 1;
  start.m_bNativeAnimation = 1;
  start.m_dStartTime = 0.5;
  start.m_dEndTime = 2.25;
  AddLink(start, kvn.KVNPDFActionStartAnimationCreate);
  AddLink(Prepared<KVNPDFActionPauseAnimationData>(), kvn.KVNPDFActionPauseAnimationCreate);
  AddLink(Prepared<KVNPDFActionResumeAnimationData>(), kvn.KVNPDFActionResumeAnimationCreate);
  EXPECT_EQ(RunInViewer(Saved(), R"js(
click(0, 2);
var scene = getAnnots3D(0)[0].context3D;
function tick(seconds) { scene.tick(seconds); print(scene.scene.active.length, scene.scene.active.currentTime); }
tick(1);
click(0, 3);
tick(1);
click(0, 4);
tick(1);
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
scene.tick(0);
print(camera.near, camera.far > 100);
var selection = new scene.zb7nSceneMultiSelectionMgr(scene, new scene.Color(1, 0, 0), this);
selection.addNodeToSelection("Nut.2");
selection.colorizeSelectedNodes();
print(nodes.getByIndex(0).opacity, nodes.getByIndex(0).color, nodes.getByIndex(1).opacity, nodes.getByIndex(1).color);
ZB7N_fitSelectedNodes(scene, selection.getSelectedNodes());
print(camera.targetPosition.list);
selection.resetSelection();
print(nodes.getByIndex(0).opacity, nodes.getByIndex(1).color);
)js",
                        {"Bolt.1", "Nut.2"}),
            "0.1 true\n"
            "0.2 null 1 [1,0,0]\n"
            "[5,0,0]\n"
            "1 null\n");
}

}  // namespace
}  // namespace kvn::test

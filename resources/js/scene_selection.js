// The nodes that are highlighted in the scene: one selection for rows of tables, searches, actions and the data model.
// Older viewers can't colour single nodes.
var oMultiSelectMgr = new zb7nSceneMultiSelectionMgr(this, new Color(1, 0, 0), host);
oMultiSelectMgr.getNodes();  // takes longer than a click may

// In place of those before. Tables and searches have the settings in members of these names; what they leave open stays.
function zb7nHighlightNodes(names, settings) {
  if (host.app.viewerVersion < 11) return;
  oMultiSelectMgr.forgetSelection();
  for (var i = 0; i < names.length; i++) oMultiSelectMgr.addNodeToSelection(names[i], true);
  if (oMultiSelectMgr.getSelectedNodes().length == 0) {
    oMultiSelectMgr.restoreOthers();
    return;
  }
  var members = { bIsBlinking: "bIsHighlightBlinking", iBlinkNumber: "iHighlightBlinkNumber",
                  iBlinkPeriod: "iHighlightBlinkPeriod", dLevelOpacity: "iHighlightLevelOpacity",
                  sHighlightMode: "iHighlightMode", bIgnorePmi: "bIgnorePmi" };
  for (var member in members)
    if (settings[members[member]] != undefined) oMultiSelectMgr[member] = settings[members[member]];
  var color = settings.aHighlightNodeColor;
  if (color) oMultiSelectMgr.oHighlightNodeColor = new Color(color[0], color[1], color[2]);
  oMultiSelectMgr.bEnableAutoFit = oMultiSelectMgr.sHighlightMode == "part-isolate";
  oMultiSelectMgr.colorizeSelectedNodes();
  oMultiSelectMgr.emitNodesHighlightedCallback();
}

// Views set the looks of all nodes anew, the first one perhaps after this script: only a picture shows that they are done.
var zb7nIsViewNew = false;
var zb7nSelectionViewHandler = new CameraEventHandler();
zb7nSelectionViewHandler.onEvent = function (event) {
  if (event.view) zb7nIsViewNew = true;
};
runtime.addEventHandler(zb7nSelectionViewHandler);
var zb7nSelectionRenderHandler = new RenderEventHandler();
zb7nSelectionRenderHandler.onEvent = function (event) {
  if (zb7nIsViewNew) oMultiSelectMgr.showAgain();
  zb7nIsViewNew = false;
};
runtime.addEventHandler(zb7nSelectionRenderHandler);

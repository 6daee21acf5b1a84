// Ties the nodes of the scene to a data table: what is picked here chooses its row, and the other way round. Document and
// scene may start in any order: each asks for the other when it needs it. While users edit what clicks do, these do
// nothing else.
function zb7nNodesControl() {
  return host.mapAnnot3DControls && !host.zb7nActionEditingMode ? host.mapAnnot3DControls[lookupinstance()] : undefined;
}

// The scene itself has no name.
function findtablerowfromnode(dataTable, idxcol, nodename) {
  if (!nodename) return -1;
  for (var row = 0; row < dataTable.nbrows; row++)
    if (dataTable.getData(row, idxcol, "caption") == nodename) return row;
  return -1;
}
// A part stands for everything below it.
function getrowidx_forselectednode(dataTable, idxcol, node) {
  for (var at = node; at; at = at.parent) {
    var row = findtablerowfromnode(dataTable, idxcol, at.name);
    if (row != -1) return row;
  }
  return -1;
}
// A PMI without a row stands for what it is about, if the host wants it.
function zb7nRowOfReferences(control, node) {
  if (typeof _zb7nlm_readReferences == "undefined") return -1;
  if (!control.bPMICrossSelect && !_zb7nlm_PMIDataModelCrossSelect) return -1;
  var references = _zb7nlm_readReferences(node, "Referenced Item"), row = -1;
  for (var i = 0; i < references.length && row == -1; i++)
    row = getrowidx_forselectednode(control.aTableData, control.aTableDataMapCols[0], references[i].node);
  return row;
}
function actionSelectNodeFrom3D(control, node) {
  var row = getrowidx_forselectednode(control.aTableData, control.aTableDataMapCols[0], node);
  if (row == -1) row = zb7nRowOfReferences(control, node);
  var position = row == -1 ? -1 : control.GetIndexInMap(row);
  if (position != -1) control.actionSelectRow(true, position);
}
function actionUnselectNodes(control) {
  control.actionUnselectRows();
}

// The node that the data model is selecting: hearing of it is no news.
var zb7nNodeFromDataModel;
function actionSelectNodeFromDataModel(annot3duid, nodeuid, bFitSelectedMode) {
  var node;
  try {
    node = scene.nodes.getByName(nodeuid);
  } catch (e) {
    return;  // some viewers throw when there is none
  }
  if (!node) return;
  if (!scene.selectedNode || scene.selectedNode.name != node.name) {
    zb7nNodeFromDataModel = node.name;
    scene.selectedNode = node;
  }
  if (bFitSelectedMode) host.ZB7N_fitSelected(annot3duid);
}

function zb7nApplyHighlightSettings(settings) {
  var color = settings.oHighlightNodeColor;
  oMultiSelectMgr.oHighlightNodeColor = new Color(color.r, color.g, color.b);
  oMultiSelectMgr.dLevelOpacity = settings.dLevelOpacity;
  oMultiSelectMgr.bIsBlinking = settings.bIsBlinking;
  oMultiSelectMgr.iBlinkNumber = settings.iBlinkNumber;
  oMultiSelectMgr.iBlinkPeriod = settings.iBlinkPeriod;
  oMultiSelectMgr.bEnableAutoFit = settings.bEnableAutoFit;
  oMultiSelectMgr.bIgnorePmi = false;
  // In the order of _ZB7N_HIGHLIGHTMODE.
  var modes = ["part-isolate", "part-and-transparency", "part-and-transparency", "part-color"];
  oMultiSelectMgr.sHighlightMode = modes[settings.eHighlightMode];
}
function actionHighlightNodes(names) {
  if (host.app.viewerVersion < 11) return;
  var control = zb7nNodesControl();
  if (control) zb7nApplyHighlightSettings(control.oHighlightMgr);
  oMultiSelectMgr.resetSelection();
  for (var i = 0; i < names.length; i++) oMultiSelectMgr.addNodeToSelection(names[i], true);
  oMultiSelectMgr.colorizeSelectedNodes();
  oMultiSelectMgr.emitNodesHighlightedCallback();
}
function actionUnhighlightUnselectNodes(control) {
  if (host.app.viewerVersion >= 11) oMultiSelectMgr.resetSelection();
  host.zb7nEmitDocumentCallback(this, "3D_DOUBLE_CLICK");
  if (control) control.SetDataRowSelected(-1, false);
}

// Rows are chosen before the document hears of the selection.
var zb7nPickHandler = new SelectionEventHandler();
zb7nPickHandler.onEvent = function (event) {
  if (zb7nNodeFromDataModel && (!event.selected || event.node.name == zb7nNodeFromDataModel)) {
    if (event.selected) zb7nNodeFromDataModel = undefined;
    return;
  }
  zb7nNodeFromDataModel = undefined;
  var control = zb7nNodesControl();
  if (!control) return;
  actionUnselectNodes(control);
  if (event.selected) actionSelectNodeFrom3D(control, event.node);
};
runtime.removeEventHandler(zb7nNodeSelectionHandler);
runtime.addEventHandler(zb7nPickHandler);
runtime.addEventHandler(zb7nNodeSelectionHandler);

// A double click into the void takes back what was chosen.
runtime.removeEventHandler(oDoubleClickOn3dHandler.handler);
oDoubleClickOn3dHandler = new zb7nSceneDoubleClickOn3dHandler(this, function () {
  actionUnhighlightUnselectNodes(zb7nNodesControl());
});

// What the document chose before the scene was there.
function zb7nCatchUpWithNodes(control) {
  var name = control.sInitnodeuid, names = control.aInitNodesToHighlight;
  control.sInitnodeuid = "";
  control.aInitNodesToHighlight = [];
  if (name) actionSelectNodeFromDataModel(lookupinstance(), name, control.bFitSelectedMode);
  if (names && names.length > 0) actionHighlightNodes(names);
}
var zb7nNodesRenderHandler = new RenderEventHandler();
zb7nNodesRenderHandler.onEvent = function (event) {
  var control = zb7nNodesControl();
  if (control) zb7nCatchUpWithNodes(control);
};
runtime.addEventHandler(zb7nNodesRenderHandler);

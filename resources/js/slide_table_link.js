// Slide tables whose rows stand for nodes of a 3D scene: a row that is clicked highlights its nodes, and a node that is
// picked selects its row.
function _zb7nST_3D_SelectRow_MseUp(thetable, clickedfieldname, bChangeFocus) {
  zb7nEmitDocumentCallback(thetable.uniqname, "BOM_SELECTED");
  if (!thetable.highlightRowInTable(clickedfieldname, bChangeFocus, thetable.ScrollableFirstRowDisp)) return;
  if (thetable.annot3duid)
    _zb7n_withScene(thetable.docObject, thetable.annot3dname, thetable.annot3duid, function (scene) {
      scene.highlightNodesForCurrentRow(thetable);
    });
}
function _zb7nST_3D_SelectRow_MseFocusInRow(thetable, clickedfieldname, bChangeFocus) {
  thetable.SelectRow_MseFocusInRow(clickedfieldname);
}

// The names of the nodes of each row.
function zb7nLinkTableTo3D(thetable, annot3dname, annot3duid, aNodesToHighlight) {
  thetable.annot3dname = annot3dname;
  thetable.annot3duid = annot3duid;
  thetable.aNodesToHighlight = aNodesToHighlight;
  thetable.aMapNodenameToRowIdx = {};
  for (var row = 0; row < aNodesToHighlight.length; row++)
    for (var i = 0; i < aNodesToHighlight[row].length; i++)
      thetable.aMapNodenameToRowIdx[aNodesToHighlight[row][i]] = row;

  function listen(id, priority, type, react) {
    id = thetable.uniqname + id + annot3duid;
    zb7nUnregisterDocumentCallback(id);
    zb7nRegisterDocumentCallback(id, priority, thetable, type, function (scene, table, args) {
      if (scene.lookupinstance && scene.lookupinstance() == table.annot3duid) react(scene, table, args);
    });
  }
  listen("DoubleClick", 500, "3D_DOUBLE_CLICK", function (scene, table) {
    scene.oMultiSelectMgr.resetSelection();
    table.resetRowHighlights();
  });
  listen("NodeSelected", 750, "3DNODE_SELECTED", function (scene, table, args) {
    if (args.isSelected) scene.highlightbomrow_forselectednode(table, args.node);
  });
}

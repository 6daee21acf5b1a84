// Rows of tables and the nodes that they stand for.
function highlightNodesForCurrentRow(zb7nSTObj) {
  zb7nHighlightNodes(zb7nSTObj.aNodesToHighlight[zb7nSTObj.iSelectedRowIdxInTable] || [], zb7nSTObj);
}
// A part stands for everything below it.
function highlightbomrow_forselectednode(zb7nSTObj, node) {
  for (var at = node; at; at = at.parent) {
    var row = zb7nSTObj.aMapNodenameToRowIdx[at.name];
    if (typeof row != "number") continue;
    oMultiSelectMgr.resetSelection();
    zb7nSTObj.scrollToRow(row);
    return;
  }
}

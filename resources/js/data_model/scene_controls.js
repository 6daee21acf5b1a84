// The nodes and the views of a 3D scene as controls. What the scene can't do yet it finds here when it starts:
// sInitnodeuid, aInitNodesToHighlight, iInitView.
var _ZB7N_HIGHLIGHTMODE = {
  ISOLATENODES: 0,
  COLORNODES_AND_TRANSPARENCY: 1,
  ISOLATENODES_COLORFACES_AND_TRANSPARENCY: 2,
  COLORNODES: 3
};

// How a scene shows highlighted nodes.
function zb7nHighlightMgr() {
  this.oHighlightNodeColor = { r: 1, g: 0, b: 0 };
  this.dLevelOpacity = 0.2;
  this.bIsBlinking = false;
  this.iBlinkNumber = 3;
  this.iBlinkPeriod = 300;
  this.eHighlightMode = _ZB7N_HIGHLIGHTMODE.COLORNODES_AND_TRANSPARENCY;
  this.bEnableAutoFit = false;
}
// Parts of red, green and blue from 0 to 1.
zb7nHighlightMgr.prototype.setHighlightColor = function (r, g, b) {
  this.oHighlightNodeColor = { r: r, g: g, b: b };
};
zb7nHighlightMgr.prototype.setLevelOpacity = function (d) {
  this.dLevelOpacity = d;
};
zb7nHighlightMgr.prototype.setIsBlinking = function (b) {
  this.bIsBlinking = b;
};
zb7nHighlightMgr.prototype.setBlinkNumber = function (n) {
  this.iBlinkNumber = n;
};
// In milliseconds.
zb7nHighlightMgr.prototype.setBlinkPeriod = function (ms) {
  this.iBlinkPeriod = ms;
};
zb7nHighlightMgr.prototype.setHighlightMode = function (mode) {
  this.eHighlightMode = mode;
};
zb7nHighlightMgr.prototype.setEnableAutoFit = function (b) {
  this.bEnableAutoFit = b;
};

// The first column has the names of nodes.
function zb7nControl3DAnnot(thedoc, ctrluuid, layername, annotname) {
  zb7nControl3DAnnot.super_.call(this, thedoc, ctrluuid, layername);
  this.annot3dname = annotname;
  this.annot3duid = ctrluuid;
  this.sInitnodeuid = "";
  this.aInitNodesToHighlight = [];
  this.bFitSelectedMode = false;
  this.oHighlightMgr = new zb7nHighlightMgr();
}
_zb7n_inherits(zb7nControl3DAnnot, zb7nControl);

zb7nControl3DAnnot.prototype.GetContext = function () {
  return _zb7n_getAnnot3DContextIfActivated(this.docObject, this.annot3dname, this.annot3duid);
};
zb7nControl3DAnnot.prototype.FilterFromTable = function () {};
zb7nControl3DAnnot.prototype.HighlightFromTable = function (rows) {
  var names = [];
  for (var i = 0; rows && i < rows.length; i++) {
    var rowInMap = this.GetIndexInMap(rows[i]);
    if (rowInMap == -1) continue;
    names.push(this.GetCell(rowInMap, 0));
    this.idxrowdatainmapcurrent = rowInMap;
  }
  this.actionHighlightRows(rows ? names : null);
};
zb7nControl3DAnnot.prototype.SelectFromTable = zb7nControl.prototype.SelectFirstOrNone;
zb7nControl3DAnnot.prototype.actionHighlightRows = function (names) {
  if (this.IsChoosing()) return;
  var context = this.GetContext();
  if (context && names) context.actionHighlightNodes(names);
  else if (context) context.actionUnhighlightUnselectNodes(this);
  else {
    this.aInitNodesToHighlight = names || [];
    if (!names) this.sInitnodeuid = "";
  }
};
zb7nControl3DAnnot.prototype.ShowSelected = function (rowInMap, nodeuid) {
  var context = this.GetContext();
  if (context) context.actionSelectNodeFromDataModel(this.annot3duid, nodeuid, this.bFitSelectedMode);
  else this.sInitnodeuid = nodeuid;
};

// The first column has the positions of views in the annotation.
function zb7nControl3DAnnotViewList(thedoc, ctrluuid, layername, annot3duid, annotname, bIsViewTransitionActiv) {
  zb7nControl3DAnnotViewList.super_.call(this, thedoc, ctrluuid, layername);
  this.annot3dname = annotname;
  this.annot3duid = annot3duid;
  this.bIsViewTransitionActiv = bIsViewTransitionActiv;
  this.iInitView = -1;
}
_zb7n_inherits(zb7nControl3DAnnotViewList, zb7nControl);

zb7nControl3DAnnotViewList.prototype.GetContext = zb7nControl3DAnnot.prototype.GetContext;
zb7nControl3DAnnotViewList.prototype.FilterFromTable = function () {};
zb7nControl3DAnnotViewList.prototype.SelectFromTable = function (rows) {
  if (rows) this.SelectFirstOf(rows);
};
zb7nControl3DAnnotViewList.prototype.ShowSelected = function (rowInMap, viewidx) {
  var context = this.GetContext(), index = parseInt(viewidx, 10);
  if (context) context.actionSelectViewFromDataModel(index, this.bIsViewTransitionActiv);
  else this.iInitView = index;
};

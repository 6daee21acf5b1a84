// The data model of a document: controls show rows of data tables, and tell each other which row was chosen.
//
// A control shows the rows of its table that stand in aTableDataMapRows. A "row in map" is a position in that list.
// aControlsSrc says what the control does when another one chooses rows of the table.

function zb7nArray() {}
zb7nArray.prototype = [];
zb7nArray.prototype.reset = function () {
  this.length = 0;
};
zb7nArray.prototype.getIdxElem = function (x) {
  for (var i = 0; i < this.length; i++) if (this[i] == x) return i;
  return -1;
};
zb7nArray.prototype.addUniqueToEnd = function (x) {
  var at = this.getIdxElem(x);
  if (at != -1) this.splice(at, 1);
  this.push(x);
};

function _zb7n_createObject_forinheritance(prototype) {
  function Heir() {}
  Heir.prototype = prototype;
  return new Heir();
}
function _zb7n_inherits(ctor, superCtor) {
  ctor.super_ = superCtor;
  ctor.prototype = _zb7n_createObject_forinheritance(superCtor.prototype);
}

// By their names.
var _zb7n_controls = {};

function zb7nControl(thedoc, ctrluuid, layername) {
  this.docObject = thedoc;
  this.sUuid = ctrluuid;
  this.sLayerName = layername;
  this.idxrowdatainmapcurrent = -1;
  this.ControlSourceDirectClick = "";
  this.aTableDataMapRows = [];
  this.oPositionsInMap = {};
  _zb7n_controls[ctrluuid] = this;
}
zb7nControl.prototype.BindToTable = function (aTable, aTableMapCol, aControlsSrc, sDefaultFilter, sDefaultValue) {
  this.aTableData = aTable;
  this.aTableDataMapCols = aTableMapCol;
  this.aControlsSrc = aControlsSrc;
  this.sDefaultFilter = sDefaultFilter;
  this.sDefaultValue = sDefaultValue;
  zb7nUnregisterDocumentCallback(this.sUuid);
  zb7nRegisterDocumentCallback(this.sUuid, 1000, this, "DATAJOINTRESULT_ONTABLE" + aTable.uniqname,
                               this.DataJointResultOnTableHandler);
};

// What the control shows of a row.
zb7nControl.prototype.GetCell = function (rowInMap, boundColumn, property) {
  var column = this.aTableDataMapCols[boundColumn];
  return this.aTableData.getData(this.aTableDataMapRows[rowInMap], column, property || "caption");
};
zb7nControl.prototype.GetIndexInMap = function (rowInTable) {
  var position = this.oPositionsInMap[rowInTable];
  return position == undefined ? -1 : position;
};

// --- choosing a row

// Tells the others. While that lasts the current row is -2.
zb7nControl.prototype.SetDataRowSelected = function (rowInMap, bdirectclick) {
  if (this.aTableData == undefined) {
    console.println("zb7nControl aTableData undefined !!");
    return;
  }
  var current = this.idxrowdatainmapcurrent;
  if (!bdirectclick && (current == rowInMap || current == -2)) return;
  this.idxrowdatainmapcurrent = -2;
  var rowInTable = this.aTableDataMapRows[rowInMap], isrow = rowInTable != undefined;
  // Lists that are filled choose a row in turn: that belongs to the same choice.
  var layers = this.docObject.oLayerHandler, ispart = layers.bIsCollecting;
  if (isrow && bdirectclick && !ispart) layers.resetListLayersToBeActivated();
  layers.bIsCollecting = true;
  this.aTableData.SetTblDataRowSelected(isrow ? rowInTable : -1, this.sUuid);
  layers.bIsCollecting = ispart;
  if (isrow) layers.ActivateLayers();
  this.idxrowdatainmapcurrent = isrow ? rowInMap : -1;
};
// A choice that comes back to the control that started it ends there.
zb7nControl.prototype.IsChoosing = function () {
  return this.ControlSourceDirectClick == this.sUuid;
};
// What was chosen elsewhere is shown here; "shown" is what the control knows it by, if not by its row.
zb7nControl.prototype.actionSelectRow = function (bdirectclick, rowInMap, shown) {
  if (!bdirectclick && this.IsChoosing()) return;
  var source = this.ControlSourceDirectClick;
  if (bdirectclick) this.ControlSourceDirectClick = this.sUuid;
  else this.ShowSelected(rowInMap, shown);
  try {
    this.SetDataRowSelected(rowInMap, bdirectclick);
  } finally {
    this.ControlSourceDirectClick = source;
  }
};
zb7nControl.prototype.ShowSelected = function (rowInMap, shown) {};
zb7nControl.prototype.actionUnselectRows = function () {
  if (!this.IsChoosing()) this.SetDataRowSelected(-1, false);
};

// --- following the others

// The first behaviour for this source; one without a source is for all.
zb7nControl.prototype.GetBehaviour = function (sCtrolSrcUid) {
  for (var i = 0; i < this.aControlsSrc.length; i++) {
    var source = this.aControlsSrc[i];
    if (source.sControlSourceUid == "" || source.sControlSourceUid == sCtrolSrcUid) return source.OptionShowData;
  }
  return "";
};
zb7nControl.prototype.DataJointResultOnTableHandler = function (sender, object, args) {
  if (object.sUuid == args.ctrolSrcUid || object.IsChoosing()) return;
  if (args.resjointmap) object.FillFromTable(args.resjointmap, args.ctrolSrcUid, false);
  else object.ResetControl(args.ctrolSrcUid);
};
zb7nControl.prototype.ShowRows = function (rows) {
  this.aTableDataMapRows = rows;
  this.oPositionsInMap = {};
  for (var i = rows.length - 1; i >= 0; i--) this.oPositionsInMap[rows[i]] = i;
  this.FilterFromTable();
};
zb7nControl.prototype.FillFromTable = function (rows, sCtrolSrcUid, bResetControl) {
  if (!rows) {
    rows = [];
    for (var row = 0; row < this.aTableData.nbrows; row++) rows.push(row);
  }
  if (bResetControl) {
    this.ShowRows(rows);
    return;
  }
  var behaviour = this.GetBehaviour(sCtrolSrcUid);
  if (behaviour && rows.length > 0) this.showLayer();
  if (behaviour == "Filter" || behaviour == "FilterAndSelect") {
    this.SetDataRowSelected(-1, false);
    this.ShowRows(rows);
    if (behaviour == "FilterAndSelect" && rows.length > 0) this.actionSelectRow(false, 0);
  } else if (behaviour == "Highlight") this.HighlightFromTable(rows);
  else if (behaviour == "Select") this.SelectFromTable(rows);
};
zb7nControl.prototype.ResetControl = function (sCtrolSrcUid) {
  var behaviour = this.GetBehaviour(sCtrolSrcUid);
  if (behaviour == "Filter") {
    this.SetDataRowSelected(-1, false);
    this.InitDisplay();
  } else if (behaviour == "Highlight") this.HighlightFromTable(null);
  else if (behaviour == "Select") this.SelectFromTable(null);
};
zb7nControl.prototype.InitDisplay = function () {
  if (this.sDefaultFilter == "ALL") this.FillFromTable(null, "", true);
  else if (this.sDefaultFilter == "EMPTY") this.FillFromTable([], "", true);
};
zb7nControl.prototype.showLayer = function () {
  this.docObject.oLayerHandler.showLayer(this.sLayerName);
};

// Controls do what they can do of these.
zb7nControl.prototype.FilterFromTable = function () {
  console.println("zb7nControl.FilterFromTable - potential error");
};
zb7nControl.prototype.HighlightFromTable = function (rows) {
  console.println("zb7nControl.HighlightFromTable - potential error");
};
zb7nControl.prototype.SelectFromTable = function (rows) {
  console.println("zb7nControl.SelectFromTable - potential error");
};
// The first of the rows, if it is shown here.
zb7nControl.prototype.SelectFirstOf = function (rows) {
  var rowInMap = this.GetIndexInMap(rows[0]);
  if (rowInMap != -1) this.actionSelectRow(false, rowInMap, this.GetCell(rowInMap, 0));
};
// What was chosen elsewhere may have no rows here.
zb7nControl.prototype.SelectFirstOrNone = function (rows) {
  if (rows && rows.length > 0) {
    this.SelectFirstOf(rows);
    return;
  }
  this.actionHighlightRows(null);
  this.actionUnselectRows();
};

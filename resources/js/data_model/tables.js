// Cells are texts or, in tables of objects, objects with properties such as "caption" and "icon".
function zb7nDataTable(uniqname, is_smartdata, data, nbrows, nbcols) {
  this.uniqname = uniqname;
  this.is_smartdata = is_smartdata;
  this.data = data;
  this.nbrows = nbrows;
  this.nbcols = nbcols;
  this.aRelships = [];
  this.bIsChoosing = false;
}
// A plain text, also one that a script put into a table of objects, is both the caption and the icon.
zb7nDataTable.prototype.getData = function (row, column, property) {
  var cell = this.data[row] ? this.data[row][column] : undefined;
  var value = cell;
  if (cell && typeof cell == "object") value = cell[property];
  else if (property != "caption" && property != "icon") value = "";
  return value == undefined ? "" : value;
};
zb7nDataTable.prototype.setCaption = function (row, column, text) {
  var cell = this.data[row][column];
  if (cell && typeof cell == "object") cell.caption = text;
  else this.data[row][column] = text;
};
// Tells the controls of this table and of those it is related to. -1 takes the selection back, but not in a table whose
// row is being chosen: that it has no rows elsewhere is no reason.
zb7nDataTable.prototype.SetTblDataRowSelected = function (row, sControlSourceUid) {
  function tell(table, rows) {
    zb7nEmitDocumentCallback(table, "DATAJOINTRESULT_ONTABLE" + table.uniqname,
                             { resjointmap: rows, ctrolSrcUid: sControlSourceUid });
  }
  var waschoosing = this.bIsChoosing;
  if (row != -1) this.bIsChoosing = true;
  try {
    tell(this, row == -1 ? null : [row]);
    for (var i = 0; i < this.aRelships.length; i++) {
      var relationship = this.aRelships[i];
      if (row != -1) tell(relationship.m_oTableTarget, relationship.getTargetRows(row));
      else if (!relationship.m_oTableTarget.bIsChoosing) tell(relationship.m_oTableTarget, null);
    }
  } finally {
    this.bIsChoosing = waschoosing;
  }
};
// When the document opens: in the first control that can choose it and in those that follow no other. The rest follows
// them.
zb7nDataTable.prototype.SelectInitialRow = function (row) {
  var ischosen = false;
  for (var name in _zb7n_controls) {
    var control = _zb7n_controls[name];
    if (control.aTableData != this || control.GetIndexInMap(row) == -1) continue;
    if (control.SelectFromTable == zb7nControl.prototype.SelectFromTable) continue;
    if (ischosen && control.aControlsSrc.length > 0) continue;
    control.SelectFromTable([row]);
    ischosen = true;
  }
  if (!ischosen) this.SetTblDataRowSelected(row, "");
};

// dataMap has pairs of a row in the source and one in the target.
function zb7nDataRelationShip(oTableSource, oTableTarget, dataMap, nbrows) {
  this.m_oTableSource = oTableSource;
  this.m_oTableTarget = oTableTarget;
  this.dataMap = dataMap;
  this.nbrows = nbrows;
  oTableSource.aRelships.push(this);
}
zb7nDataRelationShip.prototype.getTargetRows = function (row) {
  var rows = [];
  for (var i = 0; i < this.dataMap.length; i++) if (this.dataMap[i][0] == row) rows.push(this.dataMap[i][1]);
  return rows;
};
function CreateDataRelationShipInverted(relationship) {
  var pairs = [];
  for (var i = 0; i < relationship.dataMap.length; i++)
    pairs.push([relationship.dataMap[i][1], relationship.dataMap[i][0]]);
  return new zb7nDataRelationShip(relationship.m_oTableTarget, relationship.m_oTableSource, pairs, relationship.nbrows);
}

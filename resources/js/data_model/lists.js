// List boxes and drop-down lists: an item for each row, with its position as export value.
function zb7nControlListBox(thedoc, ctrluuid, layername) {
  zb7nControlListBox.super_.call(this, thedoc, ctrluuid, layername);
  this.fControlField = thedoc.getField(ctrluuid);
}
_zb7n_inherits(zb7nControlListBox, zb7nControl);

zb7nControlListBox.prototype.GetItems = function () {
  var items = [];
  for (var i = 0; i < this.aTableDataMapRows.length; i++) items.push([this.GetCell(i, 0), String(i)]);
  return items;
};
zb7nControlListBox.prototype.SetCurrentItems = function (items) {
  this.WriteFields(function () {
    this.fControlField.currentValueIndices = items;
  });
};
zb7nControlListBox.prototype.FilterFromTable = function () {
  this.WriteFields(function () {
    this.fControlField.setItems(this.GetItems());
  });
  this.actionHighlightRows(null);
};
zb7nControlListBox.prototype.HighlightFromTable = function (rows) {
  var positions = [];
  for (var i = 0; rows && i < rows.length; i++) {
    var position = this.GetIndexInMap(rows[i]);
    if (position != -1) positions.push(position);
  }
  this.actionHighlightRows(positions.length > 0 ? positions : null);
};
zb7nControlListBox.prototype.SelectFromTable = zb7nControl.prototype.SelectFirstOrNone;
zb7nControlListBox.prototype.ShowSelected = function (rowInMap) {
  this.SetCurrentItems(rowInMap);
};
zb7nControlListBox.prototype.actionHighlightRows = function (positions) {
  if (this.IsChoosing()) return;
  if (!positions) this.ClearSelection();
  else if (positions.length == 1) this.SetCurrentItems(positions[0]);
  else if (this.fControlField.multipleSelection) this.SetCurrentItems(positions);
  else {
    console.println("WARNING: list box " + this.sUuid + " can't show several rows");
    this.SetCurrentItems(positions[0]);
  }
};
// Viewers have no other way: the selection goes with its item.
zb7nControlListBox.prototype.ClearSelection = function () {
  this.WriteFields(function () {
    this.fControlField.insertItemAt(" ", "", 0);
    this.fControlField.currentValueIndices = 0;
    this.fControlField.deleteItemAt(0);
  });
};

// A drop-down list always shows an item. With a default value that is the first, which chooses no row.
function zb7nControlDropDownList(thedoc, ctrluuid, layername) {
  zb7nControlDropDownList.super_.call(this, thedoc, ctrluuid, layername);
}
_zb7n_inherits(zb7nControlDropDownList, zb7nControlListBox);

zb7nControlDropDownList.prototype.BindToTable = function (aTable, aTableMapCol, aControlsSrc, sDefaultFilter,
                                                          sDefaultValue) {
  zb7nControl.prototype.BindToTable.call(this, aTable, aTableMapCol, aControlsSrc, sDefaultFilter, sDefaultValue);
  this.sNoFilterEntry = sDefaultValue;
};
zb7nControlDropDownList.prototype.FilterFromTable = function () {
  var isfree = this.sNoFilterEntry != undefined;
  this.WriteFields(function () {
    var items = this.GetItems();
    if (isfree) items.unshift([this.sNoFilterEntry, "-1"]);
    this.fControlField.setItems(items);
    if (items.length > 0) this.fControlField.currentValueIndices = 0;
  });
  this.actionSelectRow(true, isfree ? -1 : 0);
};
zb7nControlDropDownList.prototype.ShowSelected = function (rowInMap) {
  this.SetCurrentItems(this.sNoFilterEntry == undefined ? rowInMap : rowInMap + 1);
};
zb7nControlDropDownList.prototype.actionHighlightRows = function (positions) {
  if (positions && !this.IsChoosing()) this.ShowSelected(positions[0]);
};

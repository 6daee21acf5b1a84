// The selected row of a scroll table, and clicks into its cells.

// Where the row stands on the page when this one is the first there; -1 when it doesn't.
zb7nControlScrollTable.prototype.GetRowOnPage = function (first) {
  var row = this.iSelectedRowInMap - first;
  return this.iSelectedRowInMap != -1 && row >= 0 && row < this.ScrollableNbRows ? row : -1;
};
zb7nControlScrollTable.prototype.GetRowField = function (row) {
  return this.docObject.getField(this.sFieldNameRow + "-" + (row + this.FirstRowToScroll));
};
zb7nControlScrollTable.prototype.unhighlightSelectedRow = function (oldFirst) {
  var row = this.GetRowOnPage(oldFirst);
  if (row == -1) return;
  this.WriteFields(function () {
    this.GetRowField(row).display = display.hidden;
    this.ForEachCellOf(row, this.RestoreFill);
  });
};
zb7nControlScrollTable.prototype.resetHighlight = function () {
  this.WriteFields(function () {
    for (var row = 0; row < this.ScrollableNbRows; row++) this.GetRowField(row).display = display.hidden;
  });
};
zb7nControlScrollTable.prototype.highlightSelectedRow = function (bChangeFocus) {
  var row = this.GetRowOnPage(this.ScrollableFirstRowDisp);
  if (row == -1) return;
  this.WriteFields(function () {
    var field = this.GetRowField(row);
    field.fillColor = this.SelectedRowColor;
    field.display = display.visible;
    this.ForEachCellOf(row, function (cell) {
      cell.fillColor = color.transparent;
    });
    if (bChangeFocus) this.MoveFocusTo(field);
  });
};
// Long texts scroll only while their cell can have the focus.
zb7nControlScrollTable.prototype.MoveFocusTo = function (rowField) {
  if (this.HasTargetWithFocus == 1) return;
  rowField.readonly = !this.GetClickedText();
  rowField.setFocus();
};
zb7nControlScrollTable.prototype.GetClickedText = function () {
  var field = this.sClickedField ? this.docObject.getField(this.sClickedField) : null;
  return field && field.type == "text" && field.multiline ? field : null;
};
zb7nControlScrollTable.prototype.SelectRow_MseFocusInRow = function (fieldName) {
  var field = this.GetClickedText();
  if (field) field.setFocus();
};
// oldFirst is the first row of the page that was shown when the row was highlighted; -1 when it isn't.
zb7nControlScrollTable.prototype.updateRowHighlight = function (oldFirst, bChangeFocus) {
  if (oldFirst != -1) this.unhighlightSelectedRow(oldFirst);
  this.highlightSelectedRow(bChangeFocus);
};
zb7nControlScrollTable.prototype.resetRowHighlights = function () {
  this.unhighlightSelectedRow(this.ScrollableFirstRowDisp);
  this.iSelectedRowInMap = -1;
  this.iSelectedCol = -1;
};

// Remembers which row and column the field of a cell or row stands for. Empty rows at the end stand for nothing.
zb7nControlScrollTable.prototype.updateRowSelectedFromField = function (fieldName) {
  var place = /(Cell|Row)-(\d+)(-(\d+))?$/.exec(fieldName);
  var row = place ? parseInt(place[2], 10) : -1;
  var rowInMap = row - this.FirstRowToScroll + this.ScrollableFirstRowDisp;
  if (row < this.FirstRowToScroll || rowInMap >= this.aTableDataMapRows.length) return false;
  this.sClickedField = fieldName;
  this.iClickedRowInMap = rowInMap;
  this.iClickedCol = place[4] ? parseInt(place[4], 10) : 0;
  return true;
};
zb7nControlScrollTable.prototype.commitRowSelected = function () {
  this.iSelectedRowInMap = this.iClickedRowInMap;
  this.iSelectedCol = this.iClickedCol;
};
zb7nControlScrollTable.prototype.HighlightClickedRow = function (bChangeFocus, oldFirst) {
  this.unhighlightSelectedRow(oldFirst);
  this.commitRowSelected();
  this.updateRowHighlight(-1, bChangeFocus);
};
zb7nControlScrollTable.prototype.highlightRowInControl = function (fieldName, bChangeFocus, oldFirst) {
  if (this.updateRowSelectedFromField(fieldName)) this.HighlightClickedRow(bChangeFocus, oldFirst);
};
zb7nControlScrollTable.prototype.actionHighlightRows = function (fieldName, bChangeFocus, oldFirst) {
  if (this.IsChoosing()) return;
  if (oldFirst == -1) this.resetRowHighlights();
  else this.highlightRowInControl(fieldName, bChangeFocus, oldFirst);
};

// --- clicks

zb7nControlScrollTable.prototype.SelectRow_MseUp = function (fieldName) {
  zb7nEmitDocumentCallback(this.sUuid, "BOM_SELECTED");
  this.actionHighlightRows(fieldName, true, this.ScrollableFirstRowDisp);
  this.actionSelectRow(true, this.iSelectedRowInMap);
};
// Check boxes and cells with an action of their own don't select the row.
zb7nControlScrollTable.prototype.SelectCell_MseUp = function (fieldName) {
  zb7nEmitDocumentCallback(this.sUuid, "BOM_SELECTED");
  if (!this.updateRowSelectedFromField(fieldName)) return;
  var field = this.docObject.getField(fieldName), row = this.iClickedRowInMap, column = this.iClickedCol;
  if (field.type == "checkbox") this.KeepCheckBox(field, row, column);
  else if (this.HasAction(row, column)) {
    this.resetRowHighlights();
    this.RunAction(row, column);
  } else {
    this.HighlightClickedRow(true, this.ScrollableFirstRowDisp);
    this.actionSelectRow(true, this.iSelectedRowInMap);
  }
};
zb7nControlScrollTable.prototype.KeepCheckBox = function (field, rowInMap, column) {
  var ischecked = field.isBoxChecked(0);
  this.aTableData.setCaption(this.aTableDataMapRows[rowInMap], this.aTableDataMapCols[column], ischecked ? "1" : "0");
  this.UncheckCheckAllBox(column);
};
// Also those that aren't on the page.
zb7nControlScrollTable.prototype.CheckAllRows = function (column, ischecked) {
  for (var row = 0; row < this.aTableData.nbrows; row++)
    this.aTableData.setCaption(row, this.aTableDataMapCols[column], ischecked ? "1" : "0");
  this.populateFields();
};
zb7nControlScrollTable.prototype.UncheckCheckAllBox = function (column) {
  var box = this.mapCheckAllBoxes[column];
  if (!box) return;
  this.WriteFields(function () {
    box.checkThisBox(0, false);
  });
};
zb7nControlScrollTable.prototype.HasAction = function (rowInMap, column) {
  return this.GetCell(rowInMap, column, "actionurl") || this.GetCell(rowInMap, column, "actionjs") ||
         this.GetCell(rowInMap, column, "actionjscallback");
};
// The properties of the cell say what: a page of the web, a script of the document, a function.
zb7nControlScrollTable.prototype.RunAction = function (rowInMap, column) {
  var url = this.GetCell(rowInMap, column, "actionurl"), script = this.GetCell(rowInMap, column, "actionjs");
  var callback = this.GetCell(rowInMap, column, "actionjscallback");
  if (url) app.launchURL(url, false);
  if (script) new Function(script).call(this.docObject);
  if (callback)
    callback.call(this.docObject, this.aTableDataMapRows[rowInMap], this.aTableDataMapCols[column],
                  this.GetCell(rowInMap, column, "actionjscallbackdata"));
};

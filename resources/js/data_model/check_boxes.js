// For scripts of hosts: what is checked in a column of check boxes of a scroll table.

// The scroll table of this name if it has data, and a check box in the first row of the column.
function _zb7n_findCheckBoxes(name, column) {
  var table = _zb7n_controls[name];
  if (!table || !table.aTableData) return undefined;
  var box = getField(table.sFieldNameCell + "-" + table.FirstRowToScroll + "-" + column);
  return box && box.type == "checkbox" ? table : undefined;
}
// A new table with the checked rows.
function getScrollTableDataForCheckedRows(name, column) {
  var table = _zb7n_findCheckBoxes(name, column), rows = [];
  if (!table) return new zb7nDataTable(name + "_checked", false, rows, 0, 0);
  var data = table.aTableData;
  for (var row = 0; row < data.nbrows; row++)
    if (data.getData(row, table.aTableDataMapCols[column], "caption") == "1") rows.push(data.data[row]);
  return new zb7nDataTable(data.uniqname + "_checked", data.is_smartdata, rows, rows.length, data.nbcols);
}
function uncheckAllScrollTableData(name, column) {
  var table = _zb7n_findCheckBoxes(name, column);
  if (!table) return;
  table.CheckAllRows(column, false);
  table.UncheckCheckAllBox(column);
}
function enableScrollTableCheckBoxes(name, column, enable) {
  var table = _zb7n_findCheckBoxes(name, column);
  if (!table) return;
  table.WriteFields(function () {
    for (var row = 0; row < this.ScrollableNbRows; row++)
      getField(this.sFieldNameCell + "-" + (row + this.FirstRowToScroll) + "-" + column).readonly = !enable;
    if (this.mapCheckAllBoxes[column]) this.mapCheckAllBoxes[column].readonly = !enable;
  });
}

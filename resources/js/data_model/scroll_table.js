// A table with a fixed number of rows on the page, which shows the rows of its data table in turn. Its fields are named
// after it: "TCell-2-0" is the first cell in the third row of "T", "TRow-2" the highlight behind that row.
//
// ScrollableFirstRowDisp is the row in map that the first of them shows.
function zb7nControlScrollTable(thedoc, ctrluuid, layername, iSlider, nbRowsframe, nbColsframe, bHasTargetWithFocus,
                                FormatCellData, ColorRowHighlight, mapCheckAllBoxes) {
  zb7nControlScrollTable.super_.call(this, thedoc, ctrluuid, layername);
  this.sFieldNameCell = this.sUuid + "Cell";
  this.sFieldNameRow = this.sUuid + "Row";
  this.FormatCellData = FormatCellData;
  this.SelectedRowColor = ColorRowHighlight;
  this.mapCheckAllBoxes = mapCheckAllBoxes;
  this.HasTargetWithFocus = bHasTargetWithFocus;
  this.FirstRowToScroll = 0;
  this.ScrollableFirstRowDisp = 0;
  this.ScrollableNbRows = nbRowsframe;
  this.NbColsFrame = nbColsframe;
  this.ScrollableCurrentPage = 1;
  this.ScrollableNbPages = 1;
  this.roundedScrollableNbPages = 1;
  this.iSelectedRowInMap = -1;
  this.iSelectedCol = -1;
  this.bHasSlider = iSlider > 0;
  if (this.bHasSlider) this.MeasureScrollBar();
}
_zb7n_inherits(zb7nControlScrollTable, zb7nControl);

zb7nControlScrollTable.prototype.BindToTable = function (aTable, aTableMapCol, aHeaderData, aControlsSrc,
                                                         sDefaultFilter, sDefaultValue) {
  zb7nControl.prototype.BindToTable.call(this, aTable, aTableMapCol, aControlsSrc, sDefaultFilter, sDefaultValue);
  this.aHeaderData = aHeaderData;
  this.populateHeaderFields();
};
// Shows the current page and the number of pages.
zb7nControlScrollTable.prototype.setFieldCurrentScrollPage = function (name) {
  this.fCurrentPage = this.docObject.getField(name);
};

// --- cells

zb7nControlScrollTable.prototype.ForEachCellOf = function (row, write) {
  for (var column = 0; column < this.NbColsFrame; column++) {
    var name = this.sFieldNameCell + "-" + (row + this.FirstRowToScroll) + "-" + column;
    var field = this.docObject.getField(name);
    if (field) write.call(this, field, this.ScrollableFirstRowDisp + row, column);
    else console.println("can't find cell " + name);
  }
};
zb7nControlScrollTable.prototype.populateHeaderFields = function () {
  if (!this.aHeaderData || this.aHeaderData.length == 0) return;
  this.WriteManyFields(function () {
    for (var i = 0; i < this.aHeaderData.length; i++) {
      var field = this.docObject.getField(this.sFieldNameCell + "Header-" + i);
      if (field) this.DocSetTextValue("text", field, this.aHeaderData[i]);
    }
  });
};
zb7nControlScrollTable.prototype.populateFields = function () {
  this.bAlertSetFontDone = false;
  this.WriteManyFields(function () {
    for (var row = 0; row < this.ScrollableNbRows; row++) this.ForEachCellOf(row, this.PopulateCell);
    if (this.fCurrentPage)
      this.fCurrentPage.value = this.ScrollableCurrentPage + " / " + this.roundedScrollableNbPages;
  });
};
zb7nControlScrollTable.prototype.PopulateCell = function (field, rowInMap, column) {
  var isrow = rowInMap < this.aTableDataMapRows.length;
  this.RestoreFill(field, rowInMap, column);
  if (field.type == "button") this.PopulateButton(field, rowInMap, column, isrow);
  else if (field.type == "checkbox") this.PopulateCheckBox(field, rowInMap, column, isrow);
  else this.PopulateText(field, rowInMap, column, isrow);
};
zb7nControlScrollTable.prototype.GetColor = function (index) {
  return ["RGB"].concat(this.FormatCellData.mapColors[index]);
};
// How the cell looks.
zb7nControlScrollTable.prototype.GetFormat = function (rowInMap, column) {
  return this.FormatCellData.formatcell;
};
zb7nControlScrollTable.prototype.RestoreFill = function (field, rowInMap, column) {
  if (rowInMap >= this.aTableDataMapRows.length) return;
  var fill = this.GetFormat(rowInMap, column).fillcol;
  if (fill != -1) field.fillColor = this.GetColor(fill);
};
zb7nControlScrollTable.prototype.PopulateText = function (field, rowInMap, column, isrow) {
  var empty = { textcol: -1, textsz: 10, fontidx: -1, textal: 0, multiln: 0 };
  if (isrow) this.WriteText(field, this.GetFormat(rowInMap, column), this.GetCell(rowInMap, column));
  else this.WriteText(field, empty, "");
};
zb7nControlScrollTable.prototype.WriteText = function (field, format, text) {
  field.textColor = format.textcol == -1 ? color.white : this.GetColor(format.textcol);
  field.textSize = format.textsz;
  this.FieldSetTextFont(field, format.fontidx == -1 ? font.Helv : this.FormatCellData.mapFonts[format.fontidx]);
  field.alignment = ["left", "center", "right"][format.textal] || "left";
  field.multiline = format.multiln != 0;
  this.DocSetTextValue("text", field, text);
};
zb7nControlScrollTable.prototype.PopulateButton = function (field, rowInMap, column, isrow) {
  field.buttonPosition = position.iconOnly;
  var isicon = isrow && this.DocSetIcon(field, this.GetCell(rowInMap, column, "icon"));
  if (!isicon) field.buttonPosition = position.textOnly;
};
zb7nControlScrollTable.prototype.PopulateCheckBox = function (field, rowInMap, column, isrow) {
  var state = isrow ? this.GetCell(rowInMap, column) : "";
  field.checkThisBox(0, state != "" && state != "0");
  field.display = isrow ? display.visible : display.hidden;
};

// --- scrolling

zb7nControlScrollTable.prototype.ShowRowsFrom = function (first) {
  var oldFirst = this.ScrollableFirstRowDisp;
  this.ScrollableFirstRowDisp = first;
  this.ScrollableCurrentPage = Math.ceil((first - this.FirstRowToScroll) / this.ScrollableNbRows) + 1;
  this.populateFields();
  this.updateRowHighlight(oldFirst, false);
};
zb7nControlScrollTable.prototype.ScrollToPageOf = function (first) {
  if (this.bHasSlider) this.PlaceScroller(this.KeepInBar(this.GetScrollerTop(first)));
  this.ShowRowsFrom(first);
};
zb7nControlScrollTable.prototype.scrollToNextPage = function () {
  var next = this.ScrollableFirstRowDisp + this.ScrollableNbRows;
  if (next < this.aTableDataMapRows.length) this.ScrollToPageOf(next);
};
zb7nControlScrollTable.prototype.scrollToPreviousPage = function () {
  var first = this.ScrollableFirstRowDisp;
  if (first > this.FirstRowToScroll)
    this.ScrollToPageOf(Math.max(this.FirstRowToScroll, first - this.ScrollableNbRows));
};
// Highlights the row too, and returns the one that is selected then.
zb7nControlScrollTable.prototype.scrollToRow = function (rowInMap) {
  if (this.bHasSlider) {
    var top = this.GetScrollerTop(rowInMap);
    this.scrollToSliderPos(eScrollType.gotoposfrom3D, -1, [0, top, 0, top - this.scrollerHeight]);
  } else {
    var page = Math.floor(rowInMap / this.ScrollableNbRows);
    this.ShowRowsFrom(this.FirstRowToScroll + page * this.ScrollableNbRows);
  }
  var row = rowInMap + this.FirstRowToScroll - this.ScrollableFirstRowDisp;
  this.actionHighlightRows(this.sFieldNameCell + "-" + row + "-0", false, this.ScrollableFirstRowDisp);
  return this.iSelectedRowInMap;
};

// --- following the others

zb7nControlScrollTable.prototype.FilterFromTable = function () {
  this.NbDataMappedRows = this.aTableDataMapRows.length;
  this.ScrollableNbPages = (this.NbDataMappedRows - this.FirstRowToScroll) / this.ScrollableNbRows;
  this.roundedScrollableNbPages = Math.max(1, Math.ceil(this.ScrollableNbPages));
  this.ScrollableFirstRowDisp = 0;
  this.ScrollableCurrentPage = 1;
  this.iSelectedRowInMap = -1;
  if (this.bHasSlider) this.FitScroller();
  this.populateFields();
  this.resetHighlight();
};
zb7nControlScrollTable.prototype.HighlightFromTable = function (rows) {
  if (this.IsChoosing()) return;
  var isany = rows && rows.length > 0, rowInMap = isany ? this.GetIndexInMap(rows[0]) : -1;
  if (!isany) this.actionHighlightRows(null, null, -1);
  else if (rowInMap != -1) this.scrollToRow(rowInMap);
};
zb7nControlScrollTable.prototype.SelectFromTable = function (rows) {
  if (this.IsChoosing()) return;
  this.HighlightFromTable(rows);
  if (!rows || rows.length == 0) this.actionUnselectRows();
  else if (this.GetIndexInMap(rows[0]) != -1) this.actionSelectRow(false, this.iSelectedRowInMap);
};
zb7nControlScrollTable.prototype.actionSelectRow = function (bdirectclick, rowInMap) {
  if (!bdirectclick && this.IsChoosing()) return;
  zb7nControl.prototype.actionSelectRow.call(this, bdirectclick, rowInMap);
  zb7nEmitDocumentCallback(this.sUuid, "BOM_ROW_SELECTED", rowInMap);
};

// A text field shows a cell of the first row.
function zb7nControlTextField(thedoc, ctrluuid, layername) {
  zb7nControlTextField.super_.call(this, thedoc, ctrluuid, layername);
  this.fControlField = thedoc.getField(ctrluuid);
}
_zb7n_inherits(zb7nControlTextField, zb7nControl);

zb7nControlTextField.prototype.FilterFromTable = function () {
  this.WriteFields(function () {
    this.DocSetTextValue("text", this.fControlField, this.aTableDataMapRows.length > 0 ? this.GetCell(0, 0) : "");
  });
};
zb7nControlTextField.prototype.HighlightFromTable = function (rows) {
  console.println("conception error: highlight is impossible for a text field");
};

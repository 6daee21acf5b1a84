// A button shows an icon and, with a second column, a caption of the first row. Without a row it is empty.
function zb7nControlButton(thedoc, ctrluuid, layername) {
  zb7nControlButton.super_.call(this, thedoc, ctrluuid, layername);
  this.fControlField = thedoc.getField(ctrluuid);
  this.namebutsaveforinitpos = "_InitButPos" + this.fControlField.name;
}
_zb7n_inherits(zb7nControlButton, zb7nControl);

// An empty button loses its layout. A hidden one keeps it, so that it is there when the document is opened again.
zb7nControlButton.prototype.KeepLayout = function () {
  this.oLayout = this.docObject.getField(this.namebutsaveforinitpos);
  if (this.oLayout) return;
  try {
    this.oLayout = this.docObject.addField(this.namebutsaveforinitpos, "button", this.fControlField.page, [0, 0, 0, 0]);
    this.oLayout.display = display.hidden;
    this.oLayout.readonly = true;
  } catch (e) {
    this.oLayout = {};  // this viewer adds no fields, and saves no document either
  }
  this.oLayout.buttonPosition = this.fControlField.buttonPosition;
};
zb7nControlButton.prototype.ResetButton = function () {
  this.WriteFields(function () {
    if (!this.oLayout) this.KeepLayout();
    this.DocSetIcon(this.fControlField, "");
    this.fControlField.buttonPosition = position.textOnly;
    this.DocSetTextValue("button", this.fControlField, "");
  });
};
zb7nControlButton.prototype.FilterFromTable = function () {
  if (this.aTableDataMapRows.length == 0) {
    this.ResetButton();
    return;
  }
  this.WriteFields(function () {
    if (!this.oLayout) this.KeepLayout();
    this.fControlField.buttonPosition = this.oLayout.buttonPosition;
    this.DocSetIcon(this.fControlField, this.GetCell(0, 0, "icon"));
    if (this.aTableDataMapCols.length > 1) this.DocSetTextValue("button", this.fControlField, this.GetCell(0, 1));
  });
};
zb7nControlButton.prototype.HighlightFromTable = function (rows) {
  console.println("conception error: highlight is impossible for a button");
};

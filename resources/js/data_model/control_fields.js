// How controls write into their fields.

zb7nControl.prototype.WriteFields = function (write) {
  var wasdirty = this.docObject.dirty;
  try {
    write.call(this);
  } finally {
    zb7nSetDirty(this.docObject, wasdirty);
  }
};
// The page is drawn once, when all is written.
zb7nControl.prototype.WriteManyFields = function (write) {
  this.WriteFields(function () {
    this.SetDelay(true);
    try {
      write.call(this);
    } finally {
      this.SetDelay(false);
    }
  });
};
zb7nControl.prototype.SetDelay = function (isdelayed) {
  try {
    this.docObject.delay = isdelayed;
  } catch (e) {
    // slower, but the same
  }
};

zb7nControl.prototype.FieldSetTextFont = function (field, fontname) {
  try {
    field.textFont = fontname in font ? font[fontname] : fontname;
  } catch (e) {
    if (!this.bAlertSetFontDone)
      app.alert("Couldn't set font '" + fontname + "'. The font pack add-on of the viewer may be missing.", 0, 0,
                "Font");
    this.bAlertSetFontDone = true;
    console.println("WARNING: Couldn't set font '" + fontname + "' on field " + field.name);
    field.textFont = font.Helv;
  }
};
zb7nControl.prototype.DocSetTextValue = function (kind, field, text) {
  function write(value) {
    if (kind == "button") field.buttonSetCaption(value);
    else field.value = value;
  }
  if (text == undefined) return;
  try {
    write(text);
  } catch (e) {
    if (!this.docObject.bAlertFontPackageDone)
      app.alert("Couldn't set caption on text or button. Please install the font pack add-on of the viewer, then " +
                "open the document again.", 0, 0, "Text caption");
    this.docObject.bAlertFontPackageDone = true;
    write("");
  }
};
// An icon of the document, else an empty one. Tells whether there is any.
zb7nControl.prototype.DocSetIcon = function (field, iconname) {
  var icon = (iconname && this.docObject.getIcon(iconname)) || this.docObject.getIcon("_zb7nicoblank");
  if (icon) field.buttonSetIcon(icon);
  return icon ? true : false;
};

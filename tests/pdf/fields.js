// Stand-in for the form fields of a PDF viewer.
"use strict";

exports.constants = {
  display: { visible: 0, hidden: 1, noPrint: 2, noView: 3 },
  position: { textOnly: 0, iconOnly: 1, iconTextV: 2, textIconV: 3, iconTextH: 4, textIconH: 5, overlay: 6 },
  color: { transparent: ["T"], black: ["G", 0], white: ["G", 1] },
  font: { Helv: "Helvetica", Cour: "Courier", Times: "Times-Roman" },
};

class Field {
  constructor(data) {
    const look = { page: 0, rect: [0, 0, 0, 0], display: 0, readonly: false, buttonPosition: 0, fillColor: ["T"],
                   strokeColor: ["T"], textColor: ["G", 0], textFont: "Helvetica", textSize: 12, alignment: "left",
                   multiline: false, multipleSelection: false };
    const content = { text: "", caption: "", icon: null, checked: false, items: [], selected: [], scripts: {} };
    Object.assign(this, look, content, data);
  }
  get value() {
    if (this.type == "checkbox") return this.checked ? "Yes" : "Off";
    if (this.type == "text") return this.text;
    return this.selected.length > 0 ? this.items[this.selected[0]][1] : "";
  }
  set value(value) {
    if (this.type != "text") throw new Error(this.name + " has no text");
    this.text = String(value);
  }

  // --- lists
  setItems(items) {
    this.items = Array.from(items, (item) => (typeof item == "string" ? [item, item] : Array.from(item, String)));
    this.selected = [];
  }
  insertItemAt(shown, exported, at) {
    this.items.splice(at, 0, [shown, exported]);
    this.selected = this.selected.map((i) => (i >= at ? i + 1 : i));
  }
  deleteItemAt(at) {
    this.items.splice(at, 1);
    this.selected = this.selected.filter((i) => i != at).map((i) => (i > at ? i - 1 : i));
  }
  get currentValueIndices() {
    return this.selected.length == 1 ? this.selected[0] : this.selected.length == 0 ? -1 : this.selected;
  }
  set currentValueIndices(positions) {
    const selected = typeof positions == "number" ? [positions] : Array.from(positions);
    if (selected.length == 0 || selected.some((i) => !this.items[i]))
      throw new Error(this.name + " has no item " + selected);
    this.selected = selected;
  }

  // --- buttons and check boxes
  buttonSetCaption(caption) {
    this.caption = caption;
  }
  buttonSetIcon(icon) {
    this.icon = icon.name;
  }
  isBoxChecked() {
    return this.checked;
  }
  checkThisBox(widget, ischecked) {
    this.checked = ischecked;
  }
}

// Whoever changes a field changes the document. Scripts may hang properties of their own on it.
exports.make = (data, document, setFocus) => {
  const field = new Field(data);
  field.setFocus = setFocus;
  return new Proxy(field, {
    set(target, key, value, proxy) {
      if (key in target) document().dirty = true;
      return Reflect.set(target, key, value, proxy);
    },
  });
};

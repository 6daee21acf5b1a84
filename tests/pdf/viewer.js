// Stand-in for a PDF viewer: opens a document with its scripts, then runs the steps of a test in it.
//
//   node --expose-internals viewer.js document.json
//
// The steps may use what scripts of documents have, and what users do:
//
//   click(page, annotation)   on a link or button
//   press("name")             on a button, check box or cell
//   choose("name", 2)         an item of a list
//   focused()                 the name of the field that has the focus
//   print(...)
//
// Messages to users, and errors that scripts would hide, are printed too.
"use strict";
const fs = require("fs");
const vm = require("vm");
const acorn = require("internal/deps/acorn/acorn/dist/acorn");
const fields = require("./fields.js");
const scene = require("./scene.js");

const input = JSON.parse(fs.readFileSync(process.argv[2], "utf8"));

// Viewers know the old syntax only.
function checked(name, script) {
  try {
    acorn.parse(script, { ecmaVersion: 5 });
  } catch (error) {
    throw new Error(name + ": " + error.message + "\n" + script.split("\n")[error.loc.line - 1]);
  }
  return script.replace(/catch \((\w+)\) \{/g, "$& reportHidden($1);");
}
const reportHidden = (error) => console.log(error.stack.split("\n").slice(0, 3).join("\n"));

class Annotation3D {
  constructor({ name, script }) {
    this.name = name;
    this.isActive = false;
    this.script = checked("3D annotation " + name, script);
  }
  get activated() {
    return this.isActive;
  }
  // While its script starts, the scene is active but not there yet.
  set activated(on) {
    if (on == this.isActive) return;
    this.isActive = on;
    this.context3D = on ? scene.open(this.script, input.nodes, document, { console: log, reportHidden }) : undefined;
  }
}

const rounded = (value) => JSON.stringify(value, (_, x) => (typeof x == "number" ? Math.round(x * 1e4) / 1e4 + 0 : x));
const print = (...values) => console.log(values.map(rounded).join(" "));
const log = { println: (text) => print("console", text) };
const pages = input.pages.map((page) => page.filter((annotation) => annotation.is3D).map((a) => new Annotation3D(a)));
const icons = new Set(input.icons);
let focus = "";

const form = new Map();
function addField(name, type, page, rect, more) {
  const setFocus = () => {
    focus = name;
    fire(name, "Fo");
  };
  const field = fields.make({ name, type, page, rect, ...more }, () => document, setFocus);
  form.set(name, field);
  return field;
}
// Runs the scripts of a field for an event; tells whether they allow what happens.
function fire(name, key, details) {
  document.event = { target: form.get(name), targetName: name, rc: true, willCommit: false, ...details };
  for (const script of form.get(name).scripts[key] || []) run(name + " " + key, script);
  return document.event.rc;
}

const globals = {
  ...fields.constants,
  numPages: pages.length,
  dirty: false,
  delay: false,
  mouseY: 0,
  getAnnots3D: (page) => (pages[page].length > 0 ? pages[page] : null),
  getField: (name) => form.get(name) || null,
  addField,
  getIcon: (name) => (icons.has(name) ? { name } : null),
  getOCGs: () => (input.layers.length > 0 ? input.layers : null),
  addScript: (name, script) => run(name, script),
  console: log,
  app: { viewerType: "Exchange-Pro", viewerVersion: 11, setInterval: () => ({}), clearInterval() {},
         alert: (text, icon, type, title) => print("alert", title), launchURL: (url) => print("url", url) },
  reportHidden,
  click: (page, index) => input.pages[page][index].actions.forEach((script) => run("action", script)),
  press(name) {
    const field = form.get(name);
    fire(name, "D");
    if (field.type == "checkbox") field.checkThisBox(0, !field.checked);
    fire(name, "U");
  },
  choose(name, position) {
    const field = form.get(name), [change, changeEx] = field.items[position];
    fire(name, "D");
    if (fire(name, "K", { change, changeEx })) field.currentValueIndices = position;
    fire(name, "K", { willCommit: true, value: field.value, change: "", changeEx: "" });
    fire(name, "U");
  },
  focused: () => focus,
  print,
};
vm.createContext(globals);
// What the script engines of old viewers don't have.
const document = vm.runInContext(
  "delete Array.prototype.indexOf; delete Array.prototype.forEach; delete Array.prototype.map;" +
    "delete String.prototype.trim; delete this.JSON; this", globals);
const run = (name, script) => vm.runInContext(checked(name, script), globals, { filename: name });

input.pages.forEach((page, i) =>
  page.forEach(({ field }) => field && addField(field.name, field.type, i, field.rect, field)));
document.dirty = false;
for (const name of Object.keys(input.scripts).sort()) run(name, input.scripts[name]);
vm.runInContext(input.steps, globals, { filename: "steps" });

// Stand-in for a PDF viewer: opens a document with its scripts, then runs the steps of a test in it.
//
//   node --expose-internals viewer.js document.json
//
// The steps may use what scripts of documents have, and click(page, annotation) and print(...).
"use strict";
const fs = require("fs");
const vm = require("vm");
const acorn = require("internal/deps/acorn/acorn/dist/acorn");
const scene = require("./scene.js");

const input = JSON.parse(fs.readFileSync(process.argv[2], "utf8"));

// Viewers know the old syntax only.
function checked(name, script) {
  try {
    acorn.parse(script, { ecmaVersion: 5 });
  } catch (error) {
    throw new Error(name + ": " + error.message + "\n" + script.split("\n")[error.loc.line - 1]);
  }
  return script;
}

class Annotation3D {
  constructor({ name, script }) {
    this.name = name;
    this.script = checked("3D annotation " + name, script);
  }
  get activated() {
    return this.context3D != undefined;
  }
  set activated(on) {
    if (!on) this.context3D = undefined;
    else if (!this.context3D) this.context3D = scene.open(this.script, input.nodes, document);
  }
}

const rounded = (value) => JSON.stringify(value, (_, x) => (typeof x == "number" ? Math.round(x * 1e4) / 1e4 + 0 : x));
const pages = input.pages.map((page) => page.filter((annotation) => annotation.is3D).map((a) => new Annotation3D(a)));
const globals = {
  numPages: pages.length,
  dirty: false,
  getAnnots3D: (page) => (pages[page].length > 0 ? pages[page] : null),
  getField: () => null,
  addScript: (name, script) => run(name, script),
  app: { viewerType: "Exchange-Pro", viewerVersion: 11, setInterval: () => ({}), clearInterval() {} },
  click: (page, index) => input.pages[page][index].actions.forEach((script) => run("action", script)),
  print: (...values) => console.log(values.map(rounded).join(" ")),
};
vm.createContext(globals);
// What the script engines of old viewers don't have.
const document = vm.runInContext(
  "delete Array.prototype.indexOf; delete Array.prototype.forEach; delete Array.prototype.map;" +
    "delete String.prototype.trim; delete this.JSON; this", globals);
const run = (name, script) => vm.runInContext(checked(name, script), globals, { filename: name });

for (const name of Object.keys(input.scripts).sort()) run(name, input.scripts[name]);
vm.runInContext(input.steps, globals, { filename: "steps" });

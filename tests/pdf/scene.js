// Stand-in for the 3D scene of a PDF viewer: runs a scene's script, then steps of a test that look at what it did.
//
//   node scene.js script.js '["Bolt.3","Nut.4"]' 'tick(0.5); print(at("Bolt.3"))'
"use strict";
const fs = require("fs");
const vm = require("vm");

class Vector3 {
  constructor(x, y, z) {
    Object.assign(this, { x, y, z });
  }
  set(v) {
    Object.assign(this, { x: v.x, y: v.y, z: v.z });
  }
  get list() {
    return [this.x, this.y, this.z];
  }
}

const minus = (a, b) => a.map((x, i) => x - b[i]);
const cross = (a, b) => [0, 1, 2].map((i) => a[(i + 1) % 3] * b[(i + 2) % 3] - a[(i + 2) % 3] * b[(i + 1) % 3]);
const unit = (a) => a.map((x) => x / Math.hypot(...a));

// Points are rows: a transformation in place comes after what is there.
class Matrix4x4 {
  constructor(other) {
    this.m = other ? other.m.map((row) => row.slice()) : [[1, 0, 0, 0], [0, 1, 0, 0], [0, 0, 1, 0], [0, 0, 0, 1]];
  }
  set(other) {
    this.m = new Matrix4x4(other).m;
  }
  multiplyInPlace(other) {
    this.m = this.m.map((row) => [0, 1, 2, 3].map((j) => row.reduce((sum, x, k) => sum + x * other.m[k][j], 0)));
  }
  translateInPlace(v) {
    const move = new Matrix4x4();
    move.m[3] = [...v.list, 1];
    this.multiplyInPlace(move);
  }
  scaleInPlace(v) {
    const scale = new Matrix4x4();
    v.list.forEach((x, i) => (scale.m[i][i] = x));
    this.multiplyInPlace(scale);
  }
  // Turns z to the target and y up.
  setView(position, target, up) {
    const z = unit(minus(target.list, position.list));
    const x = unit(cross(up.list, z));
    this.m = [[...x, 0], [...cross(z, x), 0], [...z, 0], [...position.list, 1]];
  }
  transformPosition(p) {
    return [0, 1, 2].map((j) => [...p, 1].reduce((sum, x, k) => sum + x * this.m[k][j], 0));
  }
}

class Mesh {
  constructor(name) {
    Object.assign(this, { name, transform: new Matrix4x4(), opacity: 1, renderMode: "default", color: null });
  }
  setColor(color) {
    this.color = color ? [color.r, color.g, color.b] : null;
  }
}

const [script, names, steps] = process.argv.slice(2);
const nodes = JSON.parse(names).map((name) => new Mesh(name));
const camera = { position: new Vector3(0, 0, 0), targetPosition: new Vector3(0, 0, 0), up: new Vector3(0, 0, 0),
                 TYPE_PERSPECTIVE: "perspective", TYPE_ORTHOGRAPHIC: "orthographic" };
const handlers = [];
const rounded = (value) => JSON.stringify(value, (_, x) => (typeof x == "number" ? Math.round(x * 1e4) / 1e4 + 0 : x));

const context = vm.createContext({
  Vector3,
  Matrix4x4,
  Color: function (r, g, b) {
    Object.assign(this, { r, g, b });
  },
  TimeEventHandler: function () {},
  runtime: { addEventHandler: (handler) => handlers.push(handler), setView() {} },
  scene: { nodes: { count: nodes.length, getByIndex: (i) => nodes[i] }, cameras: { getByIndex: () => camera } },
  host: { numPages: 1, getAnnots3D: () => [] },
  // For the steps:
  camera,
  tick: (seconds) => handlers.forEach((handler) => handler.onEvent({ deltaTime: seconds })),
  node: (name) => nodes.find((node) => node.name == name),
  // Where a point of the node is now.
  at: (name, p = [0, 0, 0]) => nodes.find((node) => node.name == name).transform.transformPosition(p),
  print: (...values) => console.log(values.map(rounded).join(" ")),
});
vm.runInContext(fs.readFileSync(script, "utf8"), context, { filename: script });
vm.runInContext(steps, context, { filename: "steps" });

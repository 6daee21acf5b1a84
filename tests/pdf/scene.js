// Stand-in for the 3D scene of a PDF viewer.
"use strict";
const vm = require("vm");

class Vector3 {
  constructor(x, y, z) {
    this.set3(x, y, z);
  }
  set3(x, y, z) {
    Object.assign(this, { x, y, z });
  }
  set(v) {
    this.set3(v.x, v.y, v.z);
  }
  get list() {
    return [this.x, this.y, this.z];
  }
  get length() {
    return Math.hypot(...this.list);
  }
  add(v) {
    return new Vector3(this.x + v.x, this.y + v.y, this.z + v.z);
  }
  subtract(v) {
    return new Vector3(this.x - v.x, this.y - v.y, this.z - v.z);
  }
  scaleInPlace(factor) {
    this.set3(this.x * factor, this.y * factor, this.z * factor);
  }
  normalize() {
    this.scaleInPlace(1 / this.length);
  }
}

const cross = (a, b) => new Vector3(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x);
const unit = (v) => {
  const copy = new Vector3(...v.list);
  copy.normalize();
  return copy;
};

// Points are rows: a transformation in place comes after what is there.
class Matrix4x4 {
  constructor(other) {
    this.m = other ? other.m.map((row) => row.slice()) : [[1, 0, 0, 0], [0, 1, 0, 0], [0, 0, 1, 0], [0, 0, 0, 1]];
  }
  set(other) {
    this.m = new Matrix4x4(other).m;
  }
  multiply(other) {
    const product = new Matrix4x4();
    product.m = this.m.map((row) => [0, 1, 2, 3].map((j) => row.reduce((sum, x, k) => sum + x * other.m[k][j], 0)));
    return product;
  }
  multiplyInPlace(other) {
    this.set(this.multiply(other));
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
    const z = unit(target.subtract(position));
    const x = unit(cross(up, z));
    this.m = [[...x.list, 0], [...cross(z, x).list, 0], [...z.list, 0], [...position.list, 1]];
  }
  transformPosition(p) {
    return new Vector3(...[0, 1, 2].map((j) => [...p.list, 1].reduce((sum, x, k) => sum + x * this.m[k][j], 0)));
  }
}

// A cube of size 2 around its origin.
class Mesh {
  constructor(name) {
    Object.assign(this, { name, transform: new Matrix4x4(), visible: true, opacity: 1, renderMode: "default",
                          color: null, numFaces: 6, metadataString: "" });
  }
  // Of the whole body, or of one face: then its number stands behind it.
  setColor(color, ...face) {
    this.color = color ? [color.r, color.g, color.b, ...face] : null;
  }
  computeBoundingBox() {
    return { min: new Vector3(-1, -1, -1), max: new Vector3(1, 1, 1) };
  }
}

const kinds = ["Camera", "Key", "Menu", "Mouse", "Render", "ScrollWheel", "Selection", "Time", "Tool"];

// The global object of the scene once its script has run. The host is the document. Beside what a viewer has, it has
// what a test needs: tick, select, doubleClick, at.
exports.open = (script, names, host, more) => {
  const nodes = names.map((name) => new Mesh(name));
  const camera = { position: new Vector3(0, 0, 10), targetPosition: new Vector3(0, 0, 0), up: new Vector3(0, 1, 10),
                   roll: 0, viewPlaneSize: 1, fov: Math.PI / 2, TYPE_PERSPECTIVE: "perspective", TYPE_ORTHOGRAPHIC: "orthographic",
                   projectionType: "perspective" };
  const handlers = [];
  const menu = new Map();
  const fire = (kind, event) =>
    handlers.filter((handler) => handler.kind == kind).forEach((handler) => handler.onEvent(event));
  const byName = new Map(nodes.map((node) => [node.name, node]).reverse());
  const list = {
    get count() {
      return nodes.length;
    },
    getByIndex: (i) => nodes[i],
    getByName: (name) => byName.get(name),
  };
  const animations = [3, 5].map((length) => ({ length, currentTime: 0 }));
  const views = ["First", "Second", "Third", "Fourth"].map((name) => ({ name }));
  let selected = null;
  const select = (node) => {
    const event = { node: node || selected, selected: node != null };
    selected = node;
    if (event.node) fire("Selection", event);
  };
  const globals = {
    ...more,
    host, Vector3, Matrix4x4,
    Color: function (r, g, b) {
      Object.assign(this, { r, g, b });
    },
    scene: { nodes: list, meshes: list, cameras: { getByIndex: () => camera }, renderMode: "solid",
             get selectedNode() {
               return selected;
             },
             set selectedNode(node) {
               select(node);
             },
             animations: { getByIndex: (i) => animations[i] },
             activateAnimation: (animation) => (globals.scene.active = animation) },
    runtime: {
      viewCount: views.length,
      getView: (i) => views[i],
      setView: (view) => fire("Camera", { view: typeof view == "number" ? views[view] : views.find((v) => v.name == view) }),
      isPlaying: true,
      play: () => (globals.runtime.isPlaying = true),
      pause: () => (globals.runtime.isPlaying = false),
      addCustomMenuItem: (name, label, type, state) => menu.set(name, state == 1),
      removeCustomMenuItem: (name) => menu.delete(name),
      addEventHandler: (handler) => handlers.push(handler),
      removeEventHandler: (handler) => handlers.splice(handlers.indexOf(handler), 1),
    },
    // The custom items of the context menu; checked ones change their state.
    menu,
    choose: (name) => {
      menu.set(name, !menu.get(name));
      fire("Menu", { menuItemName: name, menuItemChecked: menu.get(name) });
    },
    tick: (seconds) => {
      if (globals.runtime.isPlaying) fire("Time", { deltaTime: seconds });
      fire("Render", { canvasPixelWidth: 200, canvasPixelHeight: 100 });
    },
    select: (name) => select(list.getByName(name)),
    doubleClick: () => [1, 2].forEach(() => fire("Mouse", { mouseX: 5, mouseY: 5, hits: [] })),
    // Where a point of the node is now.
    at: (name, x = 0, y = 0, z = 0) => list.getByName(name).transform.transformPosition(new Vector3(x, y, z)).list,
  };
  for (const kind of kinds)
    globals[kind + "EventHandler"] = function () {
      this.kind = kind;
    };
  vm.createContext(globals);
  vm.runInContext(script, globals, { filename: "scene.js" });
  return vm.runInContext("this", globals);
};

// Runs the steps of a test in a document that is open in the stand-in of a viewer:
//
//   node --expose-internals steps.js document.pdf steps.js model.json option=value ...
//
// The steps are a script of the document. Beside what scripts have, they may do what users do:
//
//   press("name")          a button, check box or cell; link(page, annotation) a link
//   choose("name", 2)      an item of a list, which is left then
//   activate(0)            a 3D annotation; leave(0) closes it again
//   pick("bolt.1")         a node; without a name the void beside the model
//   doubleClick()          into the void
//   view("Top"), menu("PMISHOW"), tick(0.5)
//
// and look at the result: log(...), focused(), node("bolt.1"), at("bolt.1"), menuItems(). What no script means to do
// (errors, names that no object has, views that aren't there) is printed too.
'use strict';
const fs = require('fs');
const {Viewer} = require('./player.js');

const [file, steps, model, ...options] = process.argv.slice(2);
const viewer = new Viewer(file, {
  modelFile: model,
  activation: 'now',
  ...Object.fromEntries(options.map(option => option.split('=')))
});

const rounded = value => JSON.stringify(value, (_, x) => (typeof x == 'number' ? Math.round(x * 1e4) / 1e4 + 0 : x));
// Nodes have their colour, or that of the face painted last with its number behind it.
const looks = name => {
  const node = viewer.nodes().find(node => node.name == name), face = Object.keys(node.facePaint || {}).pop();
  return {...node, color: face === undefined ? node.painted || null : [...node.facePaint[face], Number(face)]};
};
const content = name => {
  const {items, captions, icons, widgets} = viewer.field(name);
  return {items: items.map(([exported, shown]) => [shown, exported]), caption: captions[0], icon: icons[0], rect: widgets[0].rect};
};
const user = {
  log: (...values) => console.log(values.map(rounded).join(' ')),
  press: name => viewer.click(name),
  link: (page, index) => viewer.link(page, index),
  choose: (name, row) => {
    viewer.choose(name, row);
    viewer.user.leave();
  },
  field: content,
  focused: () => viewer.user.focused() || '',
  activate: index => {
    viewer.activate(index || 0);
    viewer.wait(100);
  },
  moveMouse: (x, y) => {
    viewer.doc.mouse = [x, y];
  },
  leave: index => viewer.deactivate(viewer.annots[index || 0]),
  pick: name => {
    viewer.pick(name);
    viewer.wait(40);
  },
  doubleClick: () => viewer.doubleClick(),
  view: name => {
    viewer.view(name);
    viewer.wait(40);
  },
  menu: name => viewer.menu(name),
  menuItems: () => viewer.scene.state.menu.map(item => item.name + (item.checked ? '*' : '')),
  offers: name => viewer.scene.state.menu.some(item => item.name == name),
  tick: seconds => viewer.scene.tick(seconds),
  playing: () => viewer.scene.state.playing,
  node: looks,
  // Where a point of the node is now.
  at: (name, x = 0, y = 0, z = 0) => viewer.scene.at(name, [x, y, z]),
  selected: () => (viewer.nodes().find(node => node.selected) || {name: ''}).name
};

viewer.open();
viewer.step = 'steps';
Object.assign(viewer.context.global, user);
viewer.script(viewer.context.context, fs.readFileSync(steps, 'utf8'), 'steps');
for (const line of viewer.console) console.log('console', line);
for (const line of viewer.alerts) console.log('alert', line);
// Fields have their controls for scripts of hosts. Views name the nodes of other views, which models of tests don't have.
const isMeant = ({message}) => /Field\.ozb7nControl|^view ".*: no node /.test(message);
for (const {message, script, line, text} of [...viewer.errors, ...viewer.faults.filter(fault => !isMeant(fault))])
  console.log(message, '|', script, line, '|', text);

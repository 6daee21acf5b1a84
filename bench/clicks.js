// Clicks into the rows of the table "Parts" in the stand-in of a viewer, and prints how long one takes in milliseconds.
//
//   node --expose-internals clicks.js document.pdf nodes
'use strict';
const {Viewer} = require('../tests/pdf/viewer/player.js');

const [file, count] = process.argv.slice(2);
const nodes = Array.from({length: Number(count)}, (_, i) => ({name: `Bolt.${i + 1}`, box: [i, 0, 0, i + 1, 1, 1], faces: 6}));
const viewer = new Viewer(file, {model: {nodes}, activation: 'now'});
viewer.open();
viewer.activate(0);
viewer.wait(300);
const times = [];
for (let i = 0; i < 40; ++i) {
  const begin = process.hrtime.bigint();
  viewer.click(`PartsCell-${i % 10}-1`);
  times.push(Number(process.hrtime.bigint() - begin) / 1e6);
}
console.log(times.sort((a, b) => a - b)[times.length / 2]);

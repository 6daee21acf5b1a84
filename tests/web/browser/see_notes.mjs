// Looks at a model in inches whose only annotation, a green L far beside it, is about the pulley:  node see_notes.mjs PAGE.html
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { Browser } from './browser.mjs';

const browser = new Browser();
try {
  const page = await browser.open(`file://${resolve(process.argv[2])}`);
  const still = () => page.run(async () => {
    do await new Promise(resolve => setTimeout(resolve, 100)); while (v.pending || v.rest || v.camera.flight);
  });
  await page.run(async () => { (window.v = await viewer).setNotes(true); });

  // Where its strokes meet, and the empty corner across.
  const corners = (back, up) => page.run((back, up) => {
    const [note] = v.model.notes, places = [];
    Object.assign(v.camera, v.camera.framing(v.notedPoints([note]), back, up));
    v.draw();
    for (let i = 0; i < note.triangles.length; i += 3) {
      const [x, y, z] = note.triangles.subarray(i, i + 3), m = note.matrix;
      places.push(v.camera.project([0, 1, 2].map(k => m[k] * x + m[4 + k] * y + m[8 + k] * z + m[12 + k])));
    }
    const ends = [0, 1].map(axis => [Math.min, Math.max].map(end => end(...places.map(place => place[axis])) * [v.width, v.height][axis]));
    const at = (right, down) => [right, down].map((part, axis) => ends[axis][0] + (ends[axis][1] - ends[axis][0]) * part);
    return { low: at(.08, .95), high: at(.8, .1), turned: at(.95, .92) };
  }, back, up);
  const isInk = place => page.run(([x, y]) => v.pick(x, y)?.note === v.model.notes[0], place);
  for (const back of [[0, 0, 1], [0, 0, -1]])
    for (const up of [[0, 1, 0], [0, -1, 0]]) {
      const { low, high } = await corners(back, up);
      assert.deepEqual([await isInk(low), await isInk(high)], [true, false], `from ${back} with ${up} up`);
    }
  for (const up of [[1, 0, 0], [-1, 0, 0]]) assert.ok(await isInk((await corners([0, 0, 1], up)).turned), `upwards, with ${up} up`);

  const { low } = await corners([0, 0, 1], [0, 1, 0]);
  await still();
  const [red, green, blue] = await page.colorAt(low.map(Math.round));
  assert.ok(green > red + 80 && green > blue + 80, `it is ${[red, green, blue]}`);
  await page.click(...low);
  await still();
  assert.deepEqual(await page.run(() => [...new Set(v.note.ranges.map(({ piece }) => piece.node.name))]), ['pulley']);

  await page.run(() => v.select(v.model.nodes.filter(node => node.name === 'pulley')));
  assert.deepEqual(await page.run(() => [...document.querySelectorAll('#details dd')].map(value => value.textContent)), ['28 × 52 × 52 in', '40,260 in³', '10,100 in²']);
  assert.deepEqual(page.problems, []);
} finally {
  await browser.close();
}

// Looks at forty copies of a pulley block in a row along Y:  node see_copies.mjs PAGE.html
// The page keeps their shapes once. All the same each copy has its place, and can be picked, hidden and coloured by itself.
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { Browser } from './browser.mjs';

const browser = new Browser();
try {
  const page = await browser.open(`file://${resolve(process.argv[2])}`);
  const { points, corners, pulleys, box } = await page.run(async () => {
    const { model } = (window.v = await viewer);
    window.pulleys = model.nodes.filter(node => node.name === 'pulley');
    return { points: model.vertices.byteLength / 20, corners: 3 * model.triangles, pulleys: pulleys.length, box: pulleys[39].box.map((x, i) => x - pulleys[0].box[i]) };
  });
  assert.equal(pulleys, 40);
  assert.ok(points < corners / 40, `${points} points for ${corners} corners`);
  box.forEach((way, i) => assert.ok(Math.abs(way - (i % 3 === 1 ? 39 * 200 : 0)) < .01, `the last one is ${box} away`));

  // What is seen at the middle of the last pulley, from above.
  const seen = () => page.run(async () => {
    const [x, y, z, X, Y, Z] = pulleys[39].box, middle = [(x + X) / 2, (y + Y) / 2, Z];
    Object.assign(v.camera, v.camera.framing([x, y, z, X, Y, Z], [0, 0, 1], [0, 1, 0]));
    v.draw();
    const [left, top] = v.camera.project(middle), node = v.pick(left * v.width, top * v.height)?.node;
    return [node?.name, pulleys.indexOf(node)];
  });
  assert.deepEqual(await seen(), ['pulley', 39]);
  await page.run(() => v.hide([pulleys[39]]));
  assert.notDeepEqual(await seen(), ['pulley', 39]);
  assert.ok(await page.run(() => pulleys[38].visible));
  assert.deepEqual(page.problems, []);
} finally {
  await browser.close();
}

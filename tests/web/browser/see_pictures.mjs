// Looks at a crate whose front has a picture, red at its upper left and green at its upper right:
//   node see_pictures.mjs PAGE.html
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { Browser } from './browser.mjs';

const browser = new Browser();
try {
  const page = await browser.open(`file://${resolve(process.argv[2])}`);
  const places = await page.run(async () => {
    const v = await viewer, { box: [x, y, z, X, , Z] } = v.model.nodes.find(node => node.name === 'Crate');
    do await new Promise(resolve => setTimeout(resolve, 100)); while (v.pending || v.rest || v.camera.flight);
    return [.1, .9].map(part => v.camera.project([x + (X - x) * part, y, z + (Z - z) * .9]))
      .map(([left, top]) => [Math.round(left * v.width), Math.round(top * v.height)]);
  });
  assert.deepEqual(page.problems, []);
  const [left, right] = [await page.colorAt(places[0]), await page.colorAt(places[1])];
  assert.ok(left[0] > left[1] + 80 && right[1] > right[0] + 80, `the upper corners are ${left} and ${right}`);
} finally {
  await browser.close();
}

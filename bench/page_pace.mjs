// How soon the page of a model shows its first picture, and how long each takes while the model turns:
//   node bench/page_pace.mjs PAGE.html...
import { resolve } from 'node:path';
import { Browser } from '../tests/web/browser/browser.mjs';

const turn = async () => {
  const v = await viewer, first = performance.now(), times = [], busy = [], draw = v.draw;
  do await new Promise(resolve => setTimeout(resolve, 200)); while (v.pending || v.rest || v.camera.flight);
  v.draw = (...values) => {
    const start = performance.now();
    draw.apply(v, values);
    busy.push(performance.now() - start);
  };
  v.controls.pointers.set(0, {}), v.controls.moved = true; // as if dragged
  for (let last = performance.now(), i = 0; i < 40; i++) {
    v.camera.orbit([0, 0, 0], .05, .01);
    v.invalidate();
    const now = await new Promise(requestAnimationFrame);
    times.push(now - last), last = now;
  }
  const middle = list => +list.sort((a, b) => a - b)[list.length >> 1].toFixed(1);
  return { triangles: v.model.triangles, parts: v.model.pieces.length, first: Math.round(first), picture: middle(times), script: middle(busy) };
};

for (const file of process.argv.slice(2)) {
  const browser = new Browser(), page = await browser.open(`file://${resolve(file)}`, { width: 1600, height: 1000 });
  const { triangles, parts, first, picture, script } = await page.run(turn);
  console.log(`${file}: ${triangles} triangles, ${parts} pieces; first picture after ${first} ms, then ${picture} ms each, ${script} ms of it in the script`);
  await browser.close();
}

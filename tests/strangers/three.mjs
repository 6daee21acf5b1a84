// Prints what three.js finds in a file, for strangers.cpp:  node three.mjs FOLDER_OF_MODULES FILE
//
//   read minX minY minZ maxX maxY maxZ parts pictures animations COLOUR...
//   refused why
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { pathToFileURL } from 'node:url';

const [folder, file] = process.argv.slice(2);
const from = createRequire(pathToFileURL(`${folder}/package.json`));
const load = name => import(pathToFileURL(from.resolve(name)));
try {
  const { validateBytes } = (await load('gltf-validator')).default; // before the page that it would take for a browser
  const { document, DOMParser: Parser, Image } = new (await load('jsdom')).JSDOM().window;
  // Browsers find elements without their prefix; this one doesn't.
  class DOMParser extends Parser {
    parseFromString(text, type) { return super.parseFromString(text.replace(/(<\/?)m:/g, '$1'), type); }
  }
  Object.assign(globalThis, { self: globalThis, window: globalThis, document, DOMParser, Image });
  document.createElementNS = () => ({ addEventListener() {}, removeEventListener() {}, set src(url) {} }); // pictures stay away
  globalThis.createImageBitmap = async () => ({ width: 1, height: 1, close() {} });

  const bytes = readFileSync(file), buffer = bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length);
  const kind = file.split('.').pop();
  const loader = async (module, name) => new (await load(`three/examples/jsm/loaders/${module}.js`))[name || module]();
  let found;
  if (kind === 'glb') {
    const report = await validateBytes(new Uint8Array(buffer));
    if (report.issues.numErrors > 0) throw new Error(`validator: ${report.issues.messages[0].message}`);
    found = await (await loader('GLTFLoader')).parseAsync(buffer, '');
  } else if (kind === 'fbx') found = (await loader('FBXLoader')).parse(buffer, '');
  else if (kind === '3mf') found = (await loader('3MFLoader', 'ThreeMFLoader')).parse(buffer);
  else if (kind === 'wrl') found = (await loader('VRMLLoader')).parse(bytes.toString(), '');
  else if (kind === 'stl') {
    const { Mesh } = await load('three');
    found = new Mesh((await loader('STLLoader')).parse(buffer));
  }
  const { Vector3 } = await load('three');
  const scene = found.scene || found, min = [Infinity, Infinity, Infinity], max = min.map(v => -v);
  const colors = new Set(), pictures = new Set(), point = new Vector3();
  let parts = 0;
  scene.updateMatrixWorld(true);
  scene.traverse(node => {
    if (!node.isMesh && !node.isLine) return;
    if (node.isMesh) parts++;
    for (const material of [node.material].flat()) {
      if (material.color) colors.add(material.color.getHexString().toUpperCase());
      if (material.map) pictures.add(material.map.uuid);
    }
    const { position } = node.geometry.attributes;
    for (let i = 0; i < position.count; i++) {
      point.fromBufferAttribute(position, i).applyMatrix4(node.matrixWorld).toArray().forEach((v, k) => {
        min[k] = Math.min(min[k], v), max[k] = Math.max(max[k], v);
      });
    }
  });
  console.log('read', ...min, ...max, parts, pictures.size, (found.animations || []).length, ...colors);
} catch (error) {
  console.log('refused', String(error.message || error).split('\n')[0]);
}
process.exit(0);

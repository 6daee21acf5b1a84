// Makes js/Orvix.js anew, the script that the library puts into its pages:  npm install && npm run build
import { build } from 'esbuild';
import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const place = path => fileURLToPath(new URL(path, import.meta.url));
const options = {
  bundle: true, minify: true, write: false, legalComments: 'none',
  charset: 'ascii', // so that pages survive any way of being embedded
  target: ['chrome100', 'firefox115', 'safari16.4']
};

// Style sheets become texts, as small as the script.
const styles = {
  name: 'styles',
  setup({ onLoad }) {
    onLoad({ filter: /\.css$/ }, async ({ path }) => ({
      contents: (await build({ ...options, entryPoints: [path] })).outputFiles[0].text.trim(), loader: 'text'
    }));
  }
};
const { outputFiles: [{ text }] } = await build({
  ...options, entryPoints: [place('src/main.js')], format: 'iife', loader: { '.html': 'text' }, plugins: [styles]
});
const script = text.trim().replaceAll('</script', '<\\/script');
writeFileSync(place('js/Orvix.js'), script);
console.log(`js/Orvix.js: ${(script.length / 1000).toFixed(1)} KB`);

// A headless browser that opens pages as people do. It speaks its debugging protocol through a pipe.
import { spawn } from 'node:child_process';

const kArguments = [
  '--remote-debugging-pipe', '--no-sandbox', '--lang=en-US', '--hide-scrollbars',
  '--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist' // WebGL without a graphics card
];

export class Browser {
  constructor(program = 'chromium-headless-shell') {
    this.process = spawn(program, kArguments, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
    this.calls = new Map();
    this.pages = new Map();
    this.ended = new Promise(resolve => this.process.on('exit', () => {
      for (const { reject } of this.calls.values()) reject(new Error('the browser has ended'));
      resolve();
    }));
    let text = '';
    this.process.stdio[4].setEncoding('utf8').on('data', data => {
      const messages = (text + data).split('\0');
      text = messages.pop();
      for (const message of messages) this.receive(JSON.parse(message));
    });
  }

  receive({ id, sessionId, method, params, result, error }) {
    if (!id) return this.pages.get(sessionId)?.hear(method, params);
    const { resolve, reject } = this.calls.get(id);
    this.calls.delete(id);
    if (error) reject(new Error(error.message));
    else resolve(result);
  }

  send(method, params = {}, sessionId = undefined) {
    const id = (this.last = (this.last || 0) + 1);
    this.process.stdio[3].write(JSON.stringify({ id, method, params, sessionId }) + '\0');
    return new Promise((resolve, reject) => this.calls.set(id, { resolve, reject }));
  }

  async open(url, { width = 800, height = 500, scale = 1, touch = false, dark = false } = {}) {
    const { targetId } = await this.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    const page = new Page((method, params) => this.send(method, params, sessionId));
    this.pages.set(sessionId, page);
    for (const part of ['Page', 'Runtime', 'Log', 'Network']) await page.send(`${part}.enable`);
    await page.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: touch });
    await page.send('Emulation.setTouchEmulationEnabled', { enabled: touch });
    await page.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: dark ? 'dark' : 'light' }] });
    const loaded = new Promise(resolve => { page.onload = resolve; });
    await page.send('Page.navigate', { url });
    await loaded;
    return page;
  }

  // It may end before it answers.
  close() {
    this.send('Browser.close').catch(() => {});
    return this.ended;
  }
}

class Page {
  constructor(send) {
    this.send = send;
    this.problems = []; // what the console says, and what the page asks of the network
  }

  hear(method, params) {
    if (method === 'Page.loadEventFired') this.onload();
    if (method === 'Runtime.exceptionThrown') this.problems.push(params.exceptionDetails.exception?.description || params.exceptionDetails.text);
    if (method === 'Runtime.consoleAPICalled' && ['error', 'warning'].includes(params.type)) this.problems.push(params.args.map(each => each.value).join(' '));
    // Drivers remark that asking for pixels takes time.
    if (method === 'Log.entryAdded' && !params.entry.text.includes('ReadPixels')) this.problems.push(params.entry.text);
    if (method === 'Network.requestWillBeSent' && !/^(file|data|blob|about):/.test(params.request.url)) this.problems.push(`asks for ${params.request.url}`);
  }

  // Runs a function in the page, with values that JSON knows.
  async run(action, ...values) {
    const expression = `(${action})(...${JSON.stringify(values)})`;
    const { result, exceptionDetails: problem } = await this.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    if (problem) throw new Error(problem.exception?.description || problem.text);
    return result.value;
  }

  async mouse(type, x, y, more = {}) {
    await this.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1, ...more });
  }

  async click(x, y) {
    await this.mouse('mouseMoved', x, y, { button: 'none' });
    await this.mouse('mousePressed', x, y);
    await this.mouse('mouseReleased', x, y);
  }

  // On the middle of an element.
  async clickOn(selector) {
    await this.click(...await this.run(selector => {
      const element = document.querySelector(selector);
      element.scrollIntoView({ block: 'nearest' });
      const { left, top, width, height } = element.getBoundingClientRect();
      return [left + width / 2, top + height / 2];
    }, selector));
  }

  async drag([x, y], [toX, toY]) {
    await this.mouse('mouseMoved', x, y, { button: 'none' });
    await this.mouse('mousePressed', x, y);
    for (let step = 1; step <= 4; step++) await this.mouse('mouseMoved', x + (toX - x) * step / 4, y + (toY - y) * step / 4, { buttons: 1 });
    await this.mouse('mouseReleased', toX, toY);
  }

  async wheel(x, y, deltaY) {
    await this.mouse('mouseWheel', x, y, { deltaX: 0, deltaY, button: 'none' });
  }

  // Fingers, each a list of points that it goes through.
  async touch(...fingers) {
    const at = step => fingers.map((points, id) => ({ id, x: points[step][0], y: points[step][1] }));
    await this.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0) });
    for (let step = 1; step < fingers[0].length; step++) await this.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(step) });
    await this.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  }

  async press(key) {
    const text = key.length === 1 ? key : undefined;
    await this.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
  }

  // Of the page as it is seen: a PNG in base64.
  async picture() { return (await this.send('Page.captureScreenshot', { format: 'png' })).data; }

  // Of the same, at one place.
  async colorAt([x, y]) {
    return this.run(async (picture, x, y) => {
      const bytes = Uint8Array.from(atob(picture), c => c.charCodeAt());
      const bitmap = await createImageBitmap(new Blob([bytes], { type: 'image/png' }));
      const canvas = new OffscreenCanvas(1, 1).getContext('2d');
      canvas.drawImage(bitmap, -x, -y);
      return [...canvas.getImageData(0, 0, 1, 1).data.subarray(0, 3)];
    }, await this.picture(), x, y);
  }
}

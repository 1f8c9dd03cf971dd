import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { startBrowser } from '../browser.mjs';
import { root } from '../setup.mjs';

export const title = 'What recording costs a page';
const demo = join(root, 'node_modules/@tabler/preview/dist');
const types = { css: 'text/css', js: 'text/javascript', html: 'text/html', svg: 'image/svg+xml' };

/** On a page of 3000 elements: events that leave no step, and recorded clicks. */
export async function measure() {
  const bundle = await build({
    entryPoints: [join(root, 'pages/recorder/index.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'recorder',
    target: 'chrome120',
  });
  const browser = await startBrowser();
  try {
    const page = await browser.newPage();
    await page.route('**/*', route => {
      const { hostname, pathname } = new URL(route.request().url());
      const file = join(demo, decodeURIComponent(pathname));
      if (hostname !== 'demo.test' || !existsSync(file)) return route.abort();
      return route.fulfill({ body: readFileSync(file), contentType: types[file.split('.').at(-1)] ?? 'application/octet-stream' });
    });
    // Measures from an event's first listener to the page's own listener; the recorder's listeners run in between.
    await page.addInitScript(`
      const spent = {};
      const names = ['pointerover', 'pointermove', 'pointerdown', 'keydown', 'click'];
      for (const name of names) addEventListener(name, event => { event.began = performance.now(); }, true);
      ${bundle.outputFiles[0].text}
      const nothing = () => {};
      window.toggles = {};
      recorder.startRecorder({
        query: async () => ({ active: true, capture: true, count: 0, annotates: true, nodes: [], iterationCapture: null }),
        event: event => (window.sent ??= []).push(event), hoverPreview: nothing, flushed: nothing, stop: nothing, cancel: nothing,
        annotationMode: nothing, menuOpened: nothing, onMenuOpened: nothing, onToggle: nothing, onFlush: nothing, onCount: nothing, onAnnotationMode: callback => { window.setAnnotationMode = callback; },
      });
      document.addEventListener('DOMContentLoaded', () => {
        for (const name of names) document.addEventListener(name, event => {
          (spent[name] ??= []).push(performance.now() - event.began);
          if (name === 'click') event.preventDefault();
        }, true);
      });
      window.spent = spent;`);
    await page.goto('http://demo.test/index.html', { waitUntil: 'load' });
    await page.locator('#__qiwu_rec_hud').waitFor({ state: 'attached' });
    await page.evaluate('setAnnotationMode(false)');
    const places = await page.evaluate(`Array.from(document.querySelectorAll('a, button'), one => one.getBoundingClientRect())
      .filter(box => box.width && box.bottom < innerHeight && box.top > 0).map(({ x, y, width, height }) => [x + width / 2, y + height / 2])`);
    for (let round = 0; round < 4; round++)
      for (const [x, y] of places.slice(0, 25)) {
        await page.mouse.move(x, y, { steps: 3 });
        await page.mouse.click(x, y);
        await page.keyboard.press('x');
      }
    const spent = await page.evaluate('window.spent');
    // The 10th percentile shows the cost of the work; the median also reflects the machine's load.
    const at = (name, part) => spent[name].sort((one, other) => one - other)[Math.floor(spent[name].length * part)].toFixed(1);
    const summary = name => `${at(name, 0.1)} ms (middle ${at(name, 0.5)})`;
    const silent = ['pointerover', 'pointermove', 'pointerdown', 'keydown'].map(name => `${name} ${summary(name)}`);
    return [`an event that is not recorded: ${silent.join(', ')}; aim: below 2`, `a recorded click: ${summary('click')}; aim: about 10`];
  } finally {
    await browser.close();
  }
}

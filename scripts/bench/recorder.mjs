/*
 * Bundles the recorder, injects it into pages served from local files or generated HTML, and
 * measures how long events take between a listener placed before the recorder's and one placed
 * after. Samples collect in the page's `spent` object, by event name. One page gives the figures
 * for ordinary events and clicks; two more, with tables of 30 and 3,000 rows, show how the cost of
 * a click grows with the page.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { startBrowser } from '../browser.mjs';
import { root } from '../setup.mjs';

export const title = 'What recording costs a page';
const demo = join(root, 'node_modules/@tabler/preview/dist');
const types = { css: 'text/css', js: 'text/javascript', html: 'text/html', svg: 'image/svg+xml' };

/** Switches the question about each click off, which would keep the clicks from the page. */
async function withoutQuestions(page) {
  await page.locator('#__qiwu_rec_hud').getByText('节点标注：开').click();
  // The entries are deleted one by one because the listeners hold on to this very object; a new
  // one would stay empty.
  await page.evaluate('for (const name of Object.keys(spent)) delete spent[name]'); // the recorder doesn't look at its own bar
}

/** A page that is being recorded. It measures what the recorder takes of each event. */
async function openRecorded(browser, recorder) {
  // The source text of the recorder is pasted into the init script below. The first listeners are
  // added ahead of it, and the last ones on `DOMContentLoaded`, after `startRecorder` has run,
  // which puts the recorder in between.
  const page = await browser.newPage();
  await page.route('**/*', route => {
    const { hostname, pathname } = new URL(route.request().url());
    const file = join(demo, decodeURIComponent(pathname));
    // Requests to other hosts and for files that don't exist are aborted, so the network doesn't
    // affect the timing.
    if (hostname !== 'demo.test' || !existsSync(file)) return route.abort();
    return route.fulfill({ body: readFileSync(file), contentType: types[file.split('.').at(-1)] ?? 'application/octet-stream' });
  });
  // Measures from an event's first listener to the page's own listener; the recorder's listeners run in between.
  await page.addInitScript(`
    const spent = {};
    const names = ['pointerover', 'pointermove', 'pointerdown', 'keydown', 'click'];
    for (const name of names) addEventListener(name, event => { event.began = performance.now(); }, true);
    ${recorder}
    const nothing = () => {};
    window.toggles = {};
    recorder.startRecorder({
      query: async () => ({ active: true, capture: true, count: 0, annotates: true, nodes: [], iterationCapture: null }),
      event: event => (window.sent ??= []).push(event), hoverPreview: nothing, flushed: nothing, stop: nothing, cancel: nothing,
      annotationMode: nothing, menuOpened: nothing, onMenuOpened: nothing, onToggle: nothing, onFlush: nothing, onCount: nothing, onAnnotationMode: nothing, pressed: nothing,
    });
    document.addEventListener('DOMContentLoaded', () => {
      for (const name of names) document.addEventListener(name, event => {
        (spent[name] ??= []).push(performance.now() - event.began);
        if (name === 'click') event.preventDefault();
      }, true);
    });
    window.spent = spent;`);
  return page;
}

/** The fastest of some recorded clicks on a table's buttons, in milliseconds. */
async function fastestClick(browser, recorder, rows) {
  const page = await openRecorded(browser, recorder);
  // Playwright asks the route added last first, so this one answers before the catch-all route of
  // `openRecorded`, which would abort the request.
  await page.route('http://table.test/', route => {
    const row = number =>
      `<tr><td><input type=checkbox><td>订单 ${number}<td>客户${String.fromCodePoint(0x4e00 + number)}先生<td>待发货<td><a href="#">查看</a> <button>编辑</button>`;
    // Each row gets its own character in the customer's name, such as U+4E01 for row 1, so the
    // rows differ in more than their number.
    const body = `<!doctype html><meta charset=utf-8><table>${Array.from({ length: rows }, (_, number) => row(number)).join('')}</table>`;
    return route.fulfill({ contentType: 'text/html', body });
  });
  await page.goto('http://table.test/', { waitUntil: 'load', timeout: 120_000 });
  await withoutQuestions(page);
  // Clicks buttons 3 to 14, counted from 0, which exist in the table of 30 rows as well, so both
  // tables get the same clicks.
  for (let round = 0; round < 12; round++)
    await page
      .locator('button')
      .nth(3 + round)
      .click();
  return Math.min(...(await page.evaluate('window.spent.click')));
}

/** On a page of 3000 elements: events that leave no step, and recorded clicks. */
export async function measure() {
  // Built in memory. The `iife` format with this global name gives the init script the `recorder`
  // variable on which it calls `startRecorder`.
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
    const page = await openRecorded(browser, bundle.outputFiles[0].text);
    await page.goto('http://demo.test/index.html', { waitUntil: 'load' });
    await withoutQuestions(page);
    // Centres of the links and buttons that have a width and lie within the window's height, so
    // the mouse can reach them without scrolling.
    const places = await page.evaluate(`Array.from(document.querySelectorAll('a, button'), one => one.getBoundingClientRect())
      .filter(box => box.width && box.bottom < innerHeight && box.top > 0).map(({ x, y, width, height }) => [x + width / 2, y + height / 2])`);
    // At most 4 × 25 = 100 clicks and key presses.
    for (let round = 0; round < 4; round++)
      for (const [x, y] of places.slice(0, 25)) {
        // Three steps send intermediate moves on the way to each place, giving more `pointermove`
        // samples than clicks.
        await page.mouse.move(x, y, { steps: 3 });
        await page.mouse.click(x, y);
        await page.keyboard.press('x');
      }
    const spent = await page.evaluate('window.spent');
    // The 10th percentile shows the cost of the work; the median also reflects the machine's load.
    const at = (name, part) => spent[name].sort((one, other) => one - other)[Math.floor(spent[name].length * part)].toFixed(1);
    const summary = name => `${at(name, 0.1)} ms (middle ${at(name, 0.5)})`;
    const silent = ['pointerover', 'pointermove', 'pointerdown', 'keydown'].map(name => `${name} ${summary(name)}`);
    const short = await fastestClick(browser, bundle.outputFiles[0].text, 30);
    const long = await fastestClick(browser, bundle.outputFiles[0].text, 3000);
    // Subtracting the short table's time leaves what the additional rows cost.
    const more = (long - short).toFixed(0);
    return [
      `an event that is not recorded: ${silent.join(', ')}; aim: below 2`,
      `a recorded click: ${summary('click')}; aim: about 10`,
      `a recorded click in a table of 3000 rows: ${more} ms more than in one of 30; aim: at most 50`,
    ];
  } finally {
    await browser.close();
  }
}

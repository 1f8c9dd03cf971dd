/*
 * Serves the given HTML at a made-up address and injects the bundled recorder with a simple host
 * around it. The host keeps reported events in `sent`, hover previews in `previews` and the
 * recorder's listeners in `heard`, all globals of the page. Each event's position in `sent` goes
 * back to the recorder as its count. The returned helpers read these globals or work on the
 * recorder's own elements.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import { RECORDING_NODE_CATALOG, type RecordEvent } from '../../common/recording';
import { bundleModule } from './bundle';

/** Opens a page with the recorder active; `events()` returns the events that it has sent. */
export async function record(page: Page, html: string, { annotates = false, captures = true } = {}) {
  // Written into the injected script as JSON, so its values must survive that. Annotation starts
  // switched on whatever the caller asked for; the click further down changes it.
  const toggle = {
    active: true,
    capture: captures,
    count: 0,
    annotates: true,
    nodes: RECORDING_NODE_CATALOG,
    searched: [],
    iterationCapture: null,
  };
  await page.route('http://page.test/**', route => route.fulfill({ contentType: 'text/html; charset=utf-8', body: html }));
  // The review's shadow root is closed to pages; open it so that tests can inspect it.
  await page.addInitScript(`const attach = Element.prototype.attachShadow;
    Element.prototype.attachShadow = function (options) { return attach.call(this, { ...options, mode: 'open' }); };
    ${await bundleModule(join(__dirname, '../../pages/recorder/index.ts'), 'recorder')}
    window.sent = []; window.previews = []; window.heard = {};
    const hear = name => callback => { heard[name] = callback; };
    recorder.startRecorder({
      query: async () => (${JSON.stringify(toggle)}), event: event => heard.count(sent.push(event)), hoverPreview: preview => previews.push(preview),
      flushed: token => sent.push({ type: 'flushed', token }), stop: () => sent.push({ type: 'stop' }), cancel: () => sent.push({ type: 'cancel' }),
      onToggle: hear('toggle'), onAnnotationMode: hear('annotationMode'), onCount: hear('count'), annotationMode() {}, menuOpened() {}, onMenuOpened: hear('menuOpened'), onFlush: hear('flush'),
    });`);
  // Has to follow the route and the init script, since both take effect for documents loaded after
  // them.
  await page.goto('http://page.test/');
  // The bar shows that the recorder is up; acting on the page earlier could go unrecorded.
  await page.locator('#__qiwu_rec_hud .bar').waitFor();
  if (!annotates && captures) await page.getByText('节点标注：开').click();
  return {
    // Besides recorded events, this holds the `flushed`, `stop` and `cancel` entries that the host
    // adds.
    events: () => page.evaluate<RecordEvent[]>('sent'),
    brief: async (...fields: (keyof RecordEvent)[]) =>
      (await page.evaluate<RecordEvent[]>('sent')).map(event => [event.type, ...fields.map(field => event[field])]),
    flush: () => page.evaluate("heard.flush('t')"),
    menu: page.locator('#__qiwu_rec_node_menu'),
    status: () => page.locator('#__qiwu_rec_hud .status').textContent(),
    /** Presses a button in the duplicates review; returns the review's text. */
    async pressInReview(label: string) {
      // The text is read before the press, which may take the review away. Runs of white space
      // become one blank, so line breaks in the layout don't matter to a test.
      const review = page.locator('#__qiwu_rec_duplicate_review section');
      const text = (await review.innerText()).replace(/\s+/g, ' ');
      await review.getByRole('button', { name: label }).click();
      return text;
    },
  };
}

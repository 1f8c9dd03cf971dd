/*
 * Takes one job as JSON from standard input and answers with one line of JSON on standard output.
 * Progress goes to standard error, which keeps the answer parseable.
 */
import { text } from 'node:stream/consumers';
import { chromium, type Page } from 'playwright';
import { readPages } from '../../src/agent/browserDom';
import type { SidecarJob } from '../../src/agent/scrapeSidecar';

/** Stands in for the extraction sidecar: attaches to the running browser and reads the given page. */
async function extract({ cdpUrl, targetUrl, payload }: SidecarJob): Promise<string> {
  // Answered before connecting, so a health check needs no running browser.
  if (payload.action === 'health') return JSON.stringify({ ready: true });
  // With its defaults, the library would take over the browser's downloads.
  const browser = await chromium.connectOverCDP(cdpUrl, { noDefaults: true });
  try {
    // The address must match exactly, and the first such page in any context is taken.
    const page = browser
      .contexts()
      .flatMap(context => context.pages())
      .find(one => one.url() === targetUrl);
    if (!page) throw new Error(`没有找到目标网页：${targetUrl}`);
    if (payload.action === 'stealth') await page.goto(String(payload.url ?? ''));
    return await read(page, payload);
  } finally {
    await browser.close(); // only detaches; the browser keeps running
  }
}

async function read(page: Page, payload: Record<string, unknown>): Promise<string> {
  // A navigation during the evaluation gives null instead of an error; other errors pass through.
  const call = (code: string) =>
    page.evaluate(code).catch(error => (/context was destroyed/.test(error.message) ? null : Promise.reject(error)));
  // The stealth action has already navigated, so from here on it is read as an ordinary page.
  const result = JSON.parse(
    await readPages({ getURL: () => page.url(), call }, payload.action === 'stealth' ? { ...payload, action: 'page' } : payload, {
      onProgress: ({ text }) => console.error(`PROGRESS ${text}`),
      timeoutMs: Number(payload.timeoutMs) || undefined,
    }),
  );
  return JSON.stringify({ ...result, engine: 'scrapling' });
}

void (async () => {
  try {
    const data = await extract(JSON.parse(await text(process.stdin)));
    console.log(JSON.stringify({ ok: true, data }));
  } catch (error) {
    // Failures exit with code 0 as well, so the caller must look at ok.
    console.log(JSON.stringify({ ok: false, error: (error as Error).message }));
  }
  process.exit();
})();

import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright';
import { test as base } from 'vitest';
import { launchOptions } from '../../standins/chromium';

let browser: Promise<Browser> | undefined;

/** One Chromium for each test file, started on first use. */
function testBrowser(): Promise<Browser> {
  browser ??= chromium.launch({ ...launchOptions('--disable-site-isolation-trials'), timeout: 180_000 });
  return browser;
}

export async function newPage(options: BrowserContextOptions = {}): Promise<Page> {
  const context = await (await testBrowser()).newContext({
    viewport: { width: 1280, height: 800 },
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
    ...options,
  });
  context.setDefaultTimeout(60_000); // on a busy machine
  return context.newPage();
}

/** `test` with a fresh page of a real Chromium: `test('…', async ({ page }) => { await page.setContent('<p>') })`. */
export const test = base.extend<{ page: Page }>({
  // biome-ignore lint/correctness/noEmptyPattern: the test runner requires a destructured first argument
  page: async ({}, use) => {
    const page = await newPage();
    await use(page);
    await page.context().close();
  },
});

import { withBrowserAndServer } from '../browser.mjs';
import { mainThreadClock, scrollingCost, settled } from '../measures.mjs';

export const title = 'A table of 10,000 rows beside one of 100';

/** Measures main-thread time per frame of wheel scrolling, and per letter typed into the search field. */
export function measure() {
  return withBrowserAndServer(async (browser, origin) => [await costs(browser, origin, 100), await costs(browser, origin, 10_000)]);
}

async function costs(browser, origin, rows) {
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  await page.goto(`${origin}/sample.html?sample=tables&tab=many&rows=${rows}`);
  await page.locator('tr[data-row]').first().waitFor();
  const scrolling = await scrollingCost(page, 700, 500);

  const busyMs = await mainThreadClock(page);
  const search = page.getByPlaceholder('搜索合同编号');
  await search.click();
  await page.evaluate(settled);
  const idle = await busyMs();
  const typed = '0009';
  for (const letter of typed) {
    await search.press(letter);
    await page.evaluate(settled);
  }
  const filtering = (await busyMs()) - idle;
  await page.close();
  return `${rows} rows: ${scrolling.toFixed(1)} ms for a frame of scrolling, ${(filtering / typed.length).toFixed(1)} ms for a typed letter`;
}

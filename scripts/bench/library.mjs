/*
 * Fills one knowledge space with 50 text items and another with 2,000, opens each in its own page,
 * and reports the cost of a scrolled frame and of ticking an item. The space to open is chosen
 * through `localStorage`, so it must be filled before the page is created.
 */
import { withBrowserAndServer } from '../browser.mjs';
import { mainThreadClock, scrollingCost, settled } from '../measures.mjs';

export const title = 'A library folder of 2,000 items beside one of 50';
const token = process.env.QIWU_DEV_TOKEN || 'development-sign-in';

/** Measures main-thread time per frame of wheel scrolling, and for selecting one item. */
export function measure() {
  return withBrowserAndServer(async (browser, origin) => [await costs(browser, origin, 50), await costs(browser, origin, 2000)]);
}

/** Creates a space with this many text items and returns its id. */
async function fillSpace(origin, count) {
  const post = async (path, body) => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` };
    return (await fetch(`${origin}/api/enterprise/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const { space } = await post('knowledge-spaces', { name: `${count} 项` });
  for (let number = 1; number <= count; number++)
    await post('knowledge-sources', { spaceId: space.id, sourceType: 'text', title: `资料 ${number}`, content: '正文' });
  return space.id;
}

async function costs(browser, origin, count) {
  // The section and the space are stored as JSON text, while the token is stored as it is.
  const stored = {
    'qiwuhe-enterprise-auth-token': token,
    'qiwu-active-section': JSON.stringify('library'),
    'qwumi.enterprise.knowledge.space': JSON.stringify({ spaceId: await fillSpace(origin, count) }),
  };
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  // Runs before the page's scripts, so the library opens directly on the new space.
  await page.addInitScript(entries => Object.assign(localStorage, entries), stored);
  await page.goto(origin);
  await page.getByRole('button', { name: '批量操作' }).click();
  await page.getByRole('checkbox').first().waitFor();
  const { x, y } = await page.locator('[data-knowledge-level]').boundingBox();
  const scrolling = await scrollingCost(page, x + 120, y + 200);

  const busyMs = await mainThreadClock(page);
  await page.evaluate(settled);
  // Read after a pause, so that work left over from scrolling isn't counted as ticking.
  const idle = await busyMs();
  const ticks = 8;
  for (let tick = 0; tick < ticks; tick++) {
    // The clicks step down the list by 64 pixels, from 30 to 478 below its top, to hit a different
    // item each time.
    await page.mouse.click(x + 120, y + 30 + tick * 64);
    await page.evaluate(settled);
  }
  const ticking = (await busyMs()) - idle;
  // Fails by timeout unless exactly eight items are selected, so clicks that missed can't produce
  // a figure.
  await page.getByText(`已选 ${ticks} 项`).waitFor();
  await page.close();
  return `${count} items: ${scrolling.toFixed(1)} ms for a frame of scrolling, ${(ticking / ticks).toFixed(1)} ms for ticking one`;
}

import { besideServer } from '../browser.mjs';

export const title = 'A table of 10,000 rows beside one of 100';
const steps = 240;

/** What the page's main thread does for a frame of scrolling by the wheel, and for a letter typed into the search. */
export function measure() {
  return besideServer(async (browser, origin) => [await costs(browser, origin, 100), await costs(browser, origin, 10_000)]);
}

async function costs(browser, origin, rows) {
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  await page.goto(`${origin}/sample.html?sample=tables&tab=many&rows=${rows}`);
  await page.locator('tr[data-row]').first().waitFor();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busyMs = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(metric => metric.name === 'TaskDuration').value * 1000;
  };

  await page.mouse.move(700, 500);
  await page.evaluate(settled);
  const still = await busyMs();
  // There and back, since the short table ends early.
  for (let step = 0; step < steps; step++) {
    await page.mouse.wheel(0, Math.floor(step / 30) % 2 ? -120 : 120);
    await page.evaluate(nextFrame);
  }
  const scrolling = (await busyMs()) - still;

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
  return `${rows} rows: ${(scrolling / steps).toFixed(1)} ms for a frame of scrolling, ${(filtering / typed.length).toFixed(1)} ms for a typed letter`;
}

const nextFrame = () => new Promise(requestAnimationFrame);
const settled = () => new Promise(resolve => setTimeout(resolve, 400));

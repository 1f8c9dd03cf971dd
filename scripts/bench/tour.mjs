/*
 * Visits the application's pages three times in one browser page and reports what remains: heap
 * size after each round, running intervals, and addresses requested only after the tour.
 * Background work is sampled once before and once after the rounds with the same function, so the
 * two samples can be compared. The interval count relies on a script that replaces the page's
 * timer functions before the application loads.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { withBrowserAndServer } from '../browser.mjs';
import { load } from '../typescript.mjs';

export const title = 'What three rounds through every page leave behind';
/** Longer than any page's polling interval. */
const watchMs = 35_000;

export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    const { tourOf } = await load('tests/support/tour.ts');
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    // This has to be registered before goto; intervals started earlier would be missing from the
    // count.
    await page.addInitScript(signInAndCountIntervals);
    const tour = tourOf(page);
    await page.goto(origin);
    await page.locator('main textarea').first().waitFor();
    const before = await backgroundWork(page);

    const devtools = await page.context().newCDPSession(page);
    const megabytes = [];
    for (let round = 0; round < 3; round++) {
      await tour(async () => {});
      await page.getByRole('button', { name: '梧宝', exact: true }).first().click();
      // Garbage is collected first, so the size shows what is still referenced rather than what
      // merely awaits collection.
      await devtools.send('HeapProfiler.collectGarbage');
      // Bytes become units of 2^20: 52,428,800 is reported as 50.0.
      megabytes.push((await devtools.send('Runtime.getHeapUsage')).usedSize / 2 ** 20);
    }
    const after = await backgroundWork(page);
    return [
      `memory after each round: ${megabytes.map(size => size.toFixed(1)).join(', ')} MB: ${(megabytes[2] / megabytes[0]).toFixed(2)} times`,
      `running intervals: ${before.intervals} before, ${after.intervals} after`,
      `polled only afterwards: ${after.polled.filter(path => !before.polled.includes(path)).join(', ') || 'nothing'}`,
    ];
  });
}

/** The page's requests and timers while it is idle. */
async function backgroundWork(page) {
  // Requests that belong to opening the page get a second to go out before listening starts.
  await sleep(1000);
  const polled = new Set();
  // The query is dropped and the set removes repeats, so an address polled with a changing
  // parameter appears once.
  const note = request => polled.add(new URL(request.url()).pathname);
  page.on('request', note);
  await sleep(watchMs);
  page.off('request', note);
  // The string is evaluated in the page's global scope, where the init script has put the set on
  // window.
  return { polled: [...polled], intervals: await page.evaluate('runningIntervals.size') };
}

/**
 * Playwright sends this function to the page as source text, so it can't use anything from this
 * module.
 */
function signInAndCountIntervals() {
  localStorage.setItem('qiwuhe-enterprise-auth-token', 'development-sign-in');
  const runningIntervals = new Set();
  // The browser's own functions are kept before they are replaced; otherwise the replacements
  // below would call themselves.
  const [start, stop] = [window.setInterval, window.clearInterval];
  Object.assign(window, {
    runningIntervals,
    setInterval(work, ms) {
      const id = start(work, ms);
      runningIntervals.add(id);
      return id;
    },
    clearInterval(id) {
      runningIntervals.delete(id);
      stop(id);
    },
  });
}

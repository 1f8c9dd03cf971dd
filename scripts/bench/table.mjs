/*
 * Compares the main-thread cost of a table of 10,000 rows with that of one of 100. Each round
 * opens a new page for either size and takes one figure for scrolling and one for typing. The
 * report holds the medians over the rounds and their ratio, so a single slow round doesn't decide
 * the result.
 */
import { withBrowserAndServer } from '../browser.mjs';
import { mainThreadClock, scrollingCost, settled } from '../measures.mjs';

export const title = 'A table of 10,000 rows beside one of 100';

const rounds = 5;
/**
 * Sorts a copy and takes the middle value: index 2 of 5. An even count would give the upper of the
 * two middle values.
 */
const median = values => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)];

/** Measures main-thread time per frame of wheel scrolling, and per letter typed into the search field, in turns. */
export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    const short = [];
    const long = [];
    for (let round = 0; round < rounds; round++) {
      short.push(await costs(browser, origin, 100));
      long.push(await costs(browser, origin, 10_000));
    }
    const compare = name => {
      const [few, many] = [short, long].map(all => median(all.map(cost => cost[name])));
      return `${few.toFixed(1)} ms with 100 rows, ${many.toFixed(1)} ms with 10,000: ${(many / few).toFixed(2)} times`;
    };
    return [`a frame of scrolling: ${compare('frame')} (aim: at most 1.1)`, `a typed letter: ${compare('letter')}`];
  });
}

async function costs(browser, origin, rows) {
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  await page.goto(`${origin}/sample.html?sample=tables&tab=many&rows=${rows}`);
  await page.locator('tr[data-row]').first().waitFor();
  // Scrolling is measured before anything is typed, while the table still has its full number of
  // rows.
  const frame = await scrollingCost(page, 700, 500);

  const busyMs = await mainThreadClock(page);
  const search = page.getByPlaceholder('搜索合同编号');
  await search.click();
  await page.evaluate(settled);
  // Read after the click has settled, so the cost of focusing the field isn't counted as typing.
  const idle = await busyMs();
  const typed = '0009';
  for (const letter of typed) {
    await search.press(letter);
    await page.evaluate(settled);
  }
  const filtering = (await busyMs()) - idle;
  await page.close();
  // The total is shared among the four letters: 40 ms of filtering gives 10 ms for each.
  return { frame, letter: filtering / typed.length };
}

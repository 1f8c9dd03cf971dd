/*
 * Times a stock document form in a headless browser, against a development server first filled
 * with 5,000 items. One page serves all the measurements: picking an item by search, then typing
 * into a short and a long document, then showing a document that has been read. Their order
 * matters, because the typing measurement can add lines to the form but not remove them. Each
 * figure comes back as text, and the title and the lines from measure form the report.
 */
import { withBrowserAndServer } from '../browser.mjs';

export const title = 'A stock document of many lines beside one of 5, with 5,000 items';
const itemCount = 5000;
const keys = 60;

export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    await createItems(origin);
    const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
    // Init scripts run before the page's own, so these entries are already stored at the first
    // load.
    await page.addInitScript(() => {
      localStorage.setItem('qiwu:supply-chain:onboarding:v1:seen', '1');
      localStorage.setItem('qiwu:supply-chain:view', 'movements');
    });
    await page.goto(`${origin}/sample.html?app=supply-chain`);
    const finding = await findOldestItem(page);
    await keyCost(page, 5); // warm-up
    // The elements are awaited from left to right, so the form has 5 lines for the first figure
    // and grows to 200 for the second.
    const [short, long] = [await keyCost(page, 5), await keyCost(page, 200)];
    const [shortRead, longRead] = [await readingTime(page, 5), await readingTime(page, 500)];
    return [
      `${short.toFixed(1)} ms for a key with 5 lines, ${long.toFixed(1)} ms with 200 (${(long / short).toFixed(2)} times)`,
      `${shortRead} ms until a read document of 5 lines is shown, ${longRead} ms with 500`,
      finding,
    ];
  });
}

/** An inbound document creates the items that it names. */
async function createItems(origin) {
  // Numbering from 1 gives every item a name of its own, from 样品茶1号 to 样品茶5000号.
  const lines = Array.from({ length: itemCount }, (_, index) => ({ itemName: `样品茶${index + 1}号`, qty: 1 }));
  const response = await fetch(`${origin}/api/enterprise/supply-chain/movements`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${process.env.QIWU_DEV_TOKEN || 'development-sign-in'}` },
    body: JSON.stringify({ direction: 'IN', lines }),
  });
  if (!response.ok) throw new Error(await response.text());
}

async function findOldestItem(page) {
  await page.getByRole('combobox', { name: '商品', exact: true }).fill('样品茶1号');
  // The clock starts after the text is filled in, so the click's wait for the option includes the
  // search delay and the rendering of the list.
  const start = performance.now();
  await page.getByRole('option', { name: /^样品茶1号/ }).click();
  return `the last of ${itemCount} items is found and picked in ${Math.round(performance.now() - start)} ms, with the pause after typing`;
}

/** The time until the lines that the AI has read are in the form. */
async function readingTime(page, lineCount) {
  const lines = Array.from({ length: lineCount }, (_, index) => ({ itemName: `新茶${index + 1}号`, qty: 1, matched: false }));
  // The answer is made up here, so the time covers the form and not a recognition service. A later
  // call adds a second route for the same address, and Playwright asks the newest one first, so
  // the 500 lines win over the earlier 5.
  await page.route('**/movements/recognize', route => route.fulfill({ json: { draft: { direction: 'IN', lines } } }));
  await page.getByRole('button', { name: '上传单据识别' }).click();
  await page.getByRole('dialog').getByRole('textbox').last().fill('到货');
  const start = performance.now();
  await page.getByRole('button', { name: '开始识别' }).click();
  await page.getByText(`${lineCount} 条明细`).waitFor();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  return Math.round(performance.now() - start);
}

/** Main-thread time for a digit typed into the first line's quantity. */
async function keyCost(page, lineCount) {
  const quantities = page.locator('input[aria-label="数量"]');
  // The handle is looked up once and clicked inside the page, which spares up to 195 rounds of
  // Playwright's lookups and checks.
  const add = await page.getByRole('button', { name: '添加明细' }).elementHandle();
  for (let count = await quantities.count(); count < lineCount; count++) await add.evaluate(button => button.click());
  await page.getByText(`${lineCount} 条明细`).waitFor();
  // Filling also focuses the field, which the key presses below depend on.
  await quantities.first().fill('1');

  const devtools = await page.context().newCDPSession(page);
  // With threadTicks, the durations count the thread's processor time, so waiting for the next
  // frame costs nothing.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busyMs = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    // The metric is a running total in seconds: 0.25 becomes 250 ms. Only the difference of two
    // readings is meaningful.
    return metrics.find(metric => metric.name === 'TaskDuration').value * 1000;
  };
  // Work left over from adding lines gets a second to finish, so that it isn't charged to the
  // keys.
  await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
  const idle = await busyMs();
  for (let key = 0; key < keys; key++) {
    // Each 7 is deleted by the next key, so the quantity stays short however many keys are
    // pressed.
    await page.keyboard.press(key % 2 ? 'Backspace' : '7');
    // Waiting for a frame keeps several keys from being rendered together, which would make each
    // look cheaper.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  // If the total grows by 300 ms over 60 keys, a key costs 5 ms.
  const cost = ((await busyMs()) - idle) / keys;
  await devtools.detach();
  return cost;
}

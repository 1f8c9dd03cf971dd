/*
 * Creates tasks over HTTP, loads them all into the list of a fresh page, and clicks the first row
 * several times, once with 50 tasks and once with 2,000. The cost of a click is the growth of the
 * main thread's task time up to a fixed pause after it, and the median of the rounds is reported.
 * The small case has to run first, because the large one adds to the same server's tasks.
 */
import { withBrowserAndServer } from '../browser.mjs';

export const title = 'Opening a task with 2,000 tasks loaded beside 50';
const token = 'development-sign-in';
const rounds = 7;

/** Measures main-thread time from clicking a task until its detail view is stable. */
export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    await createTasks(origin, 0, 50);
    const few = await openingCost(browser, origin, 50);
    // Adds 1,950 tasks to the 50 that are there, numbered 50 to 1999.
    await createTasks(origin, 50, 2000);
    const many = await openingCost(browser, origin, 2000);
    return [`50 tasks: ${few.toFixed(0)} ms`, `2,000 tasks: ${many.toFixed(0)} ms, ${(many / few).toFixed(2)} times as much`];
  });
}

async function createTasks(origin, from, to) {
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
  for (let number = from; number < to; number++) {
    const body = JSON.stringify({ title: `测量任务 ${number}`, taskType: 'long_term', assigneeUserId: 'user-1' });
    const answer = await fetch(`${origin}/api/enterprise/collaboration/tasks`, { method: 'POST', headers, body });
    if (!answer.ok) throw new Error(`a task could not be created: ${await answer.text()}`);
  }
}

async function openingCost(browser, origin, count) {
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  await page.addInitScript(signIn => localStorage.setItem('qiwuhe-enterprise-auth-token', signIn), token);
  await page.goto(`${origin}/sample.html?app=task-collaboration`);
  await page.waitForFunction(loadUntil, count, { polling: 50, timeout: 300_000 });
  // Loading left the list scrolled to its end; the row to click is at the top.
  await page.evaluate(() => document.querySelector('[data-task-list]')?.scrollTo(0, 0));
  const devtools = await page.context().newCDPSession(page);
  // With `threadTicks`, durations count the time the thread really ran, so the pauses in `settled`
  // add little.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busyMs = async () => {
    // Lets work from the previous action finish, so that it isn't charged to the next one.
    await page.evaluate(settled);
    const { metrics } = await devtools.send('Performance.getMetrics');
    // The metric is in seconds.
    return metrics.find(metric => metric.name === 'TaskDuration').value * 1000;
  };

  // Click at known coordinates, since searching for an element would itself take longer with more rows.
  await page.getByText(`测量任务 ${count - 1}`, { exact: true }).waitFor();
  const { x, y } = await page.locator('[data-task-row] [data-details]').first().boundingBox();
  const costs = [];
  for (let round = 0; round < rounds; round++) {
    const before = await busyMs();
    await page.mouse.click(x + 20, y + 8);
    costs.push((await busyMs()) - before);
    await page.locator('[data-task-detail-composer]').waitFor();
    await page.keyboard.press('Escape');
    // The detail view must be gone before the next round, or the next click wouldn't open it anew.
    await page.locator('[data-task-detail-composer]').waitFor({ state: 'detached' });
  }
  await page.close();
  return costs.sort((one, other) => one - other)[Math.floor(rounds / 2)];
}

/** Scrolls to the end of the list, which loads its next page, until it has that many rows. */
function loadUntil(count) {
  const list = document.querySelector('[data-task-list]');
  list?.scrollTo(0, list.scrollHeight);
  // Height in pixels stands for the row count: 50 tasks need 3,100 pixels and 2,000 need 124,000.
  const rowHeight = 62;
  return (list?.scrollHeight ?? 0) >= count * rowHeight;
}

const settled = () => new Promise(resolve => setTimeout(resolve, 700));

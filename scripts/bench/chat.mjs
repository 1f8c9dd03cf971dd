import { withBrowserAndServer } from '../browser.mjs';
import { mainThreadClock, nextFrame, settled } from '../measures.mjs';

export const title = 'The chat: long sessions, a long streaming reply, older messages';

const token = process.env.QIWU_DEV_TOKEN || 'development-sign-in';
const median = values => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)];

export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    for (const count of [100, 10_000]) await fillSession(origin, count);
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.addInitScript(given => localStorage.setItem('qiwuhe-enterprise-auth-token', given), token);
    return [...(await opening(page, origin)), await olderMessages(page), ...(await streaming(page))];
  });
}

async function fillSession(origin, count) {
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` };
  const post = async (path, body) =>
    (await fetch(`${origin}/api/enterprise/ai-assistant/sessions${path}`, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  const { session } = /** @type {{ session: { id: string } }} */ (await post('', { title: `${count} 条` }));
  for (let sent = 0; sent < count; sent += 50)
    await Promise.all(
      Array.from({ length: 50 }, (_, index) => post(`/${session.id}/messages`, { content: `${count} 条中的第 ${sent + index} 条` })),
    );
  // Timestamps of messages sent this close together run ahead of the clock, by up to a millisecond each.
  await new Promise(done => setTimeout(done, count));
  await post('', { title: '空会话' });
}

/** Measures the time from clicking a session until its messages are drawn, each time on a freshly loaded page. */
async function opening(page, origin) {
  const times = { 100: [], 10000: [] };
  const work = { 100: [], 10000: [] };
  for (let round = 0; round < 16; round++)
    for (const count of round % 2 ? [100, 10_000] : [10_000, 100]) {
      await page.goto(origin);
      await page.locator('[data-assistant-empty-state]').waitFor();
      await page.evaluate(settled);
      const row = page
        .locator('[data-chat-session-row]', { hasText: `${count} 条` })
        .locator('button')
        .first();
      const busyMs = await mainThreadClock(page);
      const idle = await busyMs();
      times[count].push(await row.evaluate(clickUntilMessagesShow));
      await page.evaluate(settled);
      work[count].push((await busyMs()) - idle);
    }
  const compare = values => {
    const [short, long] = [median(values[100]), median(values[10_000])];
    return `${short.toFixed(0)} ms with 100 messages, ${long.toFixed(0)} ms with 10,000 (${(long / short).toFixed(2)} times)`;
  };
  return [`opening: ${compare(times)}`, `the page's own work for it: ${compare(work)}`];
}

async function clickUntilMessagesShow(button) {
  const start = performance.now();
  button.click();
  await new Promise(shown =>
    new MutationObserver(() => document.querySelector('[data-message-row]') && shown(0)).observe(document.body, {
      childList: true,
      subtree: true,
    }),
  );
  document.body.getBoundingClientRect();
  return performance.now() - start;
}

async function olderMessages(page) {
  let release = () => {};
  const held = new Promise(done => (release = () => done(0)));
  await page.route(/beforeCreatedAt/, route => held.then(() => route.continue()));
  await page.mouse.move(800, 300);
  await page.mouse.wheel(0, -10_000);
  await page.getByText('加载历史消息…').waitFor();
  await page.evaluate(settled);
  const rows = page.locator('[data-message-row]');
  const [row, count] = [await rows.nth(2).elementHandle(), await rows.count()];
  const before = (await row.boundingBox()).y;
  release();
  await rows.nth(count).waitFor();
  await page.evaluate(settled);
  return `older messages: the reader's place moved by ${Math.abs((await row.boundingBox()).y - before).toFixed(2)} px`;
}

async function streaming(page) {
  await page.locator('[data-chat-session-row]', { hasText: '桂花乌龙上市节奏' }).click();
  const composer = page.locator('[data-conversation-composer] textarea');
  await composer.fill('写一篇 40000 字的长文');
  await composer.press('Enter');
  await page.getByText('第 235 节').waitFor({ timeout: 180_000 }); // about 20,000 characters
  const watch = await page.evaluateHandle(watchKeysAndRows);
  const busyMs = await mainThreadClock(page);
  const idle = await busyMs();
  for (const letter of 'abcdefghijklmnopqrstuvwxyz'.repeat(2)) {
    await composer.press(letter);
    await page.evaluate(nextFrame);
  }
  const { keys, redrawn, stillStreaming } = await watch.evaluate(read => read());
  if (!stillStreaming) throw new Error('the reply ended before the typing did');
  return [
    `a key during a reply of 20,000 characters: drawn after ${median(keys).toFixed(0)} ms, at worst ${Math.max(...keys).toFixed(0)} ms`,
    `the page's own work for a key and the text that arrives with it: ${(((await busyMs()) - idle) / keys.length).toFixed(0)} ms`,
    `finished messages drawn again meanwhile: ${redrawn}`,
  ];
}

/** Runs in the page. React gives an element new props whenever its parent component renders. */
function watchKeysAndRows() {
  const keys = [];
  const propsOf = row => row[Object.keys(row).find(key => key.startsWith('__reactProps')) ?? 'missing'] ?? {};
  const rows = [...document.querySelectorAll('[data-message-row]')].map(row => ({ row, props: propsOf(row) }));
  addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp))));
  return () => ({
    keys,
    redrawn: rows.filter(({ row, props }) => !row.isConnected || propsOf(row) !== props).length,
    stillStreaming: document.querySelector('[aria-label=停止回复]') !== null,
  });
}
